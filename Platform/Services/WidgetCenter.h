#pragma once

#include "Platform/Foundation/Files.h"

#include <optional>
#include <string>

/// How an application reaches the widget host: a datagram socket in the user's runtime folder. Each user has one host.
namespace platform::widgetCenter {

/// Has the host ask the widgets of this kind for a new timeline. Does nothing if no host runs; a host asks when it
/// starts.
void reloadTimelines(const std::string& kind);

/// The host's end of the socket.
class Requests {
public:
    /// Throws `SystemError`, with EADDRINUSE where another host of this user runs.
    Requests();
    ~Requests();
    Requests(const Requests&) = delete;
    Requests& operator=(const Requests&) = delete;

    /// Becomes readable with each request.
    int descriptor() const { return socket_.get(); }
    /// The next kind to reload; absent if no request is waiting.
    std::optional<std::string> next() const;

private:
    std::string path_;
    Descriptor socket_;
};

} // namespace platform::widgetCenter
