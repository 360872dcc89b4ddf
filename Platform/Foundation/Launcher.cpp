#include "Platform/Foundation/Launcher.h"

#include "Platform/Foundation/Files.h"

#include <cerrno>
#include <csignal>
#include <cstring>
#include <stdexcept>
#include <sys/prctl.h>
#include <sys/socket.h>
#include <unistd.h>

// A request is one packet on the control socket: the job's address, and one end of a new stream socket. The caller
// writes the argument to that socket; the job's process answers with a status byte and the result.

namespace platform::launcher {
namespace {

constexpr char jobSucceeded = '+';
constexpr char jobFailed = '-';

int controlSocket = -1; // set before there are threads, and open until the process ends

/// The buffers of one packet on the control socket.
struct Packet {
    Job job = nullptr;
    iovec data{&job, sizeof job};
    alignas(cmsghdr) char control[CMSG_SPACE(sizeof(int))] = {};
    msghdr message{.msg_iov = &data, .msg_iovlen = 1, .msg_control = control, .msg_controllen = sizeof control};
};

void sendRequest(Job job, const Descriptor& channel)
{
    Packet packet{job};
    cmsghdr* const header = CMSG_FIRSTHDR(&packet.message);
    header->cmsg_level = SOL_SOCKET;
    header->cmsg_type = SCM_RIGHTS;
    header->cmsg_len = CMSG_LEN(sizeof(int));
    const int number = channel.get();
    std::memcpy(CMSG_DATA(header), &number, sizeof number);
    while (::sendmsg(controlSocket, &packet.message, MSG_NOSIGNAL) < 0)
        if (errno != EINTR)
            throw SystemError(errno, "cannot reach the launcher");
}

/// Sends all of `bytes` and then end-of-file. If the peer has gone, the following read reports it.
void sendToEnd(const Descriptor& channel, std::string_view bytes)
{
    while (!bytes.empty()) {
        const ssize_t sent = ::send(channel.get(), bytes.data(), bytes.size(), MSG_NOSIGNAL);
        if (sent < 0 && errno != EINTR)
            break;
        bytes.remove_prefix(sent < 0 ? 0 : static_cast<std::size_t>(sent));
    }
    ::shutdown(channel.get(), SHUT_WR);
}

std::string receiveToEnd(const Descriptor& channel)
{
    std::string bytes;
    char buffer[4096];
    for (ssize_t got = 0; (got = ::read(channel.get(), buffer, sizeof buffer)) != 0;) {
        if (got > 0)
            bytes.append(buffer, static_cast<std::size_t>(got));
        else if (errno != EINTR)
            break;
    }
    return bytes;
}

[[noreturn]] void runJob(Job job, const Descriptor& channel)
{
    ::signal(SIGCHLD, SIG_DFL);
    try {
        sendToEnd(channel, jobSucceeded + job(receiveToEnd(channel)));
    } catch (const std::exception& error) {
        sendToEnd(channel, jobFailed + std::string(error.what()));
    }
    ::_exit(0);
}

[[noreturn]] void serveRequests(Descriptor requests)
{
    ::prctl(PR_SET_NAME, "launcher");
    // Signals to the process group must not end the launcher while its parent is still shutting down. Ignoring SIGCHLD
    // has the kernel reap the jobs.
    for (const int number : {SIGINT, SIGTERM, SIGHUP, SIGCHLD})
        ::signal(number, SIG_IGN);
    for (;;) {
        Packet packet;
        const ssize_t got = ::recvmsg(requests.get(), &packet.message, MSG_CMSG_CLOEXEC);
        if (got == 0 || (got < 0 && errno != EINTR))
            ::_exit(0);
        const cmsghdr* const header = got > 0 ? CMSG_FIRSTHDR(&packet.message) : nullptr;
        if (!header)
            continue;
        int number = -1;
        std::memcpy(&number, CMSG_DATA(header), sizeof number);
        const Descriptor channel(number);
        if (::fork() == 0) {
            requests.close();
            runJob(packet.job, channel);
        }
    }
}

} // namespace

bool start()
{
    int ends[2];
    if (::socketpair(AF_UNIX, SOCK_SEQPACKET | SOCK_CLOEXEC, 0, ends) != 0)
        return false;
    Descriptor own(ends[0]);
    Descriptor other(ends[1]);
    const pid_t child = ::fork();
    if (child == 0) {
        own.close();
        serveRequests(std::move(other));
    }
    if (child > 0)
        controlSocket = own.release();
    return child > 0;
}

std::string run(Job job, const std::string& argument)
{
    if (controlSocket < 0)
        return job(argument);
    int ends[2];
    if (::socketpair(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0, ends) != 0)
        throw SystemError(errno, "cannot reach the launcher");
    const Descriptor channel(ends[0]);
    sendRequest(job, Descriptor(ends[1]));
    sendToEnd(channel, argument);
    const std::string answer = receiveToEnd(channel);
    if (answer.empty())
        throw SystemError(ECONNRESET, "the launcher doesn't answer");
    if (answer.front() != jobSucceeded)
        throw std::runtime_error(answer.substr(1));
    return answer.substr(1);
}

} // namespace platform::launcher
