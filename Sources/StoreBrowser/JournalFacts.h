#pragma once

#include "Sources/Browse/BrowseChange.h"
#include "Sources/Journal/Store/JournalStore.h"
#include "Sources/Pending/EventTimeMap.h"
#include "Sources/Pending/PendingBoundary.h"
#include "Sources/Pending/ReadingPlan.h"

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <vector>

namespace corvane {

class ChangeIndexStore;
class FileSystemProbe;
class IndexCoverage;
class TimeCache;

/// What the journal says about one path since the newest backup. Nothing here fails: what can't be read is unknown.
class JournalFacts {
public:
    struct Deletion {
        std::optional<ChangeTime> time;
        BrowseChange::Certainty certainty = BrowseChange::Certainty::inferred;
    };

    /// Nothing for a path outside the home folder, without a journal, and where the newest backup's boundary is not
    /// recorded.
    static std::optional<JournalFacts> forPath(std::string path, std::string home, const IndexCoverage& coverage,
        ChangeIndexStore& store, std::shared_ptr<JournalStore> journal);

    /// The renaming or removal of a folder around the path counts as a change. Nothing where the journal has gaps, or
    /// the only change lies within an estimated boundary.
    std::optional<bool> changedSinceLastBackup(bool includesContents) const;

    /// For an item that is missing now: its last event, or the later removal of a folder around it.
    Deletion pendingDeletion(FileSystemProbe& files, TimeCache& times) const;

private:
    JournalFacts() = default;

    std::optional<bool> changedInRange(const EventRange& range, bool includesContents) const;
    std::vector<std::string> foldersAround() const;
    std::vector<ChangeEvent> pathEvents(const std::string& path) const;
    bool hasAllEvents() const { return plan_.isComplete && !state_.liveDropped; }

    std::string path_;
    std::string home_;
    std::shared_ptr<JournalStore> journal_;
    RecordingState state_;
    PendingBoundary boundary_;
    ReadingPlan plan_;
    std::uint64_t sampleFloor_ = 0;
};

} // namespace corvane
