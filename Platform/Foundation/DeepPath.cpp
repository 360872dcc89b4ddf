/*
 * Opens the front of an overlong path folder by folder, each step relative to the one before,
 * until the rest fits one system call.
 */
#include "Platform/Foundation/DeepPath.h"

#include <algorithm>
#include <climits>
#include <fcntl.h>

namespace platform {

bool isTooDeep(std::string_view path)
{
    constexpr std::ptrdiff_t mostLevels = 400;
    return std::ranges::count(path, '/') > mostLevels;
}

DeepPath::DeepPath(std::string path) : DeepPath(AT_FDCWD, std::move(path)) {}

DeepPath::DeepPath(int base, std::string path) : base_(base), path_(std::move(path))
{
    // PATH_MAX counts the closing zero byte, so the rest must stay shorter than it.
    while (path_.size() - restStart_ >= PATH_MAX) {
        const std::size_t slash = path_.rfind('/', restStart_ + PATH_MAX - 1);
        if (slash == std::string::npos || slash <= restStart_)
            return; // a single name that is too long
        const std::string step = path_.substr(restStart_, slash - restStart_);
        front_ = Descriptor(::openat(folder(), step.c_str(), O_PATH | O_DIRECTORY | O_CLOEXEC));
        // After a failed step the rest is empty, so a call made with it cannot reach a wrong item.
        restStart_ = front_ ? slash + 1 : path_.size();
    }
}

} // namespace platform
