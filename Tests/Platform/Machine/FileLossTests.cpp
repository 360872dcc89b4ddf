/*
 * Builds pairs of copy records, before and after a deletion, and checks whether hasLostMostFiles
 * calls the difference a loss. No files are touched: addFiles makes up entries from a folder, a
 * count and an age, and record() does so for whole tables of folders. The first test varies where
 * the files were, the second how old they were.
 */
#include "Platform/Foundation/Text.h"
#include "Platform/Machine/FileLoss.h"

#include <cstdint>
#include <functional>
#include <gtest/gtest.h>
#include <map>
#include <string>
#include <sys/stat.h>

using namespace platform;
using namespace platform::timemachine;

namespace {

const Time now{2'000'000'000};

// Files are numbered from 0, and the identity is a hash of the path, so a smaller count for the
// same folder stands for deletions: 40 before and 30 after keep "c/0" to "c/29". The folder needs
// its slash at the end; an empty one gives loose files.
void addFiles(CopyRecord& record, const std::string& folder, int count, int daysSinceChange)
{
    const std::int64_t modified = (now - daysSinceChange * durations::day).floorSeconds() * 1'000'000'000;
    for (int file = 0; file < count; ++file) {
        const std::string path = concat(folder, file);
        record.add({.identity = std::hash<std::string>()(path), .modified = modified, .mode = S_IFREG}, path);
    }
}

/// A copy's record with so many files in each folder, all of them old.
CopyRecord record(const std::map<std::string, int>& counts)
{
    CopyRecord made;
    for (const auto& [folder, count] : counts)
        addFiles(made, folder, count, 100);
    return made;
}

TEST(FileLoss, HitsTheHomeFolderAsAWhole)
{
    // The total alone doesn't decide. Two cases go from 120 files to 30, but only the one that
    // lost two of its three folders is a loss; the other kept three of four.
    const struct {
        const char* what;
        std::map<std::string, int> before, after;
        bool isLoss;
    } cases[] = {
        {"all is gone", {{"Documents/", 50}, {"Music/", 50}}, {}, true},
        {"Downloads was emptied", {{"Documents/", 50}, {"Downloads/", 200}}, {{"Documents/", 50}}, false},
        {"two of three, and few files of the third", {{"a/", 40}, {"b/", 40}, {"c/", 40}}, {{"c/", 30}}, true},
        {"a third was left", {{"a/", 90}, {"b/", 10}, {"c/", 10}, {"d/", 10}}, {{"b/", 10}, {"c/", 10}, {"d/", 10}},
            false},
        {"nearly all files were in one folder", {{"Documents/", 150}, {"Mail/", 1}}, {{"Mail/", 1}}, true},
        {"a build folder in the only large one", {{"work/build/", 300}, {"work/source/", 100}, {"x", 3}},
            {{"work/source/", 100}, {"x", 3}}, false},
        {"loose files", {{"", 9}}, {{"", 4}}, true},
        {"less than half", {{"a/", 10}, {"b/", 10}}, {{"a/", 5}, {"b/", 5}}, false},
        {"hidden files", {{"a/", 10}, {".cache/", 90}}, {{"a/", 10}}, false},
    };
    for (const auto& [what, before, after, isLoss] : cases)
        EXPECT_EQ(hasLostMostFiles(record(before), record(after), now), isLoss) << what;
}

TEST(FileLoss, IsToldByFilesOlderThanTwoWeeks)
{
    // With a build folder of 13 days, its 300 files don't count and the 10 documents are all still
    // there. At 15 days, 300 of 310 are lost.
    const struct {
        const char* what;
        int daysSinceBuild, daysSinceWriting;
        std::map<std::string, int> after;
        bool isLoss;
    } cases[] = {
        {"a fresh build folder was deleted", 13, 100, {{"Documents/", 10}}, false},
        {"an old one", 15, 100, {{"Documents/", 10}}, true},
        {"one dated ahead", -1, 100, {{"Documents/", 10}}, true},
        {"only the fresh build folder was left", 13, 100, {{"build/", 300}}, true},
        {"all is gone, and all was fresh", 13, 13, {}, false},
    };
    for (const auto& [what, daysSinceBuild, daysSinceWriting, after, isLoss] : cases) {
        CopyRecord before;
        addFiles(before, "build/", 300, daysSinceBuild);
        addFiles(before, "Documents/", 10, daysSinceWriting);
        EXPECT_EQ(hasLostMostFiles(before, record(after), now), isLoss) << what;
    }
}

} // namespace
