/*
 * Looks for the translation bundle in the main bundle's folder first, then in the resources
 * folder, and logs a fault and aborts if neither has it.
 */
#include "Sources/Base/EngineResources.h"

#include "Platform/Foundation/Log.h"
#include "Platform/Foundation/Paths.h"

#include <cstdlib>

namespace corvane {

using platform::Bundle;

namespace {

std::shared_ptr<const Bundle> findBundle()
{
    const std::string& program = Bundle::main()->folder();
    for (const std::string& folder : {program, platform::resourcesFolder()})
        if (auto bundle = Bundle::open(platform::paths::append(folder, "Corvane_CorvaneCore.bundle")))
            return bundle;
    platform::Log("resources").fault("unable to find bundle named Corvane_CorvaneCore");
    std::abort();
}

} // namespace

const std::shared_ptr<const Bundle>& engineResourceBundle()
{
    // Never freed, so the returned reference stays valid even while static objects are destroyed
    // at exit.
    static const auto& bundle = *new std::shared_ptr<const Bundle>(findBundle());
    return bundle;
}

} // namespace corvane
