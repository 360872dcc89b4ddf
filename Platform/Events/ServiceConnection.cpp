/*
 * The client's side of the service's socket: it finds or starts the service, then exchanges
 * messages with it, one per packet. `open` alternates between connecting and starting until a
 * hello is accepted, the deadline has passed or a start fails. When the peer has gone or a packet
 * is too short, receiving closes the socket, which callers see in `isOpen`; a mere time-out leaves
 * it open.
 */
#include "Platform/Events/ServiceConnection.h"

#include "Platform/Events/EventLog.h"
#include "Platform/Foundation/Launcher.h"
#include "Platform/Foundation/MachineRoot.h"
#include "Platform/Foundation/Paths.h"
#include "Platform/Foundation/Process.h"
#include "Platform/Foundation/Text.h"

#include <algorithm>
#include <cerrno>
#include <chrono>
#include <cstring>
#include <fcntl.h>
#include <poll.h>
#include <sys/socket.h>
#include <sys/un.h>
#include <thread>
#include <unistd.h>

namespace platform::events {
namespace {

using Clock = std::chrono::steady_clock;

constexpr std::chrono::milliseconds longestPause{1000};

// Not negative, since poll takes a negative time-out as no limit. Past the deadline, 0 still picks
// up a reply that is already there.
double secondsUntil(Clock::time_point moment)
{
    return std::max(0.0, std::chrono::duration<double>(moment - Clock::now()).count());
}

/// The launcher's job; the request is the machine root and the volume, separated by NUL. The program returns once its
/// service can be reached, or once it knows that another one runs. Returns the reason of a failure, else nothing.
std::string runServiceProgram(const std::string& request)
{
    // A path can't contain NUL, so the parts come apart unambiguously; `at` throws if the second
    // is missing.
    const std::vector<std::string> folders = split(request, '\0');
    ProcessOptions options;
    options.environment = {{"CORVANE_SYSTEM_ROOT", folders.at(0)}, {"CORVANE_DATA_VOLUME", folders.at(1)}};
    const auto result = runProcess(machine::path(machine::fseventsd), {}, 20, options);
    if (!result)
        return "time-out";
    return result->exitCode == 0 ? "" : concat("exit code ", result->exitCode, ": ", trimmed(result->errors));
}

/// The service outlives this process, so it starts outside the mount namespace.
bool startService(const ServiceAddress& address)
{
    if (isToldToEnd.test())
        return false;
    // A failed launch and a failed program both end as false, which makes `open` give up.
    try {
        const std::string failure = launcher::run(runServiceProgram, concat(address.machineRoot, '\0', address.volume));
        if (failure.empty())
            return true;
        log.error("the event service doesn't start: ", Private{failure});
    } catch (const std::exception& error) {
        log.error("the event service can't be run: ", Private{error.what()});
    }
    return false;
}

} // namespace

ServiceAddress ServiceAddress::current() { return {machine::root(), machine::dataVolumeFolder()}; }

std::string ServiceAddress::folder() const { return paths::append(machineRoot, ".fseventsd"); }

std::string socketPath(const Descriptor& folder) { return concat("/proc/self/fd/", folder.get(), "/", socketName); }

bool isOwnPeer(int socket)
{
    // The kernel supplies these credentials, not the peer's messages. If they can't be read, the
    // peer counts as a stranger.
    ucred peer{};
    socklen_t size = sizeof peer;
    return ::getsockopt(socket, SOL_SOCKET, SO_PEERCRED, &peer, &size) == 0 && peer.uid == ::geteuid();
}

std::optional<ServiceConnection> ServiceConnection::connect(const ServiceAddress& address)
{
    // Serves only to give the socket a short address and is closed on return; the connection
    // doesn't need it any more. A link in the folder's place is refused.
    const Descriptor folder(::open(address.folder().c_str(), O_PATH | O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC));
    Descriptor socket(::socket(AF_UNIX, SOCK_SEQPACKET | SOCK_CLOEXEC, 0));
    if (!folder || !socket)
        return std::nullopt;
    sockaddr_un name{};
    name.sun_family = AF_UNIX;
    const std::string path = socketPath(folder);
    // With descriptor 7 the path is /proc/self/fd/7/socket, 22 characters and a null byte;
    // `sun_path` holds 108, so no length check is needed.
    std::memcpy(name.sun_path, path.c_str(), path.size() + 1);
    if (::connect(socket.get(), reinterpret_cast<const sockaddr*>(&name), sizeof name) != 0 || !isOwnPeer(socket.get()))
        return std::nullopt;
    return ServiceConnection(std::move(socket), address.volume);
}

std::optional<ServiceConnection> ServiceConnection::open(const ServiceAddress& address, double seconds, bool starts)
{
    const Clock::time_point deadline =
        Clock::now() + std::chrono::duration_cast<Clock::duration>(std::chrono::duration<double>(seconds));
    // The pause doubles from 20 ms to 640 ms, then stays at 1000 ms. The deadline is tested before
    // a start, so a start under way can outlast it.
    for (auto pause = std::chrono::milliseconds(20);; pause = std::min(2 * pause, longestPause)) {
        if (auto connection = connect(address)) {
            // A service that answers otherwise, or not in time, is treated like one that isn't
            // there.
            const auto reply = connection->ask(Question::hello, secondsUntil(deadline));
            if (reply && reply->kind == Reply::Kind::accepted)
                return connection;
        }
        if (!starts || Clock::now() >= deadline || !startService(address))
            return std::nullopt;
        // This only tests whether the service can be reached; the next round connects anew and
        // says hello.
        if (const auto connection = connect(address)) {
            if (!isToldToEnd.test())
                continue;
            connection->send(Question::stop); // the shutdown's signal went to its predecessor
            return std::nullopt;
        }
        // One that is about to end still holds the machine's lock.
        std::this_thread::sleep_for(pause);
    }
}

bool ServiceConnection::send(Question question, std::uint64_t argument, std::string_view payload) const
{
    // All parts go out in one call, since each call makes one packet. The struct takes 16 bytes,
    // so the volume /d without a payload makes 19. MSG_NOSIGNAL turns a vanished peer into false
    // instead of a SIGPIPE.
    const Request request{.question = question, .argument = argument};
    std::string message(reinterpret_cast<const char*>(&request), sizeof request);
    message.append(volume_).append(1, '\0').append(payload);
    return ::send(socket_.get(), message.data(), message.size(), MSG_NOSIGNAL) == static_cast<ssize_t>(message.size());
}

std::optional<Reply> ServiceConnection::receive(double seconds)
{
    std::optional<Reply> reply = receiveOne(seconds);
    while (reply && reply->kind == Reply::Kind::working)
        reply = receiveOne(seconds);
    return reply;
}

std::optional<Reply> ServiceConnection::receiveOne(double seconds)
{
    pollfd waiting{socket_.get(), POLLIN, 0};
    // The cap of 1e6 seconds keeps the milliseconds at 1e9, within an int. A signal during the
    // poll also gives nothing, with the socket still open.
    if (!socket_ || ::poll(&waiting, 1, static_cast<int>(std::min(seconds, 1e6) * 1000)) <= 0)
        return std::nullopt;
    Reply reply;
    const ssize_t got = ::recv(socket_.get(), &reply, sizeof reply, MSG_DONTWAIT);
    if (got == sizeof reply)
        return reply;
    // 0 means that the peer has closed, and a shorter packet is no `Reply`; neither can be
    // continued. After EAGAIN or EINTR, the caller may try again.
    if (got >= 0 || (errno != EAGAIN && errno != EINTR))
        socket_.close();
    return std::nullopt;
}

std::optional<Reply> ServiceConnection::ask(Question question, double seconds, std::uint64_t argument)
{
    return send(question, argument) ? receive(seconds) : std::nullopt;
}

} // namespace platform::events
