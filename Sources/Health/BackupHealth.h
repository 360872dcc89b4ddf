#pragma once

#include "Platform/Foundation/Time.h"
#include "Sources/Backups/TMDestination.h"
#include "Sources/Backups/TimeMachine/TMDestinationInfo.h"
#include "Sources/Backups/TimeMachine/TMStatus.h"
#include "Sources/Health/BackupStall.h"

#include <algorithm>
#include <map>
#include <optional>
#include <string>
#include <vector>

/// Whether the backups are on time, in one sentence.
namespace corvane::BackupHealth {

/// Ordered by severity.
enum class Verdict { ok, unknown, warning, alert };

constexpr bool isProblem(Verdict verdict) { return verdict >= Verdict::warning; }

/// What the verdict rests on.
enum class Cause {
    age,                // of the last completed backup
    unfinishedAttempts, // several since the last backup
    stalled,            // a running backup makes no progress
};

/// Ages in seconds.
struct Thresholds {
    double warnAfter = 86400;
    double alertAfter = 259200;
    std::int64_t unfinishedAttempts = 3;     // this many give a warning,
    double unfinishedAttemptsMinAge = 21600; // but not while the last backup is younger

    Thresholds() = default;
    /// The alert age is at least the warning age, and at least one unfinished attempt is required.
    Thresholds(double warn, double alert, std::int64_t attempts, double attemptsMinAge)
        : warnAfter(warn),
          alertAfter(std::max(warn, alert)),
          unfinishedAttempts(std::max<std::int64_t>(1, attempts)),
          unfinishedAttemptsMinAge(attemptsMinAge)
    {}

    friend bool operator==(const Thresholds&, const Thresholds&) = default;
};

struct Report {
    Verdict verdict = Verdict::unknown;
    std::string message;                        // for the user, also in the notification
    std::optional<platform::Time> latestBackup; // over all destinations
    std::optional<std::string> destinationID;   // the one that the report is about
    Cause cause = Cause::age;
    std::int64_t unfinishedAttempts = 0; // to that destination
    std::optional<BackupStall> stall;
    std::optional<platform::Time> firstAttempt; // where no backup has ever completed
    bool overdue = isProblem(verdict) && cause == Cause::age;

    friend bool operator==(const Report&, const Report&) = default;
};

/// Whether each destination is attached, by its ID. There is no entry where that is unknown.
using Attached = std::map<std::string, bool>;
Attached attachedDestinations(const std::vector<TMDestinationInfo>& infos, const std::optional<TMStatus>& status);

/// Destinations and status are missing where they could not be read. A stall counts only while a backup runs.
Report evaluate(const std::optional<std::vector<TMDestination>>& destinations, const std::optional<TMStatus>& status,
    const Attached& attached, platform::Time now, const Thresholds& thresholds = {},
    const std::optional<BackupStall>& stall = {});

struct Judgement {
    Verdict verdict;
    Cause cause;
    friend bool operator==(const Judgement&, const Judgement&) = default;
};
/// `age` is that of the last backup, in seconds.
Judgement verdict(
    std::int64_t unfinishedAttempts, const Thresholds& thresholds, const std::optional<BackupStall>& stall, double age);

/// The attempts since the destination's last backup, not counting the running one.
std::int64_t countUnfinishedAttempts(
    const TMDestination& destination, const std::optional<TMStatus>& status, platform::Time now);

/// "The backup to Studio NAS has made no progress for 3 hours."
std::string stallMessage(
    const BackupStall& stall, const std::optional<std::string>& destinationName, platform::Time now);
/// "14 minutes ago"
std::string agoText(double seconds);

} // namespace corvane::BackupHealth
