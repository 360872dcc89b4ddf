/*
 * Hashes `FileStat` and `FileLookup` over the same fields that their defaulted `==` compares, as
 * hashed containers need equal values to have equal hashes.
 */
#include "Sources/Backups/FileStat.h"

#include "Sources/Backups/FileLookup.h"
#include "Sources/Base/Hashing.h"

std::size_t std::hash<corvane::FileStat>::operator()(const corvane::FileStat& stat) const noexcept
{
    return corvane::hashOf(stat.state, stat.size, stat.mtime.seconds, stat.inode,
        stat.ctime ? std::optional(stat.ctime->seconds) : std::nullopt, stat.isDataless);
}

std::size_t std::hash<corvane::FileLookup>::operator()(const corvane::FileLookup& lookup) const noexcept
{
    return corvane::hashOf(lookup.kind(), lookup.stat());
}
