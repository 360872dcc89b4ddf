/*
 * Tests the default behaviour that the port interfaces build on their few required methods, plus
 * the dataless flag and compare entries. Small fakes implement just the required methods, and the
 * tests call the inherited ones. The journal fake changes its coverage between readings to imitate
 * pruning during a read. The dataless tests work on a real file whose flags are changed step by
 * step.
 */
#include "Sources/Backups/CompareEntry.h"
#include "Sources/Backups/Disks/DatalessFlag.h"
#include "Sources/Backups/Ports/FileSystemProbe.h"
#include "Sources/Backups/Ports/JournalSource.h"
#include "Tests/Support/TestFolder.h"

#include <gtest/gtest.h>

#include <cerrno>
#include <exception>
#include <stdexcept>
#include <string>
#include <unordered_set>
#include <vector>

using namespace corvane;

namespace {

/// A journal whose coverage changes between one reading and the next.
struct ChangingJournal : JournalSource {
    // Each reading is taken from the back and removed, so a test must supply as many as the call
    // makes; an empty list has no last element to take.
    std::vector<std::vector<JournalCoverage>> readings; // the last first

    std::vector<ChangeEvent> events(const std::string&, std::uint64_t lower, std::uint64_t upper) override
    {
        std::vector<ChangeEvent> events;
        // The lower bound is excluded and the upper one included, so 4 to 7 gives the events 5, 6
        // and 7.
        for (std::uint64_t eventID = lower + 1; eventID <= upper; ++eventID)
            events.emplace_back().eventID = eventID;
        return events;
    }
    std::vector<JournalCoverage> coverageRows() override
    {
        std::vector<JournalCoverage> rows = readings.back();
        readings.pop_back();
        return rows;
    }
    std::vector<EventRange> holes(const std::optional<std::string>&) override { return {}; }
};

TEST(JournalSource, CoveredEventsHoldWhateverIsPrunedMeanwhile)
{
    const JournalCoverage whole{"/", 0, 10, "X"};
    const JournalCoverage foreign{"/", 0, 99, std::nullopt};
    ChangingJournal journal;
    // The last element is read first: coverage reaches 10 before the events are read and only 7
    // afterwards. The result must claim no more than the smaller head, which leaves three events
    // after 4. The foreign row reaches 99 but has no matching store, so it must not raise the
    // head.
    journal.readings = {{{"/", 0, 7, "X"}, foreign}, {whole, foreign}};
    const auto covered = journal.coveredEvents("/a", 4, "X");
    ASSERT_TRUE(covered);
    EXPECT_EQ(covered->head, 7);
    EXPECT_EQ(covered->events.size(), 3);

    // The second reading starts at 5, so the coverage no longer reaches back to 4 and the events
    // read may have a gap.
    journal.readings = {{{"/", 5, 10, "X"}}, {whole}};
    EXPECT_EQ(journal.coveredEvents("/a", 4, "X"), std::nullopt) << "pruned while it was read";
    // One reading is enough here, as the call has to give up before it asks for a second.
    journal.readings = {{foreign}};
    EXPECT_EQ(journal.coveredEvents("/a", 4, "X"), std::nullopt) << "another event store";
}

// Only stat gives real answers. lookup and isDirectory are inherited and have to be derived from
// it.
struct OneFolder : FileSystemProbe {
    std::optional<FileStat> stat(const std::string& path) override
    {
        return path == "/a" ? std::optional(FileStat{ItemState::directory}) : std::nullopt;
    }
    std::optional<std::vector<std::string>> contentsOfDirectory(const std::string&) override { return std::nullopt; }
    std::optional<FinderFlags> finderFlags(const std::string&) override { return std::nullopt; }
    bool isPackage(const std::string&) override { return false; }
};

TEST(FileSystemProbe, AnswersFromItsStats)
{
    OneFolder probe;
    EXPECT_EQ(probe.lookup("/a").exists(), true);
    EXPECT_EQ(probe.lookup("/b"), FileLookup::missing());
    EXPECT_EQ(probe.lookup("/b").exists(), false);
    EXPECT_EQ(FileLookup::unknown().exists(), std::nullopt);
    EXPECT_EQ(probe.isDirectory("/a"), true);
    // For a missing path isDirectory gives no answer instead of false, unlike exists.
    EXPECT_EQ(probe.isDirectory("/b"), std::nullopt);

    FileStat dated{ItemState::file};
    dated.ctime = platform::Time{0};
    const std::unordered_set<FileLookup> lookups{FileLookup::found({ItemState::file}), FileLookup::found(dated),
        FileLookup::missing(), FileLookup::unknown(), FileLookup::found({ItemState::file})};
    // Five lookups go in and one is a repeat. A ctime of zero still differs from no ctime, so the
    // dated file stays separate.
    EXPECT_EQ(lookups.size(), 4);
}

TEST(DatalessFlag, RefusesPlaceholdersOnThisThreadAlone)
{
    const TestFolder folder;
    const std::string path = folder / "placeholder";
    platform::files::writeAtomically(path, "content");
    // The hidden flag is set as well, and later on its own, to show that only the dataless bit
    // causes the refusal.
    platform::files::setFlags(path, DatalessFlag::mask | platform::files::hiddenFlag);
    const auto read = [&] { return platform::files::read(path); };
    EXPECT_EQ(read(), "content");
    // Set only in the handler, so a read that wrongly succeeds leaves it false and fails the test.
    bool isRefused = false;
    try {
        DatalessFlag::withoutMaterializing(read);
    } catch (const std::exception& error) {
        isRefused = DatalessFlag::isDatalessRefusal(error);
    }
    EXPECT_TRUE(isRefused);
    // The refusal must be switched off even when the action throws, or later ordinary reads on
    // this thread would fail too.
    EXPECT_EQ(read(), "content") << "the refusal ended with the failure";
    platform::files::setFlags(path, platform::files::hiddenFlag);
    EXPECT_EQ(DatalessFlag::withoutMaterializing(read), "content");
}

TEST(DatalessFlag, LooksForTheRefusalOneLevelDeep)
{
    const auto isRefusal = [](int depth, int number) {
        // Throws the system error at level 0 and wraps it once for each level above. The lambda
        // receives itself as an argument because it cannot name itself.
        const auto fail = [&](const auto& self, int level) -> void {
            if (level == 0)
                throw platform::SystemError(number, "read");
            try {
                self(self, level - 1);
            } catch (...) {
                std::throw_with_nested(std::runtime_error("copy"));
            }
        };
        try {
            fail(fail, depth);
        } catch (const std::exception& error) {
            return DatalessFlag::isDatalessRefusal(error);
        }
        return false;
    };
    EXPECT_TRUE(isRefusal(0, EDEADLK));
    EXPECT_TRUE(isRefusal(1, EDEADLK));
    // At depth 2 the system error is the cause of a cause, which is beyond the single level that
    // is searched.
    EXPECT_FALSE(isRefusal(2, EDEADLK));
    EXPECT_FALSE(isRefusal(0, EAGAIN));
    EXPECT_FALSE(DatalessFlag::isDatalessRefusal(std::runtime_error("other")));
}

TEST(CompareEntry, IsMetadataUnlessContentsDiffer)
{
    using Change = CompareEntry::Change;
    EXPECT_TRUE((CompareEntry{Change::changed, "/a", {"mode", "acl"}, {}}).isMetadataOnly());
    EXPECT_FALSE((CompareEntry{Change::changed, "/a", {"mode", "Data Fork"}, {}}).isMetadataOnly());
    // A change without listed differences proves nothing about the contents, so it does not pass
    // as metadata only. An added item never does, whatever it lists.
    EXPECT_FALSE((CompareEntry{Change::changed, "/a", {}, {}}).isMetadataOnly());
    EXPECT_FALSE((CompareEntry{Change::added, "/a", {"mode"}, {}}).isMetadataOnly());
}

} // namespace
