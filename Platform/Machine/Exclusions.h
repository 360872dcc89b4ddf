#pragma once

#include "Platform/Machine/BackupPreferences.h"

#include <set>
#include <string>

namespace platform::timemachine {

/// What is not backed up: marked items wherever they are, places that the user named, caches and the trash, and what
/// belongs to the machine itself (its root, the backup disks).
class Exclusions {
public:
    explicit Exclusions(const BackupPreferences& preferences);

    /// The item itself is left out, whatever is above it.
    bool leavesOut(const std::string& path) const;
    /// The item or a folder above it is left out. Links above it are followed.
    bool covers(const std::string& path) const;

    /// Marks an item or takes the mark away; it moves with the item.
    static void mark(const std::string& path, bool isExcluded);

private:
    std::set<std::string> places_;
};

} // namespace platform::timemachine
