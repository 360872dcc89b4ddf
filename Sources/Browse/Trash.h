#pragma once

#include "Platform/Foundation/Files.h"
#include "Platform/Foundation/Paths.h"

#include <string>
#include <string_view>

namespace corvane {

/// Where a user's trashed items lie: in ".Trash" of the home folder, or in the desktop's Trash.
class Trash {
public:
    explicit Trash(std::string_view home)
        : inHome_(platform::paths::append(home, ".Trash")),
          ofDesktop_(platform::paths::append(platform::folders::applicationSupport(), "Trash/files"))
    {}

    /// Also true for the two folders themselves.
    bool contains(std::string_view path) const
    {
        return platform::paths::isInside(path, inHome_) || platform::paths::isInside(path, ofDesktop_);
    }

private:
    std::string inHome_;
    std::string ofDesktop_;
};

} // namespace corvane
