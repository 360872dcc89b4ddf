#include "Platform/Disks/KernelMounts.h"

#include "Platform/Foundation/Files.h"
#include "Platform/Foundation/Paths.h"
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

struct KernelMount {
    std::string point;
    std::string type;
    std::string source;
};

std::optional<std::vector<KernelMount>> mountTable(const std::string& process)
{
    std::string table;
    try {
        table = files::read(process + "/mountinfo");
    } catch (const SystemError&) {
        return std::nullopt;
    }
    std::vector<KernelMount> mounts;
    for (const std::string& line : split(table, '\n')) {
        const std::vector<std::string> fields = split(line, ' ');
        const auto dash = std::find(fields.begin(), fields.end(), "-");
        if (fields.size() > 4 && fields.end() - dash > 2)
            mounts.push_back({unescaped(fields[4]), dash[1], unescaped(dash[2])});
    }
    return mounts;
}

} // namespace

std::optional<KernelMounts> kernelMounts(const std::string& process)
{
    const std::optional<std::vector<KernelMount>> table = mountTable(process);
    if (!table)
        return std::nullopt;
    KernelMounts mounts;
    for (const KernelMount& mount : *table)
        mounts.emplace(mount.point, mount.source);
    return mounts;
}

bool mayStopAnswering(const std::string& path)
{
    static constexpr std::string_view servers[] = {"9p", "afs", "ceph", "cifs", "nfs", "smb"};
    const KernelMount* holder = nullptr;
    const std::vector<KernelMount> table = mountTable("/proc/self").value_or(std::vector<KernelMount>());
    for (const KernelMount& mount : table) {
        if (paths::isInside(path, mount.point) && (!holder || mount.point.size() >= holder->point.size()))
            holder = &mount;
    }
    if (!holder)
        return false;
    const std::string& type = holder->type;
    return (type.starts_with("fuse") && type != "fuseblk") ||
           std::ranges::any_of(servers, [&](std::string_view server) { return type.starts_with(server); });
}

} // namespace platform::disks
