/*
 * Decides whether an item is left out of a backup, and finds links that lead out of the data
 * volume. `covers` gets the real path and the verdict of the parent folder from `resolve`, which
 * works through the folders above first and caches the answers, and then tests the item itself
 * with `excludesItem`. Cached answers last as long as the object, so a folder that is marked after
 * its lookup keeps the old one. `leadsToFolderOutside` follows links by hand instead, asking about
 * mounts before it touches a path.
 */
#include "Platform/Machine/Exclusions.h"

#include "Platform/Disks/DiskRegistry.h"
#include "Platform/Disks/KernelMounts.h"
#include "Platform/Foundation/Attributes.h"
#include "Platform/Foundation/DeepPath.h"
#include "Platform/Foundation/Files.h"
#include "Platform/Foundation/MachineRoot.h"
#include "Platform/Foundation/Paths.h"
#include "Platform/Foundation/Text.h"

#include <algorithm>
#include <fcntl.h>

namespace platform::timemachine {
namespace {

// Only the presence of this attribute counts here; its value is written but not compared.
constexpr const char* markName = "com.apple.metadata:com_apple_backup_excludeItem";
constexpr const char* markValue = "com.apple.backupd";

} // namespace

Exclusions::Exclusions(const BackupPreferences& preferences)
    : places_(preferences.skippedPaths.begin(), preferences.skippedPaths.end()),
      volume_(machine::dataVolumeFolder()),
      device_(files::info(volume_).value_or(FileInfo()).device)
{
    // Skipped paths and disks were resolved when they were stored. Doing so again could block on a dead mount.
    places_.insert(machine::root());
    // `hasPlace` compares whole strings, and `covers` asks it about resolved paths, so caches
    // behind a link have to be entered by their real path.
    places_.insert(paths::real(folders::caches()).value_or(folders::caches()));
    for (const disks::Disk& disk : disks::DiskRegistry::read().disks)
        places_.insert(disk.point);
}

bool Exclusions::isMarked(const std::string& path) { return files::attribute(path, markName).has_value(); }

void Exclusions::mark(const std::string& path, bool isExcluded)
{
    if (isExcluded)
        files::setAttribute(path, markName, markValue);
    else if (isMarked(path))
        files::removeAttribute(path, markName);
}

bool Exclusions::covers(const std::string& path) const
{
    if (isTooDeep(path))
        return true;
    const Folder& parent = resolve(paths::parent(path));
    const std::string item = paths::append(parent.realPath, paths::lastComponent(path));
    // A folder above the volume may have another name.
    return parent.isExcluded || excludesItem(item) || (isOutside(item) && isOutside(paths::real(item).value_or(item)));
}

bool Exclusions::isOutside(const std::string& path) const
{
    // A folder above the volume doesn't count as outside: with the volume at `/data/me`, `/etc` is
    // outside but `/data` is not.
    return !paths::isInside(path, volume_) && !paths::isInside(volume_, path);
}

std::vector<std::string> Exclusions::linksToFoldersOutside() const
{
    std::vector<std::string> links;
    for (const std::string& name : files::contentsIfReadable(volume_)) {
        const std::string path = paths::append(volume_, name);
        // The mount test comes before `files::info`, which could block on a dead mount.
        if (!name.starts_with('.') && !disks::isForeignMount(AT_FDCWD, path.c_str(), device_) &&
            files::info(path).value_or(FileInfo()).kind == FileInfo::Kind::link && leadsToFolderOutside(path) &&
            !covers(path))
            links.push_back(path);
    }
    std::ranges::sort(links);
    return links;
}

/// Follows the path step by step, and takes none into a file system that may not answer.
bool Exclusions::leadsToFolderOutside(std::string path) const
{
    // Ends the walk when links lead in a circle.
    constexpr int mostLinks = 40;
    for (int links = 0; links < mostLinks; ++links) {
        std::size_t end = 0;
        std::string step;
        std::optional<FileInfo> item;
        do {
            end = path.find('/', end + 1);
            step = path.substr(0, end);
            // Such a place counts as a folder outside without a look at it.
            if (isOutside(step) && disks::mayStopAnswering(step))
                return true;
            if (paths::isInside(step, volume_) && disks::isForeignMount(AT_FDCWD, step.c_str(), device_))
                return false;
            item = files::info(step);
        } while (end != std::string::npos && item && item->kind == FileInfo::Kind::folder);
        // The walk has ended at a missing item, a file or the last folder of the path, and only
        // the folder can count.
        if (!item || item->kind != FileInfo::Kind::link)
            return item && item->kind == FileInfo::Kind::folder && isOutside(path);
        // A relative target starts from the link's own folder: `/data/me/x` with the target
        // `../../srv` gives `/data/me/../../srv`, hence `/srv`, which is then walked from its
        // start.
        const std::string target = files::linkTarget(step);
        const std::string rest = end == std::string::npos ? "" : path.substr(end);
        path = paths::standardized(concat(target.starts_with('/') ? "" : paths::parent(step) + "/", target, rest));
    }
    return false;
}

/// Works from the root down and stops at the first excluded folder, so that no other file system is entered.
const Exclusions::Folder& Exclusions::resolve(const std::string& path) const
{
    if (const auto known = folders_.find(path); known != folders_.end())
        return known->second;
    if (path.size() <= 1)
        return folders_[path] = {"/", hasPlace("/")};
    const Folder& parent = resolve(paths::parent(path));
    Folder folder{paths::append(parent.realPath, paths::lastComponent(path)), parent.isExcluded};
    folder.isExcluded = folder.isExcluded || excludesItem(folder.realPath);
    if (!folder.isExcluded && files::info(folder.realPath).value_or(FileInfo()).kind == FileInfo::Kind::link) {
        // The target needs its own verdict from the root down: a folder above it may be excluded
        // though none above the link is.
        if (const std::optional<std::string> real = paths::real(folder.realPath); real && *real != path)
            folder = resolve(*real);
    }
    return folders_[path] = std::move(folder);
}

bool Exclusions::excludesItem(const std::string& realPath) const
{
    if (hasPlace(realPath))
        return true;
    if (paths::isInside(realPath, volume_) && disks::isForeignMount(AT_FDCWD, realPath.c_str(), device_))
        return true;
    // An item that can't be examined, such as a deleted one, isn't excluded by this test.
    const std::optional<FileInfo> info = files::info(realPath);
    return info && (info->kind == FileInfo::Kind::other || files::attribute(realPath, *info, markName));
}

} // namespace platform::timemachine
