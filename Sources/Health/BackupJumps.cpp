// Whether more of the oldest backups went than thinning takes.

#include "Sources/Health/BackupSpan.h"

#include <algorithm>
#include <iterator>

namespace corvane {

using platform::Time;
using Jump = BackupSpan::Jump;
using Move = BackupSpan::Move;
using Moves = std::vector<Move>;

namespace {

using platform::durations::day;
using platform::durations::week;
constexpr double weekStep = week - 7200; // weekly backups are not made to the minute
constexpr std::int64_t leastWeeks = 2;   // thinning takes one

/// Somebody had looked at the destination at most a day before.
bool wasWatched(const Move& move)
{
    return move.previous && move.previousSeenAt && move.observedAt - *move.previousSeenAt <= day;
}

struct Deleted {
    std::vector<Time> dates;
    bool ranOut = false; // the sample was too small: more backups may have gone
};

Deleted deletedDates(const Moves& moves, std::size_t index)
{
    const Move& move = moves[index];
    const bool hasOwnSample = !move.previousDates.empty() || index == 0;
    const std::vector<Time>& sample = hasOwnSample ? move.previousDates : moves[index - 1].oldestDates;
    Deleted deleted;
    std::copy_if(sample.begin(), sample.end(), std::back_inserter(deleted.dates),
        [&](Time date) { return date.floorSeconds() < move.oldest.floorSeconds(); });
    deleted.ranOut = deleted.dates.size() == sample.size() && sample.size() >= BackupSpan::sampleSize;
    return deleted;
}

/// How many steps of a week lead from `start` back over the dates.
std::int64_t weekSteps(std::vector<Time> dates, Time start)
{
    std::sort(dates.rbegin(), dates.rend());
    Time mark = start;
    std::int64_t steps = 0;
    for (const Time date : dates) {
        if (date.floorSeconds() < start.floorSeconds() && mark - date >= weekStep) {
            ++steps;
            mark = date;
        }
    }
    return steps;
}

/// For a sample that ran out: the backups after it are taken to have been like those in it.
std::int64_t estimatedWeeks(std::vector<Time> deleted, Time newOldest)
{
    std::sort(deleted.begin(), deleted.end());
    double total = std::max(0.0, newOldest - deleted.back());
    for (std::size_t i = 1; i < deleted.size(); ++i)
        total += std::min(week, deleted[i] - deleted[i - 1]);
    return Time{(total + week - weekStep) / week}.floorSeconds();
}

/// About how many weeks of backups went with the moves from `first` to `last`.
std::int64_t weeksDeleted(const Moves& moves, std::size_t first, std::size_t last)
{
    std::vector<Time> all;
    std::vector<Time> exact; // from samples that held everything that went
    std::int64_t estimated = 0;
    for (std::size_t index = first; index <= last; ++index) {
        const Deleted deleted = deletedDates(moves, index);
        all.insert(all.end(), deleted.dates.begin(), deleted.dates.end());
        if (deleted.ranOut)
            estimated += estimatedWeeks(deleted.dates, moves[index].oldest);
        else
            exact.insert(exact.end(), deleted.dates.begin(), deleted.dates.end());
    }
    const Time end = moves[last].oldest;
    const std::int64_t counted = weekSteps(std::move(all), end);
    return estimated == 0 ? counted : std::max(counted, estimated + weekSteps(std::move(exact), end));
}

/// Deletions may take hours: the moves within a day before `last` belong to it.
std::size_t startOfRun(const Moves& moves, std::size_t last)
{
    std::size_t start = last;
    while (start > 0 && wasWatched(moves[start - 1]) && moves[last].observedAt - moves[start - 1].observedAt < day)
        --start;
    return start;
}

/// Each destination's moves in the order of observation.
std::map<std::string, Moves> movesByDestination(const Moves& moves, const std::optional<std::string>& destinationID)
{
    std::map<std::string, Moves> groups;
    for (const Move& move : moves) {
        if (!destinationID || move.destinationID == *destinationID)
            groups[move.destinationID].push_back(move);
    }
    for (auto& [id, group] : groups)
        std::stable_sort(
            group.begin(), group.end(), [](const Move& a, const Move& b) { return a.observedAt < b.observedAt; });
    return groups;
}

} // namespace

std::optional<Jump> Jump::detect(const Moves& moves, Time now)
{
    std::optional<Jump> latest;
    std::size_t latestStart = 0;
    for (std::size_t index = 0; index < moves.size(); ++index) {
        if (!wasWatched(moves[index]))
            continue;
        const std::size_t start = startOfRun(moves, index);
        const std::int64_t weeks = weeksDeleted(moves, start, index);
        if (weeks < leastWeeks)
            continue;
        const Move& last = moves[index];
        const Jump found{last.destinationID, *moves[start].previous, last.oldest, last.observedAt, weeks};
        const bool overlaps = latest && (latestStart >= start || moves[start].observedAt <= latest->noticedAt);
        latestStart = overlaps ? std::min(latestStart, start) : start;
        latest = Jump{found.destinationID, overlaps ? std::min(latest->from, found.from) : found.from, found.to,
            found.noticedAt, overlaps ? std::max(latest->weeks, found.weeks) : found.weeks};
    }
    const bool isNews = latest && now - latest->noticedAt <= week &&
                        moves.back().oldest.floorSeconds() >= latest->to.floorSeconds(); // nothing came back since
    return isNews ? latest : std::nullopt;
}

std::optional<Jump> BackupSpan::latestJump(
    const Moves& moves, const std::optional<std::string>& destinationID, Time now)
{
    std::optional<Jump> latest;
    for (const auto& [id, group] : movesByDestination(moves, destinationID)) {
        const std::optional<Jump> jump = Jump::detect(group, now);
        if (jump && (!latest || jump->noticedAt > latest->noticedAt))
            latest = jump;
    }
    return latest;
}

std::optional<Move> BackupSpan::movedWhileAway(
    const Moves& moves, const std::optional<std::string>& destinationID, Time now)
{
    if (latestJump(moves, destinationID, now))
        return std::nullopt;
    std::optional<Move> latest;
    for (const auto& [id, group] : movesByDestination(moves, destinationID)) {
        const Move& last = group.back();
        const bool isCandidate = last.previous && !wasWatched(last) && now - last.observedAt <= week &&
                                 weeksDeleted(group, group.size() - 1, group.size() - 1) >= leastWeeks;
        if (isCandidate && (!latest || last.observedAt > latest->observedAt))
            latest = last;
    }
    return latest;
}

} // namespace corvane
