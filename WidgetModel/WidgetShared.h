#pragma once

#include <string>

namespace corvane {

/// What the application and its widget agree on.
struct WidgetShared {
    static constexpr const char* snapshotFileName = "widget-snapshot.json";
    /// The environment variable with which the application alone replaces the snapshot's folder.
    static constexpr const char* directoryVariable = "CORVANE_WIDGET_DIR";

    static const std::string& groupIdentifier();
    /// The name under which the widget's timelines are reloaded.
    static const std::string& widgetKind();

    /// The folder that both may use. It may not exist yet.
    static std::string groupFolder();
    static std::string snapshotFile(const std::string& folder);
};

} // namespace corvane
