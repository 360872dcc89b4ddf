/*
 * Builds paths in one fixed folder below the machine's root; a folder created here is open to its
 * owner alone.
 */
#include "Platform/Machine/StateFolder.h"

#include "Platform/Foundation/Files.h"
#include "Platform/Foundation/MachineRoot.h"
#include "Platform/Foundation/Paths.h"

namespace platform::timemachine {

std::string stateFile(const std::string& name)
{
    const std::string folder = machine::path("/private/var/timemachine");
    files::createFolders(folder, 0700);
    return paths::append(folder, name);
}

} // namespace platform::timemachine
