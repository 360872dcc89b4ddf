/*
 * Both answers rest on the virtual `stat`: its empty result becomes `missing` in `lookup`, but
 * stays unknown, not false, in `isDirectory`.
 */
#include "Sources/Backups/Ports/FileSystemProbe.h"

namespace corvane {

FileLookup FileSystemProbe::lookup(const std::string& path)
{
    const std::optional<FileStat> found = stat(path);
    return found ? FileLookup::found(*found) : FileLookup::missing();
}

std::optional<bool> FileSystemProbe::isDirectory(const std::string& path)
{
    const std::optional<FileStat> found = stat(path);
    return found ? std::optional(found->state == ItemState::directory) : std::nullopt;
}

} // namespace corvane
