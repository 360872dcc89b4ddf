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

/// Whether a folder came, moved or went by the event, and with it all that it holds.
bool isFolderChange(ChangeEvent::Kind kind);
/// Whether the event may have changed what lies below its path.
bool isStructuralChange(ChangeEvent::Kind kind);

/// The journal's events of a range of event IDs, in their order and by path. It stays small with millions of events:
/// every path is held once.
class EventTimeline {
public:
    using PathID = std::uint32_t;

    /// An event without what the journal alone needs.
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

    /// Goes on up to a new head with the events above the old one.
    void extend(const std::vector<ChangeEvent>& events, std::uint64_t head);

    std::uint64_t lowerExclusive() const { return lowerExclusive_; }
    std::uint64_t head() const { return head_; }
    bool covers(std::uint64_t lower, std::uint64_t upper) const { return lower >= lowerExclusive_ && upper <= head_; }

    /// Those above `lower` up to `upper`.
    std::span<const Event> events(std::uint64_t lower, std::uint64_t upper) const;
    /// The first one of the path above `id`.
    const Event* firstEvent(std::string_view path, std::uint64_t id) const;

    /// Paths that occur, and the folders above them, are numbered from 0 on.
    std::size_t pathCount() const { return paths_.size(); }
    const std::string& path(PathID id) const { return *paths_[id].text; }

    /// Whether the item may be another one than it was at `id`: it or a folder above it changed, or nobody knows.
    bool changedAfter(std::string_view path, std::uint64_t id) const;
    /// Whether a folder above the path was made, moved or deleted above `id`.
    bool folderAboveChangedAfter(std::string_view path, std::uint64_t id) const;
    /// The same above `lower` up to `upper`.
    bool folderAboveChanged(std::string_view path, std::uint64_t lower, std::uint64_t upper) const;

private:
    static constexpr PathID none = UINT32_MAX;

    struct Path {
        const std::string* text;
        PathID folder;                      // the next one above; `none` below the root
        std::vector<std::uint32_t> events;  // places in `sorted_`, rising
        std::uint64_t lastStructural = 0;   // the path's last event that changes what lies below it
        std::uint64_t lastFolderChange = 0; // the last one by which a folder came, moved or went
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
