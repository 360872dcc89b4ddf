#pragma once

#include <functional>
#include <optional>
#include <string>
#include <vector>

namespace corvane {

/// The system's cached mount table. No file system is queried. Nothing throws: unreadable entries are left out.
struct MountTable {
    struct Entry {
        std::string from; // "/dev/disk4s2", "SNAPSHOT@/dev/disk4s2", "//user@server/share"
        std::string on;
        std::string type; // "apfs"

        friend bool operator==(const Entry&, const Entry&) = default;
    };

    /// In the order of the mount table.
    static std::vector<Entry> current();

    struct Volume {
        std::string path;
        std::string uuid; // as it was asked for

        friend bool operator==(const Volume&, const Volume&) = default;
    };
    using UUIDOfDisk = std::function<std::optional<std::string>(const std::string& bsdName)>;

    /// The first volume in the table, snapshots aside, that has one of these UUIDs.
    static std::optional<Volume> apfsVolume(
        const std::vector<std::string>& uuids, const std::vector<Entry>& entries, const UUIDOfDisk& uuidOfDisk);
};

/// The UUID of the volume on a disk: "disk4s2", without "/dev/".
std::optional<std::string> volumeUUID(const std::string& bsdName);

} // namespace corvane
