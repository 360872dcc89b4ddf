#pragma once

#include "Platform/Foundation/Files.h"

#include <optional>
#include <string>

/// The desktop's widgets, as the programs that they belong to reach them: one host a user shows them all.
namespace platform::widgetCenter {

/// The host asks the widgets of this kind for a new timeline. Without a host nothing happens: the next one asks anyway.
void reloadTimelines(const std::string& kind);

/// The host's end: what programs want reloaded.
class Requests {
public:
    /// Throws `SystemError`, with EADDRINUSE where another host of this user runs.
    Requests();
    ~Requests();
    Requests(const Requests&) = delete;
    Requests& operator=(const Requests&) = delete;

    /// Becomes readable with each request.
    int descriptor() const { return socket_.get(); }
    /// The next kind to reload; nothing while there is none.
    std::optional<std::string> next() const;

private:
    std::string path_;
    Descriptor socket_;
};

} // namespace platform::widgetCenter
