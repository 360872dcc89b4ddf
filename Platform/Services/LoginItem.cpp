/*
 * Keeps one autostart entry for each item as a desktop file and reads the status from the disk at
 * each call, so changes made by the desktop count at once. The entry's path depends on the
 * identifier alone: the functions mean the same entry only if they get the same identifier.
 */
#include "Platform/Services/LoginItem.h"

#include "Platform/Foundation/Files.h"
#include "Platform/Foundation/Log.h"
#include "Platform/Foundation/Paths.h"
#include "Platform/Foundation/Text.h"
#include "Platform/Language/Settings.h"
#include "Platform/Services/DesktopEntry.h"
#include "Platform/Services/Installation.h"

#include <algorithm>

namespace platform::loginitem {
namespace {

std::string file(const Item& item)
{
    return paths::append(folders::preferences(), concat("autostart/", item.identifier, ".desktop"));
}

} // namespace

Item mainApplication()
{
    return {.identifier = Settings::shared().bundleIdentifier,
        .name = installation::applicationName,
        .program = installation::program(installation::applicationName)};
}

Status status(const Item& item)
{
    // Comes first: without an entry the item is not registered, even if its program is missing
    // too.
    if (!files::exists(file(item)))
        return Status::notRegistered;
    if (!files::exists(item.program))
        return Status::notFound;
    const std::vector<std::string> lines = split(files::read(file(item)), '\n');
    // Either line is enough to switch the entry off; whole lines are compared.
    const bool isSwitchedOff = std::any_of(lines.begin(), lines.end(),
        [](const std::string& line) { return line == "Hidden=true" || line == "X-GNOME-Autostart-enabled=false"; });
    return isSwitchedOff ? Status::requiresApproval : Status::enabled;
}

void enable(const Item& item)
{
    // The file is written as a whole, so a "Hidden=true" that the desktop has put there is gone
    // afterwards. This is how openSettings() switches an item on again.
    files::createFolders(paths::parent(file(item)), 0700);
    files::writeAtomically(
        file(item), concat("[Desktop Entry]\nType=Application\nName=", desktopentry::escaped(item.name),
                        "\nIcon=", desktopentry::escaped(item.identifier),
                        "\nExec=", desktopentry::quoted(item.program), " ", argument, "\n"));
}

void disable(const Item& item) { files::remove(file(item)); }

void openSettings(const Item& item)
{
    try {
        enable(item);
    } catch (const SystemError& error) {
        Log("login-item").error("the autostart entry can't be written: ", Private{error.what()});
    }
}

} // namespace platform::loginitem
