#include "Platform/Foundation/Text.h"
#include "Platform/Machine/FileLoss.h"

#include <functional>
#include <gtest/gtest.h>
#include <map>
#include <string>
#include <sys/stat.h>

using namespace platform;
using namespace platform::timemachine;

namespace {

/// A copy's record with so many files in each folder.
CopyRecord record(const std::map<std::string, int>& counts)
{
    CopyRecord made;
    for (const auto& [folder, count] : counts) {
        for (int file = 0; file < count; ++file) {
            const std::string path = concat(folder, file);
            made.add({.identity = std::hash<std::string>()(path), .mode = S_IFREG}, path);
        }
    }
    return made;
}

TEST(FileLoss, HitsTheHomeFolderAsAWhole)
{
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
        EXPECT_EQ(hasLostMostFiles(record(before), record(after)), isLoss) << what;
}

} // namespace
