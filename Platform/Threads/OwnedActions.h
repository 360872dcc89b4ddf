#pragma once

#include "Platform/Threads/MainLoop.h"

#include <functional>
#include <memory>
#include <utility>

namespace platform {

/// Lets other threads report to an object of the main thread that may be gone by then. As a member of that object it
/// hands out senders; their actions run on the main loop in the order sent, and are dropped once the object is gone.
///     const auto report = [this, send = reports_.sender()](Stage stage) { send([this, stage] { show(stage); }); };
class OwnedActions {
public:
    using Sender = std::function<void(Action)>;

    OwnedActions() = default;
    OwnedActions(const OwnedActions&) = delete;
    OwnedActions& operator=(const OwnedActions&) = delete;

    /// The sender may be copied to and called on any thread, and may outlive this object.
    Sender sender() const
    {
        return [lifetime = std::weak_ptr(lifetime_)](Action action) {
            MainLoop::shared().post([lifetime, action = std::move(action)] {
                if (!lifetime.expired())
                    action();
            });
        };
    }

private:
    const std::shared_ptr<bool> lifetime_ = std::make_shared<bool>();
};

} // namespace platform
