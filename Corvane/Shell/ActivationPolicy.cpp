/*
 * Switches the application between regular and accessory by keeping the set of its shown windows.
 */
#include "Corvane/Shell/ActivationPolicy.h"

#include "Platform/Interface/Desktop/Application.h"

#include <set>

namespace corvane {

using platform::ui::Application;
using platform::ui::Window;

namespace {

std::set<const Window*>& openWindows()
{
    static auto& windows = *new std::set<const Window*>;
    return windows;
}

} // namespace

void useRegularPolicy(const Window& shown)
{
    // Showing a window again adds nothing, so one close is enough to remove it.
    openWindows().insert(&shown);
    Application::shared().setActivationPolicy(Application::ActivationPolicy::regular);
}

void restoreAccessoryPolicy(const Window& closing)
{
    openWindows().erase(&closing);
    if (openWindows().empty())
        Application::shared().setActivationPolicy(Application::ActivationPolicy::accessory);
}

} // namespace corvane
