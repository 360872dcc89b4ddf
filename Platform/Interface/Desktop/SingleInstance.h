#pragma once

#include <functional>
#include <memory>
#include <string>
#include <vector>

namespace platform::ui {

/// Keeps a program to one instance by owning a name on the session bus, and serves org.freedesktop.Application there
/// for later starts. The name is held until the object is destroyed.
class SingleInstance {
public:
    /// `requested` is called on the main thread with the links of a later start, or with none if it had none.
    explicit SingleInstance(std::function<void(const std::vector<std::string>& urls)> requested);
    ~SingleInstance();

    /// What to hand to an instance that is already running.
    struct Request {
        std::vector<std::string> urls;
        bool activates = true; // without links: ask it to show its window
    };
    /// True if this process now owns `busName`, or if there is no session bus. Otherwise hands `request` to the owner
    /// and returns false. If the owner quits instead of answering, this process takes its place.
    bool claim(const std::string& busName, const Request& request);

private:
    struct Service;
    std::unique_ptr<Service> service_;
};

} // namespace platform::ui
