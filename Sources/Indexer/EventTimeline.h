#pragma once

#include "Sources/Backups/ChangeEvent.h"
#include "Sources/Base/PathSets.h"

#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

namespace corvane {

/// Whether the event created, moved or removed a folder, and so affects the folder's whole subtree.
bool isFolderChange(ChangeEvent::Kind kind);
/// Whether the event may have changed what lies below its path.
bool isStructuralChange(ChangeEvent::Kind kind);

/// The journal's events of a range of IDs, indexed by order and by path. Paths are interned, so it stays small with
/// millions of events.
class EventTimeline {
public:
    using PathID = std::uint32_t;

    /// A compact event, without the fields that only the journal needs.
    class Event {
    public:
        Event(const ChangeEvent& event, PathID path);

        std::uint64_t eventID;
        ChangeEvent::Kind kind;
        PathID path;

        std::optional<std::uint64_t> fileID() const;

    private:
        std::uint64_t fileID_; // 0: none
    };

    /// Events outside of the range are left out. With equal IDs the given order stays.
    EventTimeline(std::vector<ChangeEvent> events, std::uint64_t lowerExclusive, std::uint64_t head);
    EventTimeline(EventTimeline&&) = default;
    EventTimeline& operator=(EventTimeline&&) = default;

    /// Extends the timeline to a new head with the events above the old head.
    void extend(const std::vector<ChangeEvent>& events, std::uint64_t head);

    std::uint64_t lowerExclusive() const { return lowerExclusive_; }
    std::uint64_t head() const { return head_; }
    bool covers(std::uint64_t lower, std::uint64_t upper) const { return lower >= lowerExclusive_ && upper <= head_; }

    /// The events in (`lower`, `upper`].
    std::span<const Event> events(std::uint64_t lower, std::uint64_t upper) const;
    /// The path's first event above `id`.
    const Event* firstEvent(std::string_view path, std::uint64_t id) const;
    /// The old path's event, if `event` is that of a rename's new path. It comes right before, so `event` has to be the
    /// timeline's own, not a copy.
    const Event* renameSource(const Event& event) const;

    /// Paths that occur, and the folders above them, are numbered from 0 on.
    std::size_t pathCount() const { return paths_.size(); }
    const std::string& path(PathID id) const { return *paths_[id].text; }

    /// Whether the item may differ from what it was at `id`: it or an ancestor changed, or that is unknown.
    bool changedAfter(std::string_view path, std::uint64_t id) const;
    /// Whether a folder above the path was made, moved or deleted above `id`.
    bool folderAboveChangedAfter(std::string_view path, std::uint64_t id) const;
    /// Like `folderAboveChangedAfter`, for the events in (`lower`, `upper`].
    bool folderAboveChanged(std::string_view path, std::uint64_t lower, std::uint64_t upper) const;

private:
    static constexpr PathID none = UINT32_MAX;

    struct Path {
        const std::string* text;
        PathID folder;                      // the parent; `none` directly below the root
        std::vector<std::uint32_t> events;  // indexes into `sorted_`, ascending
        std::uint64_t lastStructural = 0;   // the path's last event that changes what lies below it
        std::uint64_t lastFolderChange = 0; // the last event that created, moved or removed a folder here
    };

    void add(const std::vector<ChangeEvent>& events, std::uint64_t lowerExclusive);
    PathID number(std::string_view path);
    const Path* find(std::string_view path) const;
    const Path* nearestFolder(std::string_view path) const;
    /// The first of a path's events above `id`.
    std::vector<std::uint32_t>::const_iterator firstAbove(const Path& path, std::uint64_t id) const;
    template <class Condition>
    bool anyFolder(std::string_view path, const Condition& condition) const;

    std::uint64_t lowerExclusive_;
    std::uint64_t head_;
    std::vector<Event> sorted_;
    std::vector<Path> paths_;
    PathMap<PathID> numbers_;
};

} // namespace corvane
