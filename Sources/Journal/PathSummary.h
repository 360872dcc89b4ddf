#pragma once

#include "Platform/Foundation/Time.h"
#include "Sources/Backups/ChangeEvent.h"

#include <cstdint>
#include <optional>
#include <string>

namespace corvane {

/// What the journal holds about one path in a window of event IDs.
struct PathSummary {
    /// Events with one of these flags are stream notices, not changes of the path, and are ignored.
    static constexpr FSEventFlags excludedFlags = FSEventFlags::userDropped | FSEventFlags::kernelDropped |
                                                  FSEventFlags::eventIdsWrapped | FSEventFlags::historyDone |
                                                  FSEventFlags::rootChanged;

    std::string path;
    std::uint64_t firstID = 0;
    ChangeEvent::Kind firstKind = ChangeEvent::Kind::none;
    std::uint64_t lastID = 0;
    ChangeEvent::Kind lastKind = ChangeEvent::Kind::none;
    platform::Time lastObservedAt;
    ChangeEvent::Source lastSource = ChangeEvent::Source::live;
    ChangeEvent::Kind kinds = ChangeEvent::Kind::none; // of all events together
    std::optional<std::uint64_t> fileID;               // of the last event
    std::optional<std::uint64_t> firstRenameID;
    std::optional<std::uint64_t> firstRenameFileID;
    std::optional<std::uint64_t> minFileID; // of the events that have one
    std::optional<std::uint64_t> maxFileID;

    /// Merges another summary of the same path. Commutative and idempotent.
    void absorb(const PathSummary& other);

    friend bool operator==(const PathSummary&, const PathSummary&) = default;
};

} // namespace corvane
