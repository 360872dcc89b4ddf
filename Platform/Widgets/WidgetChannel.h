#pragma once

#include "Platform/Foundation/Files.h"

#include <cstddef>
#include <optional>
#include <stdexcept>
#include <string>
#include <string_view>

namespace platform::ui {

/// The other side has been silent for too long, says too much, or has ended in the middle of a message.
class WidgetChannelError : public std::runtime_error {
public:
    using std::runtime_error::runtime_error;
};

/// The socket between a widget's program and its host: lines, and where a line announces them bytes after it.
class WidgetChannel {
public:
    /// `timeout`: seconds that the other side may be silent; 0: for ever.
    WidgetChannel(Descriptor socket, double timeout);

    void send(std::string_view line, std::string_view bytes = {});
    /// Nothing when the other side has ended.
    std::optional<std::string> receiveLine();
    void receiveBytes(char* bytes, std::size_t count);

private:
    void write(std::string_view text);
    std::size_t read(char* buffer, std::size_t size);

    Descriptor socket_;
    std::string received_;
};

} // namespace platform::ui
