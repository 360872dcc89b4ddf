#include "Sources/Versions/VersionCopy.h"

#include "Platform/Foundation/Files.h"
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

void writeAll(int file, const char* bytes, std::size_t size, const std::string& path)
{
    while (size > 0) {
        const ssize_t written = ::write(file, bytes, size);
        if (written < 0 && errno == EINTR)
            continue;
        if (written < 0)
            throw SystemError(errno, platform::concat("cannot write ", path));
        bytes += written;
        size -= static_cast<std::size_t>(written);
    }
}

void copyFile(const std::string& source, const std::string& destination, const StopTest& isStopped)
{
    const platform::Descriptor from(::open(source.c_str(), O_RDONLY | O_NOFOLLOW | O_NONBLOCK | O_CLOEXEC));
    if (!from)
        throw sourceError(errno, source);
    const platform::Descriptor to(::open(destination.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, 0600));
    if (!to) {
        // tr: Reason a version can’t be read: the application couldn’t write the copy that it shows. Shown after “…
        // can’t be read:” in the window, so it starts lowercase and has no final period.
        throw ReadError::failed(UILanguage::engineString("can't write the copy"));
    }
    std::string block(1 << 20, '\0');
    for (;;) {
        if (isStopped())
            throw ReadError(ReadError::Kind::cancelled);
        const ssize_t got = ::read(from.get(), block.data(), block.size());
        if (got < 0 && errno == EINTR)
            continue;
        if (got < 0)
            throw sourceError(errno, source);
        if (got == 0)
            return;
        writeAll(to.get(), block.data(), static_cast<std::size_t>(got), destination);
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

} // namespace

void copyForReading(const std::string& source, const std::string& destination, const StopTest& isStopped)
{
    int error = 0;
    const auto info = files::info(source, &error);
    if (!info)
        throw sourceError(error, source);
    switch (info->kind) {
    case FileInfo::Kind::folder: return copyFolder(source, destination, isStopped);
    case FileInfo::Kind::file: return copyFile(source, destination, isStopped);
    case FileInfo::Kind::link:
        if (::symlink(files::linkTarget(source).c_str(), destination.c_str()) != 0)
            throw SystemError(errno, platform::concat("cannot create ", destination));
        return;
    case FileInfo::Kind::other: return;
    }
}

} // namespace corvane
