/*
 * Keeps the registry of backup disks in step with the folders behind them. A volume is recognised
 * by the UUID in a mark file in its snapshot folder, not by its path. Disks with a shelf are moved
 * between it and their mount point; adopted folders stay where they are and must prove their
 * identity by the mark. Attaching gives a disk its number, entry IDs, link, listed backups and
 * device files, and detaching takes them back. Changes are made inside DiskRegistry::change, and
 * refresh repairs what came or went unnoticed.
 */
#include "Platform/Disks/Volumes.h"

#include "Platform/Disks/Disks.h"
#include "Platform/Disks/KernelMounts.h"
#include "Platform/Disks/RemoveTree.h"
#include "Platform/Disks/StateFile.h"
#include "Platform/Foundation/MachineRoot.h"
#include "Platform/Foundation/Paths.h"
#include "Platform/Foundation/Process.h"
#include "Platform/Foundation/Text.h"

#include <algorithm>
#include <cctype>
#include <cerrno>
#include <chrono>
#include <fcntl.h>
#include <map>
#include <mutex>
#include <set>
#include <sys/stat.h>
#include <unistd.h>

namespace platform::disks {
namespace {

constexpr std::int64_t firstNumber = 4; // disk0 to disk3 are the machine's own
constexpr std::uint64_t devicesOfDisk = 4;

std::string snapshotFolderOf(const std::string& volume) { return paths::append(volume, ".timemachine"); }

constexpr const char* volumeMark = "volume-uuid";

std::string identityOf(const std::string& volume) { return readMark(volume, volumeMark); }

/// Whoever asks a dead server for a file may wait for ever, beyond any signal. So a process of its own looks for the
/// volume's mark. While that one waits, it holds a lock, and nobody else asks.
bool askWhetherThere(const Disk& disk, double patience)
{
    // With a patience of 4 seconds, flock waits up to 2 for the lock, which leaves grep the rest.
    // The result is 0 only if a whole line of the mark equals the UUID.
    const std::string mark = paths::append(snapshotFolderOf(disk.point), volumeMark);
    const std::string lock = machine::path(concat("/private/var/asked-", disk.volumeUUID));
    try {
        return launchProgram("flock", {"-w", concat(patience / 2), lock, "grep", "-qxF", "--", disk.volumeUUID, mark},
                   patience) == 0;
    } catch (const std::runtime_error&) {
        // The present state as the answer keeps refresh from changing anything.
        return disk.isAttached(); // no process can be had now
    }
}

/// Remembers the answer for a moment, since `refresh` is called often.
bool answersThatItIsThere(const Disk& disk, double patience)
{
    using Clock = std::chrono::steady_clock;
    struct Answer {
        bool isThere;
        Clock::time_point until;
    };
    // Allocated and not destroyed, so both can still be used while the program's static objects
    // are torn down.
    static auto& lock = *new std::mutex;
    static auto& known = *new std::map<std::string, Answer>; // by volume and mount point
    constexpr std::chrono::seconds validity{10};

    // The mount point is part of the key, since a volume that comes back under another path needs
    // a new answer.
    const std::string key = concat(disk.volumeUUID, disk.point);
    {
        const std::lock_guard guard(lock);
        if (const auto answer = known.find(key); answer != known.end() && Clock::now() < answer->second.until)
            return answer->second.isThere;
    }
    // Asked without the mutex, or one slow server would hold up the questions about other disks.
    // Two threads may therefore ask about the same disk, and the later answer stays. Its validity
    // starts after the wait.
    const bool isThere = askWhetherThere(disk, patience);
    const std::lock_guard guard(lock);
    known[key] = {isThere, Clock::now() + validity};
    return isThere;
}

/// For a disk that is full to the last byte. A prepared disk must not lead the writing to another file.
bool overwriteMark(const std::string& path, const std::string& uuid)
{
    // A symbolic link is refused by O_NOFOLLOW, and a pipe without a reader can't block the open
    // because of O_NONBLOCK. The checks on the open file rule out devices and a file that has a
    // second name elsewhere.
    const Descriptor file(::open(path.c_str(), O_WRONLY | O_NOFOLLOW | O_NONBLOCK | O_CLOEXEC));
    struct stat info;
    return file && ::fstat(file.get(), &info) == 0 && S_ISREG(info.st_mode) && info.st_nlink == 1 &&
           overwriteInPlace(file, uuid);
}

/// The volume's UUID; a folder that has none yet, or a damaged one, gets `proposed`.
std::string markVolume(const std::string& volume, const std::string& proposed)
{
    // Only a missing or damaged mark is replaced. Other errors leave this function, so a mark that
    // can't be read at the moment keeps its UUID.
    try {
        if (std::string uuid = identityOf(volume); !uuid.empty())
            return uuid;
    } catch (const DamagedMark&) {
        // The volume becomes another one, with the same backups.
    }
    writeMark(volume, volumeMark, proposed);
    return proposed;
}

std::string freeMountPoint(const DiskRegistry& registry, const std::string& name)
{
    // Tries "Backup", "Backup 1", "Backup 2" and so on. The registry is asked as well as the file
    // system, because the mount point of a detached disk may not exist while it is still reserved.
    for (int number = 0;; ++number) {
        const std::string folder = number == 0 ? name : concat(name, " ", number);
        const std::string point = paths::append(machine::path(machine::volumes), folder);
        const bool isTaken = std::any_of(
            registry.disks.begin(), registry.disks.end(), [&](const Disk& disk) { return disk.point == point; });
        if (!isTaken && !files::exists(point))
            return point;
    }
}

/// A name that no other disk has, since people tell disks by their names. Where the folder's own name is taken, it is
/// that of the folder above, often the disk's label. A disk without a label is mounted in a folder named after a UUID,
/// which nobody would recognise.
std::string freeName(const DiskRegistry& registry, const std::string& folder)
{
    const auto isFree = [&](const std::string& name) {
        return std::ranges::none_of(registry.disks, [&](const Disk& disk) { return disk.volumeName == name; });
    };
    // A path without info gets the device of an empty FileInfo instead of an error.
    const auto deviceOf = [](const std::string& path) { return files::info(path).value_or(FileInfo()).device; };
    const std::string name = paths::lastComponent(folder);
    if (isFree(name))
        return name;
    const std::string above = paths::parent(folder);
    const std::string nameAbove = paths::lastComponent(above);
    // The same device means that the folder above still belongs to this disk. If "Backups" is
    // taken, "/media/Photos/Backups" becomes "Photos" when both folders are on one file system,
    // and otherwise "Backups 2".
    if (above != "/" && deviceOf(above) == deviceOf(folder) && !isUUID(nameAbove) && isFree(nameAbove))
        return nameAbove;
    for (int number = 2;; ++number) {
        if (std::string numbered = concat(name, " ", number); isFree(numbered))
            return numbered;
    }
}

std::int64_t freeNumber(const DiskRegistry& registry)
{
    // The lowest free even number from 4 on: with 4 and 8 in use it is 6. Detached disks have
    // number 0 and occupy none.
    std::int64_t number = firstNumber;
    while (std::any_of(
        registry.disks.begin(), registry.disks.end(), [&](const Disk& disk) { return disk.number == number; }))
        number += 2;
    return number;
}

std::string backupsLink(const Disk& disk)
{
    return paths::append(machine::path(machine::mountedBackups), disk.volumeUUID);
}

/// The device folder shows exactly what is attached.
void updateDeviceFiles(const DiskRegistry& registry)
{
    const std::string folder = machine::path(machine::devices);
    files::createFolders(folder, 0700);
    std::set<std::string> wanted;
    for (const Device& device : devices(registry))
        wanted.insert(device.name);
    // Erasing a name from `wanted` tells two things at once: 0 means that the file is a leftover,
    // and 1 that it exists and needn't be made. With disk4 and disk6 in the folder and disk6 and
    // disk8 wanted, disk4 is removed and disk8 remains for the next loop. Files whose names don't
    // begin with "disk" are left alone.
    for (const std::string& name : files::contents(folder)) {
        if (name.starts_with("disk") && wanted.erase(name) == 0)
            files::remove(paths::append(folder, name));
    }
    for (const std::string& name : wanted) {
        if (!Descriptor(::open(paths::append(folder, name).c_str(), O_RDONLY | O_CREAT | O_CLOEXEC, 0600)))
            throw SystemError(errno, concat("cannot create /dev/", name));
    }
}

void removeBackupMounts(DiskRegistry& registry, const Disk& disk)
{
    // Matches by path, so mounts that were made elsewhere stay listed.
    std::erase_if(
        registry.mounts, [&](const MadeMount& mount) { return paths::isInside(mount.point, backupsLink(disk)); });
}

void listBackupMounts(DiskRegistry& registry, const Disk& disk)
{
    // Replaces the old entries, so that repeated calls list no backup twice.
    removeBackupMounts(registry, disk);
    for (const Snapshot& snapshot : snapshots(disk.point)) {
        // These entries exist in the registry without a mount call: the link in the folder of
        // mounted backups makes the paths work.
        registry.mounts.push_back({.source = concat(snapshot.name, "@", disk.volumeDevice()),
            .point = paths::append(backupsLink(disk), paths::lastComponent(snapshot.tree)),
            .type = "apfs"});
    }
}

// Expects a detached disk that is an element of `registry.disks`, whose files are already at its
// mount point, since the link and the list of snapshots are made from there.
void giveDevices(DiskRegistry& registry, Disk& disk)
{
    disk.number = freeNumber(registry);
    // Reserves a block of four IDs: after a last ID of 100 the disk gets 101, the last one becomes
    // 104, and the next disk starts at 105. IDs of detached disks are not reused.
    disk.entryID = registry.lastEntryID + 1;
    registry.lastEntryID += devicesOfDisk;
    files::createFolders(machine::path(machine::mountedBackups), 0700);
    ::unlink(backupsLink(disk).c_str());
    // symlink doesn't replace anything, hence the unlink before it.
    if (::symlink(snapshotFolderOf(disk.point).c_str(), backupsLink(disk).c_str()) != 0)
        throw SystemError(errno, concat("cannot link ", backupsLink(disk)));
    listBackupMounts(registry, disk);
    // Comes last, because the device files are derived from the registry as it now stands.
    updateDeviceFiles(registry);
}

// Touches nothing on the disk itself, so it also works when the disk is gone.
void takeDevices(DiskRegistry& registry, Disk& disk)
{
    removeBackupMounts(registry, disk);
    ::unlink(backupsLink(disk).c_str());
    disk.number = 0;
    disk.entryID = 0;
    updateDeviceFiles(registry);
}

// The reference points into the registry that is being changed. Callers copy the disk out before
// the change ends.
Disk& known(DiskRegistry& registry, const std::string& volumeUUID)
{
    Disk* disk = registry.find(volumeUUID);
    if (!disk)
        throw DiskError(concat("no disk with the volume ", volumeUUID));
    return *disk;
}

// Does nothing for an attached disk. The files must be in place before giveDevices, which lists
// the snapshots at the mount point.
void attachIn(DiskRegistry& registry, Disk& disk)
{
    if (disk.isAttached())
        return;
    if (disk.shelf.empty()) {
        if (!isThere(disk))
            throw DiskError(concat("the disk of ", disk.point, " is not there"));
    } else {
        // A shelved volume needs no check of its mark, since the move fails if the shelf is
        // missing.
        files::createFolders(paths::parent(disk.point), 0700);
        files::move(disk.shelf, disk.point);
    }
    giveDevices(registry, disk);
}

// The reverse of attachIn. If the move to the shelf fails, the exception comes before the devices
// are taken.
void detachIn(DiskRegistry& registry, Disk& disk)
{
    if (!disk.isAttached())
        return;
    if (!disk.shelf.empty()) {
        files::createFolders(paths::parent(disk.shelf), 0700);
        files::move(disk.point, disk.shelf);
    }
    takeDevices(registry, disk);
}

} // namespace

bool isThere(const Disk& disk, double patience)
{
    // Decided from the kernel's table before the disk is touched, since reading the mark could
    // block here.
    if (mayStopAnswering(disk.point))
        return answersThatItIsThere(disk, patience);
    try {
        return identityOf(disk.point) == disk.volumeUUID;
    } catch (const SystemError& error) {
        // Too few descriptors or too little memory says nothing about the disk, so an attached one
        // stays attached. Other system errors count as absence.
        const bool isOurTrouble = error.number() == EMFILE || error.number() == ENFILE || error.number() == ENOMEM;
        return isOurTrouble && disk.isAttached();
    } catch (const DiskError&) {
        return false;
    }
}

// Compares with a pattern in which 0 stands for a hexadecimal digit of either case. Another length
// than 36 characters doesn't match.
bool isUUID(std::string_view text)
{
    return std::ranges::equal(
        text, std::string_view("00000000-0000-0000-0000-000000000000"), [](char given, char form) {
            return form == '-' ? given == '-' : std::isxdigit(static_cast<unsigned char>(given)) != 0;
        });
}

// Tells three cases apart: an empty text for no mark, DamagedMark for a file without a UUID, and
// other exceptions for what can't be read or is of the wrong kind. markVolume relies on this to
// decide whether it may write.
std::string readMark(const std::string& volume, const char* name)
{
    const std::string folder = snapshotFolderOf(volume);
    const std::string file = paths::append(folder, name);
    if (const auto info = files::info(folder); info && info->kind != FileInfo::Kind::folder)
        throw DiskError(concat(folder, " is not a folder."));
    int error = 0;
    const std::optional<FileInfo> info = files::info(file, &error);
    // Anything but a missing path is thrown, or an unreadable mark would pass for none and be
    // replaced.
    if (!info && error != ENOENT && error != ENOTDIR)
        throw SystemError(error, concat("cannot read ", file));
    if (!info)
        return "";
    if (info->kind != FileInfo::Kind::file)
        throw DiskError(concat("The disk's mark ", file, " is not a file."));
    constexpr std::int64_t mostBytes = 64;
    // A UUID with a line break takes 37 bytes. A file of more than 64 is not read and ends as
    // damaged, since the empty text is no UUID.
    const std::string text = info->size <= mostBytes ? trimmed(files::read(file, mostBytes)) : "";
    if (!isUUID(text))
        throw DamagedMark(concat("The disk's mark ", file, " is damaged."));
    return text;
}

void writeMark(const std::string& volume, const char* name, const std::string& uuid)
{
    files::createFolders(snapshotFolderOf(volume), 0700);
    const std::string file = paths::append(snapshotFolderOf(volume), name);
    try {
        files::writeAtomically(file, uuid);
    } catch (const SystemError& error) {
        // Only a lack of space leads to overwriting, which needs an existing mark; otherwise the
        // first error is thrown on.
        if (!isOutOfSpace(error) || !overwriteMark(file, uuid))
            throw;
    }
}

Disk makeDisk(const std::string& name, const std::string& image)
{
    // The name becomes a folder of its own among the volumes, so it must be a single, visible path
    // component.
    if (name.empty() || name.find('/') != std::string::npos || name.front() == '.')
        throw DiskError(concat("not a volume's name: ", name));
    Disk disk{.volumeUUID = newUUID(), .volumeName = name, .image = image};
    disk.shelf = image.empty() ? paths::append(machine::path("/private/var/shelf"), disk.volumeUUID)
                               : paths::append(image, "volume");
    DiskRegistry::change([&](DiskRegistry& registry) {
        // Chosen in the same change that adds the disk, so the registry that was searched is the
        // one that gets the entry.
        disk.point = freeMountPoint(registry, name);
        files::createFolders(disk.shelf, 0700);
        disk.volumeUUID = markVolume(disk.shelf, disk.volumeUUID); // an existing image keeps its UUID
        // The disk is listed but detached: its files wait on the shelf until attach moves them.
        registry.disks.push_back(disk);
    });
    return disk;
}

Disk adoptFolder(const std::string& folder)
{
    const std::optional<std::string> real = paths::real(folder);
    if (!real || !files::isFolder(*real))
        throw SystemError(ENOENT, concat("cannot use ", folder));
    Disk disk;
    DiskRegistry::change([&](DiskRegistry& registry) {
        const std::string uuid = markVolume(*real, newUUID());
        // A known UUID gets no second entry, so adopting a folder again just attaches its disk.
        if (!registry.find(uuid))
            registry.disks.push_back({.volumeUUID = uuid, .volumeName = freeName(registry, *real), .point = *real});
        Disk& found = *registry.find(uuid);
        if (found.shelf.empty() && found.point != *real) { // a disk may come back under another path
            // Detached under the old path first. attachIn would return at once for an attached
            // disk, and its link and backups would still lead to the old place.
            detachIn(registry, found);
            found.point = *real;
        }
        attachIn(registry, found);
        disk = found;
    });
    return disk;
}

Disk attach(const std::string& volumeUUID)
{
    Disk disk;
    DiskRegistry::change([&](DiskRegistry& registry) {
        Disk& found = known(registry, volumeUUID);
        attachIn(registry, found);
        disk = found;
    });
    return disk;
}

void detach(const std::string& volumeUUID)
{
    DiskRegistry::change([&](DiskRegistry& registry) { detachIn(registry, known(registry, volumeUUID)); });
}

void destroy(const std::string& volumeUUID)
{
    // Copied out, because the entry is erased before the files are deleted.
    std::string shelf;
    DiskRegistry::change([&](DiskRegistry& registry) {
        Disk& disk = known(registry, volumeUUID);
        // Brings the files of an attached disk back to the shelf, where the deletion below expects
        // them.
        detachIn(registry, disk);
        shelf = disk.shelf;
        std::erase_if(registry.disks, [&](const Disk& other) { return other.volumeUUID == volumeUUID; });
    });
    // Runs after the change, so a long deletion doesn't prolong it. An adopted folder has no shelf
    // and keeps its files.
    if (!shelf.empty())
        removeTree(shelf);
}

// Stricter than isThere: it reads the mark directly, and an error in reading reaches the caller
// instead of counting as an answer.
void requireInPlace(const Disk& disk)
{
    if (identityOf(disk.point) != disk.volumeUUID)
        throw DiskError(concat("The disk of ", disk.point, " was removed."));
}

void updateBackupMounts(const std::string& volumeUUID)
{
    DiskRegistry::change([&](DiskRegistry& registry) {
        // A detached disk has no backups listed, so there is nothing to renew.
        if (const Disk& disk = known(registry, volumeUUID); disk.isAttached())
            listBackupMounts(registry, disk);
    });
}

// The usual case, in which nothing came or went, ends without a change to the registry.
DiskRegistry refresh()
{
    const auto isOutdated = [](const Disk& disk) { return disk.isAttached() != isThere(disk); };
    DiskRegistry registry = DiskRegistry::read();
    if (std::none_of(registry.disks.begin(), registry.disks.end(), isOutdated))
        return registry;
    DiskRegistry::change([&](DiskRegistry& current) {
        for (Disk& disk : current.disks) {
            // Asked again, since `current` may differ from the copy that was read before.
            if (!isOutdated(disk))
                continue;
            // No files are moved here: the disk has already come or gone by itself. A detached
            // disk on its shelf has no mark at its mount point, so it is not outdated and stays
            // detached.
            if (disk.isAttached())
                takeDevices(current, disk);
            else
                giveDevices(current, disk);
        }
    });
    return DiskRegistry::read();
}

std::string snapshotFolder(const std::string& point)
{
    // The machine's own volume goes by three names, and its snapshots are in one folder outside
    // the pattern of the other volumes.
    if (point == machine::dataVolume || point == "/" || point == machine::dataVolumeFolder())
        return machine::path("/private/var/snapshots");
    if (!files::isFolder(point))
        throw SystemError(ENOENT, concat("cannot list the snapshots of ", point));
    return snapshotFolderOf(point);
}

} // namespace platform::disks
