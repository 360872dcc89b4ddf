/*
 * Runs one thread that waits on two descriptors: a netlink socket for the kernel's messages and an
 * eventfd for the end. The constructor starts the thread only if both could be opened and the
 * socket bound; the destructor writes to the eventfd and joins. The handler runs on that thread
 * alone, so its calls never overlap.
 */
#include "Platform/Services/KernelNotices.h"

#include "Platform/Threads/Thread.h"

#include <array>
#include <cerrno>
#include <linux/netlink.h>
#include <poll.h>
#include <sys/eventfd.h>
#include <sys/socket.h>

namespace platform {

KernelNotices::KernelNotices(
    std::string threadName, int family, std::uint32_t groups, std::function<void(std::string_view)> handler)
    : socket_(::socket(AF_NETLINK, SOCK_RAW | SOCK_CLOEXEC | SOCK_NONBLOCK, family)), stop_(::eventfd(0, EFD_CLOEXEC))
{
    sockaddr_nl address{};
    address.nl_family = AF_NETLINK;
    address.nl_groups = groups;
    if (socket_ && stop_ && ::bind(socket_.get(), reinterpret_cast<sockaddr*>(&address), sizeof address) == 0)
        thread_ = startThread(
            std::move(threadName), Quality::utility, [this, handler = std::move(handler)] { listen(handler); });
}

KernelNotices::~KernelNotices()
{
    if (!thread_.joinable())
        return;
    ::eventfd_write(stop_.get(), 1);
    thread_.join();
}

void KernelNotices::listen(const std::function<void(std::string_view)>& handler) const
{
    std::array<char, 65536> buffer;
    std::array<pollfd, 2> waited{{{socket_.get(), POLLIN, 0}, {stop_.get(), POLLIN, 0}}};
    // The socket is already bound here, so a change during the handler's first look is queued, not
    // missed.
    handler("");
    for (;;) {
        if (::poll(waited.data(), waited.size(), -1) < 0 && errno != EINTR)
            return;
        // Looked at before receiving, so that a stream of notices can't put off the end.
        if (waited[1].revents != 0)
            return;
        sockaddr_nl sender{};
        socklen_t length = sizeof sender;
        const ssize_t size =
            ::recvfrom(socket_.get(), buffer.data(), buffer.size(), 0, reinterpret_cast<sockaddr*>(&sender), &length);
        // ENOBUFS means that the socket's queue overflowed and messages were dropped.
        if (size < 0 && errno == ENOBUFS)
            handler("");
        else if (size > 0 && sender.nl_pid == 0) // programs may send here as well
            handler({buffer.data(), static_cast<std::size_t>(size)});
    }
}

} // namespace platform
