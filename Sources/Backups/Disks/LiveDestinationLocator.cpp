/*
 * Collects the device nodes of backup disks from two sources, the mount table and the mount points
 * that Time Machine reports. `presentDevices` takes what is there now; `attach` first runs the
 * `machinedirectory` verb, then lists again and adds the volumes of the folders it printed. Both
 * gather through `FoundDevices`, which drops duplicates and this computer's own disks. A failed
 * status or destination query counts as no answer, whereas a failure of `machinedirectory` reaches
 * the caller of `attach`.
 */
#include "Sources/Backups/Disks/LiveDestinationLocator.h"

#include "Platform/Foundation/Files.h"
#include "Platform/Foundation/MachineRoot.h"
#include "Platform/Foundation/Text.h"
#include "Sources/Backups/Disks/DiskNode.h"
#include "Sources/Backups/Disks/LiveSnapshotMounter.h"
#include "Sources/Backups/Disks/MountTable.h"
#include "Sources/Backups/TimeMachine/TMDestinationInfo.h"
#include "Sources/Backups/TimeMachine/TMStatus.h"
#include "Sources/Backups/TimeMachine/TMUtilLists.h"

#include <algorithm>
#include <stdexcept>

namespace corvane {
namespace {

constexpr double answerTimeout = 10; // seconds, for what Time Machine knows without a disk

/// Devices in the order in which they were found, each once and without this computer's own.
class FoundDevices {
public:
    // Takes `found` as it is: the filter is in `add`, so the starting list must already be free of
    // duplicates and own disks, as that of `presentDevices` is.
    explicit FoundDevices(std::vector<std::string> found = {}) : devices_(std::move(found)) {}

    void add(const std::optional<std::string>& device)
    {
        if (device && own_.count(*device) == 0 &&
            std::find(devices_.begin(), devices_.end(), *device) == devices_.end())
            devices_.push_back(*device);
    }
    // Moves the list out, so it must be the last call on the object.
    std::vector<std::string> take() { return std::move(devices_); }

private:
    const std::set<std::string> own_ = LiveSnapshotMounter::ownDisks();
    std::vector<std::string> devices_;
};

std::vector<std::string> mountPointsOfDestinations()
{
    std::vector<std::string> points;
    try {
        for (TMDestinationInfo& destination : TMUtil::destinationInfo(answerTimeout)) {
            if (destination.mountPoint)
                points.push_back(std::move(*destination.mountPoint));
        }
    } catch (const std::runtime_error&) {
        // No answer: no destinations.
    }
    // Kept apart from the query above, so that one failing doesn't cost the other's mount point.
    // Each has its own timeout, so together they may take about 20 seconds.
    try {
        if (std::optional<std::string> point = TMUtil::status(answerTimeout).destinationMountPoint)
            points.push_back(std::move(*point));
    } catch (const std::runtime_error&) {
        // No answer: no backup runs.
    }
    return points;
}

} // namespace

std::vector<std::string> LiveDestinationLocator::presentDevices()
{
    FoundDevices found;
    for (const MountTable::Entry& entry : MountTable::current()) {
        const std::optional<MountedSnapshot> mounted = MountedSnapshot::parse(entry.from, entry.on);
        // Mounted snapshots whose names lack this ending are passed over.
        if (mounted && mounted->snapshot.ends_with(".backup"))
            found.add(mounted->device);
    }
    for (const std::string& point : mountPointsOfDestinations())
        found.add(LiveSnapshotMounter::volumeSource(point));
    return found.take();
}

std::vector<std::string> LiveDestinationLocator::attach(double timeout)
{
    const std::string folders = TMUtil::run(TMUtil::ReadOnlyVerb::machinedirectory, {}, timeout);
    FoundDevices found(presentDevices()); // asked only now that the disk is there
    for (const std::string& folder : TMUtil::parseBackupList(folders))
        found.add(LiveSnapshotMounter::volumeSource(folder));
    return found.take();
}

std::optional<std::string> LiveDestinationLocator::mountedDevice(const std::vector<std::string>& volumeUUIDs)
{
    const std::optional<MountTable::Volume> volume =
        MountTable::apfsVolume(volumeUUIDs, MountTable::current(), volumeUUID);
    return volume ? LiveSnapshotMounter::volumeSource(volume->path) : std::nullopt;
}

std::set<std::string> LiveDestinationLocator::presentDiskNodes()
{
    std::set<std::string> nodes;
    try {
        for (const std::string& name : platform::files::contents(platform::machine::path(platform::machine::devices))) {
            // The folder lists bare names: "disk5s1" becomes "/dev/disk5s1" and is kept, while
            // "null" becomes "/dev/null" and fails `isDisk`.
            std::string node = platform::concat(DiskNode::folder, name);
            if (DiskNode::isDisk(node))
                nodes.insert(std::move(node));
        }
    } catch (const platform::SystemError&) {
        // Without the folder there are no disks.
    }
    return nodes;
}

} // namespace corvane
