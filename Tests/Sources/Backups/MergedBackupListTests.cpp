/*
 * Exercises the merging of several destinations' backup lists into one list of points, with and
 * without remembered tags. Each test builds a list from made-up destinations, tags and a fixed
 * present time, then compares a short text of its points. Without tags the live lists are used as
 * they come. With tags, accepted backups can stand in for a list that is held, empty or missing,
 * until the destination has been gone for a day.
 */
#include "Sources/Backups/MergedBackupList.h"

#include <gtest/gtest.h>

#include <string>
#include <vector>

using namespace corvane;
using platform::Time;
using State = MergedBackupList::State;

namespace {

constexpr Time now{1'000'000};

TMDestination listing(std::string id, std::vector<Time> dates, std::optional<std::string> name = std::nullopt)
{
    TMDestination destination;
    destination.id = std::move(id);
    destination.volumeName = std::move(name);
    destination.backupDates = std::move(dates);
    return destination;
}

/// The points in short: "A100 B200*", a star for held ones.
std::string shown(const MergedBackupList& list)
{
    std::string text;
    for (const MergedBackupList::Point& point : list.points)
        text += (text.empty() ? "" : " ") + point.destinationID + std::to_string(point.key()) + (point.held ? "*" : "");
    return text;
}

// Tags of a destination whose accepted and tagged backups are the same. The list is copied first
// and moved last; the other way round, accepted would be left with a moved-from vector.
DestinationTags tagsOf(std::string id, std::vector<std::int64_t> accepted)
{
    DestinationTags tags;
    tags.destinations[id] = {id, {0}, std::nullopt, std::nullopt};
    tags.accepted[id] = accepted;
    tags.tagged[id] = std::move(accepted);
    return tags;
}

TEST(MergedBackupList, WithoutTagsOneDestinationStandsAsItIs)
{
    // Not even sorted.
    MergedBackupList list =
        MergedBackupList::build({listing("A", {{300}, {100}}), listing("B", {})}, std::nullopt, now);
    EXPECT_EQ(shown(list), "A300 A100");
    EXPECT_FALSE(list.isMerged || list.hasTags);
    EXPECT_EQ(list.destinations[0].state, State::added);
    EXPECT_EQ(list.destinations[1].state, State::empty);
    EXPECT_EQ(list.destinationSummary(), std::nullopt);
    // Without tags nothing counts as forgotten, not even an unknown id. Once there are tags, an
    // unknown id does.
    EXPECT_FALSE(list.isForgotten("C"));

    list = MergedBackupList::build(
        {listing("A", {{100}}), listing("A", {{200}}), listing("A", {{200}})}, std::nullopt, now);
    EXPECT_EQ(shown(list), "A200") << "the entry with the latest backup";
    // The count covers all three entries, though only one of them supplies the points.
    EXPECT_EQ(list.destinationCount, 3);
    EXPECT_EQ(MergedBackupList::build({}, std::nullopt, now), MergedBackupList());
}

TEST(MergedBackupList, BackupsWithinTwoSecondsAreOne)
{
    const MergedBackupList list = MergedBackupList::build(
        {listing("B", {{102.9}, {204}}), listing("A", {{100}, {201}, {206.5}, {207}})}, std::nullopt, now);
    // Whole seconds are compared, and a point is dropped if it is at most 2 after the last one
    // kept. So 102.9 counts as 102 and falls to 100, and 206.5 counts as 206 and falls to 204. But
    // 207 is 3 after 204 and stays, although it is close to the dropped 206.
    EXPECT_EQ(shown(list), "A100 A201 B204 A207") << "each is compared with the last one kept";
    EXPECT_TRUE(list.isMerged);
    EXPECT_EQ(list.destinationCount, 2);
    // The same tolerance applies to looking up a key: 209 is 2 from 207, while 210 is 3 away and
    // finds nothing.
    EXPECT_EQ(list.destinationOf(209), "A");
    EXPECT_EQ(list.destinationOf(210), std::nullopt);
    EXPECT_EQ(MergedBackupList::keys(list.points), (std::vector<std::int64_t>{100, 201, 204, 207}));

    const MergedBackupList folded =
        MergedBackupList::build({listing("A", {{1000}, {2000}}), listing("B", {{1001}})}, std::nullopt, now);
    EXPECT_EQ(shown(folded), "A1000 A2000");
    // B's only backup was folded into A's point at 1000, so B no longer counts.
    EXPECT_EQ(folded.destinationCount, 1);
}

TEST(MergedBackupList, ADestinationMovesWhenItListsANewerBackup)
{
    const auto stateOf = [](std::vector<Time> dates, const DestinationTags& tags) {
        return MergedBackupList::build({listing("A", std::move(dates))}, tags, now).destinations.front().state;
    };
    // 200.9 has the key 200, which is already accepted, so nothing is newer. 201 is newer by one
    // key, and the two seconds' tolerance does not apply here.
    EXPECT_EQ(stateOf({{100}, {200.9}}, tagsOf("A", {100, 200})), State::notMoving);
    EXPECT_EQ(stateOf({{100}, {201}}, tagsOf("A", {100, 200})), State::moving);
    // Known tags with no accepted backup make any listed one newer, whereas a destination without
    // tags has just been added.
    EXPECT_EQ(stateOf({{100}}, tagsOf("A", {})), State::moving);
    EXPECT_EQ(stateOf({{100}}, DestinationTags()), State::added);
    EXPECT_EQ(stateOf({}, tagsOf("A", {100})), State::empty);
}

TEST(MergedBackupList, AcceptedBackupsStandInForAListThatIsHeldEmptyOrGone)
{
    DestinationTags tags = tagsOf("A", {100, 200});
    tags.destinations["A"].heldSince = Time{900};
    MergedBackupList list = MergedBackupList::build({listing("A", {{150}}), listing("B", {{201}})}, tags, now);
    // A is held, so its accepted 100 and 200 replace the listed 150. The held 200 lies within two
    // seconds of B's live 201 and gives way to it, although it is the earlier of the two.
    EXPECT_EQ(shown(list), "A100* B201") << "a live point of the same backup comes first";
    EXPECT_TRUE(list.destinations[0].held);
    EXPECT_EQ(list.destinations[0].heldSince, Time{900});
    EXPECT_EQ(list.destinations[0].currentDates, std::vector<Time>{{150}});
    // Each part gives the id, the presence, whether it is held, and the first and last key shown.
    // A ends at 100 because its 200 went to B.
    EXPECT_EQ(list.destinationSummary(), "A:present:true:100:100,B:present:false:201:201");

    tags.destinations["A"].heldSince = std::nullopt;
    EXPECT_EQ(shown(MergedBackupList::build({listing("A", {{150}})}, tags, now)), "A150");
    list = MergedBackupList::build({listing("A", {})}, tags, now);
    EXPECT_EQ(shown(list), "A100* A200*");
    EXPECT_EQ(list.destinationSummary(), "A:empty:true:100:200");

    // With nothing but tagged backups, the destination is still shown from them, but heldKeys
    // stays empty.
    DestinationTags onlyTagged;
    onlyTagged.tagged["A"] = {100};
    list = MergedBackupList::build({}, onlyTagged, now);
    EXPECT_EQ(shown(list), "A100*");
    EXPECT_EQ(list.destinations[0].state, State::missing);
    EXPECT_TRUE(list.destinations[0].heldKeys.empty());
}

TEST(MergedBackupList, ADestinationGoneForADayIsForgotten)
{
    DestinationTags tags = tagsOf("A", {100});
    // One second short of a day, so the backups are still held. At exactly 86400 s the destination
    // is removed.
    tags.destinations["A"].missingSince = now - 86399;
    MergedBackupList list = MergedBackupList::build({listing("B", {{500}})}, tags, now);
    EXPECT_EQ(shown(list), "A100* B500");
    EXPECT_FALSE(list.isForgotten("A"));

    tags.destinations["A"].missingSince = now - 86400;
    list = MergedBackupList::build({listing("B", {{500}})}, tags, now);
    EXPECT_EQ(shown(list), "B500");
    // The removed destination stays in the list after the listed ones, without points.
    // presentDestinations then leaves it out.
    EXPECT_EQ(list.destinations[1].state, State::removed);
    EXPECT_TRUE(list.isForgotten("A"));
    EXPECT_TRUE(list.isForgotten("C"));
    EXPECT_FALSE(list.isForgotten("B"));
    // An empty id names no destination and must not count as a forgotten one.
    EXPECT_FALSE(list.isForgotten(""));
    EXPECT_EQ(list.destinationSummary(), "B:present:false:500:500");
    EXPECT_EQ(shown(list.presentDestinations(std::nullopt, now)), "B500");
    EXPECT_EQ(list.presentDestinations(std::nullopt, now).destinations.size(), 1);
}

TEST(MergedBackupList, EntriesOfOneDestinationAreJoined)
{
    const MergedBackupList list = MergedBackupList::build(
        {listing("A", {{300}, {100}}), listing("B", {{900}}), listing("A", {{200}, {300}}, "Disk")}, DestinationTags(),
        now);
    ASSERT_EQ(list.destinations.size(), 2);
    EXPECT_EQ(list.destinations[0].currentDates, (std::vector<Time>{{100}, {200}, {300}}));
    EXPECT_EQ(list.destinations[0].volumeName, "Disk");
}

TEST(MergedBackupList, ShortTagsNameDestinationsInTheLog)
{
    // The expected tags are literals, so any change in how they are made shows up here, where it
    // would otherwise quietly alter the names in logs. An empty id gets a tag too.
    EXPECT_EQ(MergedBackupList::shortTag("abc"), "e90b");
    EXPECT_EQ(MergedBackupList::shortTag(""), "9dc5");
}

} // namespace
