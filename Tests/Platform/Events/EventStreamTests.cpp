#include "Platform/Events/EventService.h"
#include "Platform/Foundation/Paths.h"
#include "Platform/Foundation/Text.h"
#include "Tests/Platform/Events/Machine.h"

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

void write(const std::string& path, const std::string& text = "text") { std::ofstream(path, std::ios::app) << text; }

auto entry(const std::string& path, std::uint32_t flags)
{
    return AllOf(Field("path", &Entry::path, path), Field("flags", &Entry::flags, flags));
}

auto at(const std::string& path) { return Field("path", &Entry::path, path); }

/// All flags that were told for each path.
std::map<std::string, std::uint32_t> flagsByPath(const std::vector<Entry>& entries)
{
    std::map<std::string, std::uint32_t> flags;
    for (const Entry& entry : entries)
        flags[entry.path] |= entry.flags;
    return flags;
}

TEST(EventStream, NamesEachKindOfChange)
{
    const Machine machine;
    const std::string file = machine.path("file");
    const std::string folder = machine.path("folder");
    write(file);
    files::createFolders(folder);

    struct Case {
        const char* what;
        std::function<void()> change;
        std::string path;
        std::uint32_t flags;
    };
    const std::vector<Case> cases = {
        {"a new file", [&] { write(machine.path("new")); }, machine.path("new"),
            itemCreated | itemModified | itemIsFile},
        {"more text", [&] { write(file); }, file, itemModified | itemIsFile},
        {"written through memory",
            [&] {
                const Descriptor open(::open(file.c_str(), O_RDWR));
                void* bytes = ::mmap(nullptr, 4, PROT_READ | PROT_WRITE, MAP_SHARED, open.get(), 0);
                static_cast<char*>(bytes)[0] = 'T';
                ::munmap(bytes, 4);
            },
            file, itemModified | itemIsFile},
        {"other permissions", [&] { ::chmod(file.c_str(), 0600); }, file, itemMetadataChanged | itemIsFile},
        {"a folder's permissions", [&] { ::chmod(folder.c_str(), 0750); }, folder, itemMetadataChanged | itemIsFolder},
        {"a link", [&] { ::symlink("file", machine.path("link").c_str()); }, machine.path("link"),
            itemCreated | itemIsLink},
        {"another name", [&] { ::link(file.c_str(), machine.path("name").c_str()); }, machine.path("name"),
            itemCreated | itemIsFile | itemIsHardLink},
        {"a removed name", [&] { files::remove(machine.path("name")); }, machine.path("name"),
            itemRemoved | itemIsFile},
        {"a removed folder", [&] { files::remove(folder); }, folder, itemRemoved | itemIsFolder},
    };
    for (const Case& one : cases) {
        SCOPED_TRACE(one.what);
        const std::uint64_t before = currentEventID();
        one.change();
        const std::vector<Entry> entries = history(machine.path(""), before);
        EXPECT_THAT(entries, ElementsAre(entry(one.path, one.flags), entry(machine.path(""), historyDone)));
        EXPECT_GT(entries.front().id, before);
    }
}

TEST(EventStream, TellsARenameAsANeighbouringPair)
{
    const Machine machine;
    files::createFolders(machine.path("a/deep"));
    write(machine.path("a/deep/file"));
    Listener listener({.paths = {machine.path("")}});
    const auto folderID = files::identity(machine.path("a"));
    const auto fileID = files::identity(machine.path("a/deep/file"));
    files::move(machine.path("a"), machine.path("b"));
    files::move(machine.path("b/deep/file"), machine.path("file"));
    write(machine.path("b/deep/other"));

    const std::vector<Entry> entries = listener.entries();
    ASSERT_THAT(entries, ElementsAre(entry(machine.path("a"), itemRenamed | itemIsFolder),
                             entry(machine.path("b"), itemRenamed | itemIsFolder),
                             entry(machine.path("b/deep/file"), itemRenamed | itemIsFile),
                             entry(machine.path("file"), itemRenamed | itemIsFile),
                             entry(machine.path("b/deep/other"), itemCreated | itemModified | itemIsFile)));
    EXPECT_EQ(entries[1].id, entries[0].id + 1);
    EXPECT_EQ(entries[3].id, entries[2].id + 1);
    EXPECT_EQ(entries[0].fileID, folderID);
    EXPECT_EQ(entries[1].fileID, folderID);
    EXPECT_EQ(entries[3].fileID, fileID);
}

TEST(EventStream, TellsWhatComesAndGoesWithWholeFolders)
{
    const Machine machine;
    const TestFolder elsewhere;
    files::createFolders(elsewhere / "tree/a/b");
    write(elsewhere / "tree/a/b/file");
    Listener listener({.paths = {machine.path("")}});

    files::move(elsewhere / "tree", machine.path("tree"));
    ASSERT_THAT(listener.entries(), ElementsAre(entry(machine.path("tree"), itemCreated | itemIsFolder),
                                        entry(machine.path("tree/a"), itemCreated | itemIsFolder),
                                        entry(machine.path("tree/a/b"), itemCreated | itemIsFolder),
                                        entry(machine.path("tree/a/b/file"), itemCreated | itemIsFile)));
    files::move(machine.path("tree"), elsewhere / "tree");
    write(elsewhere / "tree/a/unseen");
    files::move(elsewhere / "tree/a", machine.path("back"));
    write(machine.path("back/b/seen"));
    const auto flags = flagsByPath(listener.entries());
    EXPECT_EQ(flags.at(machine.path("tree")), itemCreated | itemRemoved | itemIsFolder);
    EXPECT_EQ(flags.at(machine.path("back/unseen")), itemCreated | itemIsFile);
    EXPECT_EQ(flags.at(machine.path("back/b/seen")), itemCreated | itemModified | itemIsFile);
    EXPECT_FALSE(flags.contains(machine.path("tree/a/unseen")));
}

TEST(EventStream, ReplaysExactlyWhatItToldLive)
{
    const Machine machine;
    const std::uint64_t start = currentEventID();
    Listener all({.paths = {"/"}});
    Listener one({.paths = {machine.path("one"), machine.path("file")}});
    for (const char* name : {"one", "two", "one/deep"})
        files::createFolders(machine.path(name));
    for (const char* name : {"one/a", "two/b", "one/deep/c", "file", "file2"})
        write(machine.path(name));

    std::vector<Entry> live = all.entries();
    EXPECT_TRUE(std::is_sorted(live.begin(), live.end(), [](auto& a, auto& b) { return a.id < b.id; }));
    live.push_back({currentEventID(), historyDone, "/", {}});
    EXPECT_EQ(history("/", start), live);
    EXPECT_EQ(history("/", live[2].id), std::vector(live.begin() + 3, live.end()));

    const auto seen = flagsByPath(one.entries());
    std::vector<std::string> paths;
    for (const auto& [path, flags] : seen)
        paths.push_back(path);
    EXPECT_THAT(paths, ElementsAre(machine.path("file"), machine.path("one"), machine.path("one/a"),
                           machine.path("one/deep"), machine.path("one/deep/c")));
}

TEST(EventStream, KeepsNamesAsTheyAre)
{
    const Machine machine;
    Listener listener({.paths = {machine.path("")}});
    const std::vector<std::string> names = {"line\nbreak", "quote'\"; DROP TABLE events; --", "not \xFF\xC0 UTF-8",
        "%s %n", std::string(255, 'x'), "\xC3\xA9", "e\xCC\x81"};
    for (const std::string& name : names) {
        files::createFolders(machine.path(name));
        write(machine.path(name) + "/" + name);
    }
    const auto flags = flagsByPath(listener.entries());
    EXPECT_EQ(flags.size(), 2 * names.size());
    for (const std::string& name : names)
        EXPECT_TRUE(flags.contains(machine.path(name) + "/" + name)) << name;
}

TEST(EventStream, WatchesTwoMachinesAtOnce)
{
    const Machine first;
    Listener onFirst({.paths = {first.path("")}});
    const auto firstUUID = storeUUID(files::info(first.path(""))->device);
    const Machine second;
    Listener onSecond({.paths = {second.path("")}});
    EXPECT_NE(storeUUID(files::info(second.path(""))->device), firstUUID);
    write(first.path("a"));
    write(second.path("b"));
    EXPECT_THAT(onFirst.entries(), ElementsAre(at(first.path("a"))));
    EXPECT_THAT(onSecond.entries(), ElementsAre(at(second.path("b"))));
}

TEST(EventStream, GathersLiveEntriesForItsLatency)
{
    const Machine machine;
    Listener listener({.paths = {machine.path("")}, .latency = 60});
    write(machine.path("first"));
    EXPECT_TRUE(listener.waitFor([&](const Entry& entry) { return entry.path == machine.path("first"); }));
    const std::uint64_t first = currentEventID();
    write(machine.path("second"));
    EXPECT_GT(currentEventID(), first);
    EXPECT_FALSE(listener.waitFor([&](const Entry& entry) { return entry.id > first; }, 0.3));
    EXPECT_THAT(listener.entries(), Contains(at(machine.path("second"))));
}

TEST(EventStream, TellsWhenItsFolderChangesItsPlace)
{
    const Machine machine;
    files::createFolders(machine.path("above/watched"));
    Listener listener({.paths = {machine.path("above/watched")}});
    files::move(machine.path("above"), machine.path("elsewhere"));
    EXPECT_THAT(listener.entries(), ElementsAre(entry(machine.path("above/watched"), rootChanged)));
}

TEST(EventStream, RefusesFoldersThatItCanNeverHearOf)
{
    const Machine machine;
    const TestFolder elsewhere;
    EXPECT_EQ(EventStream::create({.paths = {elsewhere.path()}}, {}), nullptr);
    EXPECT_EQ(EventStream::create({}, {}), nullptr);
    EXPECT_EQ(storeUUID(files::info("/proc")->device), std::nullopt);
}

} // namespace
} // namespace platform::events
