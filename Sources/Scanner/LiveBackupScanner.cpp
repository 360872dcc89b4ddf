/*
 * Puts together the scanner and its production services. `makeLiveBackupScanner` settles the
 * configuration, has `liveScannerServices` build the stores, the mounter and the system services
 * from it, and hands both to the scanner. The mounter needs to ask that scanner for its connected
 * devices, although it is built first, so the question goes through a weak pointer that is filled
 * in at the end.
 */
#include "Sources/Scanner/LiveBackupScanner.h"

#include "Platform/Foundation/MachineRoot.h"
#include "Platform/Services/NetworkPath.h"
#include "Sources/Backups/Disks/DiskImageEject.h"
#include "Sources/Backups/Disks/LiveDestinationLocator.h"
#include "Sources/Backups/Disks/LiveSnapshotMounter.h"
#include "Sources/Backups/TimeMachine/TMPreferences.h"
#include "Sources/Index/Sampling/LiveEventClock.h"
#include "Sources/Index/Store/ChangeIndexStore.h"
#include "Sources/Index/Store/ReadOnlyIndex.h"
#include "Sources/Scanner/Disks/LiveScanMounter.h"
#include "Sources/Scanner/LiveIdleSleepAssertion.h"
#include "Sources/Scanner/LiveScanConditions.h"
#include "Sources/Scanner/Pairs/IndexScanSink.h"
#include "Sources/Scanner/StoreIndexSource.h"

#include <algorithm>
#include <atomic>
#include <utility>

namespace corvane {
namespace {

// Seconds:
constexpr double unmountTimeout = 60;
constexpr double destinationInfoTimeout = 10;
constexpr double attachTimeout = 120;
constexpr double maxStatusAge = 360;

// Reads the list without an index, since only `isNetwork` is used. Preferences that can't be read
// count as a destination that is not on the network.
bool isNetworkDestination()
{
    try {
        return ScanBackupList::read(TMPreferences::filePath(), nullptr, platform::Time::now()).isNetwork;
    } catch (const std::exception&) {
        return false;
    }
}

std::shared_ptr<LiveScanMounter> makeMounter(const BackupScannerConfiguration& configuration,
    const ScannerServices& services, std::function<std::vector<std::string>()> sessionDevices)
{
    const std::string& parent = VersionCache::defaultParent();
    // Comes before the mounter, whose mount root lies in this session's folder. The mounter's
    // services share ownership of the session.
    std::shared_ptr<VersionCache> cache = VersionCache::startSession(parent);
    LiveScanMounter::Limits limits;
    // Half the recheck interval, within bounds: 600 seconds give 300, 60 give 60 instead of 30,
    // and 7200 give 1800 instead of 3600.
    limits.emptyDestinationInfo = std::clamp(configuration.diskRecheck / 2, 60.0, 1800.0);
    const LiveScanMounter::Services mounting{.cache = cache,
        .mounter = std::make_shared<LiveSnapshotMounter>(cache->mountRoot(), parent, unmountTimeout),
        .ownDevices = LiveSnapshotMounter::ownDisks,
        .sessionDevices = std::move(sessionDevices),
        .deviceExists = services.deviceExists,
        .isNetworkDestination = isNetworkDestination,
        .destinations = [] { return TMUtil::destinationInfo(destinationInfoTimeout); },
        .probeVolume =
            [](const std::string& mountPoint) { return VolumeProbe::lookUp(mountPoint, MountTable::current()); },
        .preferredStoreUUID = LiveEventClock(platform::machine::dataVolume).storeUUID()};
    return std::make_shared<LiveScanMounter>(mounting, limits);
}

/// Whether there is a network, as far as that is known.
std::function<bool()> watchNetwork()
{
    struct Path {
        // True until the first report, so that an unknown state counts as available. Declared
        // before `path`, whose callback writes to it: it is then constructed earlier and destroyed
        // later.
        std::atomic<bool> isAvailable = true;
        platform::NetworkPath path{[this](bool isThere) { isAvailable = isThere; }};
    };
    // The callback holds the address of `Path`, so the object must stay in one place. Copies of
    // the returned function share it, and the watch lasts as long as any of them.
    return [watched = std::make_shared<Path>()] { return watched->isAvailable.load(); };
}

} // namespace

ScannerServices liveScannerServices(const std::string& indexFile, const BackupScannerConfiguration& configuration,
    std::shared_ptr<BackupActivity> activity, EngineLog log, std::function<std::vector<std::string>()> sessionDevices)
{
    const std::string scanFile = BackupScanStore::storeURL(indexFile);
    ScannerServices services;
    services.store = BackupScanStore::openForScanning(scanFile);
    services.index = std::make_shared<StoreIndexSource>(indexFile);
    services.sink = std::make_shared<IndexScanSink>(indexFile);
    // `deviceExists` is copied from `services` here, so setting it further down would not reach
    // the mounter.
    const std::shared_ptr<LiveScanMounter> mounter = makeMounter(configuration, services, std::move(sessionDevices));
    services.mounter = mounter;
    services.conditions = std::make_shared<LiveScanConditions>(std::move(activity), maxStatusAge);
    // The function owns the index reader and keeps it between calls, while the preferences and the
    // time are read anew on each call.
    services.backupList = [index = std::make_shared<ReadOnlyIndex>(indexFile)] {
        return ScanBackupList::read(TMPreferences::filePath(), index->store().get(), platform::Time::now());
    };
    services.log = std::move(log);
    services.fileLock = std::make_shared<FileLock>(BackupScanStore::lockURL(scanFile));
    services.attacher = std::make_shared<LiveDestinationLocator>(attachTimeout);
    services.ejector = std::make_shared<LiveDiskImageEjector>();
    services.idleSleep = std::make_shared<LiveIdleSleepAssertion>();
    // Needs the concrete type, because `shutDown` is not part of `ScanMounting`. The capture also
    // keeps the mounter alive for that call.
    services.onStop = [mounter] { mounter->shutDown(); };
    services.networkAvailable = watchNetwork();
    return services;
}

std::shared_ptr<BackupScanner> makeLiveBackupScanner(const std::string& indexFile,
    const std::vector<std::string>& scopes, std::shared_ptr<BackupActivity> activity, bool manualOnly, EngineLog log)
{
    BackupScannerConfiguration configuration = BackupScannerConfiguration::standard(scopes);
    // Must be set before the configuration is passed on below.
    configuration.manualOnly = manualOnly;
    // Weak, because the scanner is given the services that hold this function: a strong pointer
    // would form a cycle, and the scanner would never be destroyed.
    const auto later = std::make_shared<std::weak_ptr<BackupScanner>>(); // there is none yet
    auto scanner = std::make_shared<BackupScanner>(
        configuration, liveScannerServices(indexFile, configuration, std::move(activity), std::move(log), [later] {
            // Locking keeps the scanner alive during the call. Before the assignment below, and
            // once the scanner is gone, the list is empty.
            const std::shared_ptr<BackupScanner> current = later->lock();
            return current ? current->connectedSessionDevices() : std::vector<std::string>();
        }));
    *later = scanner;
    return scanner;
}

} // namespace corvane
