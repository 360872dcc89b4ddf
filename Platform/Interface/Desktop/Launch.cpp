/*
 * Starts the application step by step: a second instance gets null before any services are
 * created, while a missing mount namespace only costs a notice in the log.
 */
#include "Platform/Interface/Desktop/Launch.h"

#include "Platform/Disks/MountNamespace.h"
#include "Platform/Foundation/Log.h"
#include "Platform/Foundation/MachineRoot.h"
#include "Platform/Foundation/Text.h"
#include "Platform/Language/Settings.h"
#include "Platform/Services/MachineServices.h"

namespace platform::ui {

std::unique_ptr<Application> launchApplication(int& count, char** arguments, const LaunchOptions& options)
{
    const bool mayMount = disks::enterMountNamespace();
    auto application = std::make_unique<Application>(count, arguments, options.name);
    // The NUL keeps the two parts apart: without it, root "/a" with instance "bc" would hash like
    // "/ab" with "c".
    const std::uint64_t instance = fnv1a64(concat(machine::root(), '\0', options.instance));
    if (!application->becomeOnlyInstance(concat(Settings::shared().bundleIdentifier, ".Instance", instance)))
        return nullptr;
    if (!mayMount)
        Log("launch").notice("no mount namespace: snapshots are shown as folders of links");
    static const MachineServices& services = *new MachineServices; // until the process ends
    (void)services;
    return application;
}

} // namespace platform::ui
