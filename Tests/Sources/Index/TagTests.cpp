/*
 * Checks how the index store remembers which destination a listed backup belongs to and whether a
 * run has accepted that backup. The tests feed merged backup lists, change sets and single changes
 * into a store, then read back two views of the result: the listed backups and the destination
 * rows. storeDestinationTags has to come first, because it makes the tables and the loading calls
 * give nothing until they exist. Later steps of a test build on the rows that earlier ones left,
 * so their order matters.
 */
#include "Tests/Sources/Index/IndexTest.h"

namespace corvane {

using platform::Time;
using testing::ElementsAre;
using testing::IsEmpty;
using testing::Pair;
using Kind = DestinationTagChange::Kind;
using State = MergedBackupList::State;

struct TagTest : IndexTest {
    ChangeIndexStore store{file};

    static MergedBackupList::Destination destination(
        const char* id, std::vector<Time> dates, State state = State::notMoving)
    {
        MergedBackupList::Destination made;
        made.id = id;
        made.state = state;
        made.currentDates = std::move(dates);
        return made;
    }
    static MergedBackupList list(std::vector<MergedBackupList::Destination> destinations)
    {
        MergedBackupList made;
        made.destinations = std::move(destinations);
        return made;
    }
    // Gives key and destination, with "+" behind the destination of an accepted backup. value()
    // throws while the tables don't exist, so storeDestinationTags has to run before this.
    std::vector<std::pair<std::int64_t, std::string>> listed()
    {
        std::vector<std::pair<std::int64_t, std::string>> rows;
        const std::vector<ListedBackup> backups = store.listedBackups().value();
        for (const ListedBackup& backup : backups)
            rows.emplace_back(backup.key, backup.destination + (backup.accepted ? "+" : ""));
        return rows;
    }
};

TEST_F(TagTest, TablesAreLookedForOnceAMinute)
{
    // A second store on the same file, so that the tables can appear without the first store
    // knowing of it.
    ChangeIndexStore other(file);
    EXPECT_FALSE(store.checkTagTables({1000}));
    EXPECT_EQ(store.loadDestinationTags(), std::nullopt);
    EXPECT_EQ(store.listedBackups(), std::nullopt);
    store.forgetTagTablesCheck();
    EXPECT_FALSE(store.checkTagTables({1000}));
    EXPECT_TRUE(other.storeDestinationTags({}, {1000}));
    EXPECT_TRUE(other.tagTablesSeen());
    // The look at 1000 is 59.9 seconds old, so its answer still stands although the tables exist
    // by now. At 60 seconds the store looks again.
    EXPECT_FALSE(store.checkTagTables({1059.9}));
    // Lets one lookup fail. The failure doesn't count as a look, otherwise the second call at 1060
    // would repeat the old answer instead of finding the tables.
    store.faults.tagLookups = 1;
    EXPECT_THROW(store.checkTagTables({1060}), ChangeIndexStore::StoreError);
    EXPECT_TRUE(store.checkTagTables({1060}));
    EXPECT_FALSE(store.storeDestinationTags({}, {1000}));

    ChangeIndexStore early(folder / "early");
    EXPECT_FALSE(early.checkTagTables({1000}));
    ChangeIndexStore(folder / "early").storeDestinationTags({}, {1000});
    EXPECT_TRUE(early.checkTagTables({999})); // the clock went back
}

TEST_F(TagTest, BeginWithWhatTheChangeSetsTell)
{
    store.replaceSet(set(100, 200), {});
    store.replaceSet(set(200, 300), {});
    // 100 goes to the near 101 of a, and 200 to the 204 of b. 300 is 2.9 from b's 302.9 but 5 from
    // a's 305, so b gets it. The backups of b are then the accepted ones, although a has the
    // latest of all at 500. Keys lose their fraction: 302.9 becomes 302.
    const MergedBackupList merged = list(
        {destination("empty", {}), destination("a", {{101}, {305}, {500}}), destination("b", {{204}, {302.9}, {400}})});
    EXPECT_TRUE(store.storeDestinationTags(merged, {1000}));
    EXPECT_THAT(listed(),
        ElementsAre(Pair(100, "a"), Pair(200, "b"), Pair(204, "b+"), Pair(300, "b"), Pair(302, "b+"), Pair(400, "b+")));
    const DestinationTags tags = store.loadDestinationTags().value();
    EXPECT_THAT(tags.accepted, ElementsAre(Pair("b", ElementsAre(204, 302, 400))));
    EXPECT_THAT(tags.tagged, ElementsAre(Pair("a", ElementsAre(100)), Pair("b", ElementsAre(200, 204, 300, 302, 400))));
    // The destination without backups gets no row.
    EXPECT_EQ(tags.destinations.size(), 2u);
    EXPECT_EQ(tags.destinations.at("a"), (DestinationTags::Row{"a", {1000}, std::nullopt, std::nullopt}));
}

TEST_F(TagTest, WithoutSetsTheLatestBackupDecidesAndWithoutBackupsNothing)
{
    // Both a and b hold the latest backup, 9, and a wins as the first in the list. The backups 2
    // and 3 belong to the others and aren't listed.
    store.storeDestinationTags(
        list({destination("a", {{1}, {9}}), destination("b", {{2}, {9}}), destination("c", {{3}})}), {5});
    EXPECT_THAT(listed(), ElementsAre(Pair(1, "a+"), Pair(9, "a+")));
    ChangeIndexStore other(":memory:");
    other.replaceSet(set(1, 2), {});
    other.storeDestinationTags(list({destination("a", {})}), {5});
    EXPECT_EQ(other.loadDestinationTags(), DestinationTags());
}

TEST_F(TagTest, ChangesFollowTheStatesOfDestinations)
{
    // "here" is present, "gone" has been missing since 2, and "new" has no row at all.
    const std::map<std::string, DestinationTags::Row> rows = {
        {"here", {"here", {1}, std::nullopt, std::nullopt}}, {"gone", {"gone", {1}, Time{2}, std::nullopt}}};
    const auto changes = [&](const char* id, State state) {
        return destinationTagChanges({destination(id, {}, state)}, {9}, rows);
    };
    EXPECT_THAT(changes("here", State::added), ElementsAre(DestinationTagChange{Kind::firstSeen, "here", {9}}));
    EXPECT_THAT(changes("here", State::missing), ElementsAre(DestinationTagChange{Kind::missing, "here", {9}}));
    EXPECT_THAT(changes("new", State::missing), ElementsAre(DestinationTagChange{Kind::missing, "new", {9}}));
    EXPECT_THAT(changes("gone", State::missing), IsEmpty());
    EXPECT_THAT(changes("gone", State::removed), IsEmpty());
    // These states end a known absence but say nothing about a destination that is present or has
    // no row.
    for (const State state : {State::moving, State::notMoving, State::empty}) {
        EXPECT_THAT(changes("gone", state), ElementsAre(DestinationTagChange{Kind::back, "gone", {}}));
        EXPECT_THAT(changes("here", state), IsEmpty());
        EXPECT_THAT(changes("new", state), IsEmpty());
    }

    store.storeDestinationTags({}, {0});
    // The second firstSeen doesn't replace the time 1. A missing destination without a row gets
    // one, with 5 as both of its times, whereas held makes no row for "none".
    store.applyDestinationTagChanges({{Kind::firstSeen, "a", {1}}, {Kind::firstSeen, "a", {2}},
        {Kind::missing, "a", {3}}, {Kind::held, "a", {4}}, {Kind::missing, "b", {5}}, {Kind::held, "none", {6}}});
    auto found = store.loadDestinationTags()->destinations;
    EXPECT_EQ(found.size(), 2u);
    EXPECT_EQ(found["a"], (DestinationTags::Row{"a", {1}, Time{3}, Time{4}}));
    EXPECT_EQ(found["b"], (DestinationTags::Row{"b", {5}, Time{5}, std::nullopt}));
    store.applyDestinationTagChanges({{Kind::back, "a", {}}, {Kind::released, "a", {}}});
    EXPECT_EQ(
        store.loadDestinationTags()->destinations["a"], (DestinationTags::Row{"a", {1}, std::nullopt, std::nullopt}));
}

TEST_F(TagTest, AnAcceptedRunForgetsWhatNothingNeeds)
{
    store.storeDestinationTags({}, {0});
    store.replaceSet(set(10, 20), {});
    // 20.9 is stored as 20. The entry for 40, whose flag is true, is left out here but stored by
    // acceptRun below.
    store.tagListed({{{10}, "a", false}, {{20.9}, "a", false}, {{30}, "a", false}, {{40}, "b", true}});
    EXPECT_THAT(listed(), ElementsAre(Pair(10, "a"), Pair(20, "a"), Pair(30, "a")));
    // Accepting 30 adds the mark but keeps the destination a. Tagging it again with c does the
    // reverse: the destination changes and the mark stays.
    store.acceptRun({{{30}, "b", false}, {{40}, "b", true}}, {0}, {});
    EXPECT_THAT(listed(), ElementsAre(Pair(10, "a"), Pair(20, "a"), Pair(30, "a+"), Pair(40, "b+")));
    store.tagListed({{{30}, "c", false}});
    EXPECT_EQ(listed()[2].second, "c+");

    store.applyDestinationTagChanges({{Kind::missing, "long", {100}}, {Kind::missing, "lately", {101}},
        {Kind::missing, "a", {1}}, {Kind::firstSeen, "d", {1}}});
    store.recordOldestBackup(
        {}, {{"long", BackupSpan::Known({1}, Time{1}, {})}, {"d", BackupSpan::Known({1}, Time{1}, {})}});
    // Two backups go, 30 and 40: they are neither in this run nor an end of the set from 10 to 20.
    // One destination goes, "long", missing since 100 with the limit at 100, and its oldest backup
    // check goes with it. "lately", "a" and "d" stay.
    EXPECT_EQ(store.acceptRun({{{50}, "d", false}}, {100}, {"long"}), (ChangeIndexStore::Forgotten{2, 1}));
    EXPECT_THAT(listed(), ElementsAre(Pair(10, "a"), Pair(20, "a"), Pair(50, "d+")));
    EXPECT_EQ(store.loadDestinationTags()->destinations.size(), 3u);
    EXPECT_EQ(store.oldestBackupChecks().size(), 1u);
}

} // namespace corvane
