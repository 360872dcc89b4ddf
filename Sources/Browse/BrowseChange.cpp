/*
 * Derives a change's identifier from its backup and path, so that one path can be listed under
 * several backups.
 */
#include "Sources/Browse/BrowseChange.h"

#include "Platform/Foundation/Paths.h"
#include "Platform/Foundation/Text.h"

namespace corvane {

std::string BrowseChange::id() const
{
    return backupID ? platform::concat(*backupID, ":", path) : platform::concat("pending:", path);
}

std::string BrowseChange::name() const { return platform::paths::lastComponent(path); }

} // namespace corvane
