#pragma once

#include "Platform/Foundation/Files.h"
#include "Sources/Base/CaseNames.h"

#include <cstdint>
#include <string>

namespace corvane {

/// One item of a backup, as its folder lists it.
struct ScanItem {
    enum class Kind { file, directory, symlink, other }; // stored by their numbers
    friend constexpr auto caseNames(Kind)
    {
        return std::to_array<std::string_view>({"file", "directory", "symlink", "other"});
    }

    std::string name;
    Kind kind = Kind::other;
    std::uint64_t inode = 0;
    std::int64_t size = 0;
    std::int64_t mtimeNS = 0;   // nanoseconds since 1970
    bool isOtherDevice = false; // mounted inside of the backup

    static ScanItem from(std::string name, const platform::FileInfo& info, std::uint64_t device);

    /// Whether kind, inode, size and modification time are equal.
    bool sameState(const ScanItem& other) const;
    /// A folder whose contents belong to the backup.
    bool isWalkable() const { return kind == Kind::directory && !isOtherDevice; }

    friend bool operator==(const ScanItem&, const ScanItem&) = default;
};

} // namespace corvane
