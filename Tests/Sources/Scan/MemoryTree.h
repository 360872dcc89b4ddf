/*
 * Answers a scan's questions from a map of paths, so that no disk is needed. Listing and lookup go
 * the same way: the hook first, then the check for failures, then the map. A hook may therefore
 * still change the public failure fields and have the very same call meet the change.
 */
#pragma once

#include "Platform/Foundation/Paths.h"
#include "Sources/Scan/BackupTree.h"

#include <cerrno>
#include <functional>
#include <map>
#include <string>
#include <utility>
#include <vector>

/// A backup that exists only here, with whatever inodes and failures a test asks for.
class MemoryTree final : public corvane::BackupTree {
public:
    using Item = corvane::ScanItem;

    MemoryTree() { add("/", Item::Kind::directory, 1); }

    MemoryTree& add(const std::string& path, Item::Kind kind, std::uint64_t inode, std::int64_t size = 0,
        std::int64_t time = 0, bool isOtherDevice = false)
    {
        // A second item at the same path replaces the first. Parent folders are not added along
        // the way: a folder that nobody added still lists its children, but item() does not find
        // it.
        items_[path] = {platform::paths::lastComponent(path), kind, inode, size, time, isOtherDevice};
        return *this;
    }
    MemoryTree& folder(const std::string& path, std::uint64_t inode) { return add(path, Item::Kind::directory, inode); }
    MemoryTree& file(const std::string& path, std::uint64_t inode, std::int64_t size = 0, std::int64_t time = 0)
    {
        return add(path, Item::Kind::file, inode, size, time);
    }

    std::vector<Item> listInterruptible(const std::string& path, const corvane::StopTest& shouldStop) const override
    {
        if (onList)
            onList(path);
        check(path);
        // Asks only whether a stop test was given and never calls it, so a listing without one
        // goes through even for this folder.
        if (shouldStop && interruptedFolder == path)
            throw corvane::ListingInterrupted();
        std::vector<Item> found;
        for (auto item = items_.rbegin(); item != items_.rend(); ++item) { // in no order that anybody could want
            // The root is kept out whatever parent() says of it, so that it cannot turn up inside
            // itself.
            if (item->first != "/" && platform::paths::parent(item->first) == path)
                found.push_back(item->second);
        }
        return found;
    }

    std::optional<Item> item(const std::string& path) const override
    {
        if (onItem)
            onItem(path);
        check(path);
        const auto found = items_.find(path);
        return found == items_.end() ? std::nullopt : std::optional(found->second);
    }

    bool isStillMounted() const override { return !isGone; }

    std::string unreadable;
    std::string interruptedFolder;
    bool isGone = false;
    std::function<void(const std::string& path)> onList; // before a folder is listed
    std::function<void(const std::string& path)> onItem;

private:
    void check(const std::string& path) const
    {
        if (isGone)
            throw corvane::BackupTreeError::gone();
        // Matches this one path alone; what lies inside an unreadable folder can still be asked
        // for.
        if (path == unreadable)
            throw corvane::BackupTreeError::unreadable(path, EACCES);
    }

    std::map<std::string, Item> items_;
};
