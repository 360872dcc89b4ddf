/*
 * Carries reload requests from applications to the widget host as datagrams on a Unix socket, each
 * holding one widget kind. `reloadTimelines` sends from a fresh socket and drops what it can't
 * deliver. A `Requests` object binds the path, and its `next` takes the waiting datagrams one by
 * one without blocking.
 */
#include "Platform/Services/WidgetCenter.h"

#include "Platform/Foundation/Log.h"
#include "Platform/Foundation/Paths.h"

#include <cerrno>
#include <cstring>
#include <sys/socket.h>
#include <sys/un.h>
#include <unistd.h>

namespace platform::widgetCenter {
namespace {

std::string socketPath() { return paths::append(folders::runtime(), "quillmere-widgets"); }

Descriptor openSocket()
{
    Descriptor socket(::socket(AF_UNIX, SOCK_DGRAM | SOCK_CLOEXEC | SOCK_NONBLOCK, 0));
    if (!socket)
        throw SystemError(errno, "cannot make a socket");
    return socket;
}

sockaddr_un addressOf(const std::string& path)
{
    sockaddr_un address{};
    address.sun_family = AF_UNIX;
    // The address starts as zeros, so a path shorter than the field keeps its terminating null.
    if (path.size() >= sizeof address.sun_path)
        throw SystemError(ENAMETOOLONG, "cannot use " + path);
    std::memcpy(address.sun_path, path.c_str(), path.size());
    return address;
}

bool connect(const Descriptor& socket, const sockaddr_un& address)
{
    return ::connect(socket.get(), reinterpret_cast<const sockaddr*>(&address), sizeof address) == 0;
}

} // namespace

void reloadTimelines(const std::string& kind)
{
    try {
        const Descriptor socket = openSocket();
        if (connect(socket, addressOf(socketPath())))
            ::send(socket.get(), kind.data(), kind.size(), MSG_NOSIGNAL); // a full queue holds enough requests already
    } catch (const SystemError& error) {
        Log("widgets").error("the widget host can't be told: ", Private{error.what()});
    }
}

Requests::Requests() : path_(socketPath()), socket_(openSocket())
{
    const sockaddr_un address = addressOf(path_);
    // A file left by an ended host refuses the connection but would still make `bind` fail, so it
    // is removed first. If this throws, the destructor doesn't run and the other host's file
    // stays.
    if (connect(openSocket(), address))
        throw SystemError(EADDRINUSE, "cannot listen at " + path_);
    ::unlink(path_.c_str()); // of a host that has ended
    if (::bind(socket_.get(), reinterpret_cast<const sockaddr*>(&address), sizeof address) != 0)
        throw SystemError(errno, "cannot listen at " + path_);
}

Requests::~Requests() { ::unlink(path_.c_str()); }

std::optional<std::string> Requests::next() const
{
    char kind[1024];
    const ssize_t size = ::recv(socket_.get(), kind, sizeof kind, 0);
    // Zero is an empty datagram and still a request; only -1, as when none is waiting, gives
    // nothing.
    return size >= 0 ? std::optional(std::string(kind, static_cast<std::size_t>(size))) : std::nullopt;
}

} // namespace platform::widgetCenter
