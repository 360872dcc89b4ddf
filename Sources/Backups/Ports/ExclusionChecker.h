#pragma once

#include <set>
#include <string>

namespace corvane {

class ExclusionChecker {
public:
    virtual ~ExclusionChecker() = default;

    /// Those of the paths that are not backed up, themselves or because of a folder above them. Throws on failure.
    virtual std::set<std::string> excludedPaths(const std::set<std::string>& paths) = 0;
};

} // namespace corvane
