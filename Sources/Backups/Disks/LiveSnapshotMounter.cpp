/*
 * Mounts and unmounts Time Machine snapshots by running the system's tools, and tells from the
 * mount table and the disks' snapshot lists what is mounted and what exists. `mount` and `unmount`
 * first check their arguments, then hand them to `runTool`, whose failures become a
 * `SnapshotMountError`. The two folders that bound the mount points are resolved once, in the
 * constructor, and each mount point is resolved before it is compared with them.
 */
#include "Sources/Backups/Disks/LiveSnapshotMounter.h"

#include "Platform/Disks/Disks.h"
#include "Platform/Foundation/MachineRoot.h"
#include "Platform/Foundation/Paths.h"
#include "Platform/Foundation/Text.h"
#include "Sources/Backups/Disks/MountTable.h"
#include "Sources/Backups/Disks/MountedBackups.h"
#include "Sources/Backups/Disks/SnapshotListing.h"
#include "Sources/Backups/TimeMachine/TMUtil.h"
#include "Sources/Base/ExistingAncestor.h"

#include <algorithm>

namespace corvane {

namespace machine = platform::machine;
using platform::concat;
using Kind = SnapshotMountError::Kind;

namespace {

/// Nothing where the disk is not there or can't be read.
std::vector<SnapshotListing::Entry> snapshotsOn(const std::string& device)
{
    // The listing needs a mount point, so the device is first looked up in the mount table. A
    // mounted snapshot's source reads "SNAPSHOT@/dev/disk4s2" and so doesn't equal "/dev/disk4s2";
    // only the volume itself matches.
    const std::vector<MountTable::Entry> volumes = MountTable::current();
    const auto volume = std::ranges::find(volumes, device, &MountTable::Entry::from);
    try {
        return volume == volumes.end() ? std::vector<SnapshotListing::Entry>() : SnapshotListing::list(volume->on);
    } catch (const SnapshotListing::Failed&) {
        return {};
    }
}

/// The mount point with its links resolved, which is what the tools get.
std::string checkedMountPoint(const std::string& mountPoint, const std::string& root)
{
    // Links are resolved before the comparison, or a link inside the root could lead the tool to a
    // folder outside it. The root itself is refused too. Callers must go on with the returned
    // path, not with the one they passed in.
    std::string resolved = resolvingExistingAncestor(mountPoint);
    if (resolved == root || !platform::paths::isInside(resolved, root))
        throw SnapshotMountError(Kind::refused, concat("not inside ", root, ": ", resolved));
    return resolved;
}

// Throws `refused` unless both arguments have the expected form. The fixed beginnings also keep
// either from being read as an option by the tool, and without a slash or ".." neither can lead to
// another folder.
void checkSnapshot(const std::string& snapshot, const std::string& device)
{
    const bool isTimeMachines = snapshot.starts_with("com.apple.TimeMachine.") &&
                                (snapshot.ends_with(".local") || snapshot.ends_with(".backup")) &&
                                snapshot.find('/') == std::string::npos;
    if (!isTimeMachines)
        throw SnapshotMountError(Kind::refused, concat("not a Time Machine snapshot: ", snapshot));
    if (!device.starts_with("/dev/disk") || device.find("..") != std::string::npos)
        throw SnapshotMountError(Kind::refused, concat("not a disk: ", device));
}

/// Nothing where the tool did what it should, else what it said of its failure.
struct ToolFailure {
    std::int32_t exitCode;
    std::string errors;
};
// Three outcomes: nothing on success, a `ToolFailure` where the tool ended with an error and its
// output is complete, and an exception on a timeout or where the output of a failed tool was cut
// off. Callers turn the `ToolFailure` into an error of their own.
std::optional<ToolFailure> runTool(const char* tool, const std::vector<std::string>& arguments, double timeout)
{
    std::optional<TMUtil::ProcessResult> result;
    try {
        result = TMUtil::runProcess(machine::path(tool), arguments, timeout);
    } catch (const TMUtil::OutputUnfinished& unfinished) {
        // The exit code decides. A tool that exited with 0 did its work even if its output wasn't
        // read to the end; with another code, the text that would explain the failure may be
        // incomplete, so only the code is reported.
        if (unfinished.exitCode == 0)
            return std::nullopt;
        throw SnapshotMountError(Kind::failed, concat(platform::paths::lastComponent(tool), " exited ",
                                                   unfinished.exitCode, "; its output wasn't read to the end"));
    }
    // No result means that the tool didn't finish within `timeout` seconds.
    if (!result)
        throw SnapshotMountError(Kind::timedOut);
    if (result->exitCode == 0)
        return std::nullopt;
    return ToolFailure{result->exitCode, platform::repairedUTF8(result->errors)};
}

// The kind of failure is told from the tool's message, as the exit code alone isn't used to tell
// them apart. The first phrase that occurs wins, and a message with none of them becomes `failed`
// with the code and the text.
SnapshotMountError mountError(const ToolFailure& failure)
{
    const std::string text = platform::trimmed(failure.errors);
    const auto says = [&](const char* words) { return text.find(words) != std::string::npos; };
    if (says("No such file or directory"))
        return SnapshotMountError(Kind::noSuchSnapshot);
    if (says("Resource busy"))
        return SnapshotMountError(Kind::busy);
    if (says("Operation not permitted") || says("Permission denied"))
        return SnapshotMountError(Kind::notPermitted);
    return SnapshotMountError(Kind::failed, concat("mount_apfs exited ", failure.exitCode, ": ", text));
}

} // namespace

// Both roots are resolved the same way as the mount points later on, so that like is compared with
// like. On macOS, "/tmp/x" resolves to "/private/tmp/x" and wouldn't be inside an unresolved
// "/tmp".
LiveSnapshotMounter::LiveSnapshotMounter(const std::string& mountRoot, const std::string& unmountRoot, double seconds)
    : timeout(seconds),
      mountRoot_(resolvingExistingAncestor(mountRoot)),
      unmountRoot_(resolvingExistingAncestor(unmountRoot))
{}

std::vector<MountedSnapshot> LiveSnapshotMounter::mountedSnapshots()
{
    std::vector<MountedSnapshot> mounted;
    for (const MountTable::Entry& entry : MountTable::current()) {
        // Entries that don't parse as a mounted snapshot are left out.
        if (std::optional<MountedSnapshot> snapshot = MountedSnapshot::parse(entry.from, entry.on))
            mounted.push_back(std::move(*snapshot));
    }
    return mounted;
}

// False also where the device isn't mounted or its snapshots can't be listed, so false doesn't
// prove that the snapshot is gone.
bool LiveSnapshotMounter::snapshotExists(const MountedSnapshot& mount)
{
    const std::vector<SnapshotListing::Entry> snapshots = snapshotsOn(mount.device);
    return std::ranges::find(snapshots, mount.snapshot, &SnapshotListing::Entry::name) != snapshots.end();
}

// Finds the name under which the disk holds the backup that `snapshot` stands for. The time in a
// name can differ from the snapshot's own date, so the date is what counts: if the entry named
// "…-141502.backup" is dated 13:15:02, and one named "…-151502.backup" is dated 14:15:02, a
// request for the first name gives the second.
std::optional<std::string> LiveSnapshotMounter::nameOnDisk(const std::string& snapshot, const std::string& device)
{
    const std::vector<SnapshotListing::Entry> snapshots = snapshotsOn(device);
    const auto isMeant = [&](const SnapshotListing::Entry& entry) {
        const std::optional<platform::Time> date = entry.date();
        return date && snapshot == concat(SnapshotListing::prefix, MountedBackups::folderName(*date), ".backup");
    };
    const auto named = std::ranges::find(snapshots, snapshot, &SnapshotListing::Entry::name);
    // An exact name is accepted if its date agrees, or if it has no date to contradict it.
    if (named != snapshots.end() && (isMeant(*named) || !named->date()))
        return snapshot;
    const auto meant = std::ranges::find_if(snapshots, isMeant);
    if (meant != snapshots.end())
        return meant->name;
    // A name that isn't listed, as when the list is empty, is returned unchanged, and mounting it
    // shows whether it exists. A name that is listed but belongs to another date gives nothing, or
    // the wrong backup would be mounted.
    return named == snapshots.end() ? std::optional(snapshot) : std::nullopt;
}

void LiveSnapshotMounter::mount(const std::string& snapshot, const std::string& device, const std::string& mountPoint)
{
    // The public `timeout` is read at each call, so a change applies from the next mount on.
    mount(snapshot, device, mountPoint, timeout);
}

void LiveSnapshotMounter::mount(
    const std::string& snapshot, const std::string& device, const std::string& mountPoint, double seconds)
{
    // Both checks come before the tool runs and throw `refused`.
    checkSnapshot(snapshot, device);
    const std::string resolved = checkedMountPoint(mountPoint, mountRoot_);
    // The snapshot is mounted read-only, and "nobrowse" keeps it out of the Finder's list of
    // volumes.
    const std::vector<std::string> arguments = {"-o", "rdonly,nobrowse", "-s", snapshot, device, resolved};
    if (const std::optional<ToolFailure> failure = runTool(machine::mountAPFS, arguments, seconds))
        throw mountError(*failure);
}

void LiveSnapshotMounter::unmount(const std::string& mountPoint)
{
    // Checked against the unmount root, which may differ from the one for mounting.
    const std::string resolved = checkedMountPoint(mountPoint, unmountRoot_);
    if (const std::optional<ToolFailure> failure = runTool(machine::umount, {resolved}, timeout))
        throw SnapshotMountError(Kind::failed, concat("umount exited ", failure->exitCode, ": ", failure->errors));
}

// A set, so a device that holds both paths is listed once. A path whose volume isn't on APFS adds
// nothing.
std::set<std::string> LiveSnapshotMounter::ownDisks()
{
    std::set<std::string> devices;
    for (const char* volume : {"/", machine::dataVolume}) {
        if (std::optional<std::string> device = volumeSource(volume))
            devices.insert(std::move(*device));
    }
    return devices;
}

std::optional<std::string> LiveSnapshotMounter::volumeSource(const std::string& path)
{
    const std::optional<platform::disks::MountEntry> holder = platform::disks::fileSystemOf(path);
    if (!holder || holder->type != "apfs")
        return std::nullopt;
    // The system volume may itself run from a snapshot. Its source then names the snapshot as
    // well, and only the device part is wanted.
    if (std::optional<MountedSnapshot> snapshot = MountedSnapshot::parse(holder->source, holder->point))
        return std::move(snapshot->device);
    return holder->source.starts_with("/dev/dis") ? std::optional(holder->source) : std::nullopt;
}

} // namespace corvane
