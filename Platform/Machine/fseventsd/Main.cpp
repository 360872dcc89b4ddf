#include "Platform/Events/ServiceConnection.h"
#include "Platform/Foundation/Log.h"
#include "Platform/Foundation/Paths.h"
#include "Platform/Foundation/SystemError.h"
#include "Platform/Foundation/Text.h"
#include "Platform/Machine/fseventsd/Service.h"

#include <cerrno>
#include <csignal>
#include <cstdio>
#include <exception>
#include <fcntl.h>
#include <sys/file.h>
#include <sys/signalfd.h>
#include <sys/stat.h>
#include <unistd.h>

/// Records the changes of one machine's data volume. The program returns as soon as its service can be reached, with 0
/// also where another one runs; the service goes on by itself.

using namespace platform;

namespace {

/// The service's own folder, which nobody else may enter.
void prepareFolder(const std::string& folder)
{
    files::createFolders(folder, 0700);
    const auto info = files::info(folder);
    if (!info || info->kind != FileInfo::Kind::folder || info->owner != ::geteuid())
        throw SystemError(EPERM, concat("cannot use ", folder));
    if (::chmod(folder.c_str(), 0700) != 0)
        throw SystemError(errno, concat("cannot protect ", folder));
}

/// Nothing where another service holds it.
Descriptor takeLock(const std::string& folder)
{
    const std::string path = paths::append(folder, "lock");
    Descriptor lock(::open(path.c_str(), O_RDWR | O_CREAT | O_CLOEXEC | O_NOFOLLOW, 0600));
    if (!lock)
        throw SystemError(errno, concat("cannot open ", path));
    if (::flock(lock.get(), LOCK_EX | LOCK_NB) == 0)
        return lock;
    if (errno != EWOULDBLOCK)
        throw SystemError(errno, concat("cannot lock ", path));
    return {};
}

/// Leaves the terminal and the streams of whoever started the service. What a crash prints is kept beside the history.
void detach(const std::string& folder)
{
    ::setsid();
    const std::string errors = paths::append(folder, "errors");
    const int none = ::open("/dev/null", O_RDWR | O_CLOEXEC);
    const int kept = ::open(errors.c_str(), O_WRONLY | O_CREAT | O_APPEND | O_CLOEXEC, 0600);
    ::dup2(none, STDIN_FILENO);
    ::dup2(none, STDOUT_FILENO);
    ::dup2(kept >= 0 ? kept : none, STDERR_FILENO);
    ::close(none);
    ::close(kept);
}

/// Signals that end a service, as a descriptor.
Descriptor endingSignals()
{
    sigset_t signals;
    sigemptyset(&signals);
    sigaddset(&signals, SIGTERM);
    sigaddset(&signals, SIGINT);
    ::pthread_sigmask(SIG_BLOCK, &signals, nullptr);
    return Descriptor(::signalfd(-1, &signals, SFD_CLOEXEC | SFD_NONBLOCK));
}

/// For people who look for the service.
void noteProcess(const Descriptor& lock)
{
    const std::string number = concat(::getpid(), "\n");
    if (::ftruncate(lock.get(), 0) != 0 || ::pwrite(lock.get(), number.data(), number.size(), 0) < 0)
        throw SystemError(errno, "cannot write the event service's lock");
}

/// Runs in the child; says through `starter` that it can be reached, or why not.
int serve(const events::ServiceAddress& address, const Descriptor& lock, Descriptor starter)
{
    const Log log("fseventsd");
    try {
        noteProcess(lock);
        fseventsd::Service service(address.folder(), address.volume, address.machineRoot, endingSignals());
        detach(address.folder());
        starter.close();
        service.run();
        return 0;
    } catch (const std::exception& error) {
        log.error("the event service ends: ", Private{error.what()});
        const std::string reason = error.what();
        if (starter && ::write(starter.get(), reason.data(), reason.size()) < 0)
            return 2;
        return 1;
    }
}

} // namespace

int main()
{
    try {
        ::umask(077);
        if (::chdir("/") != 0)
            return 1;
        const auto address = events::ServiceAddress::current();
        prepareFolder(address.folder());
        const Descriptor lock = takeLock(address.folder());
        if (!lock)
            return 0;
        int ends[2];
        if (::pipe2(ends, O_CLOEXEC) != 0)
            throw SystemError(errno, "cannot make a pipe");
        Descriptor hearing(ends[0]);
        Descriptor saying(ends[1]);
        const pid_t child = ::fork();
        if (child < 0)
            throw SystemError(errno, "cannot start the event service");
        if (child == 0) {
            hearing.close();
            return serve(address, lock, std::move(saying));
        }
        saying.close();
        char reason[4096];
        const ssize_t length = ::read(hearing.get(), reason, sizeof reason);
        if (length <= 0)
            return 0;
        throw std::runtime_error(std::string(reason, static_cast<std::size_t>(length)));
    } catch (const std::exception& error) {
        std::fprintf(stderr, "%s\n", error.what());
        return 1;
    }
}
