#pragma once

#include "Sources/Backups/FileStat.h"
#include "Sources/Base/PathSets.h"
#include "Sources/Index/ChangeEntry.h"
#include "Sources/Index/ChangeSetRecord.h"
#include "Sources/Indexer/ChangeSetBuilder.h"
#include "Sources/Indexer/EventTimeline.h"

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

namespace corvane {

/// The input of one build: the events in (`lower`, `upper`] lie between the two backups.
struct SetWindow {
    SetWindow(
        const std::string& scope, const BackupPoint& older, const BackupPoint& newer, const EventTimeline& timeline);

    const std::string& scope;
    const BackupPoint& older;
    const BackupPoint& newer;
    const EventTimeline& timeline;
    std::uint64_t lower;
    std::uint64_t upper;
};

/// A path that may have changed between the two backups, and what a build learns of it.
struct ChangeCandidate {
    struct State {
        ItemState state;
        StateBasis basis;
    };

    std::string path;
    ChangeEvent::Kind kinds = ChangeEvent::Kind::none; // of all its events between the backups
    const EventTimeline::Event* first = nullptr;
    const EventTimeline::Event* last = nullptr;
    const EventTimeline::Event* firstRename = nullptr;
    const EventTimeline::Event* lastRename = nullptr;
    std::int64_t renameRecords = 0;
    std::optional<std::uint64_t> fileID;       // of the item that was there last
    std::optional<std::uint64_t> firstMovedID; // the file ID of the first rename
    bool wasMovedOut = false;                  // a folder left the volume from here with all it held
    bool inOlderBracket = false;               // an event lies where the backup's boundary is only estimated
    bool inNewerBracket = false;
    ChangeEntry::Evidence evidence = ChangeEntry::Evidence::none;

    std::optional<State> older;
    std::optional<State> newer;
    bool isNewerFromBackup = false;
    bool isLeftOut = false;       // unchanged on this computer since the newer backup, which lacks it
    std::optional<FileStat> stat; // the live item's, once it was looked up

    bool wasCreated() const
    {
        return first && containsAny(first->kind, ChangeEvent::Kind::created) &&
               !containsAny(first->kind, ChangeEvent::Kind::removed);
    }
    bool isDirectory() const { return containsAny(kinds, ChangeEvent::Kind::directory); }
    /// For a path that is a folder in both backups: whether a folder was moved from or to it in between. A folder's
    /// contents move without events, and what happens to them elsewhere has other paths, so they may be anything now.
    bool isReplacedFolder() const
    {
        return isDirectory() && (wasMovedOut || containsAny(kinds, ChangeEvent::Kind::renamed));
    }
    bool isOnlyListed() const { return evidence == ChangeEntry::Evidence::rescan; }
};

/// The candidates of a build, in the order of their paths.
struct ChangeCandidates {
    std::vector<ChangeCandidate> list;
    ChangeSetRecord::Rescan rescan = ChangeSetRecord::Rescan::none;
    /// Items that were deleted or moved out of a folder that was itself moved: from their paths in the older backup to
    /// where they would be now.
    PathMap<std::string> leftMovedFolder;

    /// From the events, and from the folders that they touched: changes there may have left no event of their own.
    static ChangeCandidates collect(const ChangeSetBuilder& builder, const SetWindow& window, bool newerIsNewest);

    const ChangeCandidate* find(std::string_view path) const;
};

} // namespace corvane
