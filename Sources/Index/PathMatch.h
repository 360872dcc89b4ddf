#pragma once

#include <string>

namespace corvane {

/// A path found by its name.
struct PathMatch {
    std::string path;
    bool isFolder = false;

    friend bool operator==(const PathMatch&, const PathMatch&) = default;
};

} // namespace corvane
