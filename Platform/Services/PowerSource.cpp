/*
 * Works out the power source from small text files in sysfs, where each supply has a folder, and
 * runs an action when the kernel announces a change to a supply. The action isn't told the new
 * source and has to look it up itself.
 */
#include "Platform/Services/PowerSource.h"

#include "Platform/Foundation/Files.h"
#include "Platform/Foundation/Paths.h"
#include "Platform/Foundation/Text.h"

#include <linux/netlink.h>

namespace platform {
namespace {

constexpr std::uint32_t kernelGroup = 1;

// A missing or unreadable attribute gives an empty text. A battery without a "present" file
// therefore counts as present.
std::string value(const std::string& supply, const char* name)
{
    try {
        return trimmed(files::read(paths::append(supply, name), 4096));
    } catch (const SystemError&) {
        return "";
    }
}

} // namespace

std::optional<PowerSource> providingPowerSource(const std::string& supplies)
{
    std::vector<std::string> names;
    int error = 0;
    // Only a missing folder means that there are no supplies; other errors leave the answer open.
    if (!files::info(supplies, &error))
        return error == ENOENT ? std::optional(PowerSource::mains) : std::nullopt;
    try {
        names = files::contents(supplies);
    } catch (const SystemError&) {
        return std::nullopt;
    }
    bool hasBattery = false;
    bool isDischarging = false;
    for (const std::string& name : names) {
        const std::string supply = paths::append(supplies, name);
        if (value(supply, "scope") == "Device") // a mouse has a battery too
            continue;
        if (value(supply, "type") != "Battery") {
            // One supply that is online settles it, even if a battery is discharging too.
            if (value(supply, "online") == "1")
                return PowerSource::mains;
        } else if (value(supply, "present") != "0") {
            hasBattery = true;
            isDischarging = isDischarging || value(supply, "status") == "Discharging";
        }
    }
    return hasBattery && isDischarging ? PowerSource::battery : PowerSource::mains;
}

PowerSourceWatch::PowerSourceWatch(Action changed)
    : notices_(
          "power source", NETLINK_KOBJECT_UEVENT, kernelGroup, [changed = std::move(changed)](std::string_view notice) {
              // The notice holds its pairs with null characters between them; a string_view is
              // searched beyond these, a C string wouldn't be.
              if (notice.empty() || notice.find("SUBSYSTEM=power_supply") != std::string_view::npos)
                  changed();
          })
{}

} // namespace platform
