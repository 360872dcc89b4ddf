/*
 * Finds the widget programs by comparing two folders: an "appex" entry in the resources folder
 * counts only if a program of the same name, without the ending, lies in the folder of
 * `fseventsd`. "Clock.appex" thus needs "Clock" there.
 */
#include "Platform/Widgets/WidgetProgram.h"

#include "Platform/Foundation/Files.h"
#include "Platform/Foundation/MachineRoot.h"
#include "Platform/Foundation/Paths.h"
#include "Platform/Language/Bundle.h"

namespace platform::ui {

std::vector<std::string> installedWidgetPrograms()
{
    const std::string folder = paths::parent(machine::path(machine::fseventsd)); // they all lie together
    std::vector<std::string> programs;
    for (const std::string& name : files::contents(resourcesFolder())) {
        const std::string program = paths::append(folder, paths::withoutExtension(name));
        if (paths::extension(name) == "appex" && files::exists(program))
            programs.push_back(program);
    }
    return programs;
}

} // namespace platform::ui
