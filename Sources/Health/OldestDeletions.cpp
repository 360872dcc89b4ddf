/*
 * Measures how fast the oldest backup of one destination advances, from the observed moves of that
 * date. The caller doesn't name the destination: it is found as the one whose latest move arrived
 * at the given oldest backup. Its forward moves of the past week are then added up and spread over
 * the whole week.
 */
#include "Sources/Health/OldestDeletions.h"

#include <algorithm>

namespace corvane {

using platform::Time;

namespace {

using platform::durations::week;
constexpr std::int64_t leastMoves = 2;

/// The destination whose oldest backup is this one now.
std::optional<std::string> destinationWithOldest(const std::vector<BackupSpan::Move>& moves, Time oldest)
{
    std::map<std::string, const BackupSpan::Move*> latest;
    for (const BackupSpan::Move& move : moves) {
        const BackupSpan::Move*& kept = latest[move.destinationID];
        if (!kept || move.observedAt > kept->observedAt)
            kept = &move;
    }
    // Where two destinations match in whole seconds, the lower ID wins, as the map is sorted.
    for (const auto& [id, move] : latest) {
        if (move->oldest.floorSeconds() == oldest.floorSeconds())
            return id;
    }
    return std::nullopt;
}

} // namespace

std::optional<OldestDeletions> OldestDeletions::measure(
    const std::vector<BackupSpan::Move>& moves, const std::optional<Time>& oldest, Time now)
{
    const auto destinationID = oldest ? destinationWithOldest(moves, *oldest) : std::nullopt;
    if (!destinationID)
        return std::nullopt;
    double deleted = 0;
    std::int64_t count = 0;
    for (const BackupSpan::Move& move : moves) {
        const bool counts = move.destinationID == *destinationID && move.previous && move.oldest > *move.previous &&
                            move.observedAt <= now && now - move.observedAt <= week;
        if (!counts)
            continue;
        deleted += move.oldest - *move.previous;
        ++count;
    }
    // Two moves of 3.5 days each give a pace of 7 days / 7 days = 1; a single move gives nothing.
    return count < leastMoves ? std::nullopt : std::optional(OldestDeletions{deleted / week, count});
}

} // namespace corvane
