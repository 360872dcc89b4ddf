/*
 * Checks the parsers for tmutil's output: status, destinations, backup lists, snapshot dates,
 * comparisons and exclusions. Most tests build a property list or text and compare the parsed
 * result; the exclusion test runs a fake tmutil script to observe the calls. The parsers share one
 * line between leniency and failure: odd values within well-formed output are skipped, while
 * output that is no property list or has the wrong top level throws.
 */
#include "Platform/Foundation/PropertyList.h"
#include "Sources/Backups/TimeMachine/CompareParser.h"
#include "Sources/Backups/TimeMachine/TMDestinationInfo.h"
#include "Sources/Backups/TimeMachine/TMExclusions.h"
#include "Sources/Backups/TimeMachine/TMStatus.h"
#include "Sources/Backups/TimeMachine/TMUtilLists.h"
#include "Tests/Sources/Backups/Disks/FakeTools.h"

#include <gmock/gmock.h>

using namespace corvane;
using platform::Calendar;
using platform::PropertyArray;
using platform::PropertyDictionary;
using platform::PropertyList;
using platform::Time;
using testing::ElementsAre;
using testing::IsEmpty;
using testing::Pair;

namespace {

// Returns the message of a standard exception, or an empty text if nothing was thrown, so a
// missing failure shows up as a mismatch.
template <class Action>
std::string failureOf(const Action& action)
{
    try {
        action();
    } catch (const std::exception& error) {
        return error.what();
    }
    return "";
}

TEST(TMStatus, TakesWhatItKnowsAndLeavesTheRest)
{
    const PropertyList full = PropertyDictionary{
        {"Running", true},
        {"BackupPhase", "Copying"},
        {"DestinationID", "D"},
        {"DestinationMountPoint", "/Volumes/B"},
        {"DateOfStateChange", Time{1000}},
        {"FractionOfProgressBar", "0.25"},
        {"Progress", PropertyDictionary{{"Percent", 0.5}, {"bytes", 7.9}, {"files", 3}}},
    };
    // The fraction arrives as a string and is still read as a number, while 7.9 bytes are cut to
    // 7.
    const TMStatus expected{true, "Copying", "D", "/Volumes/B", Time{1000}, 0.5, 0.25, 7, 3};
    EXPECT_EQ(TMUtil::parseStatus(full.xml()), expected);
    EXPECT_EQ(TMUtil::parseStatus(full.binary()), expected);

    const PropertyList odd = PropertyDictionary{
        {"Running", "1"},
        {"BackupPhase", 5},
        {"DestinationID", PropertyArray()},
        {"DateOfStateChange", "yesterday"},
        {"FractionOfProgressBar", "abc"},
        {"Progress", "half"},
    };
    // None of these values has a usable type, and the text "1" does not count as running, so the
    // result equals a default status.
    EXPECT_EQ(TMUtil::parseStatus(odd.xml()), TMStatus());
    EXPECT_EQ(TMUtil::parseStatus(PropertyList().xml()), TMStatus());
}

TEST(TMStatus, KnowsHowFarTheWholeBackupIs)
{
    const auto progress = [](std::optional<double> percent, std::optional<double> fraction, const char* phase) {
        TMStatus status;
        status.percent = percent;
        status.fractionOfProgressBar = fraction;
        status.backupPhase = phase;
        return status.overallProgress();
    };
    // The expected 0.6 fits a bar whose last 0.8 belongs to copying: 0.2 is done before, and half
    // of 0.8 adds 0.4.
    EXPECT_DOUBLE_EQ(progress(0.5, 0.8, "Copying").value(), 0.6);
    EXPECT_EQ(progress(0.5, std::nullopt, "Finishing"), 0.5);
    // A fraction applies only to the copying phase here. Without one, the percentage is taken as
    // it is, as in the case above.
    EXPECT_EQ(progress(0.5, 0.8, "Finishing"), std::nullopt);
    // A fraction of 0, a percentage above 1 and a missing percentage each give no answer instead
    // of a misleading one.
    EXPECT_EQ(progress(0.5, 0, "Copying"), std::nullopt);
    EXPECT_EQ(progress(1.2, std::nullopt, "Copying"), std::nullopt);
    EXPECT_EQ(progress(std::nullopt, 0.8, "Copying"), std::nullopt);
}

TEST(TMDestinationInfo, IsReadAllOrNothing)
{
    const PropertyDictionary disk{{"ID", "A"}, {"Kind", "Local"}, {"MountPoint", "/Volumes/B"}, {"LastDestination", 1}};
    const PropertyDictionary share{{"ID", ""}, {"Kind", "local"}, {"Name", "N"}, {"URL", "smb://h/s"}};
    const auto read = [](PropertyList destinations) {
        return TMUtil::parseDestinationInfo(PropertyList(PropertyDictionary{{"Destinations", destinations}}).xml());
    };
    // The middle entry is a dictionary without a usable id and is skipped alone. An empty id is
    // still an id, so the share is kept.
    const std::vector<TMDestinationInfo> found = read(PropertyArray{disk, PropertyDictionary{{"ID", 5}}, share});
    ASSERT_EQ(found.size(), 2);
    EXPECT_EQ(found[0], (TMDestinationInfo{"A", {}, TMDestinationInfo::Kind{"Local"}, {}, "/Volumes/B", true}));
    EXPECT_TRUE(found[0].kind->isLocal());
    EXPECT_EQ(found[1], (TMDestinationInfo{"", "N", TMDestinationInfo::Kind{"local"}, "smb://h/s", {}, false}));
    // The comparison is exact: "local" in lower case does not count as Local.
    EXPECT_FALSE(found[1].kind->isLocal());

    // One element that is no dictionary makes the whole list unusable, so even the good disk is
    // not returned.
    EXPECT_THAT(read(PropertyArray{disk, "x"}), IsEmpty());
    EXPECT_THAT(read(disk), IsEmpty());
    EXPECT_THAT(TMUtil::parseDestinationInfo(PropertyList().xml()), IsEmpty());
}

TEST(TMUtilOutput, ThatIsNoDictionaryIsAnError)
{
    const std::string list = PropertyList(PropertyArray()).xml();
    EXPECT_EQ(failureOf([&] { TMUtil::parseStatus(list); }), "tmutil status: top level is not a dictionary");
    EXPECT_EQ(failureOf([&] { TMUtil::parseDestinationInfo(list); }),
        "tmutil destinationinfo: top level is not a dictionary");
    EXPECT_EQ(failureOf([&] { CompareParser::parse(list); }), "compare plist: top level is not a dictionary");
    // These fail earlier than the list above: they are no complete property list at all, so the
    // property list reader's own error comes through.
    for (const char* output : {"", "Backup session:\n{\n}", "<plist><dict>"}) {
        EXPECT_THROW(TMUtil::parseStatus(output), platform::PropertyListError) << output;
        EXPECT_THROW(TMExclusions::parse(output), platform::PropertyListError) << output;
    }
}

TEST(TMUtilOutput, ListsBackupsAndDatesLineByLine)
{
    // Only lines that start with a slash after trimming are paths, which drops the message. Spaces
    // within a path stay, and so does a byte that is not valid UTF-8, since file names may hold
    // one.
    EXPECT_THAT(TMUtil::parseBackupList("No machine directory\n  /Volumes/B/x y.backup\t\r\n\u2028/Volumes/\xFF\n\n"),
        ElementsAre("/Volumes/B/x y.backup", "/Volumes/\xFF"));
    EXPECT_THAT(TMUtil::parseBackupList(""), IsEmpty());

    const Calendar berlin("Europe/Berlin");
    const auto dates = [&](const char* output, bool strict) {
        return TMUtil::parseSnapshotDates(output, strict, berlin);
    };
    // A date is found even behind other text, month 13 is rejected, and the result is sorted. The
    // times are read as Berlin time, an hour ahead of UTC, so 14:15:02 becomes 13:15:02 UTC, or
    // 1709644502.
    EXPECT_THAT(dates("Snapshot dates for all disks:\n2024-03-05-141502\nx 2024-03-04-101010\n2024-13-01-000000", true),
        ElementsAre(Time{1709543410}, Time{1709644502}));
    // The heading alone means that there are no snapshots, which is no error even when strict.
    EXPECT_THAT(dates("Snapshot dates for all disks:\n", true), IsEmpty());
    EXPECT_THAT(dates("a\nb\n\nc", false), IsEmpty());
    // The blank line is not counted, hence 3. Only the strict form treats text without any date as
    // a failure; the other returns an empty list.
    EXPECT_EQ(failureOf([&] { dates("a\nb\n\nc", true); }),
        "tmutil listlocalsnapshotdates: 3 line(s) but no snapshot date parsed");
}

TEST(CompareParser, TakesTheFirstUsableItemOfAChange)
{
    const auto item = [](const char* path, PropertyList size) {
        return PropertyDictionary{{"Path", path}, {"Size", std::move(size)}};
    };
    const PropertyArray changes{
        PropertyDictionary{{"AddedItem", PropertyDictionary{{"Size", 5}}}, {"RemovedItem", item("/r", 5)}},
        PropertyDictionary{{"NewerItem", item("/n", 6)}, {"OlderItem", item("/o", 7)},
            {"Differences", PropertyArray{"size", "mtime"}}},
        PropertyDictionary{{"OlderItem", item("/o", "big")}, {"Differences", PropertyArray{"size", 1}}},
        PropertyDictionary{{"Differences", PropertyArray{"size"}}},
    };
    using Change = CompareEntry::Change;
    EXPECT_THAT(CompareParser::parse(PropertyList(PropertyDictionary{{"Changes", changes}}).xml()),
        ElementsAre(CompareEntry{Change::removed, "/r", {}, 5},
            CompareEntry{Change::changed, "/n", {"size", "mtime"}, 6},
            CompareEntry{Change::changed, "/o", {}, std::nullopt}));
    EXPECT_THAT(CompareParser::parse(PropertyList().xml()), IsEmpty());
    EXPECT_EQ(failureOf([&] {
        CompareParser::parse(PropertyList(PropertyDictionary{{"Changes", PropertyArray{"x"}}}).xml());
    }),
        "compare plist: Changes is not an array of dictionaries");
}

TEST(CompareParser, FindsTheLivePathOfAnItemInABackup)
{
    // The snapshot's folder appears twice in a row. The live path starts after both and after the
    // volume's own folder, here Data.
    const std::string backup = "/Volumes/.timemachine/X/2024-03-05-141502.backup/2024-03-05-141502.backup";
    EXPECT_EQ(CompareParser::livePath(backup + "/Data/Users/a/f.txt"), "/Users/a/f.txt");
    // Only the first such pair is cut, so a user's own folders that look the same remain in the
    // path.
    EXPECT_EQ(CompareParser::livePath(backup + "/Data/Users/a.backup/a.backup/b/c"), "/Users/a.backup/a.backup/b/c");
    EXPECT_EQ(CompareParser::livePath(backup + "/Data/"), "/");
    EXPECT_EQ(CompareParser::livePath(backup), "/");
    // These two folders have different names, so nothing is cut but the trailing slash.
    EXPECT_EQ(CompareParser::livePath("/a/x.backup/y.backup/c/d/"), "/a/x.backup/y.backup/c/d");
    EXPECT_EQ(CompareParser::livePath("/System/Volumes/Data/Users/a/"), "/Users/a");
}

TEST(TMExclusions, AsksInBatchesAboutWhatExists)
{
    const FakeTools tools;
    const TestFolder folder;
    // Neither of these is created, nor is the folder they share, so the nearest existing folder
    // above both is the test folder itself.
    std::set<std::string> paths{folder / "missing/a", folder / "missing/b"};
    // Creates each folder from the path just inserted, so that these 449 do exist.
    for (int number = 0; number < 449; ++number)
        platform::files::createFolders(*paths.insert(folder / std::to_string(number)).first);
    // It remembers how many paths each run got, and says of every path that it is excluded.
    tools.write("tmutil", "echo $# >> '" + folder / "runs" +
                              "'; shift 2; echo '<array>'; for path; do echo \"<dict><key>Path</key><string>$path"
                              "</string><key>IsExcluded</key><true/></dict>\"; done; echo '</array>'");
    EXPECT_EQ(TMExclusions::excludedPaths(paths, 60), paths);
    // Each count includes two leading arguments, so the runs got 200, 200 and 50 paths. That makes
    // 450: the 449 existing folders and one existing folder asked about for both missing paths,
    // whose answer then applies to them.
    EXPECT_EQ(platform::files::read(folder / "runs"), "202\n202\n52\n");

    EXPECT_THAT(TMExclusions::excludedPaths({}, 60), IsEmpty());
    // Valid output of an unexpected shape gives an empty result, not an error.
    tools.write("tmutil", "echo '<string>neither</string>'");
    EXPECT_THAT(TMExclusions::excludedPaths({"/a"}, 60), IsEmpty());
    // exec replaces the shell with sleep, so ending the tool at the timeout leaves no child
    // process running.
    tools.write("tmutil", "exec sleep 60");
    EXPECT_EQ(failureOf([] { TMExclusions::excludedPaths({"/a"}, 0.2); }), "tmutil isexcluded timed out after 0.2 s");

    // A single dictionary is accepted in place of an array. The text "yes" is not a true value, so
    // the path is listed as not excluded.
    EXPECT_THAT(TMExclusions::parse(PropertyList(PropertyDictionary{{"Path", "/a"}, {"IsExcluded", "yes"}}).xml()),
        ElementsAre(Pair("/a", false)));
}

} // namespace
