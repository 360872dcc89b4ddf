#include "Sources/Versions/TreeSize.h"

#include "Platform/Foundation/Files.h"
#include "Platform/Foundation/Paths.h"
#include "Sources/Backups/Disks/DatalessFlag.h"

#include <vector>

namespace corvane {

namespace files = platform::files;
using platform::FileInfo;

std::int64_t treeSize(const std::string& folder, const std::function<void()>& checkpoint)
{
    constexpr int entriesBetweenCheckpoints = 500;
    std::int64_t size = 0;
    int entries = 0;
    std::vector<std::string> folders = {folder};
    while (!folders.empty()) {
        const std::string current = std::move(folders.back());
        folders.pop_back();
        std::vector<std::string> names;
        try {
            names = files::contents(current);
        } catch (const platform::SystemError&) {
            continue;
        }
        for (const std::string& name : names) {
            if (++entries % entriesBetweenCheckpoints == 0 && checkpoint)
                checkpoint();
            std::string path = platform::paths::append(current, name);
            const auto info = files::info(path);
            if (!info || DatalessFlag::isSet(files::flags(path)))
                continue;
            if (info->kind == FileInfo::Kind::folder)
                folders.push_back(std::move(path));
            else if (info->kind == FileInfo::Kind::file)
                size += info->size;
        }
    }
    return size;
}

} // namespace corvane
