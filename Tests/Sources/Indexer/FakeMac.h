/*
 * Keeps a computer's files, the contents of its backups and its exclusions in memory, so that
 * indexer tests run without a disk. Tests fill the public fields first, hand the objects to the
 * code under test, and afterwards read back what was asked of them. Backup contents have to be
 * prefetched before they can be read, which exposes a caller that skips this step.
 */
#pragma once

#include "Sources/Backups/Ports/BackupContents.h"
#include "Sources/Backups/Ports/ExclusionChecker.h"
#include "Sources/Backups/Ports/FileSystemProbe.h"
#include "Sources/Backups/Ports/JournalSource.h"
#include "Sources/Indexer/ChangeSetBuilder.h"
#include "Tests/Sources/Journal/TestEvents.h"

#include <map>
#include <memory>
#include <optional>
#include <ostream>
#include <set>
#include <stdexcept>
#include <string>
#include <vector>

namespace corvane {

// GoogleTest finds this by the argument's namespace, so it has to stay in `corvane`. Tests compare
// the text itself, such as "added? /Users/Bills/kept from /Users/kept": "?" marks an uncertain
// entry, and a slash after the path a unit.
inline void PrintTo(const ChangeEntry& entry, std::ostream* out)
{
    *out << caseName(entry.change) << (entry.certain ? " " : "? ") << entry.path << (entry.isUnit ? "/" : "");
    if (entry.movedFrom)
        *out << " from " << *entry.movedFrom;
}

/// A computer whose files are in memory.
struct FakeFiles : FileSystemProbe {
    // Full paths without a slash at the end. Adding "/Users/a" creates no entry for "/Users".
    std::map<std::string, FileStat> items;
    std::set<std::string> unreadable; // not even their kind is known
    std::set<std::string> closed;     // their contents can't be read
    int listed = 0;

    void add(const std::string& path, platform::Time modified = {}, ItemState state = ItemState::file)
    {
        items[path] = {.state = state, .mtime = modified};
    }
    void addPlaceholder(const std::string& path) { items[path] = {.isDataless = true}; }

    std::optional<FileStat> stat(const std::string& path) override { return lookup(path).stat(); }
    std::optional<std::vector<std::string>> contentsOfDirectory(const std::string& folder) override
    {
        ++listed;
        std::vector<std::string> names;
        // Direct children only: for "/Users", "/Users/a" gives "a", while "/Users/a/b" has a
        // further slash and "/UsersOther" lacks the first one. A folder without children, or one
        // that doesn't exist, gives an empty list.
        for (const auto& [path, item] : items) {
            if (path.starts_with(folder + "/") && path.find('/', folder.size() + 1) == std::string::npos)
                names.push_back(path.substr(folder.size() + 1));
        }
        return names;
    }
    FileLookup lookup(const std::string& path) override
    {
        // Comes first, so a path in `unreadable` is unknown even if `items` has it.
        if (unreadable.contains(path))
            return FileLookup::unknown();
        const auto item = items.find(path);
        return item == items.end() ? FileLookup::missing() : FileLookup::found(item->second);
    }
    bool isReadable(const std::string& path) override { return !closed.contains(path); }
    std::optional<FinderFlags> finderFlags(const std::string&) override { return std::nullopt; }
    bool isPackage(const std::string&) override { return false; }
};

/// Backups that answer only for what they were asked to fetch.
struct FakeContents : BackupContents {
    std::map<std::string, std::map<std::string, ItemState>> items; // by the backup's name
    std::set<std::string> placeholders;
    // One list per call of `prefetch`, in the order of the calls.
    std::vector<std::vector<std::string>> fetched;

    std::optional<ItemState> state(const std::string& path, const BackupPoint& backup) override
    {
        // No answer means "not fetched"; a path that was fetched but isn't in `items` is absent.
        if (!known_.contains({backup.name, path}))
            return std::nullopt;
        // Indexing creates an empty map for a backup without items, so `find` and `end` belong to
        // the same map.
        const auto item = items[backup.name].find(path);
        return item == items[backup.name].end() ? ItemState::absent : item->second;
    }
    void prefetch(const std::vector<std::string>& paths, const BackupPoint& backup) override
    {
        fetched.push_back(paths);
        for (const std::string& path : paths)
            known_.insert({backup.name, path});
    }
    bool isPlaceholder(const std::string& path, const BackupPoint&) override { return placeholders.contains(path); }

private:
    // Pairs of backup name and path: fetching a path from one backup doesn't make it known for
    // another.
    std::set<std::pair<std::string, std::string>> known_;
};

struct FakeExclusions : ExclusionChecker {
    std::set<std::string> excluded;
    bool fails = false;

    // Returns the whole set, whichever paths were asked for.
    std::set<std::string> excludedPaths(const std::set<std::string>&) override
    {
        if (fails)
            throw std::runtime_error("no answer");
        return excluded;
    }
};

/// A backup at this second whose boundary is this event.
inline BackupPoint testBackup(std::int64_t second, std::optional<std::uint64_t> eventID, std::string storeUUID = "A")
{
    BackupPoint backup;
    backup.name = std::to_string(second);
    backup.date = platform::Time{static_cast<double>(second)};
    backup.lastEventID = eventID;
    // Without a boundary there is no event store either, so `storeUUID` is then ignored.
    if (eventID)
        backup.fsEventStoreUUID = std::move(storeUUID);
    return backup;
}

} // namespace corvane
