// What ./run starts: makes a practice machine with a month behind it and shows Quillmere on it.
//   practice                    the application and its widget, on the desktop
//   practice --pictures FOLDER  without a display: a few lines of text, and a picture of each page

#include "Examples/Demonstration/Children.h"
#include "Examples/Demonstration/Month.h"
#include "Platform/Foundation/Paths.h"
#include "Platform/Foundation/Text.h"
#include "Platform/Machine/BackupPreferences.h"
#include "Platform/Services/Installation.h"

#include <cstdlib>
#include <iostream>

using namespace platform;
using demonstration::Children;

namespace {

std::string variable(const char* name) { return std::getenv(name) ? std::getenv(name) : ""; }

/// The practice machine has a home folder and a runtime folder of its own, but the desktop's sockets and keys stay in
/// the user's.
void keepDesktopInReach()
{
    const std::string runtime = variable("XDG_RUNTIME_DIR");
    if (const std::string display = variable("WAYLAND_DISPLAY"); !display.empty() && !display.starts_with('/'))
        ::setenv("WAYLAND_DISPLAY", paths::append(runtime, display).c_str(), 1);
    if (const std::string bus = paths::append(runtime, "bus"); !runtime.empty() && files::exists(bus))
        ::setenv("DBUS_SESSION_BUS_ADDRESS", concat("unix:path=", bus).c_str(), 0);
    if (const std::string keys = paths::append(variable("HOME"), ".Xauthority"); files::exists(keys))
        ::setenv("XAUTHORITY", keys.c_str(), 0);
}

std::string quoted(const std::string& word) { return concat("'", join(split(word, '\''), "'\\''"), "'"); }

/// A script that backs up the practice machine from any terminal.
std::string writeBackupScript(const PracticeMachine& machine)
{
    std::string script = "#!/bin/sh\nexec env";
    for (const char* name :
        {"HOME", "CORVANE_SYSTEM_ROOT", "CORVANE_DATA_VOLUME", "XDG_DATA_HOME", "XDG_CACHE_HOME", "XDG_RUNTIME_DIR"})
        script += concat(" ", name, "=", quoted(variable(name)));
    const std::string file = paths::append(machine.folder(), "back-up-now");
    files::writeQuickly(
        file, concat(script, " ", quoted(installation::program("tmutil")), " startbackup --block\n"), 0755);
    return file;
}

bool showOnDesktop(const PracticeMachine& machine, Children& children)
{
    std::cout << "\nQuillmere is open, with its icon in the tray and its widget on the desktop.\n"
              << "  The practice home folder is  " << machine.home() << "\n"
              << "  Change a file there, and it shows under \"Not backed up yet\".\n"
              << "  To make a backup, run        " << writeBackupScript(machine) << "\n"
              << "  A new backup shows in the window within five minutes.\n"
              << "Quit, or Ctrl+C here, ends it all and removes the practice machine." << std::endl;
    const pid_t application = children.start("Quillmere", {"quillmere://open/glance"});
    children.start("widgethost");
    return children.wait(application);
}

bool drawPictures(const std::string& folder, Children& children)
{
    ::setenv("QT_QPA_PLATFORM", "offscreen", 1);
    ::setenv("QT_LOGGING_RULES", "default.warning=false", 0); // of what a window without a display can't do
    if (!children.wait(children.start("pictures", {folder})))
        return false;
    if (!children.isInterrupted())
        std::cout << "\nPictures of the popover, the widget and each page are in " << folder << std::endl;
    return true;
}

bool show(const std::optional<std::string>& pictureFolder)
{
    keepDesktopInReach();
    Children children;
    std::cout << "Making a practice machine with a month of backups (your own files are not touched)" << std::endl;
    IndexedMachine machine({.timeZone = "", .keepsStoreOutsideHome = true});
    ::setenv("TMPDIR", machine.folder().c_str(), 1); // the copies that previews need are removed with the machine
    demonstration::liveAMonth(machine);
    timemachine::BackupPreferences::change([](auto& preferences) { preferences.isAutomatic = true; });
    const bool succeeded = children.isInterrupted() ||
                           (pictureFolder ? drawPictures(*pictureFolder, children) : showOnDesktop(machine, children));
    children.endAll(); // before their machine is removed
    return succeeded;
}

} // namespace

int main(int count, char** arguments)
{
    if (count != 1 && (count != 3 || arguments[1] != std::string("--pictures"))) {
        std::cerr << "usage: practice [--pictures FOLDER]\n";
        return 64;
    }
    try {
        return show(count == 3 ? std::optional<std::string>(arguments[2]) : std::nullopt) ? EXIT_SUCCESS : EXIT_FAILURE;
    } catch (const std::exception& error) {
        std::cerr << error.what() << '\n';
        return EXIT_FAILURE;
    }
}
