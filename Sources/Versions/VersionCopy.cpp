#include "Sources/Versions/VersionCopy.h"

#include "Platform/Foundation/Files.h"
#include "Platform/Foundation/ItemCopy.h"
#include "Platform/Foundation/Paths.h"
#include "Platform/Foundation/Text.h"
#include "Sources/Backups/Disks/DatalessFlag.h"
#include "Sources/Backups/ReadError.h"
#include "Sources/Base/UILanguage.h"

#include <cerrno>
#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

namespace corvane {

namespace files = platform::files;
namespace paths = platform::paths;
using platform::FileInfo;
using platform::SystemError;
using StopTest = std::function<bool()>;

namespace {

ReadError sourceError(int number, const std::string& source)
{
    switch (number) {
    case EPERM:
    case EACCES: return ReadError::Kind::notPermitted;
    case EDEADLK: return ReadError::Kind::onlyInCloud;
    default: break;
    }
    // tr: Reason a version can’t be read: %@ is the name of the item that the backup doesn’t give out. Shown after “…
    // can’t be read:” in the window, so it starts lowercase and has no final period.
    return ReadError::failed(UILanguage::engineString({"can't read %@", paths::lastComponent(source)}));
}

void copyFile(const std::string& source, const std::string& destination, const StopTest& isStopped)
{
    const platform::Descriptor to(::open(destination.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, 0600));
    if (!to) {
        // tr: Reason a version can’t be read: the application couldn’t write the copy that it shows. Shown after “…
        // can’t be read:” in the window, so it starts lowercase and has no final period.
        throw ReadError::failed(UILanguage::engineString("can't write the copy"));
    }
    try {
        files::copyContent(source, to.get(), [&](std::int64_t) {
            if (isStopped())
                throw ReadError(ReadError::Kind::cancelled);
        });
    } catch (const SystemError& error) {
        // The copy is open, so only the source can refuse.
        if (error.number() == EPERM || error.number() == EACCES || error.number() == EDEADLK)
            throw sourceError(error.number(), source);
        throw;
    }
}

void copyFolder(const std::string& source, const std::string& destination, const StopTest& isStopped)
{
    if (::mkdir(destination.c_str(), 0700) != 0)
        throw SystemError(errno, platform::concat("cannot create ", destination));
    std::vector<std::string> names;
    try {
        names = files::contents(source);
    } catch (const SystemError& error) {
        throw sourceError(error.number(), source);
    }
    for (const std::string& name : names) {
        if (isStopped())
            throw ReadError(ReadError::Kind::cancelled);
        const std::string child = paths::append(source, name);
        if (!DatalessFlag::isSet(files::flags(child)))
            copyForReading(child, paths::append(destination, name), isStopped);
    }
}

/// Previews tell the copy's date as the version's. A copy that can't take the date is still shown.
void keepDate(const std::string& source, const std::string& copy)
{
    struct stat status;
    if (::lstat(source.c_str(), &status) != 0)
        return;
    const timespec times[] = {{0, UTIME_OMIT}, status.st_mtim};
    ::utimensat(AT_FDCWD, copy.c_str(), times, AT_SYMLINK_NOFOLLOW);
}

} // namespace

void copyForReading(const std::string& source, const std::string& destination, const StopTest& isStopped)
{
    int error = 0;
    const auto info = files::info(source, &error);
    if (!info)
        throw sourceError(error, source);
    switch (info->kind) {
    case FileInfo::Kind::folder: copyFolder(source, destination, isStopped); break;
    case FileInfo::Kind::file: copyFile(source, destination, isStopped); break;
    case FileInfo::Kind::link:
        if (::symlink(files::linkTarget(source).c_str(), destination.c_str()) != 0)
            throw SystemError(errno, platform::concat("cannot create ", destination));
        return;
    case FileInfo::Kind::other: return;
    }
    keepDate(source, destination);
}

} // namespace corvane
