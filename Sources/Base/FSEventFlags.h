#pragma once

#include "Sources/Base/OptionSet.h"

#include <cstdint>

namespace corvane {

/// The flags word that the event stream delivers with every event.
enum class FSEventFlags : std::uint32_t {
    none = 0,
    mustScanSubDirs = 0x1,
    userDropped = 0x2,
    kernelDropped = 0x4,
    eventIdsWrapped = 0x8,
    historyDone = 0x10,
    rootChanged = 0x20,
    mount = 0x40,
    unmount = 0x80,
    itemCreated = 0x100,
    itemRemoved = 0x200,
    itemInodeMetaMod = 0x400,
    itemRenamed = 0x800,
    itemModified = 0x1000,
    itemFinderInfoMod = 0x2000,
    itemChangeOwner = 0x4000,
    itemXattrMod = 0x8000,
    itemIsFile = 0x10000,
    itemIsDir = 0x20000,
    itemIsSymlink = 0x40000,
    ownEvent = 0x80000,
    itemIsHardlink = 0x100000,
    itemIsLastHardlink = 0x200000,
    itemCloned = 0x400000,
    /// Status notices of the stream itself; no item changed.
    notices = eventIdsWrapped | historyDone | rootChanged | mount | unmount,
};

constexpr bool isOptionSet(FSEventFlags) { return true; }

} // namespace corvane
