#pragma once

#include "Sources/Backups/Ports/ExclusionChecker.h"

namespace corvane {

/// Asks Time Machine, which answers for the paths and for the folders above them.
class TMExclusionChecker final : public ExclusionChecker {
public:
    /// For `timeout` see `TMExclusions::excludedPaths`, whose errors pass through.
    explicit TMExclusionChecker(double timeout) : timeout_(timeout) {}

    std::set<std::string> excludedPaths(const std::set<std::string>& paths) override;

private:
    const double timeout_;
};

} // namespace corvane
