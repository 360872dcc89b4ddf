/*
 * Works out whether a path is hidden and which package it lies in, by handing facts down from
 * folder to folder. placement asks facts about the surrounding folder; facts climbs to a stop or a
 * cached folder, then applies look to each level on the way back and stores results through
 * remember. The cache, its epoch and the overflow flag are shared between threads under one lock.
 * revalidate compares the cached flags with the disk and empties the cache when they differ.
 */
#include "Sources/Browse/Visibility/FinderVisibility.h"

#include "Sources/Base/FileExtension.h"
#include "Sources/Base/ParentPaths.h"

#include <algorithm>
#include <string_view>
#include <utility>
#include <vector>

namespace corvane {
namespace {

std::string_view nameOf(std::string_view path) { return path.substr(path.rfind('/') + 1); }

SharedOptional<HiddenReason> reason(HiddenReason::Kind kind, const std::string& path)
{
    return HiddenReason{kind, path};
}

} // namespace

FinderVisibility::FinderVisibility(std::string home, std::shared_ptr<FileSystemProbe> files, std::size_t memoLimit)
    : home_(std::move(home)),
      cloudRoots_{home_ + "/Library/Mobile Documents", home_ + "/Library/CloudStorage"},
      files_(std::move(files)),
      memoLimit_(std::max<std::size_t>(memoLimit, 1))
{}

/// These are always shown, whatever lies above them.
bool FinderVisibility::isStop(const std::string& path) const
{
    return path.empty() || path == "/" || path == home_ || path == cloudRoots_[0] || path == cloudRoots_[1];
}

Placement FinderVisibility::placement(const std::string& path, bool isFolder)
{
    if (isStop(path) || path.find('/') == path.npos)
        return {};
    // A folder is judged with its own name and flags, a file by its parent first. The file's own
    // name and flags are read below and are not cached.
    const Facts around = facts(isFolder ? path : std::string(parentOrRoot(path)));
    if (isFolder || around.package || around.hidden)
        return {around.hidden, around.package, {}};
    if (nameOf(path).starts_with('.'))
        return {reason(HiddenReason::Kind::dotName, path), {}, {}};
    if (around.isOnDisk && files_) {
        const Flags flags = files_->finderFlags(path);
        if (flags && flags->isHidden)
            return {reason(HiddenReason::Kind::hiddenFlag, path), {}, {}};
    }
    return {};
}

FinderVisibility::Facts FinderVisibility::facts(const std::string& folder)
{
    // Up to the nearest folder of which something is known, then down again.
    std::vector<std::string> below;
    Facts facts;
    std::uint64_t epoch = 0;
    {
        const std::lock_guard guard(lock_);
        epoch = epoch_;
        // For /Users/a/x/y with home /Users/a, below gets /Users/a/x/y, then /Users/a/x, and the
        // climb ends at home, which counts as on disk without a probe. A path that runs out of
        // slashes leaves isOnDisk false, so its folders are not probed.
        for (std::string path = folder;; path = std::string(parentOrRoot(path))) {
            if (isStop(path)) {
                facts.isOnDisk = true;
                break;
            }
            if (const auto known = folders_.find(path); known != folders_.end()) {
                facts = known->second;
                break;
            }
            if (path.find('/') == path.npos)
                break;
            below.push_back(path);
        }
    }
    // Outermost first, since look needs the facts of the parent.
    for (auto path = below.rbegin(); path != below.rend(); ++path) {
        // What lies in a hidden folder or a package is told by that folder. Remembered too, it would crowd out others.
        const bool isWorthRemembering = !facts.hidden && !facts.package;
        facts = look(*path, facts);
        if (isWorthRemembering)
            remember(*path, facts, epoch);
    }
    return facts;
}

FinderVisibility::Facts FinderVisibility::look(const std::string& folder, const Facts& parent)
{
    // The outermost package is handed on unchanged. With isOnDisk false and seen empty, nothing
    // further down is probed.
    if (parent.package)
        return {parent.hidden, parent.package, false, {}};
    Facts facts;
    if (isPackageExtension(nameOf(folder)))
        facts.package = folder;
    if (parent.hidden) {
        facts.hidden = parent.hidden;
        return facts;
    }
    if (parent.isOnDisk && files_)
        facts.seen = files_->finderFlags(folder);
    // "Not probed" and "probed, but nothing found" both give absent flags here; seen keeps them
    // apart for revalidate.
    const Flags flags = facts.seen.value_or(std::nullopt);
    facts.isOnDisk = flags.has_value();
    if (nameOf(folder).starts_with('.'))
        facts.hidden = reason(HiddenReason::Kind::dotName, folder);
    else if (flags && flags->isHidden)
        facts.hidden = reason(HiddenReason::Kind::hiddenFlag, folder);
    if (!facts.package && flags && flags->isDirectory && files_->isPackage(folder))
        facts.package = folder;
    return facts;
}

void FinderVisibility::remember(const std::string& folder, const Facts& facts, std::uint64_t epoch)
{
    const std::lock_guard guard(lock_);
    if (epoch_ != epoch)
        return; // it was learnt before the memory was emptied
    // A full cache is dropped whole. This folder still goes in, but the new epoch makes remember
    // reject the remaining folders of the same walk.
    if (folders_.size() >= memoLimit_) {
        folders_.clear();
        ++epoch_;
        wasFull_ = true;
    }
    folders_.insert_or_assign(folder, facts);
}

bool FinderVisibility::revalidate()
{
    if (!files_)
        return false;
    std::vector<std::pair<std::string, Flags>> seen;
    std::uint64_t epoch = 0;
    bool wasFull = false;
    {
        const std::lock_guard guard(lock_);
        for (const auto& [folder, facts] : folders_) {
            if (facts.seen)
                seen.emplace_back(folder, *facts.seen);
        }
        epoch = epoch_;
        wasFull = std::exchange(wasFull_, false);
    }
    const bool isSame = std::all_of(
        seen.begin(), seen.end(), [&](const auto& entry) { return files_->finderFlags(entry.first) == entry.second; });
    // Entries dropped by an overflow can't be compared any more, so results built on them may be
    // stale even if the rest agrees.
    if (isSame)
        return wasFull;
    const std::lock_guard guard(lock_);
    // If another thread emptied the cache during the probing, its present entries were learnt
    // after that and are kept. The answer is true all the same.
    if (epoch_ == epoch) {
        folders_.clear();
        ++epoch_;
    }
    return true;
}

} // namespace corvane
