#pragma once

#include <memory>
#include <string>

namespace platform {

/// Posts desktop notifications (org.freedesktop.Notifications) with the application's name and icon. No permission is
/// needed. While there is no notification service, as right after login, the newest notifications are kept and
/// delivered in order once there is one.
class NotificationCenter {
public:
    /// `retryInterval`: seconds between attempts while notifications are waiting for a service.
    explicit NotificationCenter(double retryInterval = 10);
    /// Waits for a delivery in progress, a few seconds at most. Notifications that are still kept are dropped.
    ~NotificationCenter();
    NotificationCenter(const NotificationCenter&) = delete;
    NotificationCenter& operator=(const NotificationCenter&) = delete;

    /// Returns at once. Both texts are shown literally, and no notification replaces an earlier one.
    void post(std::string title, std::string body);

private:
    struct State;
    std::unique_ptr<State> state_;
};

} // namespace platform
