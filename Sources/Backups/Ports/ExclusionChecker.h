#pragma once

#include <set>
#include <string>

namespace corvane {

class ExclusionChecker {
public:
    virtual ~ExclusionChecker() = default;

    /// The subset of `paths` that is excluded from backups, directly or through an ancestor. Throws on failure.
    virtual std::set<std::string> excludedPaths(const std::set<std::string>& paths) = 0;
};

} // namespace corvane
