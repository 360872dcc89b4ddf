#include "Platform/Services/SystemInfo.h"

#include "Platform/Foundation/Files.h"
#include "Platform/Foundation/Paths.h"
#include "Platform/Foundation/Text.h"

namespace platform {
namespace {

/// The trimmed content of the first of these files that can be read and isn't empty.
std::optional<std::string> firstReadable(const std::string& root, std::initializer_list<const char*> names)
{
    for (const char* name : names) {
        try {
            std::string text = files::read(paths::append(root, name), 1 << 16);
            std::erase(text, '\0'); // the device tree's values end in one
            if (text = trimmed(text); !text.empty())
                return text;
        } catch (const SystemError&) {
            continue;
        }
    }
    return std::nullopt;
}

/// The value of a line KEY=value or KEY="value" of os-release(5).
std::optional<std::string> releaseValue(const std::string& release, const std::string& key)
{
    for (const std::string& line : split(release, '\n')) {
        if (!line.starts_with(key + '='))
            continue;
        std::string value = trimmed(line.substr(key.size() + 1));
        if (value.size() >= 2 && (value.front() == '"' || value.front() == '\'') && value.back() == value.front())
            value = value.substr(1, value.size() - 2);
        if (!value.empty())
            return value;
    }
    return std::nullopt;
}

} // namespace

SystemInfo SystemInfo::current(const std::string& root)
{
    const std::string release = firstReadable(root, {"etc/os-release", "usr/lib/os-release"}).value_or("");
    return {.name = releaseValue(release, "NAME").value_or("Linux"),
        .version = releaseValue(release, "VERSION_ID"),
        .build = firstReadable(root, {"proc/sys/kernel/osrelease"}),
        .model = firstReadable(root, {"sys/class/dmi/id/product_name", "sys/firmware/devicetree/base/model"})};
}

} // namespace platform
