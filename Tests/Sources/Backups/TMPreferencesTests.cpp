/*
 * Feeds property lists to the Time Machine preferences reader and checks the destinations, the
 * schedule and the file path it derives. Values of the wrong type are dropped one by one, but data
 * that is no property list, or has no dictionary at the top, is an error. The last test joins the
 * parts: it writes a preferences file, builds a merged list from it, and adds tags from an index
 * in memory whose lookups can be made to fail.
 */
#include "Sources/Backups/TimeMachine/TMPreferences.h"

#include "Platform/Foundation/PropertyList.h"
#include "Sources/Backups/MergedBackupList.h"
#include "Sources/Index/Store/ChangeIndexStore.h"
#include "Tests/Support/TestFolder.h"

#include <gtest/gtest.h>

#include <cmath>

using namespace corvane;
using platform::PropertyArray;
using platform::PropertyDictionary;
using platform::PropertyList;
using platform::Time;

namespace {

std::vector<TMDestination> parse(const PropertyDictionary& preferences)
{
    return TMPreferences::parse(PropertyList(preferences).binary(), platform::Calendar("UTC"));
}

PropertyList destination(const char* id, PropertyDictionary values = {})
{
    // Set last, so the id given here wins over one in the values.
    values["DestinationID"] = id;
    return values;
}

TEST(TMPreferences, TellOfEveryDestination)
{
    // Each list contains something unusable: SnapshotDates has a string and a NaN date,
    // DestinationUUIDs a number. Those are dropped and the dates sorted, which leaves 10 and 30.
    // ReferenceLocalSnapshotDate, by contrast, may be a string, and 00:00:07 in UTC becomes 7.
    const PropertyDictionary full{{"LastKnownVolumeName", "Backups"}, {"LastBackupActivity", Time{5}},
        {"SnapshotDates", PropertyArray{Time{30}, "2024-03-05-141502", Time{NAN}, Time{10}}},
        {"AttemptDates", PropertyArray{Time{40}}}, {"ReferenceLocalSnapshotDate", "1970-01-01-000007"},
        {"NetworkURL", "smb://nas"}, {"DestinationUUIDs", PropertyArray{"U", 3, "V"}}};
    const std::vector<TMDestination> read = parse({
        {"Destinations", PropertyArray{"no dictionary", destination("A", full), destination(""), destination("B")}},
        {"LastDestinationID", "B"},
        {"LastBackupActivity", "1970-01-01-000100"},
        {"LocalizedDiskImageVolumeName", "Image"},
    });
    // The plain string and the entry with an empty id are left out, so only A and B remain.
    ASSERT_EQ(read.size(), 2);
    const TMDestination expected{
        "A", "Backups", {{10}, {30}}, Time{5}, Time{7}, {{40}}, "smb://nas", {"U", "V"}, "Image"};
    EXPECT_EQ(read[0], expected);
    EXPECT_EQ(read[0].latestBackupDate(), Time{30});
    TMDestination bare;
    bare.id = "B";
    // B has no activity of its own but is the last destination, so it gets the top-level one:
    // 00:01:00 is 60 s. A keeps its own 5.
    bare.lastActivity = Time{60};
    EXPECT_EQ(read[1], bare);
}

TEST(TMPreferences, AreReadLeniently)
{
    EXPECT_TRUE(parse({{"Destinations", "none"}}).empty());
    const PropertyDictionary one{{"Destinations", PropertyArray{destination("A")}}, {"LastBackupActivity", Time{9}}};
    // No last destination is named, but with a single entry the activity can belong to nothing
    // else.
    EXPECT_EQ(parse(one)[0].lastActivity, Time{9}) << "the only destination";
    PropertyDictionary two = one;
    // The second entry has no id and is not returned, yet it still counts. With two entries the
    // activity can't be assigned, so A gets none.
    two["Destinations"] = PropertyArray{destination("A"), PropertyDictionary()};
    EXPECT_EQ(parse(two)[0].lastActivity, std::nullopt);

    EXPECT_THROW(TMPreferences::parse("no list"), platform::PropertyListError);
    try {
        TMPreferences::parseSchedule(PropertyList(PropertyArray()).xml());
        ADD_FAILURE();
    } catch (const TMPreferences::ParseError& error) {
        EXPECT_STREQ(error.what(), "TimeMachine preferences: top level is not a dictionary");
    }
}

TEST(TMPreferences, TellTheSchedule)
{
    const auto schedule = [](const PropertyDictionary& preferences) {
        return TMPreferences::schedule(PropertyList(preferences).xml());
    };
    EXPECT_EQ(schedule({{"AutoBackup", false}, {"AutoBackupInterval", 3600}, {"RequiresACPower", 1}}),
        (TMSchedule{false, 3600, true}));
    // A string is not taken as a switch and an interval of 0 is not accepted, so both fall back to
    // the defaults. The number 1 above does count as true.
    EXPECT_EQ(schedule({{"AutoBackup", "yes"}, {"AutoBackupInterval", 0}}), TMSchedule());
}

TEST(TMPreferences, LieWhereTheEnvironmentSays)
{
    const char* const name = TMPreferences::environmentVariable;
    // An empty variable counts as unset and gives the usual path. A leading tilde stands for the
    // home folder.
    EXPECT_EQ(TMPreferences::resolvedPath({{name, ""}}), TMPreferences::filePath());
    EXPECT_EQ(TMPreferences::resolvedPath({{name, "~/tm.plist"}}), platform::folders::home() + "/tm.plist");
    EXPECT_FALSE(TMPreferences::canRead("/nowhere"));
}

TEST(MergedBackupList, ComesFromThePreferencesAndTheIndex)
{
    const TestFolder folder;
    const std::string path = folder / "preferences.plist";
    const PropertyDictionary values{{"SnapshotDates", PropertyArray{Time{100}}}};
    platform::files::writeAtomically(
        path, PropertyList(PropertyDictionary{{"Destinations", PropertyArray{destination("A", values)}}}).binary());
    const auto read = [&](ChangeIndexStore* index, bool tolerates) {
        return MergedBackupList::fromPreferencesFile(path, index, {1000}, tolerates);
    };
    EXPECT_FALSE(read(nullptr, false).hasTags);

    const std::unique_ptr<ChangeIndexStore> index = ChangeIndexStore::inMemory();
    // Makes the next two lookups fail, one for each of the two reads below. Later reads work
    // again.
    index->faults.tagLookups = 2;
    EXPECT_FALSE(read(index.get(), true).hasTags) << "a failure, but no tags are known of";
    EXPECT_THROW(read(index.get(), false), ChangeIndexStore::StoreError);
    // Storing the tags accepts the listed backup at 100, so the next read finds nothing newer and
    // the destination is not moving.
    index->storeDestinationTags(read(nullptr, false), {1000});
    EXPECT_TRUE(read(index.get(), false).hasTags);
    EXPECT_EQ(read(index.get(), false).destinations[0].state, MergedBackupList::State::notMoving);
    index->faults.tagLookups = 1;
    // Tolerance ends once tags are known to exist: going on without them would show the list as if
    // nothing had been held or accepted.
    EXPECT_THROW(read(index.get(), true), ChangeIndexStore::StoreError) << "the tags are there, but can't be read";

    // Tolerance covers the index only; a missing preferences file is an error even so.
    EXPECT_THROW(MergedBackupList::fromPreferencesFile(folder / "gone", nullptr, {1000}, true), platform::SystemError);
}

} // namespace
