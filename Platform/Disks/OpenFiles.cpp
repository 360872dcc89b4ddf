#include "Platform/Disks/OpenFiles.h"

#include "Platform/Foundation/Files.h"
#include "Platform/Foundation/Paths.h"
#include "Platform/Foundation/Text.h"

#include <algorithm>

namespace platform::disks {
namespace {

bool leadsInto(const std::string& link, const std::string& folder)
{
    try {
        return paths::isInside(files::linkTarget(link), folder);
    } catch (const SystemError&) {
        return false; // closed meanwhile, or not ours to look at
    }
}

std::vector<std::string> contentsOrNone(const std::string& folder)
{
    try {
        return files::contents(folder);
    } catch (const SystemError&) {
        return {};
    }
}

bool usesFolder(const std::string& process, const std::string& folder)
{
    if (leadsInto(paths::append(process, "cwd"), folder) || leadsInto(paths::append(process, "root"), folder))
        return true;
    const std::string opened = paths::append(process, "fd");
    const std::vector<std::string> numbers = contentsOrNone(opened);
    return std::any_of(numbers.begin(), numbers.end(),
        [&](const std::string& number) { return leadsInto(paths::append(opened, number), folder); });
}

} // namespace

bool isInUse(const std::string& folder)
{
    const std::vector<std::string> names = contentsOrNone("/proc");
    return std::any_of(names.begin(), names.end(), [&](const std::string& name) {
        std::int64_t process = 0;
        return parseNumber(name, process) && usesFolder(paths::append("/proc", name), folder);
    });
}

} // namespace platform::disks
