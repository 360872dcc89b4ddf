#pragma once

#include "Sources/Index/Sampling/BackupActivity.h"

namespace corvane {

/// Asks `tmutil` at each call and keeps no state, so it never reports the end of a backup.
class TMStatusActivity final : public BackupActivity {
public:
    bool isBackupRunning() override;
    std::optional<Reading> last() const override { return std::nullopt; }
    void onBackupEnd(std::function<void()>) override {}
};

} // namespace corvane
