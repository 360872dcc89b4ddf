#pragma once

#include "Sources/Backups/Ports/BackupDestinationLocating.h"
#include "Sources/Backups/Ports/ScanDestinationAttaching.h"

namespace corvane {

/// Finds the backup disks from the mount table and from Time Machine. Only the calls that the interfaces document as
/// throwing do so; the others just find nothing.
class LiveDestinationLocator final : public BackupDestinationLocating, public ScanDestinationAttaching {
public:
    /// `timeout`: how long `attach` gives Time Machine, in seconds.
    explicit LiveDestinationLocator(double timeout) : timeout_(timeout) {}

    std::vector<std::string> presentDevices() override;
    std::vector<std::string> attach() override { return attach(timeout_); }
    std::optional<std::string> mountedDevice(const std::vector<std::string>& volumeUUIDs) override;

    std::set<std::string> presentDiskNodes() override;
    std::vector<std::string> attach(double timeout) override;

private:
    double timeout_;
};

} // namespace corvane
