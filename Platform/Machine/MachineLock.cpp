/*
 * Locks a file in the state folder by its open file description, not by process. Two `MachineLock`
 * objects therefore exclude each other even within one program, and closing another descriptor of
 * the file releases nothing. The lock lasts as long as `file_` stays open.
 */
#include "Platform/Machine/MachineLock.h"

#include "Platform/Foundation/Text.h"
#include "Platform/Machine/StateFolder.h"

#include <cerrno>
#include <fcntl.h>
#include <sys/stat.h>

namespace platform::timemachine {
namespace {

std::string lockPath(const std::string& name) { return stateFile(name + ".lock"); }

Descriptor lockFile(const std::string& path)
{
    Descriptor file(::open(path.c_str(), O_RDWR | O_CREAT | O_CLOEXEC, 0600));
    if (!file)
        throw SystemError(errno, concat("cannot open ", path));
    return file;
}

/// False: somebody else has it.
bool lock(const Descriptor& file, int command, struct flock& range)
{
    // The fields left out are zero: a length of 0 covers the whole file, and these commands demand
    // a process ID of 0.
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

// `path_` has to be declared before `file_`, whose initializer reads it.
MachineLock::MachineLock(const std::string& name) : path_(lockPath(name)), file_(lockFile(path_))
{
    struct flock range;
    lock(file_, F_OFD_SETLKW, range);
}

MachineLock MachineLock::tryTake(const std::string& name)
{
    std::string path = lockPath(name);
    Descriptor file = lockFile(path);
    struct flock range;
    // If the lock is taken, the object gets an empty descriptor, which makes it false.
    return {std::move(path), lock(file, F_OFD_SETLK, range) ? std::move(file) : Descriptor()};
}

bool MachineLock::isTaken(const std::string& name)
{
    const Descriptor file = lockFile(lockPath(name));
    struct flock range;
    // This command takes no lock: it overwrites `range` with a lock in the way, or sets its type
    // to F_UNLCK.
    lock(file, F_OFD_GETLK, range);
    return range.l_type != F_UNLCK;
}

bool MachineLock::isCurrent() const
{
    struct stat held;
    int error = 0;
    const std::optional<FileInfo> named = files::info(path_, &error);
    // Any other error leaves the question open, and the lock then counts as current.
    if (!named)
        return error != ENOENT && error != ENOTDIR;
    return ::fstat(file_.get(), &held) == 0 && held.st_dev == named->device && held.st_ino == named->inode;
}

} // namespace platform::timemachine
