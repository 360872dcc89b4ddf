#pragma once

#include "Sources/Base/StoreLocation.h"

#include <string>
#include <vector>

namespace corvane {

/// Keeps a store's files out of Time Machine's backups. It is applied each time a store is opened, and never undone.
struct BackupExclusion {
    /// Time Machine skips an item with this extended attribute, whatever its value.
    static constexpr const char* attributeName = "com.apple.metadata:com_apple_backup_excludeItem";

    /// Never fails; the process's first failure is logged.
    static void excludeStore(const std::string& store);

    /// What could not be excluded, as texts.
    static std::vector<std::string> exclude(
        const std::string& store, const std::string& productFolder = StoreLocation::productFolder());
    /// The whole product folder if the store lies in it, else the store and its existing companion files.
    static std::vector<std::string> targets(
        const std::string& store, const std::string& productFolder = StoreLocation::productFolder());
    /// Throws `platform::SystemError` where it can't be told.
    static bool isExcluded(const std::string& path);
};

} // namespace corvane
