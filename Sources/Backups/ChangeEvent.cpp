/*
 * Translates an event's flags into the program's own change bits by means of a table. The bits of
 * all matching rows are combined, so an event that was both created and modified gets 0x03.
 */
#include "Sources/Backups/ChangeEvent.h"

#include <utility>

namespace corvane {

ChangeEvent::Kind ChangeEvent::kindOf(FSEventFlags flags)
{
    using Flags = FSEventFlags;
    // One flag of a row is enough for a match.
    constexpr std::pair<Flags, Kind> changes[] = {
        {Flags::itemCreated | Flags::itemCloned, Kind::created},
        {Flags::itemModified, Kind::modified},
        {Flags::itemRemoved, Kind::removed},
        {Flags::itemRenamed, Kind::renamed},
        {Flags::itemInodeMetaMod | Flags::itemFinderInfoMod | Flags::itemChangeOwner | Flags::itemXattrMod,
            Kind::metadata},
        {Flags::mustScanSubDirs | Flags::userDropped | Flags::kernelDropped, Kind::mustScan},
    };

    Kind kind = Kind::none;
    for (const auto& [any, change] : changes)
        if (containsAny(flags, any))
            kind |= change;
    // Leaves before the type bits are added: a directory flag alone gives `none`, while with a
    // modification it gives 0x12.
    if (isEmpty(kind))
        return kind;
    if (containsAny(flags, Flags::itemIsDir))
        kind |= Kind::directory;
    if (containsAny(flags, Flags::itemIsSymlink))
        kind |= Kind::symlink;
    return kind;
}

} // namespace corvane
