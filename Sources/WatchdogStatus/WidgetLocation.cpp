/*
 * Picks the folder from the environment first and else asks `groupFolder`, which is called only
 * for the default store.
 */
#include "Sources/WatchdogStatus/WidgetLocation.h"

#include "Platform/Foundation/Paths.h"
#include "Sources/Base/StoreLocation.h"
#include "WidgetModel/WidgetShared.h"

namespace corvane {

std::optional<std::string> WidgetLocation::directory(const std::optional<std::string>& store,
    const std::map<std::string, std::string>& environment,
    const std::function<std::optional<std::string>()>& groupFolder)
{
    const auto chosen = environment.find(WidgetShared::directoryVariable);
    // A variable set to nothing counts as not set, so the store decides.
    if (chosen != environment.end() && !chosen->second.empty())
        return platform::paths::expandingTilde(chosen->second);
    return store && StoreLocation::isDefaultStore(*store) ? groupFolder() : std::nullopt;
}

} // namespace corvane
