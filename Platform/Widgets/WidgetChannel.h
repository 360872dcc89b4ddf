#pragma once

#include "Platform/Foundation/Files.h"

#include <cstddef>
#include <optional>
#include <stdexcept>
#include <string>
#include <string_view>

namespace platform::ui {

/// The peer timed out, sent too much, or closed the socket in the middle of a message.
class WidgetChannelError : public std::runtime_error {
public:
    using std::runtime_error::runtime_error;
};

/// The socket between a widget's program and its host. Messages are lines; a line may announce a binary payload that
/// follows it.
class WidgetChannel {
public:
    /// `timeout`: the seconds to wait for the peer; 0 for no limit.
    WidgetChannel(Descriptor socket, double timeout);

    void send(std::string_view line, std::string_view bytes = {});
    /// Nothing once the peer has closed the socket.
    std::optional<std::string> receiveLine();
    void receiveBytes(char* bytes, std::size_t count);

private:
    void write(std::string_view text);
    std::size_t read(char* buffer, std::size_t size);

    Descriptor socket_;
    std::string received_;
};

} // namespace platform::ui
