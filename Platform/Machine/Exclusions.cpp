#include "Platform/Machine/Exclusions.h"

#include "Platform/Disks/DiskRegistry.h"
#include "Platform/Foundation/Files.h"
#include "Platform/Foundation/MachineRoot.h"
#include "Platform/Foundation/Paths.h"

namespace platform::timemachine {
namespace {

constexpr const char* markName = "com.apple.metadata:com_apple_backup_excludeItem";
constexpr const char* markValue = "com.apple.backupd";

} // namespace

Exclusions::Exclusions(const BackupPreferences& preferences)
{
    std::vector<std::string> places = preferences.skippedPaths;
    places.push_back(machine::root());
    places.push_back(folders::caches());
    places.push_back(paths::append(folders::applicationSupport(), "Trash"));
    for (const disks::Disk& disk : disks::DiskRegistry::read().disks)
        places.push_back(disk.point);
    for (const std::string& place : places)
        places_.insert(paths::real(place).value_or(place));
}

bool Exclusions::leavesOut(const std::string& path) const
{
    return places_.count(path) != 0 || files::attribute(path, markName).has_value();
}

bool Exclusions::covers(const std::string& path) const
{
    const std::optional<std::string> folder = paths::real(paths::parent(path));
    std::string item = folder ? paths::append(*folder, paths::lastComponent(path)) : path;
    for (; !item.empty(); item = paths::parent(item)) {
        if (leavesOut(item))
            return true;
        if (item == "/")
            break;
    }
    return false;
}

void Exclusions::mark(const std::string& path, bool isExcluded)
{
    if (isExcluded)
        files::setAttribute(path, markName, markValue);
    else if (files::attribute(path, markName))
        files::removeAttribute(path, markName);
}

} // namespace platform::timemachine
