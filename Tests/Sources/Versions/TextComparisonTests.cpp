/*
 * Checks how two texts are compared, from the bare list of edits up to whole files on disk. Hunks
 * are flattened into one string, so that a single expectation covers line numbers, gaps and
 * totals. The edit script is held against a slow count of the fewest steps on seeded random lists,
 * and its edits are replayed to rebuild the second list. File comparisons run with tiny limits, so
 * that a case can sit exactly on a limit or one past it.
 */
#include "Platform/Foundation/PropertyList.h"
#include "Platform/Foundation/Text.h"
#include "Sources/Versions/EditScript.h"
#include "Sources/Versions/TextComparison.h"
#include "Tests/Support/TestFolder.h"

#include <gtest/gtest.h>
#include <random>
#include <sys/stat.h>

using namespace corvane;
using Kind = TextComparison::Kind;

namespace {

LineDiff::Lines numbered(int count, const std::string& prefix = "line ")
{
    LineDiff::Lines lines;
    for (int number = 1; number <= count; ++number)
        lines.push_back(prefix + std::to_string(number));
    return lines;
}

std::string described(const std::optional<LineDiff>& diff)
{
    if (!diff)
        return "too many";
    std::string text;
    for (const LineDiff::Hunk& hunk : diff->hunks) {
        text += platform::concat("[", hunk.skippedBefore, "]");
        for (const LineDiff::Line& line : hunk.lines) {
            const char* sign = line.kind == LineDiff::Line::Kind::context ? " "
                               : line.kind == LineDiff::Line::Kind::added ? "+"
                                                                          : "-";
            text += platform::concat(sign, line.oldNumber.value_or(0), ":", line.newNumber.value_or(0));
        }
    }
    return platform::concat(text, "[", diff->skippedAfter, "] +", diff->added, " -", diff->removed);
}

TEST(LineDiff, ShowsChangesWithTheirSurroundings)
{
    const LineDiff::Lines old = numbered(20);
    LineDiff::Lines changed = old;
    EXPECT_TRUE(LineDiff::build(old, changed)->isIdentical());
    changed[9] = "ten";
    EXPECT_EQ(described(LineDiff::build(old, changed)), "[6] 7:7 8:8 9:9-10:0+0:10 11:11 12:12 13:13[7] +1 -1");
    changed = old;
    changed[4] = changed[11] = "x";
    EXPECT_EQ(LineDiff::build(old, changed)->hunks.size(), 1u);
    changed = old;
    changed[4] = changed[12] = "x";
    ASSERT_EQ(LineDiff::build(old, changed)->hunks.size(), 2u);
    EXPECT_EQ(LineDiff::build(old, changed)->hunks[1].skippedBefore, 1u);
    EXPECT_EQ(described(LineDiff::build({"a", "b"}, {"c", "d"}, 0)), "[0]-1:0-2:0+0:1+0:2[0] +2 -2");
    EXPECT_EQ(described(LineDiff::build({"a", "b", "c"}, {"b"}, 0)), "[0]-1:0[1]-3:0[0] +0 -2");
}

TEST(LineDiff, GivesUpWhereTooMuchChanged)
{
    EXPECT_EQ(LineDiff::build({}, numbered(5000))->added, 5000u);
    // The limit isn't on the size alone: 5000 lines added to nothing pass above, while replacing
    // 1001 lines by 1001 others, 2002 steps, is refused. Replacing 1000 by 1000 is the last size
    // that still works.
    EXPECT_EQ(LineDiff::build(numbered(1000), numbered(1000, "new "))->removed, 1000u);
    EXPECT_EQ(LineDiff::build(numbered(1001), numbered(1001, "new ")), std::nullopt);
}

/// The fewest steps, the slow way.
std::size_t fewestEdits(const std::vector<std::uint32_t>& a, const std::vector<std::uint32_t>& b)
{
    // common[i][j] is the length of the longest common subsequence of the first i items of a and
    // the first j of b. Row and column 0 stand for an empty list and stay 0.
    std::vector<std::vector<std::size_t>> common(a.size() + 1, std::vector<std::size_t>(b.size() + 1));
    for (std::size_t i = 1; i <= a.size(); ++i) {
        for (std::size_t j = 1; j <= b.size(); ++j)
            common[i][j] =
                a[i - 1] == b[j - 1] ? common[i - 1][j - 1] + 1 : std::max(common[i - 1][j], common[i][j - 1]);
    }
    // Whatever isn't common is removed from a or inserted from b. For {1,2,3} and {2,3,0} two
    // items are common, so 3 + 3 - 2 * 2 = 2 steps.
    return a.size() + b.size() - 2 * common[a.size()][b.size()];
}

TEST(EditScript, LeadsFromOneListToTheOtherInTheFewestSteps)
{
    // A fixed seed makes a failing round repeatable. Lists of 0 to 11 items with only four values
    // give empty lists and many repeats, where several shortest scripts may exist; the checks
    // below accept whichever is returned.
    std::mt19937 random(7);
    for (int round = 0; round < 300; ++round) {
        std::vector<std::uint32_t> lists[2];
        for (auto& list : lists) {
            list.resize(random() % 12);
            for (std::uint32_t& item : list)
                item = random() % 4;
        }
        const auto& [before, after] = lists;
        const std::size_t fewest = fewestEdits(before, after);
        // The limit passed is the minimum itself, so a script must also be found when there are no
        // steps to spare.
        const auto edits = editScript(before, after, fewest);
        ASSERT_TRUE(edits);
        std::vector<std::uint32_t> rebuilt;
        std::size_t used = 0;
        std::size_t steps = 0;
        for (const Edit& edit : *edits) {
            steps += edit.kind != Edit::Kind::equal;
            // Equal and removed items use up the old list strictly in order. Equal and inserted
            // ones must land at the end of what is rebuilt so far, so no index may be left out or
            // come twice.
            if (edit.kind != Edit::Kind::insert) {
                ASSERT_EQ(edit.oldIndex, used++);
            }
            if (edit.kind == Edit::Kind::remove)
                continue;
            ASSERT_EQ(edit.newIndex, rebuilt.size());
            rebuilt.push_back(edit.kind == Edit::Kind::equal ? before[edit.oldIndex] : after[edit.newIndex]);
        }
        EXPECT_EQ(rebuilt, after);
        EXPECT_EQ(used, before.size());
        EXPECT_EQ(steps, fewest);
    }
}

TEST(TextComparison, ComparesWhatIsText)
{
    const TestFolder folder;
    const auto compare = [&](const std::string& oldName, const std::string& oldData, const std::string& newName,
                             const std::string& newData) {
        // The second file goes into a subfolder, so that both sides may have the same name without
        // one overwriting the other.
        platform::files::createFolders(folder / "new");
        platform::files::writeQuickly(folder / oldName, oldData);
        platform::files::writeQuickly(folder / ("new/" + newName), newData);
        return TextComparison::compare(folder / oldName, folder / ("new/" + newName), {.maxBytes = 20, .maxLines = 4});
    };
    // One pair of files and the result expected for it. The contents are strings and not C
    // strings, so that they can hold a null character.
    struct Case {
        const char* oldName;
        std::string oldData;
        const char* newName;
        std::string newData;
        Kind expected;
    };
    // Two names with the rich text extension, in either case, aren't compared, but one such name
    // beside a .txt is. The explicit length keeps the null character in the string. 20 bytes pass
    // and 21 don't. A final newline doesn't begin a fifth line, while "5" after it does, at only 9
    // bytes.
    const Case cases[] = {
        {"a.txt", "a\nb\n", "a.txt", "a\nc\n", Kind::diff},
        {"a", "a", "a.unheard", "", Kind::diff},
        {"a.rtf", "a", "a.RTF", "a", Kind::notText},
        {"a.rtf", "a", "a.txt", "a", Kind::diff},
        {"a.csv", std::string("a\0", 2), "a.csv", "a", Kind::notText},
        {"a.txt", "\xff", "a.txt", "a", Kind::notText},
        {"a.txt", std::string(20, 'a'), "a.txt", "a", Kind::diff},
        {"a.txt", std::string(21, 'a'), "a.txt", "a", Kind::tooLarge},
        {"a.txt", "1\n2\n3\n4\n", "a.txt", "a", Kind::diff},
        {"a.txt", "1\n2\n3\n4\n5", "a.txt", "a", Kind::tooLarge},
    };
    for (const Case& example : cases)
        EXPECT_EQ(compare(example.oldName, example.oldData, example.newName, example.newData).kind, example.expected)
            << example.oldName << " " << example.newName;
    EXPECT_EQ(TextComparison::compare(folder / "missing", folder / "a.txt", {}).kind, Kind::notText);
    EXPECT_EQ(TextComparison::compare(folder / "new", folder / "new", {}).kind, Kind::notText);

    // Both sides split into the same lines "a" and "b". The difference is kept in a flag of its
    // own, and the texts must not count as identical.
    const TextComparison newline = compare("a.txt", "a\nb\n", "a.txt", "a\nb");
    EXPECT_TRUE(newline.diff->onlyFinalNewlineDiffers);
    EXPECT_FALSE(newline.diff->isIdentical());
    EXPECT_TRUE(compare("a.txt", "a\n", "a.txt", "a\n").diff->isIdentical());
}

TEST(TextComparison, ShowsBinaryPropertyListsAsXML)
{
    using platform::PropertyArray;
    using platform::PropertyDictionary;
    using platform::PropertyList;
    const PropertyList before(PropertyDictionary{{"name", "one"}, {"count", 1}});
    const PropertyList after(PropertyDictionary{{"name", "two"}, {"count", 1}});
    // One side is binary and the other XML, so only a conversion makes them comparable. Just the
    // name differs, hence one line added and one removed.
    const TextComparison comparison = TextComparison::compareData(before.binary(), after.xml(), {});
    ASSERT_EQ(comparison.kind, Kind::diff);
    EXPECT_TRUE(comparison.diff->isConvertedPropertyList);
    EXPECT_EQ(comparison.diff->added, 1u);
    EXPECT_EQ(comparison.diff->removed, 1u);
    // A damaged list isn't an error: these bytes happen to be readable characters and are compared
    // as such. An intact binary list beside something that is no list, as below, is not text.
    EXPECT_EQ(TextComparison::compareData("bplist00 damaged", after.xml(), {}).kind, Kind::diff);

    EXPECT_EQ(TextComparison::compareData(before.binary(), "x", {}).kind, Kind::notText);
    // Parentheses make 60,000 equal entries. They stay below a million bytes in binary, but as XML
    // each takes at least the 20 characters of an integer element, over 1,200,000 in all, so a
    // small input can still be too large once converted.
    PropertyArray numbers(60'000, PropertyList(1));
    const std::string large = PropertyList(numbers).binary();
    EXPECT_LT(large.size(), 1'000'000u);
    EXPECT_EQ(TextComparison::compareData(large, large, {}).kind, Kind::tooLarge);

    // A list that is one UID.
    const auto uid = [](char number) {
        // The header "bplist00" fills bytes 0 to 7, so the only object starts at 8: a marker byte
        // and a value byte. Replacing two bytes by two keeps the offsets stored further on valid.
        std::string list = PropertyList(1).binary();
        return list.replace(8, 2, {'\x80', number});
    };
    const TextComparison archives = TextComparison::compareData(uid(1), uid(2), {});
    ASSERT_EQ(archives.kind, Kind::diff);
    EXPECT_EQ(archives.diff->added, 1u);
}

TEST(TextComparison, DoesNotWaitForAPipe)
{
    const TestFolder folder;
    // Opening a pipe for reading normally blocks until somebody writes to it. Nobody does here, so
    // a comparison that simply opened the path would hang the test.
    ASSERT_EQ(::mkfifo((folder / "a.txt").c_str(), 0600), 0);
    EXPECT_EQ(TextComparison::compare(folder / "a.txt", folder / "a.txt", {}).kind, Kind::notText);
}

} // namespace
