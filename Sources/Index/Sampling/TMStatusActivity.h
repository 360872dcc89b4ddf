#pragma once

#include "Sources/Index/Sampling/BackupActivity.h"

namespace corvane {

/// Asks `tmutil` each time and remembers nothing: it sees no backup end.
class TMStatusActivity final : public BackupActivity {
public:
    bool isBackupRunning() override;
    std::optional<Reading> last() const override { return std::nullopt; }
    void onBackupEnd(std::function<void()>) override {}
};

} // namespace corvane
