/*
 * Finds widget programs by matching the bundles in the resources folder with the executables that
 * lie beside `fseventsd`.
 */
#include "Platform/Machine/widgethost/WidgetExtensions.h"

#include "Platform/Foundation/Files.h"
#include "Platform/Foundation/MachineRoot.h"
#include "Platform/Foundation/Paths.h"
#include "Platform/Language/Bundle.h"

namespace widgethost {

using namespace platform;

std::vector<std::string> installedExtensions()
{
    const std::string programs = paths::parent(machine::path(machine::fseventsd)); // they all lie together
    std::vector<std::string> extensions;
    for (const std::string& name : files::contents(resourcesFolder())) {
        const std::string program = paths::append(programs, paths::withoutExtension(name));
        // "Clock.appex" counts only if a program "Clock" exists; a bundle without its program is
        // left out.
        if (paths::extension(name) == "appex" && files::exists(program))
            extensions.push_back(program);
    }
    return extensions;
}

} // namespace widgethost
