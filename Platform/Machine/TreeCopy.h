#pragma once

#include "Platform/Foundation/Files.h"
#include "Platform/Machine/CopyRecord.h"

#include <cstdint>
#include <functional>
#include <string>

namespace platform::timemachine {

/// What a copy has done so far.
struct CopyProgress {
    std::int64_t items = 0;       // seen, folders included
    std::int64_t bytes = 0;       // of all files seen
    std::int64_t copiedFiles = 0; // written anew
    std::int64_t copiedBytes = 0;
    std::int64_t linkedFiles = 0;     // taken from the earlier copy
    std::int64_t unreadableItems = 0; // left out
    std::int64_t busyFiles = 0;       // changed all the while and were copied as they were found
};

/// How a tree of live files or of an earlier copy becomes a new tree: folders are made anew, an item that did not
/// change since the earlier copy is linked to it, also when it has moved, and everything else is copied with its dates,
/// rights and attributes. Nothing is ever linked to the source.
struct TreeCopy {
    std::string source;                       // the folder to copy
    std::string target;                       // the new tree's root; the items arrive at `target` + `place`
    std::string place;                        // "" or "/home/name", the same in both copies
    std::string earlier;                      // root of the earlier copy on the target's file system; empty: none
    const CopyRecord* earlierItems = nullptr; // what the earlier copy holds
    /// The source never changes, so that an item's identity alone tells that it is the same.
    bool sourceIsFixed = false;
    std::uint64_t keepsFree = 0; // bytes that stay free on the target's disk; less is ENOSPC

    /// Asked for every item whose path or marks may have changed; what it names is left out with all it holds.
    std::function<bool(const std::string& path)> leavesOut;
    /// After every item; an exception ends the copy.
    std::function<void(const CopyProgress&)> onProgress;

    /// Throws `SystemError` for what goes wrong at the target, which is then left half-made. What the source refuses to
    /// show is left out and counted. Adds every file and link to `made`.
    CopyProgress run(CopyRecord& made) const;

    /// The bytes that `run` would write, by sizes and dates alone. Writes nothing.
    std::int64_t measure() const;
};

/// Deletes a tree, also folders that refuse it.
void removeTree(const std::string& path);

/// A tree in the making: it is deleted at the end of its scope unless it has taken its place by then.
class NewTree {
public:
    explicit NewTree(std::string path) : path_(std::move(path)) {}
    ~NewTree();
    NewTree(const NewTree&) = delete;
    NewTree& operator=(const NewTree&) = delete;

    const std::string& path() const { return path_; }
    void takePlace(const std::string& place);

private:
    std::string path_;
};

} // namespace platform::timemachine
