/*
 * Answers from /proc whether a process uses a folder or has a certain mount. Both questions walk
 * the same list of process folders and stop at the first match. A process that ends during the
 * walk, or whose entries can't be read, counts as no match instead of ending the search.
 */
#include "Platform/Disks/OpenFiles.h"

#include "Platform/Disks/KernelMounts.h"
#include "Platform/Foundation/Files.h"
#include "Platform/Foundation/Paths.h"
#include "Platform/Foundation/Text.h"

#include <algorithm>
#include <climits>
#include <unistd.h>

namespace platform::disks {
namespace {

// The link's text is compared without opening its target. readlink adds no final zero, so the
// length bounds the text; on failure it is -1 and the answer is false.
bool leadsInto(const std::string& link, const std::string& folder)
{
    char target[PATH_MAX];
    const ssize_t length = ::readlink(link.c_str(), target, sizeof target);
    return length > 0 && paths::isInside({target, static_cast<std::size_t>(length)}, folder);
}

std::vector<std::string> contentsOrNone(const std::string& folder)
{
    try {
        return files::contents(folder);
    } catch (const SystemError&) {
        return {};
    }
}

// Two links settle the working directory and the root, before the longer list of descriptors is
// read.
bool usesFolder(const std::string& process, const std::string& folder)
{
    if (leadsInto(paths::append(process, "cwd"), folder) || leadsInto(paths::append(process, "root"), folder))
        return true;
    const std::string opened = paths::append(process, "fd");
    const std::vector<std::string> numbers = contentsOrNone(opened);
    return std::any_of(numbers.begin(), numbers.end(),
        [&](const std::string& number) { return leadsInto(paths::append(opened, number), folder); });
}

/// The folders in /proc that stand for processes.
std::vector<std::string> processFolders()
{
    std::vector<std::string> processes;
    // A name that parses as a number is a process: "812" becomes "/proc/812", while "meminfo" is
    // skipped.
    for (const std::string& name : contentsOrNone("/proc")) {
        if (std::int64_t number = 0; parseNumber(name, number))
            processes.push_back(paths::append("/proc", name));
    }
    return processes;
}

} // namespace

bool isInUse(const std::string& folder)
{
    return std::ranges::any_of(
        processFolders(), [&](const std::string& process) { return usesFolder(process, folder); });
}

bool isMountedForAnyProcess(const std::string& point, const std::string& source)
{
    return std::ranges::any_of(processFolders(), [&](const std::string& process) {
        return kernelMounts(process).value_or(KernelMounts()).contains({point, source});
    });
}

} // namespace platform::disks
