/*
 * Checks the rules for a list of pinned folders and its storage in the preferences. Paths are
 * filtered when a list is built, and the answers to pinning, to showing changes and to a lost
 * selection depend on that list and the home folder. The memory wraps a Defaults object: `update`
 * changes the pins and writes them through.
 */
#include "CorvaneAppModel/PinnedFoldersMemory.h"
#include "Platform/Foundation/Paths.h"
#include "Tests/Support/TestFolder.h"

#include <gmock/gmock.h>

using namespace corvane;
using testing::ElementsAre;

namespace {

const std::string home = "/Users/u";

PinnedFolders manyPins(int count)
{
    std::vector<std::string> paths;
    for (int number = 0; number < count; ++number)
        paths.push_back(home + "/" + std::to_string(number));
    return PinnedFolders(paths);
}

TEST(PinnedFolders, InvalidRepeatedAndSurplusPathsAreDropped)
{
    // The accented letter is given composed and then decomposed; the two count as one path and the
    // first spelling stays. The single bytes fe and ff are not valid UTF-8, yet remain two
    // different paths.
    EXPECT_THAT(PinnedFolders({"/b", "relative", "/", "/b", "/\u00e9", "/e\u0301", "/\xfe", "/\xff"}).paths(),
        ElementsAre("/b", "/\u00e9", "/\xfe", "/\xff"));
    // At most 20 pins are kept, the first ones.
    EXPECT_EQ(manyPins(25), manyPins(20));
    // The home folder is not inside itself, and /Users/u2 merely shares its first letters.
    EXPECT_THAT(
        PinnedFolders({home, "/Users/u/A", "/Users/u2/B"}).keepingInside(home).paths(), ElementsAre("/Users/u/A"));
    EXPECT_EQ(manyPins(2).keepingInside("/"), manyPins(2));
}

TEST(PinnedFolders, RefusalsComeInTheirOrder)
{
    using enum PinnedFolders::Pinning;
    PinnedFolders pins = manyPins(20);
    // The list is full here, yet `select` comes before `full`, and so does `outsideHome` two lines
    // on.
    EXPECT_EQ(pins.pin(home, home), select);
    EXPECT_EQ(pins.pin("/Users/u/3", home), select);
    EXPECT_EQ(pins.pin("/Users/uX/Y", home), outsideHome);
    EXPECT_EQ(pins.pin("/Users/u/new", home), full);
    EXPECT_FALSE(pins.unpin("/Users/u/new"));
    EXPECT_TRUE(pins.unpin("/Users/u/3"));
    EXPECT_EQ(pins.pin("/Users/u/new", home), pin);
    EXPECT_EQ(pins.paths().back(), "/Users/u/new");
}

TEST(PinnedFolders, ShowChangesIsOfferedForWhatMayBeAFolderInTheHomeFolder)
{
    using enum PinnedFolders::ShowChanges;
    const auto file = [] { return FileLookup::found({.state = ItemState::file}); };
    EXPECT_EQ(manyPins(1).showChanges("/Users/u/0", home, false, FileLookup::unknown), select);
    EXPECT_EQ(manyPins(1).showChanges("/Users/u/A", home, false, FileLookup::unknown), pin);
    EXPECT_EQ(manyPins(20).showChanges("/Users/u/A", home, false, FileLookup::unknown), full);
    // A missing item is not offered even though it is pinned; an unknown one gets the benefit of
    // the doubt.
    EXPECT_EQ(manyPins(1).showChanges("/Users/u/0", home, false, FileLookup::missing), notOffered);
    EXPECT_EQ(manyPins(1).showChanges("/Users/u/A", home, false, file), notOffered);
    EXPECT_EQ(manyPins(1).showChanges("/Users/u/A.app", home, true, FileLookup::unknown), notOffered);
    EXPECT_EQ(manyPins(1).showChanges(home, home, false, FileLookup::unknown), notOffered);
}

TEST(PinnedFolders, RowsOfTheSameNameAreToldApartByTheirParents)
{
    using Row = PinnedFolders::Row;
    // Names sort by number, a2 before a10, and "Notes" equals "notes" regardless of case, so both
    // rows carry their parent.
    EXPECT_THAT(
        PinnedFolders({"/u/Work/notes", "/u/a10", "/u/Home/Notes", "/u/a2"}).rows(platform::paths::lastComponent),
        ElementsAre(Row{"/u/a2", "a2"}, Row{"/u/a10", "a10"}, Row{"/u/Home/Notes", "Notes", "Home"},
            Row{"/u/Work/notes", "notes", "Work"}));
}

TEST(PinnedFolders, ASelectionThatIsGoneFallsBackToTheHomeFolder)
{
    const PinnedFolders pins({"/pinned"});
    // An empty list of locations leaves the selection alone. Otherwise a pin stays valid, then
    // home is preferred, then the first location.
    EXPECT_EQ(pins.validLocation("/gone", {}, home), "/gone");
    EXPECT_EQ(pins.validLocation("/pinned", {"/a", home}, home), "/pinned");
    EXPECT_EQ(pins.validLocation("/gone", {"/a", home}, home), home);
    EXPECT_EQ(pins.validLocation("/gone", {"/a", "/b"}, home), "/a");
}

TEST(PinnedFoldersMemory, PinsSurviveARestartWhateverTheirBytes)
{
    const TestFolder folder;
    platform::Defaults written(folder / "preferences.plist");
    PinnedFoldersMemory(written).update([](PinnedFolders& pins) { pins.pin("/Users/u/caf\xe9", home); });

    // A second Defaults on the same file stands for the next run of the app.
    platform::Defaults read(folder / "preferences.plist");
    PinnedFoldersMemory memory(read);
    EXPECT_THAT(memory.folders().paths(), ElementsAre("/Users/u/caf\xe9"));
    memory.update([](PinnedFolders& pins) { pins = {}; });
    EXPECT_FALSE(read.value(PinnedFoldersMemory::key));
}

} // namespace
