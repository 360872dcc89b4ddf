// The selection that `PendingEvents` keeps when more than `maxPaths_` paths changed: the top `maxPaths_` shown paths by
// their newest event, in bounded memory.
//
// Events are read in chunks, newest first, and every changed path is counted. A path is admitted if the selection has
// room or its newest event is above `floor_`, the newest event of the oldest selected path. The selection may exceed
// its size by `slack()` before `trim` evicts the oldest paths, so that it isn't ranked again for every admission.
//
// Invariant: a selected path's summaries cover every range in `consumed_`. A path admitted late is therefore looked up
// again in the older ranges that were read without it.

#include "Sources/Base/EventRangeSets.h"
#include "Sources/Browse/Visibility/NameVisibility.h"
#include "Sources/Pending/EventChunks.h"
#include "Sources/Pending/PendingEvents.h"

#include <algorithm>
#include <functional>
#include <limits>

namespace corvane {

namespace {

/// Moves the `count` most recently changed paths to the front, and returns the lowest event ID among them.
std::uint64_t putLatestFirst(std::vector<std::pair<std::uint64_t, std::string>>& paths, std::size_t count)
{
    const auto last = paths.begin() + static_cast<std::ptrdiff_t>(count - 1);
    std::nth_element(paths.begin(), last, paths.end(), std::greater<>());
    return last->first;
}

} // namespace

/// A scope guard for reading one range: if the read throws, the paths that it admitted are deselected, since their
/// summaries were never stored.
class PendingEvents::Admission {
public:
    explicit Admission(PendingEvents& events) : events_(events) {}
    ~Admission()
    {
        if (!isKept_) {
            for (const std::string& path : events_.admitted_)
                events_.selected_.erase(path);
        }
        events_.admitted_.clear();
        events_.newest_.clear();
    }
    Admission(const Admission&) = delete;
    Admission& operator=(const Admission&) = delete;

    void keep() { isKept_ = true; }

private:
    PendingEvents& events_;
    bool isKept_ = false;
};

/// Switches from keeping every path to keeping a selection, seeded with the summaries read so far.
void PendingEvents::beginSelection(const FolderOverrides& overrides, const std::string& home)
{
    Summaries read = std::exchange(durable_, {});
    fold(std::exchange(live_, {}), read);
    liveRead_.clear();
    changed_.clear();
    ++generation_;
    isSelection_ = true;
    overrides_ = overrides;
    selected_.clear();
    floor_ = 0;

    std::vector<std::pair<std::uint64_t, std::string>> shown;
    for (const auto& [path, summary] : read) {
        counted_.add(std::hash<std::string>()(path));
        if (isShownByName(path, home, overrides))
            shown.emplace_back(summary.lastID, path);
    }
    if (shown.size() > maxPaths_) {
        floor_ = putLatestFirst(shown, maxPaths_);
        shown.resize(maxPaths_);
    }
    for (const auto& [newest, path] : shown) {
        selected_.insert(path);
        durable_.insert(read.extract(path));
    }
    markChanged(durable_);
}

/// Reads the settled ranges that are new, then the open segment, and leaves at most `maxPaths_` paths selected.
void PendingEvents::readSelection(const Ranges& ranges, const Source& source)
{
    EventChunks chunks(subtractRanges(ranges.durable, consumed_), chunkWidth);
    while (const std::optional<EventRange> chunk = chunks.next()) {
        // With a full selection, no path of this chunk or an older one can be admitted.
        const bool isTooOld = selected_.size() >= maxPaths_ && floor_ >= chunk->upperInclusive;
        if (isTooOld && finishQuickly(uniteRanges(chunks.rest(), {*chunk}), source))
            break;
        readSelected(*chunk, source, durable_);
        consumed_ = uniteRanges(consumed_, {*chunk});
        trim(slack());
    }
    // The open segment may still turn out to be incomplete, so its summaries are rebuilt at each read.
    markChanged(live_);
    live_.clear();
    liveRead_.clear();
    for (const EventRange& range : ranges.live)
        readSelected(range, source, live_);
    trim(0);
    overflow_ = std::max(overflow_.value_or(0), static_cast<std::int64_t>(counted_.count()));
}

/// Reads one range, admitting paths on the way, and merges the selected paths' summaries into `into`.
void PendingEvents::readSelected(const EventRange& range, const Source& source, Summaries& into)
{
    Admission admission(*this);
    Summaries found = source.journal
                          .pathSummaries(
                              source.home, range, chunkWidth,
                              [&](const PathSummary& summary) { return admits(summary, source.home); }, nullptr)
                          .paths;
    // A path admitted early in this range may have been evicted later in it.
    const auto isGone = [this](const std::string& path) { return !selected_.contains(path); };
    std::erase_if(found, [&](const auto& entry) { return isGone(entry.first); });
    std::erase_if(admitted_, isGone);
    // Backfill the new paths: their events in older ranges were dropped when those ranges were read.
    const std::vector<EventRange> before = intersectRanges(consumed_, {{0, range.lowerExclusive}});
    fold(source.journal.summariesForPaths(admitted_, before), durable_);
    fold(std::move(found), into);
    admission.keep();
}

bool PendingEvents::finishQuickly(const std::vector<EventRange>& rest, const Source& source)
{
    // Looking up each selected path beats a scan only if the rest has many more paths and events than the selection.
    // The other paths then go uncounted, which is why `overflow_` is a lower bound.
    if (overflowWidth_ < 10 * selected_.size())
        return false;
    const auto limit = static_cast<std::int64_t>(8 * selected_.size());
    std::int64_t events = 0;
    for (const EventRange& range : rest)
        events += source.journal.countEvents(range, limit + 1).count;
    if (events <= limit)
        return false;
    fold(source.journal.summariesForPaths({selected_.begin(), selected_.end()}, rest), durable_);
    consumed_ = uniteRanges(consumed_, rest);
    return true;
}

/// Counts the path, and returns whether it is in the selection, adding it if it is shown and recent enough.
bool PendingEvents::admits(const PathSummary& summary, const std::string& home)
{
    const std::string& path = summary.path;
    counted_.add(std::hash<std::string>()(path));
    if (selected_.contains(path)) {
        std::uint64_t& newest = newest_[path];
        newest = std::max(newest, summary.lastID);
        return true;
    }
    if (!isShownByName(path, home, overrides_))
        return false;
    if (selected_.size() >= maxPaths_) {
        // The selection has filled up without a `trim`, so the floor is not known yet.
        if (floor_ == 0) {
            floor_ = std::numeric_limits<std::uint64_t>::max();
            for (const std::string& selected : selected_)
                floor_ = std::min(floor_, newestEvent(selected));
        }
        if (floor_ >= summary.lastID)
            return false;
    }
    selected_.insert(path);
    admitted_.push_back(path);
    newest_[path] = summary.lastID;
    trim(slack());
    return selected_.contains(path); // `trim` may have evicted it again
}

/// If the selection exceeds `maxPaths_` by more than `slack`, evicts all but the newest `maxPaths_` and sets `floor_`.
void PendingEvents::trim(std::size_t slack)
{
    if (selected_.size() <= maxPaths_ + slack)
        return;
    std::vector<std::pair<std::uint64_t, std::string>> ranked;
    ranked.reserve(selected_.size());
    for (const std::string& path : selected_)
        ranked.emplace_back(newestEvent(path), path);
    floor_ = putLatestFirst(ranked, maxPaths_);
    for (std::size_t index = maxPaths_; index < ranked.size(); ++index) {
        const std::string& path = ranked[index].second;
        selected_.erase(path);
        durable_.erase(path);
        live_.erase(path);
        newest_.erase(path);
        changed_.insert(path);
    }
}

/// The path's rank: its highest event ID in the stored summaries and in the range being read.
std::uint64_t PendingEvents::newestEvent(const std::string& path) const
{
    std::uint64_t newest = 0;
    for (const Summaries* summaries : {&durable_, &live_}) {
        if (const auto known = summaries->find(path); known != summaries->end())
            newest = std::max(newest, known->second.lastID);
    }
    const auto coming = newest_.find(path);
    return coming == newest_.end() ? newest : std::max(newest, coming->second);
}

std::size_t PendingEvents::slack() const { return std::max<std::size_t>(maxPaths_ / 20, 1); }

} // namespace corvane
