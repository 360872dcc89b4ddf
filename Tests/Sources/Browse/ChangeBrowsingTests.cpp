/*
 * Runs the answers that ChangeBrowsing gives by itself, on a source that supplies only fixed data.
 * One test looks for the next older group with changes in a hand-made listing; the other asks the
 * source's classifier about paths in a temporary folder.
 */
#include "Sources/Browse/ChangeBrowsing.h"
#include "Sources/Browse/Risk/RiskListing.h"
#include "Sources/Browse/Visibility/ChangeClassifier.h"
#include "Tests/Sources/Browse/Samples.h"
#include "Tests/Support/TestFolder.h"

#include <gtest/gtest.h>

using namespace corvane;
using platform::Time;

namespace {

/// A source that keeps every default answer.
class PlainSource : public ChangeBrowsing {
public:
    std::string home = "/Users/a";
    ChangeListing listing;
    // The backups that exist, set apart from the groups in the listing, so a test can have backups
    // that no group shows.
    std::vector<std::int64_t> keys;

    std::string homeDirectory() const override { return home; }
    std::vector<BrowseLocation> locations() override { return {}; }
    std::vector<BrowseBackup> backups(const std::optional<std::string>&) override
    {
        std::vector<BrowseBackup> backups;
        for (const std::int64_t key : keys)
            backups.push_back(BrowseBackup::forKey(key));
        return backups;
    }
    // The query is ignored: the same groups come back whatever part is asked for.
    ChangeListing changes(const ChangeQuery&) override { return listing; }
    ChangeLevel hiddenLevel(
        const ChangeGroup::Header&, const ChangeQuery&, const std::optional<std::string>&, std::int64_t) override
    {
        return {};
    }
    ChangeLevel level(const ChangeGroup::Header&, const ChangeQuery&, const std::string&, std::int64_t) override
    {
        return {};
    }
    SearchListing search(const std::string&, std::int64_t, const FolderOverrides&, std::optional<std::int64_t>) override
    {
        return {};
    }
    FileHistory history(const std::string&, const std::vector<BackupObservation>&) override { return {}; }
    Glance glance(const GlanceQuery&) override { return {}; }
};

} // namespace

TEST(ChangeBrowsing, FindsWhereOlderChangesContinue)
{
    // Its counts add up to 3, which the number of changes shown before has to include.
    FolderRow package;
    package.path = "/a/Song.band";
    package.counts = {1, 0, 2, 0};
    HiddenSection hidden;
    hidden.counts.added = 1;
    PlainSource source;
    // Out of order, so a right count of backups cannot come from their places in this list.
    source.keys = {1000, 3000, 2000, 2500};
    source.listing.groups = {ChangeGroup(NotBackedUpYet(), BackupTrust::exact, files("/a", 9)),
        ChangeGroup(BrowseBackup::forKey(3000), BackupTrust::exact, files("/a", 3), {package}),
        ChangeGroup(UnindexedBackups{BrowseBackup::forKey(2600), BrowseBackup::forKey(2600), 1}, BackupTrust::unknown),
        ChangeGroup(BrowseBackup::forKey(2500), BackupTrust::partial),
        ChangeGroup(BrowseBackup::forKey(2000), BackupTrust::exact, {}, {}, hidden)};

    // From 3000 the search passes the unindexed backups and the empty group of 2500 and stops at
    // 2000, where a single hidden change is enough. Shown before are 3 files and 3 changes in the
    // package, 6 in all; the 9 not backed up yet do not count.
    const auto target = source.olderChanges(Time{3000}, {});
    ASSERT_TRUE(target);
    EXPECT_EQ(target->backup.id, 2000);
    EXPECT_EQ(target->backupsThrough, 3);
    EXPECT_EQ(target->shownBefore, 6);
    // Backup 1000 exists, but no group in the listing follows 2000, so there is nowhere to go on.
    EXPECT_FALSE(source.olderChanges(Time{2000}, {}));
    EXPECT_EQ(source.lastCopyAtRisk({}), RiskListing());
}

TEST(ChangeBrowsing, ClassifiesByTheLiveFileSystem)
{
    const TestFolder home;
    platform::files::writeQuickly(home / "Shown.txt", "");
    PlainSource source;
    // The paths below lie in this folder, so it has to be the home before the classifier is made.
    source.home = home.path();
    FolderOverrides overrides;
    // Neither this file nor .hidden/a.txt is written to disk: the choice and the dot in the name
    // are enough to hide them.
    overrides.setFileSetting(home / "Chosen.txt", ChangeVisibility::hidden);
    const ChangeClassifier classifier = source.classifier(overrides);
    EXPECT_FALSE(classifier.isHidden(home / "Shown.txt", false));
    EXPECT_TRUE(classifier.isHidden(home / ".hidden/a.txt", false));
    EXPECT_TRUE(classifier.isHidden(home / "Chosen.txt", false));
}
