/*
 * Derives the names and paths that the application and the widget must both arrive at from the
 * shared settings, so that they find the same file and timelines.
 */
#include "WidgetModel/WidgetShared.h"

#include "Platform/Foundation/Files.h"
#include "Platform/Foundation/Paths.h"
#include "Platform/Language/Settings.h"

namespace corvane {

using namespace platform;

const std::string& WidgetShared::groupIdentifier() { return Settings::shared().applicationGroup; }

const std::string& WidgetShared::widgetKind()
{
    // Built once and never freed, so the reference stays valid even while static objects are
    // destroyed at exit.
    static const auto& kind = *new std::string(Settings::shared().bundleIdentifier + ".status");
    return kind;
}

std::string WidgetShared::groupFolder() { return folders::groupContainer(groupIdentifier()); }

std::string WidgetShared::snapshotFile(const std::string& folder) { return paths::append(folder, snapshotFileName); }

} // namespace corvane
