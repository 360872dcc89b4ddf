/*
 * Loads the settings file from the resources folder on the first call of `shared` and hands out
 * the same object from then on.
 */
#include "Platform/Language/Settings.h"

#include "Platform/Foundation/Files.h"
#include "Platform/Foundation/Log.h"
#include "Platform/Foundation/Paths.h"
#include "Platform/Language/Bundle.h"

#include <nlohmann/json.hpp>

#include <cstdlib>

namespace platform {

namespace {

Settings read(const std::string& path)
{
    const nlohmann::json values = nlohmann::json::parse(files::read(path));
    // `at` throws for a missing key, and the order must follow the fields of `Settings`.
    return {values.at("bundleIdentifier"), values.at("applicationGroup"), values.at("supportAddress"),
        values.at("website"), values.at("releases"), values.at("updateFeed")};
}

} // namespace

const Settings& Settings::shared()
{
    // Never deleted, so that destructors of other statics can still use it at exit.
    static const Settings& settings = *new Settings([] {
        const std::string path = paths::append(resourcesFolder(), "settings.json");
        try {
            return read(path);
        } catch (const std::exception& error) {
            Log("resources").fault("unusable settings ", Private{path}, ": ", error.what());
            std::abort();
        }
    }());
    return settings;
}

} // namespace platform
