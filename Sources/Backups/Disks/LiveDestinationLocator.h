#pragma once

#include "Sources/Backups/Ports/BackupDestinationLocating.h"
#include "Sources/Backups/Ports/ScanDestinationAttaching.h"

namespace corvane {

/// Finds the backup disks by what is mounted and by what Time Machine says. Never fails but where its headers say so:
/// what Time Machine doesn't tell is not found.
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
