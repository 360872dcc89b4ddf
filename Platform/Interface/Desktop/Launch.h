#pragma once

#include "Platform/Interface/Desktop/Application.h"

#include <memory>
#include <string>

namespace platform::ui {

struct LaunchOptions {
    std::string name; // as people see it
    /// Starts with different values are separate instances, as are starts on different machine roots. The application
    /// passes the path of a scratch store here.
    std::string instance;
};

/// Does what the system does when it launches the application: enters the mount namespace, connects to the desktop,
/// makes sure that this is the only instance, and starts the machine's services. Call it first in `main`, before any
/// thread starts.
///
/// Null: an instance is running already and has been handed the command line's links; `main` returns 0.
std::unique_ptr<Application> launchApplication(int& count, char** arguments, const LaunchOptions& options);

} // namespace platform::ui
