/*
 * Splits mount table entries into snapshot and device, and finds the mount of a wanted backup by
 * asking each candidate disk what it calls that snapshot.
 */
#include "Sources/Backups/Ports/SnapshotMounting.h"

#include <algorithm>
#include <map>

namespace corvane {
namespace {

std::string description(SnapshotMountError::Kind kind, const std::string& text)
{
    using Kind = SnapshotMountError::Kind;
    switch (kind) {
    case Kind::refused: return "refused: " + text;
    case Kind::failed: return text;
    case Kind::noSuchSnapshot: return "no such snapshot";
    case Kind::busy: return "snapshot already mounted";
    case Kind::notPermitted: return "operation not permitted";
    case Kind::timedOut: return "timed out";
    }
    return text;
}

} // namespace

std::optional<MountedSnapshot> MountedSnapshot::parse(std::string_view source, std::string mountPoint)
{
    // "x.backup@/dev/disk5s1" gives "x.backup" and "/dev/disk5s1". "user@server/share" is no
    // snapshot, since "/dev/" doesn't follow the first "@".
    const std::size_t at = source.find('@');
    if (at == std::string_view::npos || at == 0 || !source.substr(at + 1).starts_with("/dev/"))
        return std::nullopt;
    return MountedSnapshot{
        std::string(source.substr(0, at)), std::string(source.substr(at + 1)), std::move(mountPoint)};
}

std::string MountedSnapshot::backupFolder() const
{
    // The prefix is cut by its length, not compared. The minimum keeps `substr` from throwing on a
    // shorter name, which gives an empty text.
    return snapshot.substr(std::min(snapshot.size(), std::string_view("com.apple.TimeMachine.").size()));
}

std::optional<MountedSnapshot> SnapshotMounting::mountedBackup(
    const std::string& snapshot, const std::set<std::string>& ownDevices)
{
    // Asks `nameOnDisk` once per device, however many mounts it has; an empty answer is kept too,
    // and matches no mount.
    std::map<std::string, std::optional<std::string>> names; // by device
    for (MountedSnapshot& mount : mountedSnapshots()) {
        if (!mount.snapshot.ends_with(".backup") || ownDevices.contains(mount.device))
            continue;
        if (!names.contains(mount.device))
            names[mount.device] = nameOnDisk(snapshot, mount.device);
        if (names[mount.device] == mount.snapshot)
            return std::move(mount);
    }
    return std::nullopt;
}

// The base is initialised first, so the description is made before `text` is moved away.
SnapshotMountError::SnapshotMountError(Kind kind, std::string text)
    : std::runtime_error(description(kind, text)), kind_(kind), text_(std::move(text))
{}

} // namespace corvane
