#pragma once

#include "Sources/Health/BackupHealth.h"

namespace corvane::BackupHealth {

/// Decides which reports are worth a notification: a problem is announced once, again when it gets worse, and anew
/// after the backups were fine.
class NotificationGate {
public:
    /// Whether to announce the report, which then counts as announced.
    bool decide(const Report& report);

    static bool isWorse(Verdict verdict, std::optional<Verdict> worst)
    {
        return isProblem(verdict) && (!worst || verdict > *worst);
    }

    friend bool operator==(const NotificationGate&, const NotificationGate&) = default;

private:
    using LatestBackup = std::optional<platform::Time>;

    std::optional<Verdict> worstNotified_;           // since the backups were last fine
    std::optional<LatestBackup> stallNotifiedAfter_; // the backup after which a stall was announced, if one was
};

} // namespace corvane::BackupHealth
