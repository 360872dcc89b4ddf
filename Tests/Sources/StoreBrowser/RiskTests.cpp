/*
 * Tests the list of documents whose last copy is in a backup that thinning will remove. The
 * fixture first finds such a backup, `doomed`, by asking the thinning rules. comeAndGo() then lets
 * items arrive in it and vanish in the next one, and atRisk() asks the browser and keeps the whole
 * answer in `listing` for closer checks. What a test writes to the live machine decides what still
 * counts as lost.
 */
#include "Tests/Sources/StoreBrowser/BrowserTest.h"

namespace corvane {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

/// Thirty daily backups. One of them, which thinning will remove, has the only copies.
struct RiskTest : BrowserTest {
    RiskTest()
    {
        spacing = 86'400;
        std::vector<platform::Time> dates;
        for (int backup = 0; backup <= 30; ++backup)
            dates.push_back(date(backup));
        // Judged as of backup 30, the moment that atRisk() also uses unless `later` moves it.
        const ThinningRules rules(dates, date(30), platform::Calendar::current());
        // The search starts at 2, so that a backup before the doomed one exists for tests that
        // need it.
        while (rules.fate(key(doomed))->kind != ThinningRules::Fate::Kind::thinned)
            ++doomed;
        for (int backup = 1; backup <= 30; ++backup)
            backUp(backup, {});
    }

    /// These items are in the doomed backup alone.
    void comeAndGo(const std::vector<ChangeEntry>& arrivals, std::vector<ChangeEntry> afterwards = {})
    {
        backUp(doomed, arrivals);
        // Each arrival is removed again in the next backup. `afterwards` is a copy, so the
        // removals can be appended to the changes that the test gave.
        for (const ChangeEntry& arrival : arrivals)
            afterwards.push_back(entry(name(arrival.path), Change::removed, arrival.isDirectory));
        backUp(doomed + 1, afterwards);
    }
    // `later` is in seconds after backup 30. The names are returned in the order of the listing.
    Texts atRisk(double later = 0, std::int64_t limit = 100)
    {
        listing = browser.lastCopyAtRisk({date(30) + later, {}, limit});
        Texts names;
        for (const RiskItem& item : listing.items)
            names.push_back(name(item.change.path));
        return names;
    }

    int doomed = 2;
    RiskListing listing;
};

TEST_F(RiskTest, ListsOnlyDocumentsThatAreReallyGone)
{
    write("back.txt");
    write("Work/Tool/package.json");
    write(".kept/stashed.txt");
    comeAndGo({added("lost.txt"), entry("Essay.rtfd", Change::added, true), added("back.txt"), added(".hidden.txt"),
                  added("object.o"), entry("Folder", Change::added, true), added("Other.rtfd/inside.txt"),
                  added("Work/Tool/readme.txt"), added("renamed.txt"), added("stashed.txt"), added("trashed.txt")},
        {moved("renamed.txt", "new name.txt"), moved("stashed.txt", ".kept/stashed.txt"),
            moved("trashed.txt", ".Trash/trashed.txt"), removed("in the first backup.txt")});

    // A move to the trash doesn't save trashed.txt, while renamed.txt is left out because of its
    // move, although nothing was written under the new name.
    EXPECT_THAT(atRisk(), ElementsAre("Essay.rtfd", "lost.txt", "trashed.txt"));
    EXPECT_EQ(listing.items[1].change.olderBackup->id, key(doomed));
    EXPECT_EQ(listing.items[1].change.backupID, key(doomed + 1));
    EXPECT_FALSE(listing.isPartial);
    // A limit of -1 lists nothing but still counts the three documents in `more`.
    EXPECT_THAT(atRisk(0, -1), IsEmpty());
    EXPECT_EQ(listing.more, 3);
}

TEST_F(RiskTest, LooksForADocumentWhereItsFolderIsNow)
{
    write("New/back.txt");
    // The folder goes from Old to Work and, in backup 30, to New. So Old/back.txt is looked for as
    // New/back.txt, which exists, and is not listed.
    comeAndGo({added("Old/back.txt"), added("Old/lost.txt"), added("Old/late.txt")}, {moved("Old", "Work", true)});
    backUp(30, {moved("Work", "New", true)});
    EXPECT_THAT(atRisk(), ElementsAre("Old/late.txt", "Old/lost.txt"));
    write("New/late.txt");
    EXPECT_THAT(atRisk(), ElementsAre("Old/lost.txt")); // a restored document leaves the list at once
}

TEST_F(RiskTest, ListsADocumentThatCameWithAReplacedFolder)
{
    backUp(doomed - 1, {added("Letters/a.txt")});
    backUp(doomed, {replaced("Letters")});
    backUp(doomed + 1, {removed("Letters/a.txt")});
    ASSERT_THAT(atRisk(), ElementsAre("Letters/a.txt"));
    EXPECT_EQ(listing.items[0].risk.heldBy.size(), 1u); // the older folder's file may be another one
}

TEST_F(RiskTest, ReusesItsAnswerForTenMinutesWithoutNews)
{
    // Brings the clock from backup 30 to the next full hour: if its key is 600 seconds past one,
    // this is 3'000.
    const double fullHour = 3'600 - static_cast<double>(key(30) % 3'600);
    comeAndGo({added("a.txt"), added("b.txt"), added("c.txt"), added("d.txt")});
    for (const char* file : {"a.txt", "b.txt", "c.txt"})
        write(file);
    EXPECT_EQ(atRisk(fullHour).size(), 1u);
    platform::files::remove(path("a.txt"));
    // a.txt is gone by now, but the answer is one second short of ten minutes old and is used
    // again.
    EXPECT_EQ(atRisk(fullHour + 599).size(), 1u);
    EXPECT_EQ(atRisk(fullHour + 600).size(), 2u);
    platform::files::remove(path("b.txt"));
    EXPECT_EQ(atRisk(fullHour + 599).size(), 3u); // the clock was set back
    platform::files::remove(path("c.txt"));
    backUp(30, {});
    // The clock is the same as in the last question. Only the new backup makes the browser look
    // again and miss c.txt.
    EXPECT_EQ(atRisk(fullHour + 599).size(), 4u);
    write("d.txt");
    EXPECT_EQ(atRisk(fullHour + 599).size(), 3u); // a restored document leaves the list at once
}

TEST_F(RiskTest, ListsAPlaceholderWhoseContentsLeftTheBackups)
{
    comeAndGo({added("cloud.txt")});
    PlaceholderScan::Result scan;
    scan.isPartial = true;
    for (const char* file : {"cloud.txt", "never backed up.txt"}) {
        write(file);
        // The file is there by name, but the flag says that its contents are not on the disk, so
        // it can't count as a copy.
        platform::files::setFlags(path(file), platform::files::datalessFlag);
        scan.placeholders.push_back({.path = path(file), .mtime = {}});
    }
    browser.placeholders = [scan] { return scan; };
    // The other placeholder was in no backup, so no backup can lose its contents.
    EXPECT_THAT(atRisk(), ElementsAre("cloud.txt"));
    EXPECT_TRUE(listing.items.at(0).risk.isOnlyInCloud());
    EXPECT_TRUE(listing.isPartial);
}

TEST_F(RiskTest, ExaminesTwoThousandCandidates)
{
    comeAndGo(many("a", 2'001));
    atRisk(0, 5'000);
    // The limit of 5'000 leaves room for all 2'001, so it is the examination that stops at 2'000
    // and makes the listing partial.
    EXPECT_EQ(listing.items.size(), 2'000u);
    EXPECT_EQ(listing.items.back().change.path, path("a2999.txt"));
    EXPECT_TRUE(listing.isPartial);
}

TEST_F(RiskTest, NeedsTheListOfOneDestination)
{
    browser.destinationsWithBackups = [] { return 2; };
    comeAndGo({added("a.txt")});
    EXPECT_THAT(atRisk(), IsEmpty());
    EXPECT_TRUE(listing.severalDestinations);
    // Without a backup list that reason alone is given, although there are still two destinations.
    listed.setValue({});
    atRisk();
    EXPECT_TRUE(listing.noBackupList);
    EXPECT_FALSE(listing.severalDestinations);
}

} // namespace
} // namespace corvane
