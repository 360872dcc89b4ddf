#pragma once

#include "Platform/Foundation/Time.h"
#include "Sources/Backups/DestinationTags.h"
#include "Sources/Backups/TMDestination.h"
#include "Sources/Base/CaseNames.h"
#include "Sources/Base/EpochKey.h"

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace corvane {

class ChangeIndexStore;

/// The backups of all destinations in one list, in the order of time. Where a destination's own list can't be trusted
/// (it went missing, lists nothing, is held, or became another computer's), its last accepted backups are used instead;
/// these are the "held" points.
struct MergedBackupList {
    struct Point {
        platform::Time date;
        std::string destinationID;
        bool held = false;

        std::int64_t key() const { return epochKey(date); }
        friend bool operator==(const Point&, const Point&) = default;
    };

    enum class State {
        moving,    // lists a backup newer than the last accepted one
        notMoving, // lists none newer
        empty,     // lists no backups of this computer
        missing,   // known, but gone from the preferences
        removed,   // missing for `removalGrace`
        added,     // not known before
    };
    friend constexpr auto caseNames(State)
    {
        return std::to_array<std::string_view>({"moving", "notMoving", "empty", "missing", "removed", "added"});
    }

    struct Destination {
        std::string id;
        State state = State::added;
        bool held = false;
        std::int64_t count = 0; // points before merging
        std::optional<std::string> volumeName;
        std::vector<platform::Time> currentDates; // as the preferences list them now
        std::vector<std::int64_t> heldKeys;       // the accepted ones
        std::optional<platform::Time> heldSince;
        bool isForeign = false; // `currentDates` are another computer's backups

        friend bool operator==(const Destination&, const Destination&) = default;
    };

    static constexpr double removalGrace = 86400;

    std::vector<Point> points;
    std::vector<Destination> destinations;
    std::int64_t destinationCount = 0;
    bool isMerged = false;
    bool hasTags = false;

    friend bool operator==(const MergedBackupList&, const MergedBackupList&) = default;

    /// Without tags, and with backups on only one destination, the result is that destination's list unchanged.
    static MergedBackupList build(
        const std::vector<TMDestination>& destinations, const std::optional<DestinationTags>& tags, platform::Time now);

    /// With the tags in `index`, if there is one. With `toleratesMissingTags` an index whose tags can't be read counts
    /// as one without, unless it is known to have some. Throws what the index throws.
    static MergedBackupList build(const std::vector<TMDestination>& destinations, ChangeIndexStore* index,
        platform::Time now, bool toleratesMissingTags);

    /// The same from Time Machine's preferences file. Throws also what the reading of the file or its parser throws.
    static MergedBackupList fromPreferencesFile(
        const std::string& path, ChangeIndexStore* index, platform::Time now, bool toleratesMissingTags);

    /// This list built again, with these tags, from the destinations that the preferences still have.
    MergedBackupList presentDestinations(const std::optional<DestinationTags>& tags, platform::Time now) const;

    /// The backups of other computers. They can be read, but are no points.
    std::vector<platform::Time> foreignDates() const;
    /// The backups that can be read: the points and those of other computers, ascending.
    std::vector<platform::Time> readableDates() const;

    static std::vector<platform::Time> dates(const std::vector<Point>& points);
    static std::vector<std::int64_t> keys(const std::vector<Point>& points);

    /// One phrase a destination. Two lists with the same summary need no new indexing run. Nothing without tags.
    std::optional<std::string> destinationSummary() const;

    /// The destination of the backup with this key, or of one within 2 s of it.
    std::optional<std::string> destinationOf(std::int64_t key) const;

    /// Whether the destination left the preferences for good. Never true of a list without tags.
    bool isForgotten(const std::string& destinationID) const;

    /// Four hexadecimal digits that name a destination in the log in place of its identifier.
    static std::string shortTag(std::string_view text);
};

} // namespace corvane
