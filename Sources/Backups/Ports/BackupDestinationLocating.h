#pragma once

#include <optional>
#include <string>
#include <vector>

namespace corvane {

/// Which devices are Time Machine's, in the order in which they were found, each once and never one of this computer's
/// own. Calls block.
class BackupDestinationLocating {
public:
    virtual ~BackupDestinationLocating() = default;

    /// The devices behind the destinations that are there now.
    virtual std::vector<std::string> presentDevices() = 0;

    /// Has Time Machine bring up its current destination first. Throws the errors of `TMUtil::run`.
    virtual std::vector<std::string> attach() = 0;

    /// The device of the first mounted volume that has one of these UUIDs.
    virtual std::optional<std::string> mountedDevice(const std::vector<std::string>& volumeUUIDs) = 0;
};

} // namespace corvane
