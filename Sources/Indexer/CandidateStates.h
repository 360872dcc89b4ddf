#pragma once

#include "Sources/Indexer/ChangeCandidates.h"
#include "Sources/Indexer/ChangeSetBuilder.h"

#include <cstdint>
#include <vector>

namespace corvane {

/// Finds out what the candidates of a build were in the older and in the newer backup. Every state comes from the best
/// source that has it: this computer, earlier sets, the backup itself, or the events alone.
class CandidateStates {
public:
    CandidateStates(const ChangeSetBuilder& builder, const SetWindow& window, const KnownStates& known,
        ChangeCandidates& candidates)
        : builder_(builder), window_(window), known_(known), candidates_(candidates)
    {}

    void find();

    /// Discards the live states of items that changed again during the build, and reads the newer backup instead.
    /// `meanwhile`: the events since the timeline's head; nothing if some may be missing. Returns the number of such
    /// items.
    std::int64_t dropRaced(const std::optional<std::vector<ChangeEvent>>& meanwhile);

private:
    using State = ChangeCandidate::State;
    using Candidates = std::vector<ChangeCandidate*>;

    void findLiveStates();
    void findOlderStates();
    void findNewerStates();
    /// Corrects the live states of items that the newer backup could not read.
    void findLeftOut();

    /// Prefetches the candidates that will be looked up in the backup, and returns their number.
    std::int64_t prefetch(Candidates candidates, const BackupPoint& backup, std::int64_t limit,
        int (CandidateStates::*priority)(ChangeCandidate&));
    int olderPriority(ChangeCandidate& candidate);
    int newerPriority(ChangeCandidate& candidate);
    int leftOutPriority(ChangeCandidate& candidate);

    std::optional<State> olderFromBackup(const ChangeCandidate& candidate) const;
    std::optional<State> newerFromBackup(const ChangeCandidate& candidate) const;
    bool folderAboveChangedBefore(const ChangeCandidate& candidate) const;
    std::optional<ItemState> olderFromEvents(const ChangeCandidate& candidate) const;
    std::optional<ItemState> olderByGuess(const ChangeCandidate& candidate) const;
    /// Whether the path's first event, a rename from `source`, seems to have replaced a document.
    bool hasReplaced(const ChangeCandidate& candidate, const EventTimeline::Event& source) const;
    std::optional<State> newerFromEvents(ChangeCandidate& candidate);
    bool isPlaceholderNow(ChangeCandidate& candidate);

    const ChangeSetBuilder& builder_;
    const SetWindow& window_;
    const KnownStates& known_;
    ChangeCandidates& candidates_;
    std::int64_t newerPrefetched_ = 0;
};

} // namespace corvane
