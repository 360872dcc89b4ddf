#pragma once

#include <map>
#include <set>
#include <string>
#include <string_view>

namespace corvane {

/// What `tmutil isexcluded` says.
struct TMExclusions {
    /// The subset of `paths` that Time Machine excludes. A path that doesn't exist is judged by its nearest existing
    /// ancestor. Each run of the tool, for 200 paths at most, may take `timeout` seconds. Throws the errors of
    /// `TMUtil::run` and `platform::PropertyListError`: there is no partial answer.
    static std::set<std::string> excludedPaths(const std::set<std::string>& paths, double timeout);

    /// By path; empty for output of an unexpected form. Throws `platform::PropertyListError`.
    static std::map<std::string, bool> parse(std::string_view output);
};

} // namespace corvane
