#pragma once

#include "Sources/Indexer/ChangeIndexer.h"
#include "Sources/Indexer/EventTimeline.h"
#include "Sources/Indexer/JournalWindow.h"
#include "Sources/Indexer/KnownStates.h"
#include "Sources/Indexer/SetChains.h"

#include <cstddef>
#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <vector>

namespace corvane {

/// One update of one scope. First what is stored is fitted to the listed backups: sets are merged over backups that
/// were thinned away, and sets that end at no listed backup are deleted. Then every pair of neighbouring backups is
/// judged, oldest first: its set stays, is split, is built from the journal, or is replaced by a record that says why
/// there is none.
///
/// Only pairs within the horizon are built; their number counts for the progress.
class IndexUpdate {
public:
    IndexUpdate(ChangeIndexer& indexer, const std::string& scope, const std::vector<BackupPoint>& backups,
        const ChangeIndexer::UpdateOptions& options);

    std::vector<ChangeSetRecord> run();

private:
    using Pair = JournalWindow;
    using Entries = std::vector<ChangeEntry>;

    // Fitting what is stored to the list
    void checkList();
    void checkDestinations();
    void findSegments();
    void makePairs();
    void mergeOverThinned(const Pair& pair);
    void dropLost(Entries& entries, const Pair& pair);
    void checkRemovals(Entries& entries, const Pair& pair);
    void deleteUnlisted();
    void findHorizon();
    void replayHistory();
    bool needsJournal(const Pair& pair) const;
    bool splitNeedsHistory(const Pair& pair) const;

    // Judging a pair
    void judge(const Pair& pair, bool isWithinHorizon, bool isLearnt);
    void judgeOutside(const Pair& pair);
    void judgeWithin(const Pair& pair);
    bool keepsCompleteSet(const Pair& pair);
    bool keepsFailedSet(const Pair& pair);
    bool split(const Pair& pair);
    void build(const Pair& pair);

    /// The pair's set as it was when the update began, or as the update merged or marked it outside of the horizon.
    const ChangeSetRecord* storedSet(const Pair& pair) const;
    const ChangeSetRecord* reusableSet(const Pair& pair) const;
    /// The sets that say something about a pair that has none of its own.
    std::vector<ChangeSetRecord> coveringSets(const Pair& pair) const;
    /// The holes that can concern the pair.
    std::vector<EventRange> holesFor(const Pair& pair) const;
    bool journalSawWindow(const Pair& pair);

    /// The events from `window` on; nothing where the journal doesn't hold them all.
    const EventTimeline* timeline(const EventRange& window);
    ChangeSetBuilder::Result buildEntries(const Pair& pair, const EventTimeline& events, const KnownStates& known);
    std::optional<std::vector<ChangeEvent>> catchUp(std::uint64_t head, std::uint64_t& reached);

    ChangeSetRecord recordFor(const Pair& pair) const;
    ChangeSetRecord builtRecord(const Pair& pair, const ChangeSetBuilder::Result& result) const;
    const ChangeSetRecord& write(const ChangeSetRecord& record, const Entries& entries);
    /// Stores a set without entries. The states known from earlier sets are invalid from here on.
    const ChangeSetRecord& mark(const Pair& pair, const JournalWindow::Problem& problem);
    void learn(const ChangeSetRecord& set);
    void count();

    ChangeIndexer& indexer_;
    const std::string scope_;
    const ChangeIndexer::UpdateOptions& options_;
    const std::vector<BackupPoint> listed_;
    const SetsByNewer oldSets_; // as stored when the update began
    const bool isTagged_;       // several destinations are followed
    SetsByNewer sets_;

    std::vector<EventRange> holes_;
    std::map<std::int64_t, std::vector<BackupPoint>> splits_; // by the newer end: listed backups inside of a set
    std::vector<SetSegment> keptSegments_;                    // sets that span listed backups and can't be split
    std::vector<Pair> pairs_;
    std::int64_t horizonKey_ = 0; // the first newer backup within the horizon
    std::size_t start_ = 0;       // the first pair within the horizon

    KnownStates known_;
    std::optional<EventTimeline> timeline_;
    std::optional<std::vector<JournalCoverage>> coverage_;
    std::int64_t done_ = 0;
    ChangeIndexer::UpdateStats stats_;
    std::vector<ChangeSetRecord> results_;
};

} // namespace corvane
