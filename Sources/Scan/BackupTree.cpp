/*
 * Supplies the default comparison: it lists the folder in both backups and omits nothing, so
 * `listed` equals the two sizes together.
 */
#include "Sources/Scan/BackupTree.h"

namespace corvane {

BackupTree::Comparison BackupTree::compare(
    const std::string& path, const BackupTree& other, const StopTest& shouldStop) const
{
    Comparison both;
    both.here = listInterruptible(path, shouldStop);
    both.there = other.listInterruptible(path, shouldStop);
    both.listed = static_cast<std::int64_t>(both.here.size() + both.there.size());
    return both;
}

} // namespace corvane
