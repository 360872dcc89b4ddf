/*
 * Sets up one store file for three objects: the journal and the change index write into it, and
 * the browser under test opens it by path. A test adds backups, change sets and live events
 * through the helpers, asks the browser, and turns the answer into short texts that are easy to
 * compare. Event IDs tie the parts together, since the boundary of a backup decides which journal
 * events it holds and which came later. The listed dates are kept apart from the index, and disk
 * lookups go through a wrapper in which a test can act in mid-request.
 */
#pragma once

#include "Platform/Foundation/Text.h"
#include "Sources/Backups/Disks/LiveFileSystem.h"
#include "Sources/Base/Locked.h"
#include "Sources/Index/Store/ChangeIndexStore.h"
#include "Sources/Journal/Store/JournalMeta.h"
#include "Sources/Journal/Store/JournalStore.h"
#include "Sources/StoreBrowser/StoreBrowser.h"
#include "Tests/Support/TestFolder.h"

#include <gmock/gmock.h>

#include <atomic>

namespace corvane {

/// The live file system, with a hook that runs in the middle of a request.
class HookedFileSystem final : public FileSystemProbe {
public:
    // Runs on the thread of the request, before the flags are read. The default does nothing, so
    // it can be called without a check; the other lookups do not trigger it.
    std::function<void(const std::string& path)> onFlags = [](const std::string&) {};

    std::optional<FileStat> stat(const std::string& path) override { return live_.stat(path); }
    std::optional<std::vector<std::string>> contentsOfDirectory(const std::string& path) override
    {
        return live_.contentsOfDirectory(path);
    }
    FileLookup lookup(const std::string& path) override { return live_.lookup(path); }
    bool isPackage(const std::string& path) override { return live_.isPackage(path); }
    std::optional<FinderFlags> finderFlags(const std::string& path) override
    {
        onFlags(path);
        return live_.finderFlags(path);
    }

private:
    LiveFileSystem live_;
};

/// A store file written by hand, a home folder, and a browser over both. Backups are numbered from 0 and lie an hour
/// apart; backup N ends with the event 100 * (N + 1). Paths are given from the home folder on.
class BrowserTest : public testing::Test {
protected:
    using Change = ChangeEntry::Change;
    using Texts = std::vector<std::string>;

    static constexpr const char* eventStore = "events";

    BrowserTest()
    {
        platform::files::createFolders(home);
        // The journal has to be on this event store before a test records events, because the
        // backup points and the holes carry the same name.
        journal->switchStore(eventStore, 1);
        journal->setMetaValue(JournalMeta::openSegmentKey, platform::concat(eventStore, "|1")); // as while recording
        // Backup 0 has no change set. It is the older end of the set of backup 1.
        addBackup(0);
        browser.destinationsWithBackups = [] { return 1; };
        // No backup is mounted, so answers have to come from the store and the home folder.
        browser.mountedBackup = [](platform::Time, const auto&) { return std::nullopt; };
        browser.placeholders = nullptr;
        // The offset is read at each call, so a test can shift the clock after the browser was
        // built.
        browser.clock = [this] { return platform::Time::now() + clockOffset; };
    }

    // Backup 2 has the key 1'780'000'000 + 2 * 3'600 = 1'780'007'200.
    std::int64_t key(int backup) const { return start + backup * spacing; }
    platform::Time date(int backup) const { return {static_cast<double>(key(backup))}; }
    // Backup 0 ends at 100 and backup 1 at 200, so event 150 belongs to backup 1 and event 201 is
    // newer than it.
    static std::uint64_t boundary(int backup) { return 100 * static_cast<std::uint64_t>(backup + 1); }
    std::string path(const std::string& name) const { return platform::concat(home, "/", name); }
    // The path must lie below the home folder. The home folder itself is too short for the cut and
    // makes substr throw.
    std::string name(const std::string& path) const { return path.substr(home.size() + 1); }

    void write(const std::string& file) const
    {
        platform::files::createFolders(platform::paths::parent(path(file)));
        platform::files::writeQuickly(path(file), "contents");
    }

    ChangeEntry entry(const std::string& file, Change change, bool isFolder = false) const
    {
        // The change decides which side is absent: an added item has no older state, a removed one
        // no newer state, and a modified one has the same state on both sides.
        const ItemState there = isFolder ? ItemState::directory : ItemState::file;
        return {path(file), change, isFolder, isFolder && change != Change::modified,
            change == Change::added ? ItemState::absent : there, change == Change::removed ? ItemState::absent : there,
            StateBasis::backup, StateBasis::backup};
    }
    ChangeEntry added(const std::string& file) const { return entry(file, Change::added); }
    ChangeEntry modified(const std::string& file) const { return entry(file, Change::modified); }
    ChangeEntry removed(const std::string& file) const { return entry(file, Change::removed); }
    ChangeEntry moved(const std::string& from, const std::string& to, bool isFolder = false) const
    {
        // Describes the new place only. A test that also wants the old place gone adds a removed
        // entry for it.
        ChangeEntry move = entry(to, Change::added, isFolder);
        move.movedFrom = path(from);
        return move;
    }
    /// Another item took this one's place; at least one of them is a folder.
    ChangeEntry replaced(
        const std::string& item, ItemState older = ItemState::directory, ItemState newer = ItemState::directory) const
    {
        // Both states exist, so the change is a modification even where a file became a folder.
        return {path(item), Change::modified, newer == ItemState::directory, true, older, newer, StateBasis::backup,
            StateBasis::backup, true, ChangeEntry::Evidence::wholeItem};
    }
    /// `count` new files named `prefix` and a number of four digits.
    std::vector<ChangeEntry> many(const std::string& prefix, int count) const
    {
        // Counting from 1000 keeps the names in numeric order when sorted as text. A count of 3
        // gives 1000 to 1002; above 9'000 the numbers would get a fifth digit.
        std::vector<ChangeEntry> entries;
        for (int number = 0; number < count; ++number)
            entries.push_back(added(platform::concat(prefix, 1000 + number, ".txt")));
        return entries;
    }

    BackupPoint point(int backup) const
    {
        BackupPoint point;
        point.name = platform::concat("backup ", backup);
        point.date = date(backup);
        point.lastEventID = boundary(backup);
        point.fsEventStoreUUID = eventStore;
        return point;
    }
    /// Listed by Time Machine and known to the index, but without a change set.
    void addBackup(int backup)
    {
        index.saveBackup(point(backup));
        // A set of dates, so building a backup again does not list it twice.
        listed.with([&](std::set<platform::Time>& dates) { dates.insert(date(backup)); });
    }
    /// Complete and exact.
    ChangeSetRecord setFor(int backup)
    {
        ChangeSetRecord set = ChangeSetRecord::between(home, point(backup - 1), point(backup));
        // The set of backup 2 runs from event 200 to event 300.
        set.lowerID = boundary(backup - 1);
        set.upperID = boundary(backup);
        set.boundary = ChangeSetRecord::Boundary::exact;
        set.method = ChangeSetRecord::Method::journal;
        set.rescan = ChangeSetRecord::Rescan::current;
        set.status = ChangeSetRecord::Status::complete;
        // The counter runs across all backups, so a set that is built again gets a later time than
        // the one it replaces.
        set.builtAt = date(backup) + ++builds;
        return set;
    }
    /// Adds a backup with these changes, or builds its set again.
    void backUp(int backup, const std::vector<ChangeEntry>& entries)
    {
        addBackup(backup);
        index.replaceSet(setFor(backup), entries);
    }

    /// A live event is observed at the second of its ID.
    void record(std::uint64_t id, const std::string& file, ChangeEvent::Kind kind,
        ChangeEvent::Source source = ChangeEvent::Source::live)
    {
        journal->append({{id, path(file), kind, {static_cast<double>(id)}, 0, id, source}});
    }
    /// The journal goes on at this ID after a hole.
    void loseEventsBefore(std::uint64_t id)
    {
        // For 300 the hole is 290 to 299. The ID must be at least 10, or the unsigned subtraction
        // wraps round.
        journal->recordHole(id - 10, id - 1, eventStore);
        record(id, ".after the loss", ChangeEvent::Kind::metadata);
    }

    /// "added a.txt", then "package Tool.app 3", "hidden 2" and "cut".
    Texts describe(const ChangeGroup& group) const
    {
        Texts texts;
        for (const BrowseChange& change : group.changes())
            texts.push_back(platform::concat(caseName(change.kind), " ", name(change.path)));
        for (const FolderRow& package : group.packages())
            texts.push_back(platform::concat("package ", name(package.path), " ", package.counts.total()));
        // Hidden changes appear just as a total, so a test of the visible rows does not depend on
        // their names.
        if (!group.hidden.isEmpty())
            texts.push_back(platform::concat("hidden ", group.hidden.counts.total()));
        if (group.isCut)
            texts.emplace_back("cut");
        return texts;
    }
    std::vector<Texts> describe(const ChangeListing& listing) const
    {
        std::vector<Texts> groups;
        for (const ChangeGroup& group : listing.groups)
            groups.push_back(describe(group));
        return groups;
    }
    /// A folder row ends with a slash.
    Texts describe(const ChangeLevel& level) const
    {
        Texts texts;
        // A row without a folder is taken to hold a change.
        for (const ChangeListRow& row : level.rows)
            texts.push_back(row.folder() ? name(row.folder()->path) + "/" : name(row.change()->path));
        return texts;
    }

    static ChangeQuery limitedTo(std::int64_t rows, std::int64_t backups = ChangeQuery::noLimit)
    {
        return {.limit = rows, .overrides = {}, .maxBackups = backups};
    }
    /// Changes the store file behind the index's back.
    void damage(const std::string& sql) const
    {
        // The connection is a temporary that ends with the statement, so it is gone before the
        // next request.
        platform::Database(storeFile, platform::Database::Access::readWrite, 10'000).execute(sql.c_str());
    }

    std::int64_t start = 1'780'000'000;
    std::int64_t spacing = 3'600;
    std::atomic<int> builds = 0;
    // Atomic, as the browser's clock may be read on another thread than the one that sets it.
    std::atomic<double> clockOffset = 0;
    Locked<std::set<platform::Time>> listed;

    // The order of the members matters. The folder comes first because the paths are made from it,
    // and the browser comes last because it uses the store file, the file system and the listed
    // dates. Destruction runs the other way, so the browser goes before what its callbacks read.
    const TestFolder folder;
    const std::string home = folder / "home";
    const std::string storeFile = folder / "store.sqlite";
    const std::unique_ptr<JournalStore> journal = JournalStore::open(storeFile, {});
    ChangeIndexStore index{storeFile};
    const std::shared_ptr<HookedFileSystem> files = std::make_shared<HookedFileSystem>();
    StoreBrowser browser{storeFile, files, home, [this] {
                             // Works on a copy, so backups can be added while a request reads the
                             // dates. The set hands them over from oldest to newest.
                             const std::set<platform::Time> dates = listed.value();
                             return std::vector(dates.begin(), dates.end());
                         }};
};

} // namespace corvane
