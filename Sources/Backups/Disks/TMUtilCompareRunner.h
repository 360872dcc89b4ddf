#pragma once

#include "Sources/Backups/Ports/CompareRunner.h"

#include <stdexcept>

namespace corvane {

/// Has `tmutil` compare two backups that are mounted.
class TMUtilCompareRunner final : public CompareRunner {
public:
    struct NotMounted : std::runtime_error {
        explicit NotMounted(std::vector<std::string> names);
        std::vector<std::string> backups;
    };

    explicit TMUtilCompareRunner(double timeout) : timeout_(timeout) {}

    /// Throws `NotMounted`, and the errors of `TMUtil::run` and `CompareParser::parse`.
    std::vector<CompareEntry> compare(
        const std::string& path, const BackupPoint& older, const BackupPoint& newer) override;

private:
    const double timeout_;
};

} // namespace corvane
