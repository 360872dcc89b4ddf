/*
 * Runs a widget program as a child process and talks to it over one socket, used in both
 * directions. All requests go through `ask`, which starts the child if there is no channel, sends
 * a JSON line and gives the parsed answer to a reader. A failure at any step kills the child,
 * because the rest of a half-read answer would be taken for the next one. The new child has no
 * entries yet, so they must be asked for again before a picture.
 */
#include "Platform/Widgets/WidgetProcess.h"

#include "Platform/Foundation/SystemError.h"

#include <QImage>

#include <algorithm>
#include <cerrno>
#include <csignal>
#include <spawn.h>
#include <sys/socket.h>
#include <sys/wait.h>
#include <unistd.h>

namespace platform::ui {
namespace {

constexpr double longestSilence = 10;
constexpr int largestSide = 8192; // pixels of a picture

} // namespace

void WidgetProcess::start()
{
    int ends[2];
    // Both ends are closed in the child when its program starts; only the copy on standard input
    // stays open. If the child also held the host's end, it would never see the stream end.
    if (::socketpair(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0, ends) != 0)
        throw SystemError(errno, "cannot make a socket");
    Descriptor own(ends[0]);
    const Descriptor child(ends[1]);
    posix_spawn_file_actions_t streams;
    ::posix_spawn_file_actions_init(&streams);
    ::posix_spawn_file_actions_adddup2(&streams, child.get(), STDIN_FILENO);
    char* const arguments[] = {program_.data(), nullptr};
    const int error = ::posix_spawn(&process_, program_.c_str(), &streams, nullptr, arguments, environ);
    ::posix_spawn_file_actions_destroy(&streams);
    // `posix_spawn` returns its error instead of setting `errno`, and may leave the process ID
    // undefined. Zero tells `end` that there is no child to kill.
    if (error != 0) {
        process_ = 0;
        throw SystemError(error, "cannot run " + program_);
    }
    channel_ = std::make_unique<WidgetChannel>(std::move(own), longestSilence);
}

void WidgetProcess::end()
{
    channel_.reset();
    if (process_ == 0)
        return;
    ::kill(process_, SIGKILL); // it has nothing to lose
    // Waiting removes the dead child from the process table; a signal may interrupt it, so it is
    // repeated. Setting the ID to zero afterwards lets `end` run again, as it does in the
    // destructor, without signalling a stranger.
    while (::waitpid(process_, nullptr, 0) < 0 && errno == EINTR) {
    }
    process_ = 0;
}

/// `read` takes the answer's line, and what follows it, apart.
template <class Read>
auto WidgetProcess::ask(const WidgetRequest& request, const Read& read)
{
    try {
        if (!channel_)
            start();
        channel_->send(nlohmann::json(request).dump());
        const auto line = channel_->receiveLine();
        if (!line)
            throw WidgetChannelError("the widget's program has ended");
        // The reader runs within the `try` because it may take more bytes from the channel, and a
        // failure there also leaves the stream out of step.
        return read(nlohmann::json::parse(*line));
    } catch (...) {
        end(); // the next question finds a new one
        throw;
    }
}

std::vector<WidgetDescription> WidgetProcess::widgets()
{
    return ask({WidgetRequest::Kind::widgets},
        [](const nlohmann::json& line) { return line.get<std::vector<WidgetDescription>>(); });
}

WidgetDates WidgetProcess::entries(
    const std::string& kind, WidgetConfiguration::Question question, const WidgetContext& context)
{
    WidgetRequest request{WidgetRequest::Kind::entries, kind, question, context.isPreview};
    request.look.family = context.family;
    return ask(request, [](const nlohmann::json& line) { return line.get<WidgetDates>(); });
}

WidgetPicture WidgetProcess::picture(const std::string& kind, std::size_t entry, const WidgetLook& look)
{
    WidgetRequest request{WidgetRequest::Kind::picture, kind};
    request.entry = entry;
    request.look = look;
    return ask(request, [&](const nlohmann::json& answer) {
        auto line = answer.get<WidgetPictureLine>();
        // The size comes from another process, so it is checked before memory is reserved: the
        // largest picture takes 8192 × 8192 × 4 bytes, or 256 MiB. A bad size becomes an empty
        // one, so the check for a null image covers both this and a failed allocation.
        const bool isSound = std::min(line.width, line.height) > 0 && std::max(line.width, line.height) <= largestSide;
        QImage image(isSound ? QSize(line.width, line.height) : QSize(), QImage::Format_ARGB32_Premultiplied);
        if (image.isNull())
            throw WidgetChannelError("the widget's picture has an invalid size");
        channel_->receiveBytes(reinterpret_cast<char*>(image.bits()), static_cast<std::size_t>(image.sizeInBytes()));
        image.setDevicePixelRatio(look.scale);
        return WidgetPicture{
            ImageData(std::move(image)), std::move(line.url), std::move(line.areas), line.changesAfter};
    });
}

} // namespace platform::ui
