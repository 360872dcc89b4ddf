#include "Platform/Machine/MachineLock.h"

#include "Platform/Foundation/MachineRoot.h"
#include "Platform/Foundation/Paths.h"
#include "Platform/Foundation/Text.h"

#include <cerrno>
#include <fcntl.h>

namespace platform::timemachine {

std::string stateFile(const std::string& name)
{
    const std::string folder = machine::path("/private/var/timemachine");
    files::createFolders(folder, 0700);
    return paths::append(folder, name);
}

namespace {

Descriptor lockFile(const std::string& name)
{
    const std::string path = stateFile(name + ".lock");
    Descriptor file(::open(path.c_str(), O_RDWR | O_CREAT | O_CLOEXEC, 0600));
    if (!file)
        throw SystemError(errno, concat("cannot open ", path));
    return file;
}

/// False: somebody else has it.
bool lock(const Descriptor& file, int command, struct flock& range)
{
    range = {.l_type = F_WRLCK, .l_whence = SEEK_SET};
    while (::fcntl(file.get(), command, &range) != 0) {
        if (errno == EAGAIN || errno == EACCES)
            return false;
        if (errno != EINTR)
            throw SystemError(errno, "cannot lock a file of the machine");
    }
    return true;
}

} // namespace

MachineLock::MachineLock(const std::string& name) : file_(lockFile(name))
{
    struct flock range;
    lock(file_, F_OFD_SETLKW, range);
}

MachineLock MachineLock::tryTake(const std::string& name)
{
    Descriptor file = lockFile(name);
    struct flock range;
    return MachineLock(lock(file, F_OFD_SETLK, range) ? std::move(file) : Descriptor());
}

bool MachineLock::isTaken(const std::string& name)
{
    const Descriptor file = lockFile(name);
    struct flock range;
    lock(file, F_OFD_GETLK, range);
    return range.l_type != F_UNLCK;
}

} // namespace platform::timemachine
