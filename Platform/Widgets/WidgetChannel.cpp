/*
 * Exchanges lines and raw bytes over a socket that blocks up to a time limit. Reading for a line
 * takes whatever has arrived, so bytes beyond the line break wait in `received_`, and
 * `receiveBytes` uses them up before it turns to the socket. Callers must therefore read in the
 * order of the message: the line, then exactly the bytes that it announces.
 */
#include "Platform/Widgets/WidgetChannel.h"

#include "Platform/Foundation/Text.h"

#include <algorithm>
#include <cerrno>
#include <cmath>
#include <sys/socket.h>
#include <sys/time.h>

namespace platform::ui {
namespace {

constexpr std::size_t longestLine = 1 << 20;

[[noreturn]] void fail()
{
    // Reads `errno`, so it must directly follow the failed call. `EAGAIN` is how a blocking socket
    // reports that its time limit has run out.
    throw WidgetChannelError(errno == EAGAIN
                                 ? "the other side of the widget doesn't answer"
                                 : concat("the connection to the other side of the widget failed: ", errorText(errno)));
}

} // namespace

WidgetChannel::WidgetChannel(Descriptor socket, double timeout) : socket_(std::move(socket))
{
    // Rounded up, since 0.2 cut down to 0 would mean no limit at all. The limit holds for each
    // call on the socket, not for a whole message.
    const timeval limit{static_cast<time_t>(std::ceil(timeout)), 0};
    for (const int direction : {SO_RCVTIMEO, SO_SNDTIMEO})
        ::setsockopt(socket_.get(), SOL_SOCKET, direction, &limit, sizeof limit);
}

void WidgetChannel::send(std::string_view line, std::string_view bytes)
{
    // A line break inside `line` would reach the peer as two lines.
    write(concat(line, '\n'));
    write(bytes);
}

void WidgetChannel::write(std::string_view text)
{
    while (!text.empty()) {
        // The flag turns a closed peer into an error instead of a signal that could end the
        // program. A call may take only part of the text; the loop sends the rest.
        const ssize_t written = ::send(socket_.get(), text.data(), text.size(), MSG_NOSIGNAL);
        if (written >= 0)
            text.remove_prefix(static_cast<std::size_t>(written));
        else if (errno != EINTR)
            fail();
    }
}

std::size_t WidgetChannel::read(char* buffer, std::size_t size)
{
    for (;;) {
        const ssize_t got = ::recv(socket_.get(), buffer, size, 0);
        if (got >= 0)
            return static_cast<std::size_t>(got);
        if (errno != EINTR)
            fail();
    }
}

std::optional<std::string> WidgetChannel::receiveLine()
{
    char buffer[4096];
    // `searched` marks the part known to hold no line break, so it isn't scanned again. The length
    // is tested between reads and may exceed the limit by a few of them.
    for (std::size_t searched = 0; searched <= longestLine;) {
        const std::size_t end = received_.find('\n', searched);
        if (end != std::string::npos) {
            std::string line = received_.substr(0, end);
            received_.erase(0, end + 1);
            return line;
        }
        searched = received_.size();
        const std::size_t got = read(buffer, sizeof buffer);
        if (got == 0)
            return std::nullopt;
        received_.append(buffer, got);
    }
    throw WidgetChannelError("the other side of the widget sent a message that is too long");
}

void WidgetChannel::receiveBytes(char* bytes, std::size_t count)
{
    // If reading the line brought along 300 bytes of a payload of 1000, those are copied and the
    // other 700 are read straight into the caller's buffer. Anything stored beyond `count` stays
    // for the next line.
    const std::size_t known = std::min(count, received_.size());
    std::copy_n(received_.begin(), known, bytes);
    received_.erase(0, known);
    for (std::size_t done = known; done < count;) {
        const std::size_t got = read(bytes + done, count - done);
        if (got == 0)
            throw WidgetChannelError("the other side of the widget closed the connection");
        done += got;
    }
}

} // namespace platform::ui
