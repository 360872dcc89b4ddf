/*
 * Opens a folder below a root without following links on the way, and reads its entries one by
 * one. The constructor gets a descriptor from `openBelow`, which asks the kernel to resolve the
 * whole path at once and falls back to single steps, then hands it to a directory stream. That
 * stream serves both `next` and `info`, and closes the descriptor at the end. The helpers report
 * failure through `errno`, so nothing may disturb it before the constructor throws.
 */
#include "Platform/Foundation/OpenFolder.h"

#include "Platform/Foundation/Text.h"

#include <cerrno>
#include <cstring>
#include <dirent.h>
#include <fcntl.h>
#include <linux/openat2.h>
#include <sys/syscall.h>
#include <unistd.h>

namespace platform {
namespace {

constexpr int folderFlags = O_RDONLY | O_DIRECTORY | O_CLOEXEC;

template <class Open>
Descriptor retried(const Open& open)
{
    int number = -1;
    do {
        number = open();
    } while (number < 0 && errno == EINTR);
    return Descriptor(number);
}

/// One component after the other, for systems without `openat2` and for paths longer than PATH_MAX.
Descriptor openStepwise(Descriptor folder, const std::string& path)
{
    for (const std::string& name : split(path, '/')) {
        if (!folder)
            break;
        // O_NOFOLLOW covers only the last component of a path, hence one call for each name.
        if (!name.empty())
            folder = retried([&] { return ::openat(folder.get(), name.c_str(), folderFlags | O_NOFOLLOW); });
    }
    return folder;
}

/// Nothing, with the reason in `errno`, where it can't be opened.
Descriptor openBelow(const std::string& root, const std::string& path)
{
    // Links in the root itself are followed; the ban starts below it.
    Descriptor folder = retried([&] { return ::open(root.c_str(), folderFlags); });
    if (!folder || path.empty())
        return folder;
    open_how how = {};
    how.flags = folderFlags;
    how.resolve = RESOLVE_NO_SYMLINKS;
    const auto open = [&] {
        return static_cast<int>(::syscall(SYS_openat2, folder.get(), path.c_str(), &how, sizeof how));
    };
    Descriptor opened = retried(open);
    // A sandbox says EPERM of calls that it doesn't know.
    if (!opened && (errno == ENOSYS || errno == EPERM || errno == ENAMETOOLONG))
        return openStepwise(std::move(folder), path);
    // The kernel reports a refused link as ELOOP, whereas the stepwise way gives ENOTDIR; callers
    // see one code for both.
    if (!opened && errno == ELOOP)
        errno = ENOTDIR;
    return opened;
}

std::optional<FileInfo::Kind> kind(unsigned char type)
{
    switch (type) {
    case DT_REG: return FileInfo::Kind::file;
    case DT_DIR: return FileInfo::Kind::folder;
    case DT_LNK: return FileInfo::Kind::link;
    // Not every file system fills in the type; the caller then has to ask `info`.
    case DT_UNKNOWN: return std::nullopt;
    default: return FileInfo::Kind::other;
    }
}

} // namespace

struct OpenFolder::Stream {
    DIR* entries;
    ~Stream() { ::closedir(entries); }
};

OpenFolder::OpenFolder(const std::string& root, const std::string& path)
{
    Descriptor folder = openBelow(root, path);
    DIR* const entries = folder ? ::fdopendir(folder.get()) : nullptr;
    if (!entries)
        throw SystemError(errno, concat("cannot open ", root, "/", path));
    // The stream owns the descriptor from here, and `closedir` closes it. Had `fdopendir` failed,
    // `folder` would still own it.
    folder.release();
    stream_.reset(new Stream{entries});
}

OpenFolder::~OpenFolder() = default;

std::optional<OpenFolder::Entry> OpenFolder::next()
{
    for (;;) {
        // `readdir` returns null both at the end and on failure; only an `errno` cleared
        // beforehand tells them apart.
        errno = 0;
        const dirent* const entry = ::readdir(stream_->entries);
        if (!entry && errno != 0)
            throw SystemError(errno, "cannot read the folder");
        if (!entry)
            return std::nullopt;
        if (std::strcmp(entry->d_name, ".") != 0 && std::strcmp(entry->d_name, "..") != 0)
            return Entry{entry->d_name, entry->d_ino, kind(entry->d_type)};
    }
}

std::optional<FileInfo> OpenFolder::info(const char* name, int* error) const
{
    return files::info(::dirfd(stream_->entries), name, error);
}

} // namespace platform
