#pragma once

#include "Platform/Foundation/Files.h"

#include <cstdint>
#include <functional>
#include <string>
#include <vector>

/// How the machine's disks are kept, for the programs that change them. Below the machine root lie
///
///     dev/disk5, dev/disk5s1, …         an empty file for each device that is attached
///     Volumes/NAME/                     an attached volume with its files
///     Volumes/.timemachine/UUID         a link to ".timemachine" of the attached backup volume with that UUID
///     Network/HOST/SHARE/               what a server offers; disk images lie there as NAME.sparsebundle/
///     Library/Preferences/…             the preferences that the system's own programs keep
///     private/var/disks.plist           this registry's disks; changed under the lock "disks.lock" beside it
///     private/var/mounts.plist          and its mounts
///     private/var/shelf/UUID/           the files of a volume whose disk is detached
///     private/var/snapshots/            the data volume's ".timemachine"
///     private/var/timemachine/          what Time Machine remembers: status, locks, which files it copied
///
/// and in a volume
///
///     .timemachine/DATE.backup/         its snapshot "com.apple.TimeMachine.DATE.backup": a plain folder, never
///                                       changed once it has this name, whose time of change is the snapshot's time
///     .timemachine/.empty/              lies beneath a snapshot that is mounted
///     .timemachine/.mounting-PROCESS/   a tree of links that is made or taken apart, where nothing can be mounted
///
/// A volume may also be a folder of the user's own, on a disk that the user attaches: it then stays where it is.
namespace platform::disks {

/// A disk with one volume, attached or not.
struct Disk {
    std::string volumeUUID;
    std::string volumeName;
    std::string point;         // where the volume is mounted when it is attached
    std::string shelf;         // where its files wait while it is not; empty: it stays at `point`
    std::string image;         // the disk image that the disk is made of; empty: none
    std::int64_t number = 0;   // of its first device; 0: detached. The container has the next number
    std::uint64_t entryID = 0; // of its first device; the other three follow

    bool isAttached() const { return number != 0; }
    std::string volumeDevice() const; // "/dev/disk6s1"
    std::string wholeDisk() const;    // "/dev/disk5"

    friend bool operator==(const Disk&, const Disk&) = default;
};

/// A mount that some program made: a snapshot, or a server's share.
struct MadeMount {
    std::string source;
    std::string point;
    std::string type;
    bool isKernels = false; // the kernel's mount table must confirm it: it ends with the namespace it was made in

    friend bool operator==(const MadeMount&, const MadeMount&) = default;
};

struct DiskRegistry {
    std::vector<Disk> disks;       // in the order in which they became known
    std::vector<MadeMount> mounts; // newest last
    std::uint64_t lastEntryID = 0x100000400;

    Disk* find(const std::string& volumeUUID);
    const Disk* find(const std::string& volumeUUID) const { return const_cast<DiskRegistry*>(this)->find(volumeUUID); }

    /// As it stands; empty where there is none yet.
    static DiskRegistry read();
    /// Gives `edit` the registry and keeps what it made of it, one at a time over all processes. An exception of `edit`
    /// leaves the registry as it was.
    static void change(const std::function<void(DiskRegistry&)>& edit);
};

} // namespace platform::disks
