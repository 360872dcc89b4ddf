#pragma once

#include "Platform/Foundation/Time.h"

#include <cstdint>
#include <functional>
#include <map>
#include <optional>
#include <string>
#include <vector>

namespace platform {
class Calendar;
}

namespace corvane {

struct TMDestination;

/// How far back one destination's backups go, and what became of the oldest ones.
struct BackupSpan {
    std::string destinationID;
    platform::Time oldest;
    platform::Time newest;
    std::int64_t count = 0;

    friend bool operator==(const BackupSpan&, const BackupSpan&) = default;

    /// How many of the oldest backups are remembered, to count later how many were deleted.
    static constexpr std::size_t sampleSize = 10;

    struct Known;
    struct Move;
    struct Jump;
    struct GlanceLine;

    /// Nothing where the destination has no backups.
    static std::optional<BackupSpan> of(const TMDestination& destination);

    /// `moves` are all that were recorded, of one destination or of every one; the latest notice is the one that
    /// counts.
    static std::optional<Jump> latestJump(
        const std::vector<Move>& moves, const std::optional<std::string>& destinationID, platform::Time now);
    /// The oldest backup moved by more than a week while the application was not running: worth a quiet note, unless
    /// there is a jump.
    static std::optional<Move> movedWhileAway(
        const std::vector<Move>& moves, const std::optional<std::string>& destinationID, platform::Time now);

    /// Formats a time for display.
    using TimeText = std::function<std::string(platform::Time)>;
    struct TimeTexts {
        TimeText day;    // "3 Sep"
        TimeText moment; // "today, 21:40", inside a sentence
        TimeText full;   // "Thu 3 Sep 2026, 17:10"
    };
    /// The destination as a text names it, where there are several.
    struct Destination {
        std::optional<std::string> name;
        friend bool operator==(const Destination&, const Destination&) = default;
    };

    /// Calendar days; 0 for today.
    std::int64_t daysSinceOldest(platform::Time now, const platform::Calendar& calendar) const;
    std::string goesBackText(platform::Time now, const platform::Calendar& calendar, const TimeText& day) const;
    /// Jump and move are those of this destination.
    GlanceLine glanceLine(platform::Time now, const platform::Calendar& calendar,
        const std::optional<Destination>& destination, const std::optional<Jump>& jump, const std::optional<Move>& move,
        const TimeTexts& texts) const;

    /// What stands beside a jump.
    static std::string deletedHelp();
    static std::string deletedSidebarNote();
};

/// The oldest backup of a destination as last looked at.
struct BackupSpan::Known {
    platform::Time oldest;
    std::optional<platform::Time> seenAt;
    std::vector<platform::Time> dates; // the oldest ones, ascending, in whole seconds

    Known() = default;
    Known(platform::Time oldestDate, std::optional<platform::Time> seen, std::vector<platform::Time> oldestDates);

    /// Nothing where the destination has no backups.
    static std::optional<Known> of(const TMDestination& destination, platform::Time seenAt);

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

    /// What changed since the destinations were `known` (by their IDs).
    static std::vector<Move> detect(
        const std::vector<TMDestination>& destinations, const std::map<std::string, Known>& known, platform::Time now);

    /// "Earlier they went back to 20 Aug · change noticed today, 09:22"
    std::string earlierText(const TimeText& moment, const TimeText& day) const;

    friend bool operator==(const Move&, const Move&) = default;
};

/// More of the oldest backups disappeared at once than thinning removes: the disk filled up, or they were deleted by
/// hand.
struct BackupSpan::Jump {
    std::string destinationID;
    platform::Time from; // the oldest backup before
    platform::Time to;   // and after
    platform::Time noticedAt;
    std::int64_t weeks = 0; // roughly how many weeks were lost; at least 2

    /// `moves` are one destination's in the order of observation.
    static std::optional<Jump> detect(const std::vector<Move>& moves, platform::Time now);

    std::string warningText() const;
    std::string noticedText(const TimeText& moment) const;

    friend bool operator==(const Jump&, const Jump&) = default;
};

/// "43 backups · back to 3 Sep (27 days)", which wraps only between its parts.
struct BackupSpan::GlanceLine {
    std::vector<std::string> parts;
    std::string help;
    std::optional<std::string> unnamedCount; // the first part without the destination, where it names one

    std::string text() const;
    /// With ordinary spaces and hyphens, for screen readers.
    std::string plainText() const;
    /// The line for where the destination's name is too long; nothing where it names none.
    std::optional<GlanceLine> withoutName() const;

    friend bool operator==(const GlanceLine&, const GlanceLine&) = default;
};

/// Each time truncated to whole seconds.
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
