/*
 * Builds the message of a backup error and sorts error numbers into those that concern one item
 * and those that end a scan.
 */
#include "Sources/Scan/BackupTreeError.h"

#include "Platform/Foundation/SystemError.h"

#include <cerrno>

namespace corvane {

BackupTreeError::BackupTreeError(Kind kind, std::string path, int number)
    : std::runtime_error(
          kind == Kind::gone ? "the backup is no longer mounted" : path + ": " + platform::errorText(number)),
      kind_(kind),
      path_(std::move(path)),
      number_(number)
{}

bool BackupTreeError::isLasting() const
{
    // A lost backup is switched on as 0, which matches no case, so it is not lasting.
    switch (isGone() ? 0 : number_) {
    case EACCES:
    case EPERM:
    case ENOENT:
    case ENOTDIR:
    case ELOOP:
    case ENAMETOOLONG:
    case EDEADLK: // a cloud placeholder
    case EUCLEAN: // this and the next: the folder is damaged
    case EBADMSG: return true;
    default: return false;
    }
}

} // namespace corvane
