/*
 * Finds, registers and evicts the copies below the session's v folder. lastUse_ and inUse_ go by
 * the copy's folder, the parent of the path that callers hold. A caller makes that folder with
 * makeCopyFolder, writes the copy and then calls addCopy, which trims the others. useLock_ guards
 * both collections, while trees are measured and deleted without it.
 */
#include "Sources/Versions/VersionCache.h"

#include "Platform/Foundation/Paths.h"
#include "Platform/Foundation/Text.h"
#include "Sources/Versions/TreeSize.h"

#include <algorithm>
#include <charconv>
#include <cstdio>
#include <sys/stat.h>
#include <unistd.h>

namespace corvane {

namespace files = platform::files;
namespace paths = platform::paths;
using platform::concat;
using platform::SystemError;
using platform::Time;

namespace {

// Writes the hash in hexadecimal, without padding or a terminating null. 64 bits need at most 16
// digits, so the buffer is just large enough.
std::string digest(const std::string& path)
{
    char digits[16];
    return {digits, std::to_chars(digits, digits + sizeof digits, platform::fnv1a64(path), 16).ptr};
}

std::vector<std::string> itemsIn(const std::string& folder)
{
    std::vector<std::string> items;
    try {
        for (const std::string& name : files::contents(folder))
            items.push_back(paths::append(folder, name));
    } catch (const SystemError&) {
        // Nothing was kept there yet.
    }
    return items;
}

// Stands in for the last use of a folder that lastUse_ doesn't know. One that can't be looked at
// counts as the oldest.
Time modificationDate(const std::string& path)
{
    const auto info = files::info(path);
    return info ? Time{static_cast<double>(info->modifiedNanoseconds) / 1e9} : Time::distantPast();
}

bool removeIfPossible(const std::string& folder)
{
    try {
        files::remove(folder);
        return true;
    } catch (const SystemError&) {
        return false;
    }
}

} // namespace

std::string VersionCache::copiesRoot() const { return paths::append(root_, "v"); }

// The digest keeps items of the same name apart, such as /a/x.txt and /b/x.txt, and the last
// component leaves the copy its real name.
std::string VersionCache::copyURL(const std::string& path, std::int64_t backupKey) const
{
    return concat(copiesRoot(), "/", backupKey, "/", digest(path), "/", paths::lastComponent(path));
}

std::optional<std::string> VersionCache::cachedCopy(const std::string& path, std::int64_t backupKey)
{
    std::string copy = copyURL(path, backupKey);
    const Time now = Time::now();
    const std::lock_guard guard(useLock_); // a copy that is being discarded must not be given out
    if (!files::exists(copy))
        return std::nullopt;
    lastUse_[paths::parent(copy)] = now;
    return copy;
}

void VersionCache::makeCopyFolder(const std::string& copy) const { createFolder(paths::parent(copy)); }

void VersionCache::addCopy(const std::string& copy)
{
    {
        const std::lock_guard guard(useLock_);
        lastUse_[paths::parent(copy)] = Time::now();
    }
    // trim takes useLock_ itself and the mutex isn't recursive, so the guard above has to end
    // first.
    trim(copy);
}

void VersionCache::releaseCopies(const std::set<std::string>& stillInUse, Time now)
{
    std::set<std::string> folders;
    for (const std::string& copy : stillInUse)
        folders.insert(paths::parent(copy));
    const std::lock_guard guard(useLock_);
    // Being on screen counts as a use, so a copy ages from the last call that listed it, not from
    // when it was opened.
    for (const std::string& folder : folders)
        lastUse_[folder] = now;
    inUse_ = std::move(folders);
}

int VersionCache::trim(const std::optional<std::string>& keeping)
{
    std::map<std::string, Time> lastUse;
    std::set<std::string> keptFolders;
    {
        const std::lock_guard guard(useLock_);
        lastUse = lastUse_;
        keptFolders = inUse_;
    }
    if (keeping)
        keptFolders.insert(paths::parent(*keeping));

    struct Copy {
        std::string folder;
        std::int64_t size;
        Time lastUse;
    };
    std::vector<Copy> copies;
    std::int64_t total = 0;
    for (const std::string& backup : itemsIn(copiesRoot())) {
        for (const std::string& folder : itemsIn(backup)) {
            const auto known = lastUse.find(folder);
            copies.push_back(
                {folder, treeSize(folder), known != lastUse.end() ? known->second : modificationDate(folder)});
            total += copies.back().size;
        }
    }
    std::stable_sort(copies.begin(), copies.end(), [](const Copy& a, const Copy& b) { return a.lastUse < b.lastUse; });

    int removed = 0;
    for (const Copy& copy : copies) {
        // With a limit of 500 MB and three copies of 200 MB each, the oldest goes and the loop
        // ends at 400. Kept copies and those that can't be removed still count, so the total may
        // stay above the limit.
        if (total <= maxTotalBytes)
            break;
        if (keptFolders.contains(copy.folder) || !removeIfPossible(copy.folder))
            continue;
        total -= copy.size;
        ++removed;
        const std::lock_guard guard(useLock_);
        lastUse_.erase(copy.folder);
    }
    return removed;
}

void VersionCache::discardCopies(Time usedBefore)
{
    const std::string trash = paths::append(root_, "trash");
    ::mkdir(trash.c_str(), 0700);
    for (const std::string& backup : itemsIn(copiesRoot())) {
        for (const std::string& folder : itemsIn(backup)) {
            const std::string discarded = paths::append(trash, platform::newUUID());
            {
                const std::lock_guard guard(useLock_);
                const auto known = lastUse_.find(folder);
                const Time last = known != lastUse_.end() ? known->second : modificationDate(folder);
                // The rename happens under the lock: cachedCopy either renews the use before this
                // test or doesn't find the copy at all. A copy last used exactly at usedBefore
                // stays.
                if (last >= usedBefore || inUse_.contains(folder) ||
                    std::rename(folder.c_str(), discarded.c_str()) != 0)
                    continue;
                lastUse_.erase(folder);
            }
            removeIfPossible(discarded); // slow, so without the lock
        }
        ::rmdir(backup.c_str());
    }
    ::rmdir(trash.c_str());
}

} // namespace corvane
