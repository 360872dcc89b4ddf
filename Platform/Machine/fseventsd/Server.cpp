/*
 * Shares the connections and the question queue between two sides under `lock_`. The thread in
 * `run` accepts clients, reads their messages and settles simple questions itself; the server's
 * owner takes the queued questions by mark and sends answers and news. Only the thread adds or
 * removes connections, so it may use their sockets outside the lock. The lock isn't recursive: a
 * method that holds it can't call another that takes it.
 */
#include "Platform/Machine/fseventsd/Server.h"

#include "Platform/Events/EventService.h"
#include "Platform/Foundation/SystemError.h"

#include <algorithm>
#include <cerrno>
#include <climits>
#include <cstring>
#include <fcntl.h>
#include <poll.h>
#include <sys/eventfd.h>
#include <sys/socket.h>
#include <sys/stat.h>
#include <sys/un.h>
#include <unistd.h>

namespace platform::fseventsd {
namespace {

using events::Question;
using events::Reply;
using events::Request;
using events::service::StreamFault;
using Clock = std::chrono::steady_clock;

constexpr auto patience = std::chrono::seconds(5);

Descriptor listen(const std::string& folder)
{
    const Descriptor open(::open(folder.c_str(), O_PATH | O_DIRECTORY | O_CLOEXEC));
    Descriptor socket(::socket(AF_UNIX, SOCK_SEQPACKET | SOCK_CLOEXEC | SOCK_NONBLOCK, 0));
    sockaddr_un name{};
    name.sun_family = AF_UNIX;
    const std::string path = events::socketPath(open);
    std::memcpy(name.sun_path, path.c_str(), path.size() + 1);
    ::unlink(path.c_str()); // left by one that was killed: the machine's lock is ours
    // Connecting fails until `listen` has been called, so no client gets in before `chmod` has set
    // the mode.
    if (!open || !socket || ::bind(socket.get(), reinterpret_cast<const sockaddr*>(&name), sizeof name) != 0 ||
        ::chmod(path.c_str(), 0600) != 0 || ::listen(socket.get(), 64) != 0)
        throw SystemError(errno, "cannot make the event service's socket");
    return socket;
}

} // namespace

Server::Server(const std::string& folder, std::string volume, FolderWatch& watch, Descriptor signals)
    : volume_(std::move(volume)),
      watch_(watch),
      signals_(std::move(signals)),
      wake_(::eventfd(0, EFD_CLOEXEC | EFD_NONBLOCK)),
      listener_(listen(folder))
{
    thread_ = std::thread([this] { run(); });
}

// `ends_` is set before the wake-up, so the thread sees it on its next round; without the write it
// could stay in `poll` for ever.
Server::~Server()
{
    {
        const std::lock_guard guard(lock_);
        ends_ = true;
    }
    ::eventfd_write(wake_.get(), 1);
    thread_.join();
}

bool Server::hasQuestions(std::uint64_t mark)
{
    const std::lock_guard guard(lock_);
    return std::any_of(asked_.begin(), asked_.end(), [mark](const Asked& asked) { return asked.mark <= mark; });
}

// Questions keep their order on both sides: with marks 3, 5 and 4 queued, `take(4)` returns 3 and
// 4 and leaves 5. `isImpatient` relies on that order, as it looks only at the front.
std::vector<Server::Asked> Server::take(std::uint64_t mark)
{
    const std::lock_guard guard(lock_);
    const auto later =
        std::stable_partition(asked_.begin(), asked_.end(), [mark](const Asked& asked) { return asked.mark <= mark; });
    std::vector<Asked> taken(asked_.begin(), later);
    asked_.erase(asked_.begin(), later);
    return taken;
}

bool Server::isImpatient()
{
    const std::lock_guard guard(lock_);
    return !asked_.empty() && Clock::now() - asked_.front().time > patience;
}

void Server::askToWait()
{
    const std::lock_guard guard(lock_);
    for (Asked& asked : asked_) {
        asked.time = Clock::now();
        if (const auto connection = connections_.find(asked.connection); connection != connections_.end())
            send(connection->second, {.kind = Reply::Kind::working});
    }
}

void Server::answer(const Asked& asked, const Reply& reply)
{
    const std::lock_guard guard(lock_);
    const auto connection = connections_.find(asked.connection);
    if (connection == connections_.end())
        return;
    // The flag is set and the reply sent under one lock, so news from `tellStreams` can't get in
    // between.
    if (asked.question == Question::startStream && reply.kind == Reply::Kind::accepted)
        connection->second.isStream = true;
    send(connection->second, reply);
}

// A stream that misses several replies in a row is sent just the last one. The wake-up makes `run`
// build its poll list anew, now with POLLOUT for that socket.
void Server::tellStreams(const Reply& reply)
{
    const std::lock_guard guard(lock_);
    lastNews_ = reply;
    for (auto& [id, connection] : connections_) {
        if (connection.isStream && !send(connection, reply)) {
            connection.isBehind = true;
            ::eventfd_write(wake_.get(), 1);
        }
    }
}

// Call with `lock_` held; hence MSG_DONTWAIT, as waiting for a full socket would stall everyone
// who needs the lock. False only for EAGAIN, when another try makes sense. After other errors it
// is left to `receive` to notice that the connection has ended.
bool Server::send(Connection& connection, const Reply& reply)
{
    if (connection.isHanging)
        return true;
    return ::send(connection.socket.get(), &reply, sizeof reply, MSG_NOSIGNAL | MSG_DONTWAIT) >= 0 || errno != EAGAIN;
}

void Server::run()
{
    while (true) {
        std::vector<pollfd> waiting = {
            {wake_.get(), POLLIN, 0}, {listener_.get(), POLLIN, 0}, {signals_.get(), POLLIN, 0}};
        std::vector<std::uint64_t> ids;
        {
            const std::lock_guard guard(lock_);
            if (ends_)
                return;
            // Entry `index` of `ids` belongs to entry `index + 3` of `waiting`, after the three
            // fixed ones. A client accepted in this round is in neither, and is polled from the
            // next round on.
            for (const auto& [id, connection] : connections_) {
                const short wanted = connection.isBehind ? POLLIN | POLLOUT : POLLIN;
                waiting.push_back({connection.socket.get(), wanted, 0});
                ids.push_back(id);
            }
        }
        ::poll(waiting.data(), waiting.size(), -1);
        eventfd_t count = 0;
        ::eventfd_read(wake_.get(), &count);
        if (waiting[1].revents)
            accept();
        if (waiting[2].revents) {
            // Has room for one signalfd_siginfo of 128 bytes. The signal must be read, or `poll`
            // would return at once every time.
            char signal[128];
            if (::read(signals_.get(), signal, sizeof signal) > 0)
                ask(0, {.question = Question::stop});
        }
        for (std::size_t index = 0; index < ids.size(); ++index) {
            const short events = waiting[index + 3].revents;
            if (events & POLLOUT)
                sendMissed(ids[index]);
            // POLLHUP and POLLERR come unasked and lead to `receive` too. Erasing comes after
            // `sendMissed`, which would make a new entry for an ID that is gone.
            if (events & ~POLLOUT && !receive(ids[index])) {
                const std::lock_guard guard(lock_);
                connections_.erase(ids[index]);
            }
        }
    }
}

void Server::accept()
{
    Descriptor socket(::accept4(listener_.get(), nullptr, nullptr, SOCK_CLOEXEC | SOCK_NONBLOCK));
    if (!socket || !events::isOwnPeer(socket.get()))
        return;
    const std::lock_guard guard(lock_);
    connections_[++lastConnection_].socket = std::move(socket);
}

void Server::sendMissed(std::uint64_t id)
{
    const std::lock_guard guard(lock_);
    Connection& connection = connections_[id];
    connection.isBehind = !send(connection, lastNews_);
}

/// False when the connection has ended.
bool Server::receive(std::uint64_t id)
{
    int socket = -1;
    {
        const std::lock_guard guard(lock_);
        socket = connections_[id].socket.get(); // only this thread closes it
    }
    char message[sizeof(Request) + PATH_MAX + events::longestPayload];
    const ssize_t got = ::recv(socket, message, sizeof message, 0);
    if (got < 0)
        return errno == EAGAIN || errno == EINTR;
    Request request;
    // Also covers 0, which `recv` returns once the client has closed the connection.
    if (static_cast<std::size_t>(got) < sizeof request)
        return false;
    std::memcpy(&request, message, sizeof request);
    const std::string_view text(message + sizeof request, static_cast<std::size_t>(got) - sizeof request);
    const std::string_view volume = text.substr(0, text.find('\0'));

    const Asked asked{id, request.question, request.argument, 0, {}, {}};
    // A client with another protocol version or volume ends the service for everyone: it is told
    // `leaving`, and a stop is queued for the main loop.
    if (request.version != events::protocolVersion || volume != volume_) {
        answer(asked, {.kind = Reply::Kind::leaving});
        ask(0, {.question = Question::stop});
        return true;
    }
    const auto fault = static_cast<StreamFault>(streamFault_);
    switch (request.question) {
    case Question::hello: answer(asked, {}); return true;
    case Question::setStreamFault:
        streamFault_ = request.argument;
        answer(asked, {});
        return true;
    case Question::createStream:
        answer(asked, {.kind = fault == StreamFault::notCreated ? Reply::Kind::refused : Reply::Kind::accepted});
        return true;
    case Question::startStream:
        if (fault == StreamFault::notStarted) {
            answer(asked, {.kind = Reply::Kind::refused});
            return true;
        }
        if (fault == StreamFault::hangs) {
            answer(asked, {});
            const std::lock_guard guard(lock_);
            // Set only after the reply to the start, since `send` drops everything for a hanging
            // connection.
            connections_[id].isHanging = true;
            return true;
        }
        break;
    default: break;
    }
    // With "/v", a zero byte and "abc", the payload starts at 3. Without the zero byte, `volume`
    // is the whole text, and `min` gives 2 and so an empty payload, where `substr(3)` would throw.
    ask(id, request, text.substr(std::min(volume.size() + 1, text.size())));
    return true;
}

void Server::ask(std::uint64_t connection, const Request& request, std::string_view payload)
{
    const std::lock_guard guard(lock_); // the mark must not come up before the question is there
    asked_.push_back(
        {connection, request.question, request.argument, watch_.mark(), Clock::now(), std::string(payload)});
}

} // namespace platform::fseventsd
