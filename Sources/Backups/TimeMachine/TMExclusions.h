#pragma once

#include <map>
#include <set>
#include <string>
#include <string_view>

namespace corvane {

/// What `tmutil isexcluded` says.
struct TMExclusions {
    /// Those of the paths that Time Machine leaves out of backups. For a path where nothing is, the nearest folder
    /// above it that exists answers. Each run of the tool, for 200 paths at most, may take `timeout` seconds. Throws
    /// the errors of `TMUtil::run` and `platform::PropertyListError`: there is no partial answer.
    static std::set<std::string> excludedPaths(const std::set<std::string>& paths, double timeout);

    /// By path; an output of another form says nothing. Throws `platform::PropertyListError`.
    static std::map<std::string, bool> parse(std::string_view output);
};

} // namespace corvane
