/*
 * Decides which store file a process uses and how far back that store may be indexed. Lock names
 * and comparisons go through `canonicalPath`, so different spellings of one file agree. `resolve`
 * prefers the argument to the environment and the environment to the default; a choice that can't
 * be used throws `Refused` instead of falling back to the next one.
 */
#include "Sources/Base/StoreLocation.h"

#include "Platform/Foundation/Files.h"
#include "Platform/Foundation/Paths.h"
#include "Platform/Foundation/Text.h"
#include "Platform/Language/Numbers.h"
#include "Sources/Base/ExistingAncestor.h"
#include "Sources/Base/JournalPath.h"

#include <algorithm>
#include <filesystem>

namespace corvane {

using platform::concat;
namespace paths = platform::paths;

namespace {

constexpr double defaultHorizon = 3 * 86'400;

std::string absolute(const std::string& path)
{
    if (path.starts_with('/'))
        return path;
    // With an error code the call returns an empty path on failure instead of throwing.
    std::error_code error; // a working folder that is gone
    return paths::append(std::filesystem::current_path(error).string(), path);
}

bool hasLiveRecordingName(const std::string& canonicalPath)
{
    // Compared in lower case, so "Live-Record.sqlite" matches too.
    return platform::lowercased(paths::lastComponent(canonicalPath)).starts_with("live-record");
}

} // namespace

std::string StoreLocation::applicationSupportFolder(std::string_view name)
{
    return paths::append(platform::folders::applicationSupport(), name);
}

std::string StoreLocation::productFolder() { return applicationSupportFolder(productFolderName); }

std::string StoreLocation::defaultStore() { return paths::append(productFolder(), storeName); }

std::string StoreLocation::canonicalPath(const std::string& store)
{
    const std::string path = JournalPath::normalize(paths::standardized(absolute(store)));
    // Normalised again, so that a data volume prefix in the resolved path is dropped as well.
    return JournalPath::normalize(resolvingExistingAncestor(path));
}

std::string StoreLocation::resolve(
    const std::vector<std::string>& arguments, const std::map<std::string, std::string>& environment)
{
    std::string named;
    const auto flag = std::find(arguments.begin(), arguments.end(), argument);
    if (flag != arguments.end()) {
        // A flag without a value must not fall through to the environment or the default, or the
        // process would work on a store that the user didn't name.
        if (flag + 1 == arguments.end() || (flag + 1)->empty())
            throw Refused("--store-path needs a file path");
        named = *(flag + 1);
    } else if (const auto variable = environment.find(environmentKey); variable != environment.end()) {
        named = variable->second;
    }
    // An empty variable counts as unset. The default is returned as built; the functions here that
    // take a store make it canonical themselves.
    if (named.empty())
        return defaultStore();

    const std::string store = canonicalPath(paths::expandingTilde(named));
    // Tested on the canonical path, so a link is judged by the name of its target.
    if (hasLiveRecordingName(store)) {
        throw Refused(
            concat("refusing the spike's live recording (", paths::lastComponent(store), ") as the app's store"));
    }
    return store;
}

bool StoreLocation::isDefaultStore(const std::string& store)
{
    return canonicalPath(store) == canonicalPath(defaultStore());
}

bool StoreLocation::isLiveRecording(const std::string& store) { return hasLiveRecordingName(canonicalPath(store)); }

std::string StoreLocation::lockURL(const std::string& store, std::string_view suffix)
{
    return concat(canonicalPath(store), suffix);
}

std::optional<double> StoreLocation::appHorizon(const std::string& store, const std::optional<std::string>& recorded)
{
    double seconds = 0;
    // A recorded text that is no number, or not above 0, is ignored. The default store then gets
    // three days, 259,200 s, and other stores get no limit.
    if (recorded && platform::parseNumber(*recorded, seconds) && seconds > 0)
        return seconds;
    return isDefaultStore(store) ? std::optional(defaultHorizon) : std::nullopt;
}

std::optional<double> StoreLocation::checkHorizon(std::optional<double> requested, std::optional<double> application)
{
    // Without an application horizon the request stands, even an absent one. Against 259,200 s, a
    // request for 86,400 passes, an absent one becomes 259,200, and 604,800 throws.
    if (!application || (requested && *requested <= *application))
        return requested;
    if (!requested)
        return application;
    const std::string days = platform::decimalText(*application / 86'400, platform::Locale::current());
    throw Refused(concat("Quillmere.app indexes this store with a horizon of ", days, " day(s): sets older ",
        "than that would never be rebuilt or pruned; pass --horizon ", days, " or less, or another --db"));
}

} // namespace corvane
