#pragma once

#include "Sources/Health/BackupHealth.h"

#include <memory>
#include <string>

namespace platform {
class NotificationCenter;
}

namespace corvane {

/// Posts the application's notifications. Main thread only.
class Notifier {
public:
    /// From now on posts reach the desktop, provided that the program runs as the application.
    void requestAuthorization();
    /// Returns at once. While the desktop's notifications are not available, a line goes to standard error instead.
    void post(const std::string& title, const std::string& body) const;

private:
    std::shared_ptr<platform::NotificationCenter> center_; // null while notifications are not available
};

/// The title of the notification about a report whose verdict is a warning or an alert.
std::string healthNotificationTitle(const BackupHealth::Report& report);

} // namespace corvane
