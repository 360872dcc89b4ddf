#pragma once

#include "Platform/Foundation/Time.h"
#include "Sources/Backups/TimeMachine/TMStatus.h"

#include <functional>
#include <optional>

namespace corvane {

/// Whether Time Machine is backing up. Calls may come from any thread.
class BackupActivity {
public:
    struct Reading {
        TMStatus status;
        platform::Time at;

        friend bool operator==(const Reading&, const Reading&) = default;
    };

    virtual ~BackupActivity() = default;

    /// Asks Time Machine, and so may block. A status that can't be read counts as no backup.
    virtual bool isBackupRunning() = 0;

    /// What was last read, if that is remembered.
    virtual std::optional<Reading> last() const = 0;

    /// `action` runs whenever a backup is seen to end, on any thread.
    virtual void onBackupEnd(std::function<void()> action) = 0;
};

} // namespace corvane
