#pragma once

#include "Platform/Machine/CopyRecord.h"
#include "Platform/Machine/DiskSpace.h"

#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <set>
#include <string>
#include <utility>
#include <vector>

namespace platform::timemachine {

class Exclusions;

/// What a copy has done so far.
struct CopyProgress {
    std::int64_t items = 0;       // seen, folders included
    std::int64_t copiedFiles = 0; // written anew
    std::int64_t copiedBytes = 0;
};

struct CopyResult {
    CopyRecord record;
    CopyProgress progress;
    /// What is missing from the copy though nobody excluded it: an error number by source path. EXDEV stands for
    /// another file system, ENAMETOOLONG for an item that lies too deep.
    std::map<std::string, int> leftOut;
    /// Source paths of files that changed during every attempt to copy them.
    std::set<std::string> torn;
};

/// Source paths that changed during a copy. True: the item is to be copied again with all below it. False: a folder
/// whose own metadata changed.
using ChangedPaths = std::map<std::string, bool>;

/// What was found out about a file and an earlier copy, so that copying needn't read again what measuring has read.
struct Comparison {
    std::int64_t changed = 0; // the file's ctime then; 0: not trustworthy
    bool areEqual = false;
};
/// By the file's path in the copy and the earlier copy's inode.
using Comparisons = std::map<std::pair<std::string, std::uint64_t>, Comparison>;

/// What a copy takes on its disk.
struct CopyNeeds {
    Space space;
    std::set<std::string> linked; // those of `TreeCopy::furtherEarlier` that have files which the copy links to
};

/// Copies a tree incrementally. Folders are made anew; a file or link that is unchanged since the earlier copy is
/// hard-linked to that copy, also when it has moved; everything else is copied with its dates, mode and attributes.
/// Nothing is ever linked to the source, and no symbolic link is followed in any of the three trees.
struct TreeCopy {
    std::string source;                       // the folder to copy
    std::string target;                       // the new tree's root; the items arrive at `target` + `place`
    std::string place;                        // "" or "/home/name", the same in both copies
    std::string earlier;                      // root of the latest copy on the target's file system; empty: none
    const CopyRecord* earlierItems = nullptr; // what the latest copy holds
    /// Roots of further copies there, in which files are looked for that come back to their place in the home folder.
    std::vector<std::string> furtherEarlier;
    /// Set for live files. Null for a snapshot, which never changes, so that a lasting identity alone proves a file
    /// unchanged.
    const Exclusions* exclusions = nullptr;
    /// The live files that a snapshot was made of. Needed only where identities don't last.
    const CopyRecord* liveItems = nullptr;
    Space keepsFree; // on the target's disk; going below it is ENOSPC

    /// Called after every item and during large files; an exception ends the copy.
    std::function<void(const CopyProgress&)> onProgress;
    /// Called after each pass, with a record that is exact only after the first. The paths that it returns, all below
    /// `source`, are copied again in another pass.
    std::function<ChangedPaths(const CopyRecord&)> changedMeanwhile;
    std::shared_ptr<Comparisons> compared = std::make_shared<Comparisons>();

    /// Throws `SystemError` for a failure at the target, which is then left half-made. Items of the source that can't
    /// be read are left out.
    CopyResult run() const;

    /// What `run` needs, with `others` added to the space. If that is more than `room`, contents are compared where
    /// size and date leave it open whether a file is copied. Writes nothing. `onItem` may throw to end it.
    CopyNeeds measure(Space others, Space room, const std::function<void()>& onItem) const;
};

} // namespace platform::timemachine
