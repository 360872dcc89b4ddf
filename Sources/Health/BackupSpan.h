#pragma once

#include "Platform/Foundation/Time.h"

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

namespace corvane {

/// How far back one destination's backups go.
struct BackupSpan {
    std::string destinationID;
    platform::Time oldest;
    platform::Time newest;
    std::int64_t count = 0;

    struct Known;
    struct Move;

    friend bool operator==(const BackupSpan&, const BackupSpan&) = default;
};

/// The oldest backup of a destination as last looked at.
struct BackupSpan::Known {
    platform::Time oldest;
    std::optional<platform::Time> seenAt;
    std::vector<platform::Time> dates; // the oldest ones, ascending, in whole seconds

    Known() = default;
    Known(platform::Time oldestDate, std::optional<platform::Time> seen, std::vector<platform::Time> oldestDates);

    friend bool operator==(const Known&, const Known&) = default;
};

/// One observed change of a destination's oldest backup, or the first observation of a destination.
struct BackupSpan::Move {
    platform::Time observedAt;
    std::string destinationID;
    platform::Time oldest;
    std::optional<platform::Time> previous; // none for a destination seen for the first time
    std::optional<platform::Time> previousSeenAt;
    std::int64_t backupCount = 0;
    std::vector<platform::Time> oldestDates; // both lists ascending, in whole seconds
    std::vector<platform::Time> previousDates;

    Move() = default;
    Move(platform::Time observed, std::string destination, platform::Time oldestDate,
        std::optional<platform::Time> previousDate, std::optional<platform::Time> previousSeen, std::int64_t count,
        std::vector<platform::Time> oldestOnes, std::vector<platform::Time> previousOnes);

    friend bool operator==(const Move&, const Move&) = default;
};

/// Each time taken down to its whole second.
inline std::vector<platform::Time> wholeSeconds(std::vector<platform::Time> times)
{
    for (platform::Time& time : times)
        time = {static_cast<double>(time.floorSeconds())};
    return times;
}

inline BackupSpan::Known::Known(
    platform::Time oldestDate, std::optional<platform::Time> seen, std::vector<platform::Time> oldestDates)
    : oldest(oldestDate), seenAt(seen), dates(wholeSeconds(std::move(oldestDates)))
{}

inline BackupSpan::Move::Move(platform::Time observed, std::string destination, platform::Time oldestDate,
    std::optional<platform::Time> previousDate, std::optional<platform::Time> previousSeen, std::int64_t count,
    std::vector<platform::Time> oldestOnes, std::vector<platform::Time> previousOnes)
    : observedAt(observed),
      destinationID(std::move(destination)),
      oldest(oldestDate),
      previous(previousDate),
      previousSeenAt(previousSeen),
      backupCount(count),
      oldestDates(wholeSeconds(std::move(oldestOnes))),
      previousDates(wholeSeconds(std::move(previousOnes)))
{}

} // namespace corvane
