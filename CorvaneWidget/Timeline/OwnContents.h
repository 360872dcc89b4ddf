#pragma once

#include "Platform/Foundation/Time.h"
#include "WidgetModel/WidgetContent.h"

namespace corvane {

// What the widget shows by itself, when it has nothing from the application.

/// The application hasn't run yet, or its snapshot can't be read.
WidgetContent notRunningContent();

/// A normal day with two weeks of backups, for the gallery in which users choose widgets.
WidgetContent previewContent(platform::Time now);

} // namespace corvane
