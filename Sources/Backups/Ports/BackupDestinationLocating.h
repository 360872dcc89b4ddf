#pragma once

#include <optional>
#include <string>
#include <vector>

namespace corvane {

/// Finds the devices of Time Machine's destinations. Results are in the order of discovery, without duplicates and
/// without this computer's own disks. Calls block.
class BackupDestinationLocating {
public:
    virtual ~BackupDestinationLocating() = default;

    /// The devices behind the destinations that are there now.
    virtual std::vector<std::string> presentDevices() = 0;

    /// Like `presentDevices`, after Time Machine has attached its current destination. Throws the errors of
    /// `TMUtil::run`.
    virtual std::vector<std::string> attach() = 0;

    /// The device of the first mounted volume that has one of these UUIDs.
    virtual std::optional<std::string> mountedDevice(const std::vector<std::string>& volumeUUIDs) = 0;
};

} // namespace corvane
