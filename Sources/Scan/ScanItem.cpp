/*
 * Copies what the file system reports of one item into a ScanItem and compares two such items by
 * state, leaving out their names and device flags.
 */
#include "Sources/Scan/ScanItem.h"

namespace corvane {

using platform::FileInfo;

ScanItem ScanItem::from(std::string name, const FileInfo& info, std::uint64_t device)
{
    ScanItem item;
    item.name = std::move(name);
    switch (info.kind) {
    case FileInfo::Kind::file: item.kind = Kind::file; break;
    case FileInfo::Kind::folder: item.kind = Kind::directory; break;
    case FileInfo::Kind::link: item.kind = Kind::symlink; break;
    case FileInfo::Kind::other: item.kind = Kind::other; break;
    }
    item.inode = info.inode;
    item.size = info.size;
    item.mtimeNS = info.modifiedNanoseconds;
    // Only whether the device differs from the given one is kept; a directory with this flag is
    // not walkable.
    item.isOtherDevice = info.device != device;
    return item;
}

bool ScanItem::sameState(const ScanItem& other) const
{
    return kind == other.kind && inode == other.inode && size == other.size && mtimeNS == other.mtimeNS;
}

} // namespace corvane
