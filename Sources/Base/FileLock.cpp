/*
 * Takes an exclusive `flock` on a descriptor that is moved into `file_` only once the lock is won,
 * so an open `file_` means that the lock is held. The mutex guards `file_` and stays locked for
 * the whole of each call, even while `lock` waits for another holder.
 */
#include "Sources/Base/FileLock.h"

#include "Platform/Foundation/Paths.h"
#include "Platform/Foundation/Text.h"

#include <cerrno>
#include <fcntl.h>
#include <sys/file.h>

namespace corvane {

using platform::concat;
using platform::Descriptor;

bool FileLock::lock(bool waits)
{
    const std::lock_guard guard(lock_);
    if (file_)
        return true;
    platform::files::createFolders(platform::paths::parent(url_), 0700); // the store will lie there, too
    Descriptor file(::open(url_.c_str(), O_RDWR | O_CREAT | O_CLOEXEC, 0644));
    if (!file)
        throw Failed(concat("cannot open lock file ", url_, ": ", platform::errorText(errno)));

    int result = 0;
    // A signal can interrupt the call before the lock is won, so it is repeated.
    do {
        result = ::flock(file.get(), waits ? LOCK_EX : LOCK_EX | LOCK_NB);
    } while (result != 0 && errno == EINTR);
    if (result != 0) {
        // Another holder has the lock. `file_` stays empty, so a later call starts afresh.
        if (errno == EWOULDBLOCK)
            return false;
        throw Failed(concat("cannot lock ", url_, ": ", platform::errorText(errno)));
    }
    file_ = std::move(file);
    return true;
}

void FileLock::unlock()
{
    const std::lock_guard guard(lock_);
    if (!file_)
        return;
    ::flock(file_.get(), LOCK_UN); // a child that inherited the file must not keep the lock
    file_.close();
}

bool FileLock::isHeld() const
{
    const std::lock_guard guard(lock_);
    return static_cast<bool>(file_);
}

} // namespace corvane
