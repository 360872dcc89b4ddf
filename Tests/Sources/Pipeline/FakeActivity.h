/*
 * Plays the watcher of running backups: a test sets its answers directly, and the actions
 * registered for a backup's end are kept until endBackup calls them in the order of their
 * registration.
 */
#pragma once

#include "Sources/Index/Sampling/BackupActivity.h"

#include <functional>
#include <optional>
#include <vector>

namespace corvane {

struct FakeActivity : BackupActivity {
    bool isRunning = false;
    std::optional<Reading> lastReading;
    std::vector<std::function<void()>> endActions;

    bool isBackupRunning() override { return isRunning; }
    std::optional<Reading> last() const override { return lastReading; }
    void onBackupEnd(std::function<void()> action) override { endActions.push_back(std::move(action)); }
    // Actions stay registered, so a second call runs them again.
    void endBackup() const
    {
        for (const auto& action : endActions)
            action();
    }
};

} // namespace corvane
