/*
 * Checks the event stream from end to end: real changes are made on disk below a TestMachine, and
 * the entries told for them are compared with the expected ones. A test hears of changes either
 * live, through a Listener made before them, or afterwards, through history() from an ID taken
 * before them. Listener::entries() flushes first, so the tests need no sleeps of their own. Its
 * list grows from the listener's start and is not emptied between calls.
 */
#include "Platform/Events/EventService.h"
#include "Platform/Foundation/Paths.h"
#include "Platform/Foundation/Text.h"
#include "Tests/Platform/Events/Listener.h"

#include <algorithm>
#include <fcntl.h>
#include <fstream>
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <map>
#include <sys/mman.h>
#include <sys/stat.h>
#include <unistd.h>

namespace platform::events {
namespace {

using testing::AllOf;
using testing::Contains;
using testing::Each;
using testing::ElementsAre;
using testing::Field;
using testing::IsEmpty;
using testing::Not;

// The temporary stream closes at the end of the statement, so the four bytes are in the file when
// this returns.
void append(const std::string& path) { std::ofstream(path, std::ios::app) << "text"; }

// The flags must match exactly, so an extra flag fails too; the ID is not compared.
auto entry(const std::string& path, std::uint32_t flags)
{
    return AllOf(Field("path", &Entry::path, path), Field("flags", &Entry::flags, flags));
}

auto at(const std::string& path) { return Field("path", &Entry::path, path); }

/// All flags that were told for each path.
std::map<std::string, std::uint32_t> flagsByPath(const std::vector<Entry>& entries)
{
    std::map<std::string, std::uint32_t> flags;
    // A path that is told as created and later as removed ends with both bits, so the result says
    // what happened but not in which order.
    for (const Entry& entry : entries)
        flags[entry.path] |= entry.flags;
    return flags;
}

TEST(EventStream, NamesEachKindOfChange)
{
    const TestMachine machine;
    const std::string file = machine / "file";
    const std::string folder = machine / "folder";
    touch(file);
    files::createFolders(folder);

    struct Case {
        const char* what;
        std::function<void()> change;
        std::string path;
        std::uint32_t flags;
    };
    // The cases run in this order and lean on one another: "more text" gives the file the four
    // bytes that are mapped next, and "a removed name" deletes the link that "another name" made.
    const std::vector<Case> cases = {
        {"a new file", [&] { touch(machine / "new"); }, machine / "new", itemCreated | itemIsFile},
        {"more text", [&] { append(file); }, file, itemModified | itemIsFile},
        {"written through memory",
            [&] {
                const Descriptor open(::open(file.c_str(), O_RDWR));
                // Storing into a mapping of an empty file would raise SIGBUS, hence the text
                // beforehand. MAP_SHARED carries the store to the file; a private mapping would
                // keep it within the process.
                void* bytes = ::mmap(nullptr, 4, PROT_READ | PROT_WRITE, MAP_SHARED, open.get(), 0);
                static_cast<char*>(bytes)[0] = 'T';
                ::munmap(bytes, 4);
            },
            file, itemModified | itemIsFile},
        {"other permissions", [&] { ::chmod(file.c_str(), 0600); }, file, itemMetadataChanged | itemIsFile},
        {"a folder's permissions", [&] { ::chmod(folder.c_str(), 0750); }, folder, itemMetadataChanged | itemIsFolder},
        {"a link", [&] { ::symlink("file", (machine / "link").c_str()); }, machine / "link", itemCreated | itemIsLink},
        {"another name", [&] { ::link(file.c_str(), (machine / "name").c_str()); }, machine / "name",
            itemCreated | itemIsFile | itemIsHardLink},
        {"a removed name", [&] { files::remove(machine / "name"); }, machine / "name", itemRemoved | itemIsFile},
        {"a removed folder", [&] { files::remove(folder); }, folder, itemRemoved | itemIsFolder},
    };
    for (const Case& one : cases) {
        SCOPED_TRACE(one.what);
        // Taken anew for each case, so that history() leaves out the earlier changes and just one
        // entry comes before the history-done entry.
        const std::uint64_t before = currentEventID();
        one.change();
        const std::vector<Entry> entries = history(machine.data(), before);
        EXPECT_THAT(entries, ElementsAre(entry(one.path, one.flags), entry(machine.data(), historyDone)));
        EXPECT_GT(entries.front().id, before);
    }
}

TEST(EventStream, TellsARenameAsANeighbouringPair)
{
    const TestMachine machine;
    files::createFolders(machine / "a/deep");
    touch(machine / "a/deep/file");
    Listener listener({.paths = {machine.data()}});
    // The identities are read before the moves, while the old paths still exist.
    const auto folderID = files::identity(machine / "a");
    const auto fileID = files::identity(machine / "a/deep/file");
    files::move(machine / "a", machine / "b");
    files::move(machine / "b/deep/file", machine / "file");
    touch(machine / "b/deep/other");

    const std::vector<Entry> entries = listener.entries();
    ASSERT_THAT(entries,
        ElementsAre(entry(machine / "a", itemRenamed | itemIsFolder), entry(machine / "b", itemRenamed | itemIsFolder),
            entry(machine / "b/deep/file", itemRenamed | itemIsFile), entry(machine / "file", itemRenamed | itemIsFile),
            entry(machine / "b/deep/other", itemCreated | itemIsFile)));
    // Neighbouring IDs join the halves of a rename: if the old name has 7, the new name has 8.
    EXPECT_EQ(entries[1].id, entries[0].id + 1);
    EXPECT_EQ(entries[3].id, entries[2].id + 1);
    EXPECT_EQ(entries[0].fileID, folderID);
    EXPECT_EQ(entries[1].fileID, folderID);
    EXPECT_EQ(entries[3].fileID, fileID);
}

TEST(EventStream, TellsWhatComesAndGoesWithWholeFolders)
{
    const TestMachine machine;
    const TestFolder elsewhere;
    files::createFolders(elsewhere / "tree/a/b");
    touch(elsewhere / "tree/a/b/file");
    Listener listener({.paths = {machine.data()}});

    // The tree comes from outside the watched folder, so no old name can be paired with it: it is
    // told as created, and so is each item inside, parents first.
    files::move(elsewhere / "tree", machine / "tree");
    ASSERT_THAT(listener.entries(), ElementsAre(entry(machine / "tree", itemCreated | itemIsFolder),
                                        entry(machine / "tree/a", itemCreated | itemIsFolder),
                                        entry(machine / "tree/a/b", itemCreated | itemIsFolder),
                                        entry(machine / "tree/a/b/file", itemCreated | itemIsFile)));
    files::move(machine / "tree", elsewhere / "tree");
    // Made while the tree is outside the machine, so it must not be told under its old path; it
    // first shows as "back/unseen" when its folder returns.
    touch(elsewhere / "tree/a/unseen");
    files::move(elsewhere / "tree/a", machine / "back");
    touch(machine / "back/b/seen");
    const auto flags = flagsByPath(listener.entries());
    EXPECT_EQ(flags.at(machine / "tree"), itemCreated | itemRemoved | itemIsFolder);
    EXPECT_EQ(flags.at(machine / "back/unseen"), itemCreated | itemIsFile);
    EXPECT_EQ(flags.at(machine / "back/b/seen"), itemCreated | itemIsFile);
    EXPECT_FALSE(flags.contains(machine / "tree/a/unseen"));
}

TEST(EventStream, ReplaysExactlyWhatItToldLive)
{
    const TestMachine machine;
    const std::uint64_t start = currentEventID();
    Listener all({.paths = {"/"}});
    Listener one({.paths = {machine / "one", machine / "file"}});
    for (const char* name : {"one", "two", "one/deep"})
        files::createFolders(machine / name);
    for (const char* name : {"one/a", "two/b", "one/deep/c", "file", "file2"})
        touch(machine / name);

    std::vector<Entry> live = all.entries();
    EXPECT_TRUE(std::is_sorted(live.begin(), live.end(), [](auto& a, auto& b) { return a.id < b.id; }));
    // The live listener gets no history-done entry, but a replay ends with one, so it is added
    // here with the current ID to make the lists comparable.
    live.push_back({currentEventID(), historyDone, "/", {}});
    EXPECT_EQ(history("/", start), live);
    // The given ID itself is left out: after the third entry's ID, the replay begins with the
    // fourth.
    EXPECT_EQ(history("/", live[2].id), std::vector(live.begin() + 3, live.end()));

    const auto seen = flagsByPath(one.entries());
    std::vector<std::string> paths;
    for (const auto& [path, flags] : seen)
        paths.push_back(path);
    // The order is the map's, by path, not that of the changes. "file2" is absent because a
    // watched path covers itself and what lies below it, not names that merely begin alike.
    EXPECT_THAT(paths, ElementsAre(machine / "file", machine / "one", machine / "one/a", machine / "one/deep",
                           machine / "one/deep/c"));
}

TEST(EventStream, KeepsNamesAsTheyAre)
{
    const TestMachine machine;
    Listener listener({.paths = {machine.data()}});
    // The last two names look alike on screen but differ in their bytes, a composed and a
    // decomposed letter, and must stay two names.
    const std::vector<std::string> names = {"line\nbreak", "quote'\"; DROP TABLE events; --", "not \xFF\xC0 UTF-8",
        "%s %n", std::string(255, 'x'), "\xC3\xA9", "e\xCC\x81"};
    for (const std::string& name : names) {
        files::createFolders(machine / name);
        touch((machine / name) + "/" + name);
    }
    const auto flags = flagsByPath(listener.entries());
    // Seven names give a folder and a file each, so 14 paths; if two names were merged, the count
    // would fall.
    EXPECT_EQ(flags.size(), 2 * names.size());
    for (const std::string& name : names)
        EXPECT_TRUE(flags.contains((machine / name) + "/" + name)) << name;
}

TEST(EventStream, WatchesTwoMachinesAtOnce)
{
    const TestMachine first;
    Listener onFirst({.paths = {first.data()}});
    const auto firstUUID = storeUUID(files::info(first.data())->device);
    const TestMachine second;
    Listener onSecond({.paths = {second.data()}});
    EXPECT_NE(storeUUID(files::info(second.data())->device), firstUUID);
    touch(first / "a");
    touch(second / "b");
    EXPECT_THAT(onFirst.entries(), ElementsAre(at(first / "a")));
    EXPECT_THAT(onSecond.entries(), ElementsAre(at(second / "b")));
}

TEST(EventStream, GathersLiveEntriesForItsLatency)
{
    const TestMachine machine;
    Listener listener({.paths = {machine.data()}, .latency = 60});
    touch(machine / "first");
    // This waits at most 20 seconds, less than the latency of 60, so it passes only if the first
    // entry is not held back that long.
    EXPECT_TRUE(listener.waitFor([&](const Entry& entry) { return entry.path == machine / "first"; }));
    const std::uint64_t first = currentEventID();
    touch(machine / "second");
    // The ID has moved on, so the second change is already recorded; its absence during the next
    // 0.3 seconds then comes from the latency, and the flush in entries() brings it out.
    EXPECT_GT(currentEventID(), first);
    EXPECT_FALSE(listener.waitFor([&](const Entry& entry) { return entry.id > first; }, 0.3));
    EXPECT_THAT(listener.entries(), Contains(at(machine / "second")));
}

TEST(EventStream, TellsWhenItsFolderChangesItsPlace)
{
    const TestMachine machine;
    files::createFolders(machine / "above/watched");
    Listener listener({.paths = {machine / "above/watched"}});
    files::move(machine / "above", machine / "elsewhere");
    // The entry bears the path as it was watched, although it was the folder above that moved.
    EXPECT_THAT(listener.entries(), ElementsAre(entry(machine / "above/watched", rootChanged)));
}

TEST(EventStream, RefusesFoldersThatItCanNeverHearOf)
{
    const TestMachine machine;
    const TestFolder elsewhere;
    EXPECT_EQ(EventStream::create({.paths = {elsewhere.path()}}, {}), nullptr);
    EXPECT_EQ(EventStream::create({}, {}), nullptr);
    EXPECT_EQ(storeUUID(files::info("/proc")->device), std::nullopt);
}

} // namespace
} // namespace platform::events
