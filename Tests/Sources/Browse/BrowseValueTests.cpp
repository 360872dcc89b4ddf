/*
 * Checks the values that browsing works with, built by hand and without a store. Trust is judged
 * on three levels: for one change set, for the sets that touch a folder, and for several answers
 * combined. Groups of changes are folded where backups are unknown and turned into rows and counts
 * where they are known. The rest covers the identity of a change, the matching of search texts and
 * the names of folders.
 */
#include "Sources/Browse/BrowseLocation.h"
#include "Sources/Browse/BrowseSearch.h"
#include "Sources/Browse/ChangeGroup.h"
#include "Sources/Index/ChangeSetRecord.h"
#include "Tests/Sources/Browse/Samples.h"

#include <gmock/gmock.h>

using namespace corvane;
using testing::ElementsAre;
using Trust = BackupTrust;

namespace {

// Gives a record that is rated exact as long as its status is complete, so a test sets only the
// field it is about.
ChangeSetRecord set(const std::string& scope, ChangeSetRecord::Status status = ChangeSetRecord::Status::complete)
{
    ChangeSetRecord set;
    set.scope = scope;
    set.status = status;
    set.boundary = ChangeSetRecord::Boundary::exact;
    set.method = ChangeSetRecord::Method::journal;
    set.rescan = ChangeSetRecord::Rescan::current;
    return set;
}

// The optional ID ends up in listedWith. Folding joins only neighbours that agree in it, and
// without the argument listedWith isn't set here.
ChangeGroup unknownBackup(std::int64_t key, std::optional<std::int64_t> stretchUntil = std::nullopt)
{
    BrowseBackup backup = BrowseBackup::forKey(key);
    if (stretchUntil) {
        SpanningSet stretch;
        stretch.until.id = *stretchUntil;
        backup.listedWith = stretch;
    }
    return {backup, Trust::unknown};
}

// Writes each group as its ID, and adds the count to a run of unknown backups. A run of two that
// starts at key 90 reads u90 x2.
std::vector<std::string> ids(const std::vector<ChangeGroup>& groups)
{
    std::vector<std::string> ids;
    for (const ChangeGroup& group : groups) {
        const auto* run = std::get_if<UnindexedBackups>(&group.header);
        ids.push_back(group.id() + (run ? " x" + std::to_string(run->count) : ""));
    }
    return ids;
}

} // namespace

TEST(BackupTrust, OfAChangeSetIsThatOfItsBoundariesAndOfHowItWasBuilt)
{
    using Set = ChangeSetRecord;
    // A set that isn't complete is unknown, whatever its other fields say. For a complete one an
    // estimated boundary gives estimated. With exact boundaries the rescan decides: current and
    // historical are exact, truncated is estimated, and with none it depends on the method, where
    // compare and scan are exact but the journal or no method is only estimated.
    const struct {
        Set::Status status;
        Set::Boundary boundary;
        Set::Rescan rescan;
        std::optional<Set::Method> method;
        Trust trust;
    } cases[] = {
        {Set::Status::complete, Set::Boundary::exact, Set::Rescan::current, Set::Method::journal, Trust::exact},
        {Set::Status::complete, Set::Boundary::exact, Set::Rescan::historical, Set::Method::journal, Trust::exact},
        {Set::Status::complete, Set::Boundary::exact, Set::Rescan::truncated, Set::Method::scan, Trust::estimated},
        {Set::Status::complete, Set::Boundary::exact, Set::Rescan::none, Set::Method::journal, Trust::estimated},
        {Set::Status::complete, Set::Boundary::exact, Set::Rescan::none, std::nullopt, Trust::estimated},
        {Set::Status::complete, Set::Boundary::exact, Set::Rescan::none, Set::Method::compare, Trust::exact},
        {Set::Status::complete, Set::Boundary::exact, Set::Rescan::none, Set::Method::scan, Trust::exact},
        {Set::Status::complete, Set::Boundary::estimated, Set::Rescan::current, Set::Method::scan, Trust::estimated},
        {Set::Status::pending, Set::Boundary::exact, Set::Rescan::current, Set::Method::scan, Trust::unknown},
        {Set::Status::failed, Set::Boundary::exact, Set::Rescan::current, Set::Method::scan, Trust::unknown},
    };
    for (const auto& [status, boundary, rescan, method, trust] : cases) {
        Set record = set("/", status);
        record.boundary = boundary;
        record.rescan = rescan;
        record.method = method;
        EXPECT_EQ(trustForChangeSet(record), trust);
    }
}

TEST(BackupTrust, IsPartialWhereOnlySomeOfALocationIsKnown)
{
    const std::string documents = "/Users/a/Documents";
    ChangeSetRecord estimated = set("/");
    estimated.boundary = ChangeSetRecord::Boundary::estimated;

    EXPECT_EQ(trustForLocation(documents, {}), Trust::unknown);
    EXPECT_EQ(trustForLocation(documents, {set("/Users/a")}), Trust::exact);
    // Both sets cover the folder, and the weaker one decides.
    EXPECT_EQ(trustForLocation(documents, {set("/Users/a"), estimated}), Trust::estimated);
    // A set for a folder inside says nothing about the rest of Documents, so the answer is
    // partial.
    EXPECT_EQ(trustForLocation(documents, {set(documents + "/Work")}), Trust::partial);
    // Shares its first letters with Documents but is no folder above it, as whole names are
    // compared.
    EXPECT_EQ(trustForLocation(documents, {set("/Users/a/Doc")}), Trust::unknown);
    // A failed set counts as if there were none, even though it covers the folder.
    EXPECT_EQ(trustForLocation(documents, {set("/Users/a", ChangeSetRecord::Status::failed)}), Trust::unknown);
    EXPECT_EQ(trustForLocation("/", {set("/Users/a")}), Trust::partial);

    EXPECT_EQ(combinedTrust({}), Trust::unknown);
    EXPECT_EQ(combinedTrust({Trust::unknown, Trust::unknown}), Trust::unknown);
    // Something known beside something unknown is partial. Where all is known, the weakest answer
    // wins.
    EXPECT_EQ(combinedTrust({Trust::unknown, Trust::exact}), Trust::partial);
    EXPECT_EQ(combinedTrust({Trust::exact, Trust::estimated}), Trust::estimated);
    EXPECT_EQ(combinedTrust({Trust::exact, Trust::exact}), Trust::exact);
}

TEST(UnknownReason, IsReadFromTheNoteOfAChangeSet)
{
    // The reason is read from the wording of the note, so rewording a note can change what is
    // shown. An unfamiliar or missing note gives other.
    const std::pair<std::optional<std::string>, UnknownReason> cases[] = {
        {"given up: boundary still unknown when the journal was pruned; its changes stay unknown",
            UnknownReason::givenUp},
        {"FSEvents boundary unknown (not mounted, no samples): 2026-01-01", UnknownReason::notRecorded},
        {"FSEvents kernel drop: the journal can't be complete over (1, 2]", UnknownReason::hole},
        {"FSEvents store UUID changed or unknown", UnknownReason::historyPurged},
        {"FSEvents history doesn't reach this window", UnknownReason::pruned},
        {"something else", UnknownReason::other},
        {std::nullopt, UnknownReason::other},
    };
    ChangeSetRecord record = set("/");
    record.lowerID = 400;
    record.upperID = 500;
    for (const auto& [note, reason] : cases) {
        record.note = note;
        EXPECT_EQ(unknownReasonForChangeSet(record, [](auto, auto) { return true; }), reason) << note.value_or("");
    }
    record.note = "FSEvents history doesn't reach this window";
    // The same note gives pruned above, where the callback answers true. With false it means that
    // the history is purged.
    EXPECT_EQ(unknownReasonForChangeSet(record, [](auto, auto) { return false; }), UnknownReason::historyPurged);
    // The window now runs from 500 down to 400. Such a window is never taken as pruned, even if
    // the callback answers true.
    std::swap(record.lowerID, record.upperID);
    EXPECT_EQ(unknownReasonForChangeSet(record, [](auto, auto) { return true; }), UnknownReason::historyPurged);
}

TEST(ChangeGroup, RunsOfUnknownBackupsBecomeOne)
{
    const ChangeGroup known(BrowseBackup::forKey(70), Trust::exact, files("/a", 1));
    const ChangeGroup partial(BrowseBackup::forKey(60), Trust::partial);
    // Has unknown trust as well but isn't folded, because its header is no backup.
    const ChangeGroup pending(NotBackedUpYet(), Trust::unknown);

    // A run takes the key of its first backup: 90 and 80 become u90 x2. Known and partial groups
    // end a run, so 50, 40 and 30 form one of their own.
    EXPECT_THAT(ids(ChangeGroup::foldUnindexed({pending, unknownBackup(90), unknownBackup(80), known, partial,
                    unknownBackup(50), unknownBackup(40), unknownBackup(30)})),
        ElementsAre("pending", "u90 x2", "b70", "b60", "u50 x3"));
    // Backups 4 and 3 share the stretch that ends at 9, while 2 has another and 1 has none. A
    // backup left alone still becomes a run, with a count of one.
    EXPECT_THAT(ids(ChangeGroup::foldUnindexed(
                    {unknownBackup(4, 9), unknownBackup(3, 9), unknownBackup(2, 8), unknownBackup(1)})),
        ElementsAre("u4 x2", "u2 x1", "u1 x1"));

    ChangeGroup newer = unknownBackup(2);
    newer.unknownReasons = {UnknownReason::pruned};
    ChangeGroup older = unknownBackup(1);
    older.unknownReasons = {UnknownReason::hole, UnknownReason::pruned};
    const ChangeGroup run = ChangeGroup::foldUnindexed({newer, older}).front();
    // The reasons of both are merged and pruned is kept once. The order isn't that of arrival, as
    // the newer backup brought pruned first.
    EXPECT_THAT(run.unknownReasons, ElementsAre(UnknownReason::hole, UnknownReason::pruned));
    EXPECT_EQ(std::get<UnindexedBackups>(run.header).oldest.id, 1);
}

TEST(ChangeGroup, CountsPackagesThatCameAsNumbers)
{
    FolderRow package;
    package.id = "pkg:/a/Song.band";
    package.path = "/a/Song.band";
    package.isPackage = true;
    package.counts = {1, 0, 2, 0};
    // Two files and one package make 3 rows and 3 entries. The package's counts add up to 1 + 2 =
    // 3, so 2 + 3 = 5 changes are shown although none of those inside is loaded.
    ChangeGroup group(BrowseBackup::forKey(7), Trust::exact, files("/a", 2), {package});
    EXPECT_EQ(group.rows().size(), 3u);
    EXPECT_EQ(group.shownCount(), 5);
    EXPECT_EQ(group.entryCount(), 3);
    // False means a package whose content isn't loaded yet. No value means that the path is no
    // such package in this group.
    EXPECT_EQ(group.levelIsLoaded("/a/Song.band"), false);
    EXPECT_EQ(group.levelIsLoaded("/a"), std::nullopt);

    // The level brings one change and says that 4 more exist. Only the loaded one joins
    // allChanges(), which makes 2 + 1 = 3, and the 4 are kept on the package's row.
    group.insertLevel({{change("/a/Song.band/Tape")}, 4}, "/a/Song.band");
    EXPECT_EQ(group.levelIsLoaded("/a/Song.band"), true);
    EXPECT_EQ(group.allChanges().size(), 3u);
    ASSERT_TRUE(group.rows().back().folder());
    EXPECT_EQ(group.rows().back().folder()->moreChanges, 4);

    // Replaces the loose files only, and the package keeps its row until setPackages() removes it.
    group.setChanges({});
    EXPECT_EQ(group.rows().size(), 1u);
    group.setPackages({});
    EXPECT_TRUE(group.isEmpty());
    // A group that shows nothing isn't empty while it has hidden changes, so emptiness must not be
    // judged by the rows alone.
    group.hidden.counts.deleted = 1;
    EXPECT_FALSE(group.isEmpty());
}

TEST(BrowseChange, IsTheSameOnlyInOneBackup)
{
    // The leading colons are needed, since the new variable hides the helper of the same name.
    BrowseChange change = ::change("/x");
    EXPECT_EQ(change.id(), "pending:/x");
    change.backupID = 1700000000;
    EXPECT_EQ(change.id(), "1700000000:/x");

    BrowseChange other = change;
    change.olderBackup = BrowseBackup::forKey(1);
    other.olderBackup = BrowseBackup::forKey(1);
    EXPECT_EQ(change, other); // compared by what they hold, not by where it is kept
    other.olderBackup = BrowseBackup::forKey(2);
    EXPECT_NE(change, other);
}

TEST(BrowseSearch, FindsNamesInAnyFormOfTheirLetters)
{
    const std::string composed = "\u00e9";    // é
    const std::string decomposed = "e\u0301"; // the same in two letters
    EXPECT_THAT(BrowseSearch::terms("abc"), ElementsAre("abc"));
    // Either spelling gives both forms, the composed one first. Text that has only one form gives
    // a single term.
    EXPECT_THAT(BrowseSearch::terms(composed), ElementsAre(composed, decomposed));
    EXPECT_THAT(BrowseSearch::terms(decomposed), ElementsAre(composed, decomposed));

    // Only the last name of a path is searched, and a slash at its end doesn't count. Case is
    // ignored for plain letters but not for accented ones, so a capital É doesn't find é. A byte
    // that is no UTF-8 doesn't keep the rest of the name from matching.
    const struct {
        std::string path;
        std::string text;
        bool matches;
    } cases[] = {
        {"/Users/a/Report.PDF", "report", true},
        {"/Users/a/Reports/x.txt", "report", false},
        {"/Users/a/Reports/", "REPORTS", true},
        {"/Users/a/r", "report", false},
        {"/Users/a/Caf" + composed, "CAF" + decomposed, true},
        {"/Users/a/Caf" + decomposed, composed, true},
        {"/Users/a/Caf" + composed, "\u00c9", false},
        {"/", "", true},
        {"/", "/", false},
        {"/a/\xff-Report", "report", true},
    };
    for (const auto& [path, text, matches] : cases)
        EXPECT_EQ(BrowseSearch::matches(path, text), matches) << path << " " << text;
}

TEST(BrowseLocation, IsNamedAsTheFileManagerNamesIt)
{
    // A fixed home keeps the result independent of who runs the test.
    const std::string home = "/Users/a";
    const std::pair<const char*, const char*> cases[] = {
        {"/Users/a", "Home"},
        {"/Users/a/Documents", "Documents"},
        {"/Users/a/documents", "documents"},
        {"/Users/a/Documents/Work", "Work"},
        {"/Volumes/Data/Desktop", "Desktop"},
    };
    for (const auto& [path, name] : cases)
        EXPECT_EQ(BrowseLocation::named(path, home).name, name);
    // Where named() falls back to the last part of the path, displayName() gives no value. Desktop
    // lies outside the home here, and documents below differs in case from the folder that has a
    // name of its own.
    EXPECT_EQ(BrowseLocation::displayName("/Volumes/Data/Desktop", home), std::nullopt);
    EXPECT_EQ(BrowseLocation::displayName("/Users/a/documents", home), std::nullopt);
}
