/*
 * Checks how FindInBackupsHint::make turns the listed backup times, the backups known to the index
 * and the current time into a hint about gaps in the index. The helper writes the known backups as
 * a short string and fills in the remaining facts, so each test varies just what it is about. The
 * last test builds the facts by hand, because there the index's backups are absent altogether, not
 * merely empty.
 */
#include "Sources/Browse/FindInBackupsHint.h"

#include <gtest/gtest.h>

using namespace corvane;
using platform::Time;

namespace {

/// Listed are backups 9 to 14; "12 14" are those that the index knows, "11i" lies inside a stretch, "12p" is known in
/// part, "13t" was thinned.
FindInBackupsHint hint(const std::string& known, double now = 1e6, std::size_t results = 1)
{
    FindInBackupsHint::Facts facts;
    facts.backups.emplace();
    // Reads a number, then the character after it as the mark, then skips to the next space. For
    // "14 12t" the first round gives key 14 with a blank mark, the second key 12 with 't'.
    for (std::size_t at = 0; at < known.size();) {
        std::size_t digits = 0;
        BrowseBackup backup = BrowseBackup::forKey(std::stoll(known.substr(at), &digits), BackupTrust::exact);
        at += digits;
        const char mark = at < known.size() ? known[at] : ' ';
        if (mark == 'i') {
            backup.trust = BackupTrust::unknown;
            backup.listedWith = SpanningSet();
        }
        if (mark == 'p')
            backup.trust = BackupTrust::partial;
        backup.isThinned = mark == 't';
        facts.backups->push_back(backup);
        at = known.find(' ', at) == known.npos ? known.size() : known.find(' ', at) + 1;
    }
    // Keys are whole seconds while listed times carry a fraction, so 12.5 has to match key 12.
    for (int key = 14; key >= 9; --key)
        facts.listed.push_back({key + 0.5});
    facts.listed.push_back({9.1}); // within the same second
    facts.now = {now};
    facts.results = results;
    facts.fillsInByItself = true;
    facts.recentWindow = 100;
    return FindInBackupsHint::make(facts);
}

} // namespace

TEST(FindInBackupsHint, TellsTheFirstRunOfMissingBackups)
{
    // Missing are 13, 11 and 10; 9 is the oldest and does not count. The run told is the older
    // one, 10.5 to 11.5, and 13 shows only as missingAfterGap.
    const FindInBackupsHint gaps = hint("14 12");
    EXPECT_TRUE(gaps.indexIsPartial);
    EXPECT_EQ(gaps.emphasis, FindInBackupsHint::Emphasis::prominent);
    EXPECT_EQ(gaps.indexStart, Time{12});
    EXPECT_EQ(gaps.backupsStart, Time{9.1});
    EXPECT_EQ(gaps.missingSince, Time{10.5});
    EXPECT_EQ(gaps.missingUntil, Time{11.5});
    EXPECT_TRUE(gaps.missingAfterGap);
    EXPECT_FALSE(gaps.onlyRecentMissing);
    EXPECT_FALSE(gaps.indexReachesOldest);
    EXPECT_FALSE(gaps.olderPartly);

    EXPECT_TRUE(hint("14 10p").olderPartly);
    // A thinned 12 does not end the run, which now reaches up to 13.5.
    EXPECT_EQ(hint("14 12t").missingUntil, Time{13.5});
}

TEST(FindInBackupsHint, IsQuietWhenNothingIsMissing)
{
    // Neither the oldest backup nor one that is newer than the index is missing.
    const FindInBackupsHint complete = hint("13 12 11 10");
    EXPECT_FALSE(complete.indexIsPartial);
    EXPECT_TRUE(complete.indexReachesOldest);
    EXPECT_EQ(complete.emphasis, FindInBackupsHint::Emphasis::quiet);
    EXPECT_EQ(hint("13 12 11 10", 1e6, 0).emphasis, FindInBackupsHint::Emphasis::prominent);
}

TEST(FindInBackupsHint, TellsRecentBackupsAndThoseOfAStretchApart)
{
    // Only 11.5 is missing. With a window of 100 seconds it is recent until 111.5, so 111 and 112
    // lie on either side of the limit.
    EXPECT_TRUE(hint("14 13 12 10", 111).recentAddedByItself);
    EXPECT_FALSE(hint("14 13 12 10", 112).onlyRecentMissing);

    const FindInBackupsHint stretch = hint("14 13 12i 11i 10");
    EXPECT_TRUE(stretch.indexIsPartial);
    EXPECT_EQ(stretch.missingSince, std::nullopt);
    // Backups inside a stretch are told apart from missing ones, oldest first.
    ASSERT_EQ(stretch.innerBackups.size(), 2u);
    EXPECT_EQ(stretch.innerBackups.front().id, 11);
}

TEST(FindInBackupsHint, KnowsTheBackupsAlsoWithoutTheIndex)
{
    FindInBackupsHint::Facts facts;
    facts.listed = {{20}, {10}};
    facts.results = 3;
    const FindInBackupsHint hint = FindInBackupsHint::make(facts);
    EXPECT_TRUE(hint.indexIsPartial);
    EXPECT_EQ(hint.emphasis, FindInBackupsHint::Emphasis::prominent);
    EXPECT_EQ(hint.backupsStart, Time{10});
    EXPECT_EQ(hint.indexStart, std::nullopt);
    EXPECT_EQ(hint.missingSince, std::nullopt);
}
