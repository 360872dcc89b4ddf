/*
 * Stores the registry as two property lists, one for disks and one for mounts, and converts both
 * to and from a DiskRegistry. A plain read decodes the lists without taking the lock. A change
 * takes the lock first, loads both lists again, lets the caller edit the result in memory and
 * writes back just the list that differs. A read that meets a damaged list goes through a change,
 * so that it sees the lists as they are loaded under the lock.
 */
#include "Platform/Disks/DiskRegistry.h"

#include "Platform/Disks/StateFile.h"
#include "Platform/Foundation/MachineRoot.h"
#include "Platform/Foundation/Paths.h"
#include "Platform/Foundation/PropertyList.h"
#include "Platform/Foundation/Text.h"

#include <algorithm>
#include <cerrno>
#include <fcntl.h>
#include <sys/file.h>

namespace platform::disks {
namespace {

std::string disksFile() { return machine::path("/private/var/disks.plist"); }
std::string mountsFile() { return machine::path("/private/var/mounts.plist"); }

/// Paths are bytes, and a property list's texts are not.
std::string path(const PropertyList& entry, const char* key)
{
    const PropertyList* value = entry[key];
    // A missing key and a value of another kind both read as empty, so an incomplete entry still
    // decodes.
    return value && value->data() ? value->data()->bytes : "";
}

std::string text(const PropertyList& entry, const char* key)
{
    const PropertyList* value = entry[key];
    return value && value->text() ? *value->text() : "";
}

std::int64_t integer(const PropertyList& entry, const char* key)
{
    const PropertyList* value = entry[key];
    return value ? value->integer().value_or(0) : 0;
}

PropertyList encoded(const Disk& disk)
{
    // The keys must match those in decodedDisk. The entry ID is stored as a signed number and cast
    // back on reading, which keeps its 64 bits.
    return PropertyDictionary{
        {"VolumeUUID", disk.volumeUUID},
        {"VolumeName", PropertyData{disk.volumeName}},
        {"Point", PropertyData{disk.point}},
        {"Shelf", PropertyData{disk.shelf}},
        {"Image", PropertyData{disk.image}},
        {"Number", disk.number},
        {"EntryID", static_cast<std::int64_t>(disk.entryID)},
    };
}

PropertyList encoded(const MadeMount& mount)
{
    return PropertyDictionary{
        {"Source", PropertyData{mount.source}},
        {"Point", PropertyData{mount.point}},
        {"Type", mount.type},
        {"Tree", PropertyData{mount.tree}},
        {"IsKernels", mount.isKernels},
    };
}

Disk decodedDisk(const PropertyList& entry)
{
    return {.volumeUUID = text(entry, "VolumeUUID"),
        .volumeName = path(entry, "VolumeName"),
        .point = path(entry, "Point"),
        .shelf = path(entry, "Shelf"),
        .image = path(entry, "Image"),
        .number = integer(entry, "Number"),
        .entryID = static_cast<std::uint64_t>(integer(entry, "EntryID"))};
}

MadeMount decodedMount(const PropertyList& entry)
{
    // The flag is written as a truth value but read as a number, so a missing key gives 0 and thus
    // false.
    return {.source = path(entry, "Source"),
        .point = path(entry, "Point"),
        .type = text(entry, "Type"),
        .tree = path(entry, "Tree"),
        .isKernels = integer(entry, "IsKernels") != 0};
}

template <class Value>
PropertyArray encodedAll(const std::vector<Value>& values)
{
    PropertyArray array;
    for (const Value& value : values)
        array.push_back(encoded(value));
    return array;
}

template <class Value>
std::vector<Value> decodedAll(const PropertyList* array, Value (*decode)(const PropertyList&))
{
    // A list that is absent or not an array gives an empty vector. Entries are never dropped, so
    // the order survives a round trip.
    std::vector<Value> values;
    if (array && array->array()) {
        for (const PropertyList& entry : *array->array())
            values.push_back(decode(entry));
    }
    return values;
}

DiskRegistry decodedRegistry(const PropertyList& disks, const PropertyList& mounts)
{
    DiskRegistry registry;
    registry.disks = decodedAll(disks["Disks"], decodedDisk);
    registry.mounts = decodedAll(mounts["Mounts"], decodedMount);
    // The default acts as a floor: without a stored value, integer gives 0 and the counter stays
    // at 0x100000400, above the fixed IDs of the machine's own devices.
    registry.lastEntryID = std::max(registry.lastEntryID, static_cast<std::uint64_t>(integer(disks, "LastEntryID")));
    return registry;
}

} // namespace

// Both names make sense only while the disk is attached: a detached one has number 0, which would
// give "/dev/disk1s1" and "/dev/disk0". Callers check isAttached first.
std::string Disk::volumeDevice() const { return concat("/dev/disk", number + 1, "s1"); }
std::string Disk::wholeDisk() const { return concat("/dev/disk", number); }

// The pointer leads into the vector, so it is valid only until disks are added or removed.
Disk* DiskRegistry::find(const std::string& volumeUUID)
{
    const auto found =
        std::find_if(disks.begin(), disks.end(), [&](const Disk& disk) { return disk.volumeUUID == volumeUUID; });
    return found == disks.end() ? nullptr : &*found;
}

DiskRegistry DiskRegistry::read()
{
    try {
        return decodedRegistry(readStateList(disksFile()), readStateList(mountsFile()));
    } catch (const PropertyListError&) {
        DiskRegistry registry;
        // This edit only copies the registry out. As it alters nothing, the comparisons in change
        // find no difference and neither list is written there.
        change([&](const DiskRegistry& mended) { registry = mended; });
        return registry;
    }
}

// The edit must not call change itself: a second descriptor of the lock file would wait for the
// first one forever.
void DiskRegistry::change(const std::function<void(DiskRegistry&)>& edit)
{
    const std::string folder = paths::parent(disksFile());
    files::createFolders(folder, 0700);
    const std::string lockFile = paths::append(folder, "disks.lock");
    // Closing on exec keeps a program started meanwhile from inheriting the descriptor and holding
    // the lock beyond this call.
    const Descriptor lock(::open(lockFile.c_str(), O_RDWR | O_CREAT | O_CLOEXEC, 0600));
    if (!lock)
        throw SystemError(errno, concat("cannot open ", lockFile));
    // A signal may interrupt the wait, which then starts again; any other error ends the change
    // before a list is loaded.
    while (::flock(lock.get(), LOCK_EX) != 0) {
        if (errno != EINTR)
            throw SystemError(errno, concat("cannot lock ", lockFile));
    }

    // What was mounted before a crash, which may damage that list, is no longer.
    DiskRegistry registry = decodedRegistry(readStateListForChange(disksFile()), readStateListForChange(mountsFile()));
    const DiskRegistry before = registry;
    edit(registry);
    // The comparison covers every field of a mount, but only what encoded writes is kept. A new
    // field therefore needs a key in both encoded and the matching decoder.
    if (registry.mounts != before.mounts) {
        const PropertyList list = PropertyDictionary{{"Mounts", encodedAll(registry.mounts)}};
        writeStateFile(mountsFile(), list.binary(), false);
    }
    if (registry.disks != before.disks || registry.lastEntryID != before.lastEntryID) {
        const PropertyList list = PropertyDictionary{
            {"Disks", encodedAll(registry.disks)},
            {"LastEntryID", static_cast<std::int64_t>(registry.lastEntryID)},
        };
        writeStateFile(disksFile(), list.binary(), true);
    }
}

} // namespace platform::disks
