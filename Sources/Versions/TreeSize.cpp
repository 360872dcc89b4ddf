/*
 * Adds up the sizes and the number of items below a folder, without counting the folder itself.
 * Folders still to be visited wait in a list rather than in nested calls, so a deep tree doesn't
 * use up the call stack.
 */
#include "Sources/Versions/TreeSize.h"

#include "Platform/Foundation/Files.h"
#include "Platform/Foundation/Paths.h"
#include "Sources/Backups/Disks/DatalessFlag.h"

#include <vector>

namespace corvane {

namespace files = platform::files;
using platform::FileInfo;

TreeTotals treeTotals(const std::string& folder, const std::function<void()>& checkpoint)
{
    constexpr int entriesBetweenCheckpoints = 500;
    TreeTotals totals;
    int entries = 0;
    std::vector<std::string> folders = {folder};
    while (!folders.empty()) {
        const std::string current = std::move(folders.back());
        folders.pop_back();
        for (const std::string& name : files::contentsIfReadable(current)) {
            // Skipped entries count here too. With fewer than 500 entries the checkpoint isn't
            // reached, so callers that must notice a stop check again afterwards.
            if (++entries % entriesBetweenCheckpoints == 0 && checkpoint)
                checkpoint();
            std::string path = platform::paths::append(current, name);
            const auto info = files::info(path);
            if (!info || DatalessFlag::isSet(files::flags(path)))
                continue;
            totals.items += info->kind != FileInfo::Kind::other;
            // Links are counted but not followed, so they can't lead the walk in circles.
            if (info->kind == FileInfo::Kind::folder)
                folders.push_back(std::move(path));
            else if (info->kind == FileInfo::Kind::file)
                totals.bytes += info->size;
        }
    }
    return totals;
}

} // namespace corvane
