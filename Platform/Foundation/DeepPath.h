#pragma once

#include "Platform/Foundation/Files.h"

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

/// Helpers for code that walks a whole volume, and so meets every kind of path.
namespace platform {

/// Whether an absolute path has more than 400 levels. Such items are neither watched nor backed up, since walks of
/// the home folder and of backups recurse, with up to two open folders a level, and 1024 open files are a common limit.
bool isTooDeep(std::string_view path);

/// A path of any length as the two arguments of an `…at` system call. The kernel takes at most PATH_MAX bytes, so the
/// front of a longer path is opened in steps. If that fails, the call made with the arguments fails too (ENOENT).
class DeepPath {
public:
    /// `base`: the open folder at which a relative path starts, or AT_FDCWD.
    DeepPath(int base, std::string path);
    explicit DeepPath(std::string path);

    int folder() const { return front_ ? front_.get() : base_; }
    const char* rest() const { return path_.c_str() + restStart_; }

    std::optional<FileInfo> info() const { return files::info(folder(), rest()); }
    std::optional<std::uint64_t> identity() const { return files::identity(folder(), rest()); }

private:
    int base_;
    std::string path_;
    Descriptor front_;
    std::size_t restStart_ = 0;
};

} // namespace platform
