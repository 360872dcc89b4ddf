#include "Platform/Disks/KernelMounts.h"

#include "Platform/Foundation/Files.h"
#include "Platform/Foundation/Text.h"

#include <algorithm>

namespace platform::disks {
namespace {

/// The kernel writes blanks, line breaks and backslashes of its mount table as octal numbers.
std::string unescaped(std::string_view field)
{
    std::string text;
    for (std::size_t i = 0; i < field.size(); ++i) {
        if (field[i] == '\\' && i + 3 < field.size()) {
            text += static_cast<char>((field[i + 1] - '0') * 64 + (field[i + 2] - '0') * 8 + (field[i + 3] - '0'));
            i += 3;
        } else {
            text += field[i];
        }
    }
    return text;
}

} // namespace

std::optional<KernelMounts> kernelMounts(const std::string& process)
{
    std::string table;
    try {
        table = files::read(process + "/mountinfo");
    } catch (const SystemError&) {
        return std::nullopt;
    }
    KernelMounts mounts;
    for (const std::string& line : split(table, '\n')) {
        const std::vector<std::string> fields = split(line, ' ');
        const auto dash = std::find(fields.begin(), fields.end(), "-");
        if (fields.size() > 4 && fields.end() - dash > 2)
            mounts.emplace(unescaped(fields[4]), unescaped(dash[2]));
    }
    return mounts;
}

} // namespace platform::disks
