/*
 * Keeps summaries between readings, so that a new reading covers only what was not read before.
 * Settled ranges are noted in `consumed_` and their summaries in `durable_`; `liveRead_` and
 * `live_` do the same for the segment being recorded, and each pair must change together. `read`
 * first tries to keep every path. Past the limit it either drops the summaries and leaves a count,
 * or goes on with a selection.
 */
#include "Sources/Pending/PendingEvents.h"

#include "Sources/Base/EventRangeSets.h"
#include "Sources/Pending/EventChunks.h"

#include <algorithm>
#include <utility>

namespace corvane {

void PendingEvents::clear()
{
    dropRead();
    overflow_.reset();
    overflowWidth_ = 0;
    isSelection_ = false;
    selected_.clear();
    floor_ = 0;
    counted_.clear();
}

void PendingEvents::dropRead()
{
    durable_.clear();
    consumed_.clear();
    live_.clear();
    liveRead_.clear();
    changed_.clear();
    // `changed_` was just emptied and cannot name the dropped paths, so the new generation has to
    // tell that they went.
    ++generation_;
}

bool PendingEvents::read(const ReadingPlan& plan, const Source& source, const FolderOverrides& overrides, bool lists)
{
    // The limit was passed before and no list is wanted, so the known count is enough and nothing
    // is read.
    if (overflow_ && !isSelection_ && !lists)
        return false;
    // What is still to come is never taken for read, whatever a damaged row claims to cover.
    const std::vector<EventRange> recorded{{0, source.journal.newestEventID().value_or(0)}};
    const Ranges ranges{intersectRanges(plan.durable, recorded), intersectRanges(plan.live, recorded)};
    if (!overflow_ && readAll(ranges, source))
        return true;
    if (!isSelection_ && !lists) {
        dropRead();
        return false;
    }
    // A selection made with other overrides still serves where no list is asked for.
    const bool isUsable = isSelection_ && (!lists || overrides == overrides_);
    if (!isUsable) {
        if (isSelection_)
            dropRead(); // what others show was not kept
        beginSelection(overrides, source.home);
    }
    readSelection(ranges, source);
    return true;
}

std::optional<PathSummary> PendingEvents::summary(const std::string& path) const
{
    const auto settled = durable_.find(path);
    const auto recent = live_.find(path);
    if (settled == durable_.end())
        return recent == live_.end() ? std::nullopt : std::optional(recent->second);
    // A copy, so that `live_` stays apart and can be dropped without touching the settled part.
    PathSummary summary = settled->second;
    if (recent != live_.end())
        summary.absorb(recent->second);
    return summary;
}

void PendingEvents::addPaths(PathSet& paths) const
{
    for (const Summaries* summaries : {&durable_, &live_}) {
        for (const auto& [path, summary] : *summaries)
            paths.insert(path);
    }
}

/// Events that are folded in twice do no harm.
void PendingEvents::fold(Summaries summaries, Summaries& into)
{
    // Has to come before the merge, which takes the new paths out of `summaries`.
    markChanged(summaries);
    // With path a kept and a and b found, this moves b over and leaves a behind to be absorbed.
    into.merge(summaries);
    for (const auto& [path, summary] : summaries) // what was there already
        into.at(path).absorb(summary);
}

void PendingEvents::markChanged(const Summaries& summaries)
{
    for (const auto& [path, summary] : summaries)
        changed_.insert(path);
}

std::size_t PendingEvents::distinctPaths() const
{
    return durable_.size() + static_cast<std::size_t>(std::count_if(live_.begin(), live_.end(),
                                 [&](const auto& entry) { return !durable_.contains(entry.first); }));
}

bool PendingEvents::readAll(const Ranges& ranges, const Source& source)
{
    // Settled chunks come first: one that covers all of `liveRead_` takes the live summaries over
    // before the check below could drop them.
    EventChunks chunks(subtractRanges(ranges.durable, consumed_), chunkWidth);
    while (const std::optional<EventRange> chunk = chunks.next()) {
        if (!readChunk(*chunk, source))
            return false;
    }
    if (!subtractRanges(liveRead_, ranges.live).empty()) { // the segment ended, or lost something
        // A summary cannot give back single events, so all live ones go, and the ranges that are
        // still live are read again below.
        markChanged(live_);
        live_.clear();
        liveRead_.clear();
    }
    return readLive(subtractRanges(ranges.live, liveRead_), source);
}

bool PendingEvents::readChunk(const EventRange& chunk, const Source& source)
{
    std::vector<EventRange> parts{chunk};
    // Only a chunk that covers everything read live can take it over. With (50, 80] read live and
    // the chunk (0, 100], just (0, 50] and (80, 100] are left to read.
    if (!liveRead_.empty() && subtractRanges(liveRead_, parts).empty()) {
        // What was read while it was recorded is settled now.
        parts = subtractRanges(parts, liveRead_);
        consumed_ = uniteRanges(consumed_, std::exchange(liveRead_, {}));
        fold(std::exchange(live_, {}), durable_);
    }
    for (const EventRange& part : parts) {
        Summaries found = readPaths(part, source);
        // Taken before the fold, which uses `found` up.
        const std::size_t count = found.size();
        fold(std::move(found), durable_);
        consumed_ = uniteRanges(consumed_, {part});
        if (isTooMany(durable_.size()))
            return noteOverflow(count);
    }
    return true;
}

bool PendingEvents::readLive(const std::vector<EventRange>& ranges, const Source& source)
{
    for (const EventRange& range : ranges) {
        fold(readPaths(range, source), live_);
        liveRead_ = uniteRanges(liveRead_, {range});
        if (isTooMany(distinctPaths()))
            return noteOverflow(live_.size());
    }
    return true;
}

PendingEvents::Summaries PendingEvents::readPaths(const EventRange& range, const Source& source) const
{
    return source.journal
        .pathSummaries(source.home, range, chunkWidth, nullptr, [this](std::size_t paths) { return isTooMany(paths); })
        .paths;
}

bool PendingEvents::noteOverflow(std::size_t width)
{
    // Reading ends here, and ranges not read yet may hold further paths.
    overflow_ = static_cast<std::int64_t>(distinctPaths());
    overflowWidth_ = width;
    return false;
}

} // namespace corvane
