#include "Sources/Backups/Disks/DiskNode.h"

#include <algorithm>

namespace corvane::DiskNode {
namespace {

/// Takes `word` and a number off the front; false, with `text` as it was, where it doesn't begin so.
bool takeNumbered(std::string_view word, std::string_view& text)
{
    if (!text.starts_with(word))
        return false;
    const std::string_view rest = text.substr(word.size());
    const std::size_t end = std::min(rest.find_first_not_of("0123456789"), rest.size());
    if (end == 0)
        return false;
    text = rest.substr(end);
    return true;
}

} // namespace

bool isDisk(std::string_view device)
{
    std::string_view parts = device;
    if (!takeNumbered("/dev/disk", parts))
        return false;
    while (takeNumbered("s", parts)) {
    }
    return parts.empty();
}

bool isWholeDisk(std::string_view device) { return takeNumbered("/dev/disk", device) && device.empty(); }

std::string wholeDisk(std::string_view device)
{
    std::string_view parts = device;
    if (!isDisk(device) || !takeNumbered("/dev/disk", parts))
        return "";
    return std::string(device.substr(0, device.size() - parts.size()));
}

} // namespace corvane::DiskNode
