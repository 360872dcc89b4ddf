/*
 * Checks when a file's last copy in the backups is in danger and when it will be lost. A
 * FileHistory made by hand goes through CopyRisk::holders() and assess(), with thinning rules
 * worked out from the same history; RiskListing then ranks the results, and RiskItem turns one
 * into a change that can be shown. Dates count back from one fixed moment, so the results do not
 * depend on the day of the run.
 */
#include "Sources/Browse/Risk/CopyRisk.h"

#include "Sources/Browse/FileHistory.h"
#include "Sources/Browse/Risk/LastCopyLoss.h"
#include "Sources/Browse/Risk/RiskListing.h"

#include <gmock/gmock.h>

using namespace corvane;
using platform::Time;
using testing::ElementsAre;
using testing::IsEmpty;
using Presence = FileHistory::Presence::Kind;

namespace {

using platform::durations::day;
const Time now{1'700'000'000};

/// The backup that was made so many days ago, at noon.
BrowseBackup daysAgo(double days) { return BrowseBackup::forKey((now - days * day).floorSeconds()); }

/// A document that backups from 100 to 60 days ago hold, and that was deleted before the one of 50 days ago.
FileHistory deletedDocument()
{
    FileHistory history;
    history.path = "/Users/a/Letter.txt";
    history.onThisMac = FileLookup::missing();
    // Oldest first, as the tests reach entries by position: 0 is the backup of 100 days ago, 2 the
    // one of 60. The absent and the unknown one in between tell apart "surely not" and "maybe".
    const std::pair<int, Presence> backups[] = {{100, Presence::present}, {75, Presence::absent},
        {60, Presence::present}, {55, Presence::unknown}, {50, Presence::absent}, {1, Presence::absent}};
    for (const auto& [days, kind] : backups)
        history.presence.push_back({daysAgo(days), kind, 0, std::nullopt});
    FileVersion version(daysAgo(100), daysAgo(60));
    version.end = FileVersion::Deleted{daysAgo(50), std::nullopt};
    history.versions = {version};
    history.oldestBackup = daysAgo(100);
    return history;
}

std::vector<std::int64_t> ids(const std::vector<BrowseBackup>& backups)
{
    std::vector<std::int64_t> ids;
    for (const BrowseBackup& backup : backups)
        ids.push_back(backup.id);
    return ids;
}

// With a date, the loss comes by rule at that time; without one, it stands for the deletion of the
// oldest backups, which has no date here.
CopyRisk lostOn(std::optional<Time> date)
{
    CopyRisk risk;
    risk.loss = date ? ThinningRules::Loss{ThinningRules::Loss::Kind::byRule, *date}
                     : ThinningRules::Loss{ThinningRules::Loss::Kind::oldestDeleted, {}};
    return risk;
}

RiskItem item(const char* path, std::optional<Time> date)
{
    RiskItem item;
    item.change.path = path;
    item.risk = lostOn(date);
    return item;
}

} // namespace

TEST(CopyRisk, FindsTheBackupsThatMayHoldAVersion)
{
    FileHistory history = deletedDocument();
    const BrowseBackup end = daysAgo(50);
    // The unknown backup of 55 days ago may hold the version, so it is among the holders, but the
    // last copy has to be a sure one, 60 days ago. The absent one of 75 days ago is left out.
    auto holders = CopyRisk::holders(history, 0, end);
    ASSERT_TRUE(holders);
    EXPECT_THAT(ids(holders->heldBy), ElementsAre(daysAgo(100).id, daysAgo(60).id, daysAgo(55).id));
    EXPECT_EQ(holders->lastCopy.id, daysAgo(60).id);

    // A thinned backup holds nothing any more, so the last copy falls back to 100 days ago. With
    // an end that is only inferred, the backup that ends the version may hold it too and joins the
    // list.
    history.presence[2].backup.isThinned = true;
    history.versions[0].endCertainty = BrowseChange::Certainty::inferred;
    holders = CopyRisk::holders(history, 0, end);
    ASSERT_TRUE(holders);
    EXPECT_THAT(ids(holders->heldBy), ElementsAre(daysAgo(100).id, daysAgo(55).id, end.id));
    EXPECT_EQ(holders->lastCopy.id, daysAgo(100).id);

    // Now only doubtful holders are left, and without a sure copy there is no answer.
    history.presence[0].backup.isThinned = true;
    EXPECT_FALSE(CopyRisk::holders(history, 0, end));
}

TEST(CopyRisk, IsThereWhileThisMacHasNoCopy)
{
    const FileHistory deleted = deletedDocument();
    const OldestDeletions fast{.pace = 100, .moves = 3};
    const auto rules = thinningRules(deleted, now, platform::Calendar("UTC"));
    ASSERT_TRUE(rules);
    const auto risk = CopyRisk::assess(deleted, *rules, fast);
    ASSERT_TRUE(risk);
    EXPECT_EQ(risk->kind, CopyRisk::Kind::deleted);
    EXPECT_EQ(risk->since.id, daysAgo(50).id);
    EXPECT_EQ(risk->lastCopy.id, daysAgo(60).id);

    FileHistory back = deleted;
    // A copy on this Mac means no risk, and neither does not knowing: the file has to be known to
    // be missing.
    back.onThisMac = FileLookup::found({});
    EXPECT_FALSE(CopyRisk::assess(back, *rules, fast));
    back.onThisMac = FileLookup::unknown();
    EXPECT_FALSE(CopyRisk::assess(back, *rules, fast));
    FileHistory lost = deleted;
    // A version no longer held has no copy left to lose.
    lost.versions[0].isHeld = false;
    EXPECT_FALSE(CopyRisk::assess(lost, *rules, fast));

    FileHistory cloud = deleted;
    // Being only in the cloud is a risk while the placeholder is still on this Mac, not when
    // nothing is found there.
    cloud.versions[0].end = FileVersion::OnlyInCloud{daysAgo(50)};
    EXPECT_FALSE(CopyRisk::assess(cloud, *rules, fast));
    cloud.onThisMac = FileLookup::found({.isDataless = true});
    EXPECT_TRUE(CopyRisk::assess(cloud, *rules, fast)->isOnlyInCloud());
    // A deletion after that turns it round: the placeholder now contradicts it, so there is no
    // risk until the file is missing. The risk then counts from the later deletion, 1 day ago, not
    // from 50.
    cloud.versions[0].deletedAfterOnlyInCloud = daysAgo(1);
    EXPECT_FALSE(CopyRisk::assess(cloud, *rules, fast));
    cloud.onThisMac = FileLookup::missing();
    const auto both = CopyRisk::assess(cloud, *rules, fast);
    ASSERT_TRUE(both);
    EXPECT_EQ(both->since.id, daysAgo(1).id);
    EXPECT_FALSE(both->isOnlyInCloud());
}

TEST(CopyRisk, DatesTheLossOfVersionsThatThinningTakes)
{
    FileHistory history;
    for (int days = 25; days > 0; --days)
        history.presence.push_back({daysAgo(days), Presence::absent, 0, std::nullopt});
    // Without an oldest backup there are no rules to work with.
    EXPECT_FALSE(thinningRules(history, now, platform::Calendar("UTC")));
    history.oldestBackup = daysAgo(25);
    const auto rules = thinningRules(history, now, platform::Calendar("UTC"));
    ASSERT_TRUE(rules);

    // Each backup holds a version of its own.
    for (std::size_t index = 0; index + 1 < history.presence.size(); ++index) {
        // Of 25 daily backups the first 24 get a version each, replaced in the next one. As each
        // version has a single holder, its loss has to fall on the day that backup is thinned.
        history.presence[index].kind = Presence::present;
        history.presence[index].version = index;
        FileVersion version(history.presence[index].backup);
        version.end = FileVersion::Replaced{history.presence[index + 1].backup};
        history.versions.push_back(version);
    }
    const auto dates = lastCopyLossDates(history, rules);
    // Makes sure that thinning takes something, or the loop below would prove little.
    EXPECT_GT(dates.size(), 5u);
    for (const FileVersion& version : history.versions) {
        const auto fate = rules->fate(version.id());
        const bool isThinned = fate->kind == ThinningRules::Fate::Kind::thinned;
        ASSERT_EQ(dates.contains(version.id()), isThinned);
        // at() throws for a missing key, so it is reached only for thinned versions, which the
        // line above found in the map.
        EXPECT_TRUE(!isThinned || dates.at(version.id()) == fate->at);
    }
    // As long as it is unknown how a version ended, no loss is dated.
    for (FileVersion& version : history.versions)
        version.end = FileVersion::Unknown{daysAgo(1)};
    EXPECT_THAT(lastCopyLossDates(history, rules), IsEmpty());
}

TEST(RiskListing, PutsTheMostUrgentFirst)
{
    const std::vector<RiskItem> items{item("/a/late", now + 15 * day), item("/a/file10", std::nullopt),
        item("/a/file2", std::nullopt), item("/a/overdue", now - day), item("/a/longOverdue", now - 4 * day)};
    // Overdue losses come first, the longest overdue ahead. Those without a date follow, by name
    // with file2 before file10, and the one 15 days ahead comes last.
    const RiskListing all = RiskListing::ranked(items, 10, now, false, true);
    std::vector<std::string> names;
    for (const RiskItem& each : all.items)
        names.push_back(each.fileName());
    EXPECT_THAT(names, ElementsAre("longOverdue", "overdue", "file2", "file10", "late"));
    EXPECT_TRUE(all.isPartial);
    // Items are found by "risk|" and the path, not by the bare path.
    ASSERT_NE(all.item("risk|/a/late"), nullptr);
    EXPECT_EQ(all.item("/a/late"), nullptr);

    const RiskListing two = RiskListing::ranked(items, 2, now, false, false);
    // What the limit cuts off is still counted: 5 - 2 = 3. A negative limit does not spoil the sum
    // either.
    EXPECT_EQ(two.items.size(), 2u);
    EXPECT_EQ(two.more, 3);
    EXPECT_EQ(RiskListing::ranked(items, -1, now, false, false).countSum(), 5);
}

TEST(RiskItem, StandsForTheLostDocument)
{
    CopyRisk risk = lostOn(now);
    // These days differ from the 50 and 60 in the history, so the checks below show that both
    // backups are taken from the risk.
    risk.since = daysAgo(3);
    risk.lastCopy = daysAgo(4);
    const RiskItem made = RiskItem::build(deletedDocument(), risk);
    EXPECT_EQ(made.change.path, "/Users/a/Letter.txt");
    EXPECT_EQ(made.change.kind, BrowseChange::Kind::deleted);
    EXPECT_EQ(made.change.backupID, risk.since.id);
    EXPECT_EQ(made.change.olderBackup, risk.lastCopy);
}
