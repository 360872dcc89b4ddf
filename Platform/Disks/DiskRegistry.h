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
///     private/var/asked-UUID            locked while a process waits for the volume's server to answer
///     private/var/shelf/UUID/           the files of a volume whose disk is detached
///     private/var/snapshots/            the data volume's ".timemachine"
///     private/var/links/                the data volume's snapshots as hard links, where a program can't mount them
///     private/var/timemachine/          what Time Machine remembers: status, locks, which files it copied
///
/// and in a volume
///
///     .timemachine/DATE.backup/         its snapshot "com.apple.TimeMachine.DATE.backup": a plain folder, never
///                                       changed once it has this name, whose modification time is the snapshot's time
///     .timemachine/.empty/              the second lower layer of an overlay mount
///     .timemachine/.mounting-PROCESS/   a tree of hard links being built or removed, in place of a mount
///     .timemachine/*.deleting/          a snapshot being deleted
///     .timemachine/volume-uuid          the mark by which the volume is recognised
///     .timemachine/computer-uuid        the computer whose backups these are
///     .timemachine/spared-DATE          the mark of a backup that is not to be thinned (`sparedBackups`)
///
/// A volume may also be an adopted folder on a real disk, which stays where it is. Nothing read from a volume is
/// trusted.
namespace platform::disks {

/// A disk with one volume, attached or not.
struct Disk {
    std::string volumeUUID;
    std::string volumeName;
    std::string point;         // where the volume is mounted when it is attached
    std::string shelf;         // where its files are moved while it is detached; empty: an adopted folder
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
    std::string tree;       // the snapshot's folder, if `mountSnapshot` made the mount
    bool isKernels = false; // an overlay: valid only while the kernel lists it, as it ends with its mount namespace

    friend bool operator==(const MadeMount&, const MadeMount&) = default;
};

struct DiskRegistry {
    std::vector<Disk> disks;       // in the order in which they became known
    std::vector<MadeMount> mounts; // newest last
    std::uint64_t lastEntryID = 0x100000400;

    Disk* find(const std::string& volumeUUID);
    const Disk* find(const std::string& volumeUUID) const { return const_cast<DiskRegistry*>(this)->find(volumeUUID); }

    /// Empty if there is no registry yet, or if it was damaged.
    static DiskRegistry read();
    /// Read-modify-write under a lock that all processes share. If `edit` throws, nothing is written.
    static void change(const std::function<void(DiskRegistry&)>& edit);
};

} // namespace platform::disks
