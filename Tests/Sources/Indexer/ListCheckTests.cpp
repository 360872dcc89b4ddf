/*
 * Checks when the indexer refuses a backup list, and how chains of sets are matched to the listed
 * backups. chain() makes sets that join end to end from a few keys, and the tests then leave keys
 * out of the list or add others. The keys are seconds, chosen to fall just inside or just outside
 * the limits of 2 and 24 hours.
 */
#include "Sources/Indexer/SetChains.h"
#include "Tests/Sources/Indexer/IndexerTest.h"

#include <gmock/gmock.h>

namespace corvane {
namespace {

using Keys = ChangeIndexer::Keys;
using testing::ElementsAre;
using testing::IsEmpty;
using testing::Pair;

/// Sets from each of these keys to the next.
std::vector<ChangeSetRecord> chain(const Keys& keys)
{
    // Each set starts where the one before ends, so n keys give n - 1 sets, with the ids from 1
    // on. No key or a single one gives no set.
    std::vector<ChangeSetRecord> sets;
    for (std::size_t index = 1; index < keys.size(); ++index) {
        ChangeSetRecord& set = sets.emplace_back();
        set.olderKey = keys[index - 1];
        set.newerKey = keys[index];
        set.status = ChangeSetRecord::Status::complete;
        set.method = ChangeSetRecord::Method::journal;
        set.id = static_cast<std::int64_t>(index);
    }
    return sets;
}

TEST(ListChecks, RefuseWhatThinningDoesNotExplain)
{
    // With 200'000 as the newest, the last 24 h begin at 113'600. So 100'000 may be missing, while
    // 117'200 and 124'401 need a listed backup at most 7'200 s before them. 117'200 is exactly
    // 7'200 after 110'000 and passes; 124'401 is 7'201 after 117'200 and is refused.
    const Keys spread{100'000, 110'000, 117'200, 124'401, 200'000};
    // The steps of 10'000 s are longer than 2 h, so no listed neighbour explains a missing key.
    // The five keys make four sets, and the messages count the newer key of each: hence "of the
    // 4", even where all five are missing.
    const Keys recent{200'000, 210'000, 220'000, 230'000, 240'000};
    const std::string most = " backups from the last 24 h are missing from the backup list";
    const std::string single =
        "1 backup(s) from the last 24 h are missing from the backup list, not within 2 h after a listed one";
    const std::string early = "the backup list ends before the newest indexed backup";
    struct Case {
        const char* name;
        Keys indexed, listed;
        std::optional<ListRefusal> expected;
    };
    // In the expected refusals the last flag goes with a list that ends too early. The one before
    // it is set only where most are missing and the list has none of the indexed backups.
    const Case cases[] = {
        {"all there", spread, spread, std::nullopt},
        {"nothing indexed", {}, {}, std::nullopt},
        {"nothing listed", spread, {}, {{"the backup list is empty"}}},
        {"ends early", spread, {100'000, 110'000}, {{early, false, true}}},
        {"ends early, with others", spread, {5, 150'000},
            {{early + " and has none of the indexed backups", false, true}}},
        {"much later", spread, {300'000}, std::nullopt},
        {"one not 2 h after another", spread, {100'000, 110'000, 117'200, 200'000}, {{single}}},
        {"one just 2 h after another", spread, {100'000, 110'000, 124'401, 200'000}, std::nullopt},
        {"one a day old", spread, {110'000, 117'200, 124'401, 200'000}, std::nullopt},
        {"most", recent, {200'000, 240'000}, {{"3 of the 4" + most}}},
        {"all, with others", recent, {240'001},
            {{"4 of the 4" + most + ", which has none of the indexed backups", true, false}}},
    };
    for (const Case& one : cases)
        EXPECT_EQ(ChangeIndexer::refusal(chain(one.indexed), one.listed), one.expected) << one.name;
}

TEST(ListChecks, JudgeEachDestinationByItself)
{
    // Only 103'000 is missing from withoutWork. In one common list it would pass, being 1'000 s
    // after 102'000. That one belongs to "home", though, and the list of "work" ends at 101'000,
    // before its newest indexed backup.
    const Keys indexed{100'000, 101'000, 102'000, 103'000, 104'000};
    const ChangeIndexer::DestinationOfKey owners{
        {100'000, "home"}, {101'000, "work"}, {102'000, "home"}, {103'000, "work"}, {104'000, "home"}};
    const std::set<std::string> both{"home", "work"};
    const Keys withoutWork{100'000, 101'000, 102'000, 104'000};
    const auto refusals = ChangeIndexer::destinationRefusals(chain(indexed), withoutWork, owners, owners, both);
    EXPECT_THAT(refusals,
        ElementsAre(Pair("work", ListRefusal{platform::concat("destination ", MergedBackupList::shortTag("work"),
                                                 ": the backup list ends before its newest indexed backup"),
                                     false, true})));
    // The last argument picks the destinations to judge: with "home" alone, the gap in "work"
    // gives no refusal.
    EXPECT_THAT(ChangeIndexer::destinationRefusals(chain(indexed), withoutWork, owners, owners, {"home"}), IsEmpty());
    EXPECT_THAT(
        ChangeIndexer::destinationRefusals(chain(indexed), {100'000, 104'000}, owners, owners, {"work"}), IsEmpty())
        << "it lists nothing at all";
}

SetsByNewer byNewer(const std::vector<ChangeSetRecord>& sets)
{
    SetsByNewer map;
    for (const ChangeSetRecord& set : sets)
        map.emplace(set.newerKey, set);
    return map;
}

TEST(SetChains, FindSetsThatSpanListedBackups)
{
    // 20 is not listed, but no listed backup lies between 10 and 30 either, so there is nothing to
    // split.
    EXPECT_THAT(spanningSegments(byNewer(chain({10, 20, 30})), {10, 30}), IsEmpty());
    // 15 cuts the first set and 20 is not listed, so both sets are needed to get from the listed
    // 10 to the listed 30.
    const auto joined = spanningSegments(byNewer(chain({10, 20, 30})), {10, 15, 30});
    ASSERT_EQ(joined.size(), 1);
    EXPECT_EQ(joined[0].pieces.size(), 2);
    EXPECT_THAT(joined[0].inner, ElementsAre(15));
    // One set is enough for a segment if a listed backup lies inside it.
    const auto single = spanningSegments(byNewer(chain({10, 30})), {10, 20, 30});
    ASSERT_EQ(single.size(), 1);
    EXPECT_EQ(single[0].a, 10);
    EXPECT_EQ(single[0].b, 30);
    EXPECT_THAT(spanningSegments(byNewer(chain({10, 20, 30})), {10, 15}), IsEmpty()) << "it ends nowhere";
}

TEST(SetChains, AreWholeWhenNoPieceIsMissingOrSpoilt)
{
    std::vector<ChangeSetRecord> pieces = chain({10, 20, 30});
    // The pieces cover the events 100 to 200 and 200 to 300. The upper ID of one has to be the
    // lower ID of the next.
    pieces[0].lowerID = 100;
    pieces[0].upperID = pieces[1].lowerID = 200;
    pieces[1].upperID = 300;
    pieces[0].boundary = pieces[1].boundary = ChangeSetRecord::Boundary::exact;
    const BackupPoint start = testBackup(10, 100);
    // These holes only touch the ends of the range from 100 to 300, so they spoil nothing. The
    // next one lies inside the second piece.
    EXPECT_TRUE(canSplit(pieces, start, {{90, 100}, {300, 310}}));
    EXPECT_FALSE(canSplit(pieces, start, {{250, 260}}));
    // A hole in the journal doesn't matter to a piece that was made by comparing. One such piece
    // is enough to make the merged method compare.
    pieces[1].method = ChangeSetRecord::Method::compare;
    EXPECT_TRUE(canSplit(pieces, start, {{250, 260}}));
    EXPECT_EQ(mergedMethod(pieces), ChangeSetRecord::Method::compare);
    pieces[1].id.reset();
    EXPECT_FALSE(canSplit(pieces, start, {}));
}

TEST(SetChains, TellWhatOnlyTheMergedListExplains)
{
    // 101'000 and 105'000 each come 1'000 s after a listed backup of "home", which explains them
    // in the merged list. "work" itself has only 120'000 listed, with nothing before it that could
    // explain them.
    const std::map<std::int64_t, std::string> owners{
        {100'000, "home"}, {101'000, "work"}, {104'000, "home"}, {105'000, "work"}, {120'000, "work"}};
    const auto told = mergedWalkOnly(
        chain({100'000, 101'000, 104'000, 105'000, 120'000}), {100'000, 104'000, 120'000}, owners, owners, {"work"});
    EXPECT_THAT(told, ElementsAre(Pair("work", ElementsAre(101'000, 105'000))));
}

} // namespace
} // namespace corvane
