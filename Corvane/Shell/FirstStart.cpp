/*
 * Decides from plain values whether the application should register itself to open at login; it
 * reads and writes no settings, which is left to the caller.
 */
#include "Corvane/Shell/FirstStart.h"

#include <algorithm>
#include <string_view>

namespace corvane {
namespace {

std::string withoutTrailingSlash(std::string path)
{
    if (path.ends_with('/'))
        path.pop_back();
    return path;
}

} // namespace

OpenAtLoginDefault::Decision OpenAtLoginDefault::decide(const Situation& situation, const LaunchFacts& launch)
{
    if (!mayRegister(situation.isScratchStore, situation.decided))
        return Decision::ignore;
    const bool wasUsedBefore = launch.windowOpenedBefore || launch.storeExisted;
    // After a deferral the earlier launch has left traces of use, so the deferred flag keeps the
    // question open.
    if (launch.launchedAsLoginItem || (wasUsedBefore && !situation.deferred))
        return Decision::settle;
    return situation.installed ? Decision::register_ : Decision::deferUntilInstalled;
}

bool OpenAtLoginDefault::isInstalled(const std::string& bundlePath, const std::vector<std::string>& applicationFolders)
{
    // macOS runs a quarantined application from a temporary path like this one.
    if (bundlePath.find("/AppTranslocation/") != std::string::npos)
        return false;
    const std::string bundle = withoutTrailingSlash(bundlePath);
    return std::ranges::any_of(applicationFolders, [&](const std::string& path) {
        const std::string folder = withoutTrailingSlash(path);
        // The added slash keeps "/Applications2/X" from counting as below "/Applications".
        return !folder.empty() && bundle.starts_with(folder + '/');
    });
}

} // namespace corvane
