#pragma once

namespace corvane {

/// A place at which other parts of the application ask the browser window to open.
enum class BrowserDestination { glance, health, notBackedUpYet, lastCopyAtRisk };

} // namespace corvane
