#pragma once

#include "Sources/Base/PathSets.h"
#include "Sources/Browse/Visibility/FolderOverrides.h"
#include "Sources/Journal/Store/JournalStore.h"
#include "Sources/Pending/DistinctCount.h"
#include "Sources/Pending/ReadingPlan.h"

#include <cstddef>
#include <cstdint>
#include <optional>
#include <string>
#include <utility>
#include <vector>

namespace corvane {

/// The journal's events since a backup, summarised per path and read incrementally. If more than `maxPaths` paths
/// changed, either only their number is known, or a selection is kept: the most recently changed shown paths.
class PendingEvents {
public:
    explicit PendingEvents(std::size_t maxPaths) : maxPaths_(maxPaths) {}

    struct Source {
        JournalStore& journal;
        const std::string& home; // only what lies in it is read
    };

    /// True if there are summaries; false if too much changed and only a count is available. With `lists`, an overflow
    /// gives a selection of what `overrides` show. What was read before a failure is not read again.
    bool read(const ReadingPlan& plan, const Source& source, const FolderOverrides& overrides, bool lists);
    /// False if the current selection was made with other overrides.
    bool isSelectedFor(const FolderOverrides& overrides) const { return !isSelection_ || overrides == overrides_; }

    /// After an overflow, a lower bound of the number of changed paths.
    std::optional<std::int64_t> overflow() const { return overflow_; }
    bool isSelection() const { return isSelection_; }

    std::optional<PathSummary> summary(const std::string& path) const;
    std::size_t pathCount() const { return durable_.size() + live_.size(); } // some count twice
    void addPaths(PathSet& paths) const;

    /// The paths whose summaries changed or went since they were last taken.
    PathSet takeChanged() { return std::exchange(changed_, {}); }
    bool hasChanged() const { return !changed_.empty(); }
    /// Incremented whenever the kept paths are chosen anew, which invalidates everything derived from them.
    std::uint64_t generation() const { return generation_; }

    /// Resets the state for another backup.
    void clear();

private:
    using Summaries = JournalStore::PathSummaries;
    class Admission;
    struct Ranges { // of a plan
        std::vector<EventRange> durable;
        std::vector<EventRange> live;
    };

    static constexpr std::uint64_t chunkWidth = 4'000'000; // event IDs in one reading

    void fold(Summaries summaries, Summaries& into);
    void markChanged(const Summaries& summaries);
    std::size_t distinctPaths() const;
    bool isTooMany(std::size_t paths) const { return paths > maxPaths_; }
    void dropRead();

    // Every path is kept. False: there are too many.
    bool readAll(const Ranges& ranges, const Source& source);
    bool readChunk(const EventRange& chunk, const Source& source);
    bool readLive(const std::vector<EventRange>& ranges, const Source& source);
    /// Stops early where there are too many paths.
    Summaries readPaths(const EventRange& range, const Source& source) const;
    bool noteOverflow(std::size_t width);

    // A selection of the paths is kept.
    void beginSelection(const FolderOverrides& overrides, const std::string& home);
    void readSelection(const Ranges& ranges, const Source& source);
    void readSelected(const EventRange& range, const Source& source, Summaries& into);
    /// Reads the rest for the selected paths alone, where counting all others would take too long.
    bool finishQuickly(const std::vector<EventRange>& rest, const Source& source);
    bool admits(const PathSummary& summary, const std::string& home);
    void trim(std::size_t slack);
    std::uint64_t newestEvent(const std::string& path) const;
    std::size_t slack() const;

    const std::size_t maxPaths_;

    Summaries durable_; // of settled ranges
    std::vector<EventRange> consumed_;
    Summaries live_; // of the segment that is being recorded
    std::vector<EventRange> liveRead_;
    PathSet changed_;
    std::uint64_t generation_ = 0;

    std::optional<std::int64_t> overflow_;
    std::size_t overflowWidth_ = 0; // paths in the reading that passed the limit
    bool isSelection_ = false;
    FolderOverrides overrides_; // that made the selection
    PathSet selected_;
    std::uint64_t floor_ = 0; // paths last changed at or before this ID are not admitted; 0: unknown
    DistinctCount counted_;   // hashes of all changed paths

    // While one range is read for the selection.
    std::vector<std::string> admitted_;
    PathMap<std::uint64_t> newest_; // of paths whose summaries are still to come
};

} // namespace corvane
