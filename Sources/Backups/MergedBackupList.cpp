/*
 * Puts the backups of several destinations into one list. Without tags the listed dates are used
 * as they are, and merging happens only when more than one identifier has backups. With tags,
 * `TaggedBuilder` takes the present destinations first and the known but absent ones after them,
 * chooses live or held points for each, and merges once at the end. `presentDestinations` sends
 * the destinations of a finished list through `build` again, and the other methods answer
 * questions from the finished list.
 */
#include "Sources/Backups/MergedBackupList.h"

#include "Platform/Foundation/Text.h"
#include "Sources/Base/EpochKey.h"

#include <algorithm>
#include <cstdio>
#include <map>
#include <ranges>
#include <set>
#include <tuple>
#include <utility>

namespace corvane {

namespace {

using platform::Time;
using Destination = MergedBackupList::Destination;
using Point = MergedBackupList::Point;
using Points = std::vector<Point>;
using State = MergedBackupList::State;

// Sorts by key, then live before held, then by identifier, so that the result doesn't depend on
// the order of the destinations. Each point is compared with the last one kept, not with its
// neighbour: of live points with keys 100, 101 and 103, 101 folds into 100 and 103 stays. A live
// point replaces a held one of the same backup even if its key is later.
Points merged(Points points)
{
    std::ranges::stable_sort(points, [](const Point& a, const Point& b) {
        return std::make_tuple(a.key(), a.held, std::string_view(a.destinationID)) <
               std::make_tuple(b.key(), b.held, std::string_view(b.destinationID));
    });
    Points kept;
    for (Point& point : points) {
        if (kept.empty() || !isSameBackup(point.key(), kept.back().key()))
            kept.push_back(std::move(point));
        else if (kept.back().held && !point.held)
            kept.back() = std::move(point);
    }
    return kept;
}

// Counts the identifiers that occur in the points given. After merging, a destination whose points
// all gave way to others no longer counts. The set only views the strings in `points`.
std::int64_t countDestinations(const Points& points)
{
    std::set<std::string_view> identifiers;
    for (const Point& point : points)
        identifiers.insert(point.destinationID);
    return static_cast<std::int64_t>(identifiers.size());
}

Points livePoints(const TMDestination& destination)
{
    Points points;
    for (const Time date : destination.backupDates)
        points.push_back({date, destination.id, false});
    return points;
}

// Every destination is listed, but those that are empty or foreign contribute no points and have a
// count of 0.
MergedBackupList buildWithoutTags(const std::vector<TMDestination>& destinations)
{
    MergedBackupList list;
    std::vector<const TMDestination*> withBackups;
    std::set<std::string_view> identifiers;
    for (const TMDestination& destination : destinations) {
        Destination listed;
        const bool hasBackups = !destination.backupDates.empty() && !destination.isForeign;
        listed.id = destination.id;
        listed.state = hasBackups ? State::added : State::empty;
        listed.count = hasBackups ? static_cast<std::int64_t>(destination.backupDates.size()) : 0;
        listed.volumeName = destination.volumeName;
        listed.currentDates = destination.backupDates;
        listed.isForeign = destination.isForeign;
        list.destinations.push_back(std::move(listed));
        if (hasBackups) {
            withBackups.push_back(&destination);
            identifiers.insert(destination.id);
        }
    }

    // Counts identifiers, not entries: two entries that share one identifier are not merged, and
    // the one with the latest backup supplies the points.
    if (identifiers.size() > 1) {
        for (const TMDestination* destination : withBackups)
            std::ranges::move(livePoints(*destination), std::back_inserter(list.points));
        list.points = merged(std::move(list.points));
        list.destinationCount = countDestinations(list.points);
        list.isMerged = true;
    } else if (!withBackups.empty()) {
        // `latestBackupDate` can be dereferenced because `withBackups` holds only destinations
        // with dates. On a tie the first entry wins.
        const TMDestination* const latest = *std::ranges::max_element(
            withBackups, {}, [](const TMDestination* destination) { return *destination->latestBackupDate(); });
        list.points = livePoints(*latest);
        list.destinationCount = static_cast<std::int64_t>(withBackups.size());
    }
    return list;
}

/// One entry for each identifier, with the dates of all that share it.
std::vector<TMDestination> folded(const std::vector<TMDestination>& destinations)
{
    std::vector<TMDestination> result;
    for (const TMDestination& destination : destinations) {
        const auto known = std::ranges::find(result, destination.id, &TMDestination::id);
        if (known == result.end()) {
            result.push_back(destination);
            continue;
        }
        std::vector<Time>& dates = known->backupDates;
        dates.insert(dates.end(), destination.backupDates.begin(), destination.backupDates.end());
        // `std::unique` drops only adjacent duplicates, so the dates must be sorted first. An
        // identifier that occurs once keeps its dates as they came.
        std::ranges::sort(dates);
        dates.erase(std::unique(dates.begin(), dates.end()), dates.end());
        if (!known->volumeName)
            known->volumeName = destination.volumeName;
    }
    return result;
}

/// Builds a list with tags, one destination after the other.
class TaggedBuilder {
public:
    // Keeps a reference to the tags, which must outlive the builder.
    TaggedBuilder(const DestinationTags& tags, Time now) : tags_(tags), now_(now)
    {
        list_.isMerged = true;
        list_.hasTags = true;
    }

    // A destination that lists nothing, or another computer's backups, gets held points. The
    // others use their live dates unless they are not moving and their row has `heldSince`.
    void addPresent(const TMDestination& present)
    {
        Destination destination = begin(present.id);
        destination.volumeName = present.volumeName;
        destination.currentDates = present.backupDates;
        destination.isForeign = present.isForeign;
        if (present.backupDates.empty() || present.isForeign) {
            destination.state = State::empty;
            finish(std::move(destination), heldPoints(present.id));
            return;
        }

        const DestinationTags::Row* const row = rowOf(present.id);
        const std::vector<std::int64_t>& accepted = destination.heldKeys;
        if (!row)
            destination.state = State::added;
        else if (accepted.empty() || accepted.back() < epochKey(present.backupDates.back()))
            destination.state = State::moving;
        else
            destination.state = State::notMoving;
        // A row's `heldSince` is ignored once a newer backup is listed, which brings the live
        // dates back.
        if (destination.state == State::notMoving)
            destination.heldSince = row->heldSince;
        Points points = destination.heldSince ? heldPoints(present.id) : livePoints(present);
        finish(std::move(destination), std::move(points));
    }

    // Missing since 1000, a destination is still `missing` at 87399 and `removed` from 87400 on,
    // when its points are dropped. Without a row or a `missingSince` it stays `missing`, however
    // long that lasts.
    void addAbsent(const std::string& id)
    {
        Destination destination = begin(id);
        const DestinationTags::Row* const row = rowOf(id);
        const bool isRemoved = row && row->missingSince && now_ - *row->missingSince >= MergedBackupList::removalGrace;
        destination.state = isRemoved ? State::removed : State::missing;
        finish(std::move(destination), isRemoved ? Points() : heldPoints(id));
    }

    // Moves the list out, so call it once, after the last destination was added.
    MergedBackupList finished()
    {
        list_.points = merged(std::move(list_.points));
        list_.destinationCount = countDestinations(list_.points);
        return std::move(list_);
    }

private:
    const DestinationTags::Row* rowOf(const std::string& id) const
    {
        const auto row = tags_.destinations.find(id);
        return row == tags_.destinations.end() ? nullptr : &row->second;
    }

    static std::vector<std::int64_t> keysOf(
        const std::map<std::string, std::vector<std::int64_t>>& keys, const std::string& id)
    {
        const auto found = keys.find(id);
        return found == keys.end() ? std::vector<std::int64_t>() : found->second;
    }

    /// What stands in for the destination's own list.
    Points heldPoints(const std::string& id) const
    {
        // The tagged keys are used only where there are no accepted ones; the two are never mixed.
        std::vector<std::int64_t> keys = keysOf(tags_.accepted, id);
        if (keys.empty())
            keys = keysOf(tags_.tagged, id);
        Points points;
        // The date is made from the key, so a held point has whole seconds only.
        for (const std::int64_t key : keys)
            points.push_back({{static_cast<double>(key)}, id, true});
        return points;
    }

    Destination begin(const std::string& id) const
    {
        Destination destination;
        destination.id = id;
        destination.heldKeys = keysOf(tags_.accepted, id);
        return destination;
    }

    void finish(Destination destination, Points points)
    {
        // The points of one destination are either all live or all held, so the first one tells
        // for all.
        destination.held = destination.heldSince || (!points.empty() && points.front().held);
        destination.count = static_cast<std::int64_t>(points.size());
        list_.destinations.push_back(std::move(destination));
        std::ranges::move(points, std::back_inserter(list_.points));
    }

    const DestinationTags& tags_;
    const Time now_;
    MergedBackupList list_;
};

// An identifier may occur in only one of the three maps, so all of them are searched. The set also
// gives the absent destinations a fixed order.
std::set<std::string> knownIdentifiers(const DestinationTags& tags)
{
    std::set<std::string> identifiers;
    const auto insert = [&](const auto& map) {
        for (const auto& [id, value] : map)
            identifiers.insert(id);
    };
    insert(tags.destinations);
    insert(tags.accepted);
    insert(tags.tagged);
    return identifiers;
}

MergedBackupList buildWithTags(const std::vector<TMDestination>& destinations, const DestinationTags& tags, Time now)
{
    TaggedBuilder builder(tags, now);
    std::set<std::string> absent = knownIdentifiers(tags);
    // Folding first makes sure that an identifier is added once, with all its dates. What is left
    // in `absent` afterwards is known from the tags but no longer listed.
    for (const TMDestination& destination : folded(destinations)) {
        builder.addPresent(destination);
        absent.erase(destination.id);
    }
    for (const std::string& id : absent)
        builder.addAbsent(id);
    return builder.finished();
}

// The three states of a listed destination with backups read alike, so a change between them alone
// leaves the phrase as it was. With live points 100 and 200, destination "A" gives
// "A:present:false:100:200"; without points both keys are 0.
std::string phrase(const Destination& destination, const Points& points)
{
    const bool isPresent = destination.state == State::moving || destination.state == State::notMoving ||
                           destination.state == State::added;
    std::int64_t first = 0;
    std::int64_t last = 0;
    bool isFirst = true;
    for (const Point& point : points) {
        if (point.destinationID != destination.id)
            continue;
        last = point.key();
        if (std::exchange(isFirst, false))
            first = last;
    }
    return platform::concat(destination.id, ":", isPresent ? "present" : caseName(destination.state), ":",
        destination.held ? "true" : "false", ":", first, ":", last);
}

} // namespace

// Tags that are there but empty still take the tagged way, so the result has `hasTags` set.
MergedBackupList MergedBackupList::build(
    const std::vector<TMDestination>& destinations, const std::optional<DestinationTags>& tags, Time now)
{
    return tags ? buildWithTags(destinations, *tags, now) : buildWithoutTags(destinations);
}

// Starts from `currentDates`, not from the points, so that the new tags decide afresh what is
// held. Missing and removed destinations are left out here and come back only if the new tags know
// them.
MergedBackupList MergedBackupList::presentDestinations(const std::optional<DestinationTags>& tags, Time now) const
{
    std::vector<TMDestination> present;
    for (const Destination& destination : destinations) {
        if (destination.state == State::missing || destination.state == State::removed)
            continue;
        TMDestination listed;
        listed.id = destination.id;
        listed.volumeName = destination.volumeName;
        listed.backupDates = destination.currentDates;
        listed.isForeign = destination.isForeign;
        present.push_back(std::move(listed));
    }
    return build(present, tags, now);
}

std::vector<Time> MergedBackupList::foreignDates() const
{
    std::vector<Time> dates;
    for (const Destination& destination : destinations) {
        if (destination.isForeign)
            dates.insert(dates.end(), destination.currentDates.begin(), destination.currentDates.end());
    }
    return dates;
}

std::vector<Time> MergedBackupList::readableDates() const
{
    std::map<std::int64_t, Time> byKey; // a destination that became another computer's has points as well
    for (const Point& point : points)
        byKey.emplace(point.key(), point.date);
    // `emplace` keeps what is there, so a point wins over a foreign date with the same key. Only
    // equal keys collide here; dates a second apart both stay.
    for (const Time date : foreignDates())
        byKey.emplace(epochKey(date), date);
    std::vector<Time> dates;
    std::ranges::copy(std::views::values(byKey), std::back_inserter(dates));
    return dates;
}

std::vector<Time> MergedBackupList::dates(const std::vector<Point>& points)
{
    std::vector<Time> dates;
    std::ranges::transform(points, std::back_inserter(dates), &Point::date);
    return dates;
}

std::vector<std::int64_t> MergedBackupList::keys(const std::vector<Point>& points)
{
    std::vector<std::int64_t> keys;
    std::ranges::transform(points, std::back_inserter(keys), &Point::key);
    return keys;
}

std::optional<std::string> MergedBackupList::destinationSummary() const
{
    if (!hasTags)
        return std::nullopt;
    std::vector<const Destination*> shown;
    for (const Destination& destination : destinations)
        if (destination.state != State::removed)
            shown.push_back(&destination);
    // Sorted by identifier, so a new order in the preferences doesn't change the summary.
    std::ranges::sort(shown, {}, [](const Destination* destination) { return std::string_view(destination->id); });
    std::vector<std::string> phrases;
    for (const Destination* destination : shown)
        phrases.push_back(phrase(*destination, points));
    return platform::join(phrases, ",");
}

// Returns the first match in list order, which need not be the nearest one.
std::optional<std::string> MergedBackupList::destinationOf(std::int64_t key) const
{
    const auto point =
        std::ranges::find_if(points, [key](const Point& listed) { return isSameBackup(listed.key(), key); });
    return point == points.end() ? std::nullopt : std::optional(point->destinationID);
}

// A destination that isn't in a tagged list at all counts as forgotten, just like a removed one.
// An empty identifier never does.
bool MergedBackupList::isForgotten(const std::string& destinationID) const
{
    if (!hasTags || destinationID.empty())
        return false;
    const auto destination = std::ranges::find(destinations, destinationID, &Destination::id);
    return destination == destinations.end() || destination->state == State::removed;
}

std::string MergedBackupList::shortTag(std::string_view text)
{
    // Four digits and the terminating null. The mask keeps the low 16 bits, so the text always
    // fits; a hash of 0x1234000A gives "000a". Different identifiers can share a tag.
    char digits[5];
    std::snprintf(digits, sizeof digits, "%04x", platform::fnv1a32(text) & 0xFFFF);
    return digits;
}

} // namespace corvane
