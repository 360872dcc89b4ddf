#include "Platform/Services/MachineServices.h"

#include "Platform/Foundation/Files.h"
#include "Platform/Foundation/Log.h"
#include "Platform/Foundation/MachineRoot.h"
#include "Platform/Foundation/Process.h"
#include "Platform/Services/Installation.h"

namespace platform {

void startMachineServices()
{
    const auto start = [](const std::string& program) {
        try {
            launchProgram(program, {});
        } catch (const std::exception& error) {
            Log("services").error("a service doesn't start: ", Private{error.what()});
        }
    };
    start(machine::path(machine::fseventsd));
    if (files::exists(machine::path(machine::timeMachinePreferences)))
        start(installation::program("backupd"));
}

} // namespace platform
