/*
 * Holds the change events of a range of IDs in ID order and answers whether a path, or a folder
 * above it, changed after an ID or between two. Each path gets a number, a list of places in the
 * sorted events and a link to its folder, so questions about folders climb links instead of
 * searching by name. New events are only appended above the old head, which keeps the recorded
 * places valid.
 */
#include "Sources/Indexer/EventTimeline.h"

#include "Sources/Base/ParentPaths.h"

#include <algorithm>

namespace corvane {

using Kind = ChangeEvent::Kind;

bool isFolderChange(Kind kind)
{
    // Modified or metadata events on a folder don't count, as they neither bring, remove nor
    // rename it.
    return containsAny(kind, Kind::directory) && containsAny(kind, Kind::created | Kind::removed | Kind::renamed);
}

bool isStructuralChange(Kind kind) { return isFolderChange(kind) || containsAny(kind, Kind::mustScan); }

EventTimeline::Event::Event(const ChangeEvent& event, PathID number)
    : eventID(event.eventID), kind(event.kind), path(number), fileID_(event.fileID.value_or(0))
{}

std::optional<std::uint64_t> EventTimeline::Event::fileID() const
{
    // Zero stands for no file ID, both here and in the constructor.
    return fileID_ == 0 ? std::nullopt : std::optional(fileID_);
}

EventTimeline::EventTimeline(std::vector<ChangeEvent> events, std::uint64_t lowerExclusive, std::uint64_t head)
    : lowerExclusive_(lowerExclusive), head_(head)
{
    add(events, lowerExclusive);
}

void EventTimeline::extend(const std::vector<ChangeEvent>& events, std::uint64_t head)
{
    // The old head is taken before it is raised, as it bounds the new events from below. From head
    // 500, extending to 600 takes in 501 to 600; a lower head takes in nothing.
    const std::uint64_t oldHead = head_;
    head_ = std::max(head, oldHead);
    add(events, oldHead);
}

void EventTimeline::add(const std::vector<ChangeEvent>& events, std::uint64_t lowerExclusive)
{
    const auto first = static_cast<std::uint32_t>(sorted_.size());
    for (const ChangeEvent& event : events) {
        if (lowerExclusive < event.eventID && event.eventID <= head_)
            sorted_.emplace_back(event, number(event.path));
    }
    // Sorting the new part is enough, since its IDs all lie above the earlier ones. It must happen
    // before the loop below records places; events with equal IDs keep their order of arrival.
    if (!std::ranges::is_sorted(sorted_.begin() + first, sorted_.end(), {}, &Event::eventID))
        std::ranges::stable_sort(sorted_.begin() + first, sorted_.end(), {}, &Event::eventID);

    for (std::uint32_t place = first; place < sorted_.size(); ++place) {
        const Event& event = sorted_[place];
        Path& path = paths_[event.path];
        // Places are added in ascending order, so each list is sorted by event ID and the last
        // assignments below hold the highest ID.
        path.events.push_back(place);
        if (isStructuralChange(event.kind))
            path.lastStructural = event.eventID;
        if (isFolderChange(event.kind))
            path.lastFolderChange = event.eventID;
    }
}

EventTimeline::PathID EventTimeline::number(std::string_view path)
{
    // Runs of events at one path skip the lookup.
    if (!sorted_.empty() && this->path(sorted_.back().path) == path)
        return sorted_.back().path;
    if (const auto known = numbers_.find(path); known != numbers_.end())
        return known->second;
    const std::string_view above = parentOrEmpty(path);
    const PathID folder = above.empty() ? none : number(above);
    // The ID is taken after the folder was numbered, because that call may add paths itself; taken
    // earlier, it would belong to a folder.
    const auto id = static_cast<PathID>(paths_.size());
    const auto added = numbers_.emplace(path, id).first;
    // The entry points to the key inside numbers_, so that container must not relocate its keys as
    // it grows.
    paths_.push_back({&added->first, folder, {}});
    return id;
}

std::span<const EventTimeline::Event> EventTimeline::events(std::uint64_t lower, std::uint64_t upper) const
{
    // A reversed range would put the end of the span before its start. Otherwise the lower ID is
    // excluded and the upper included: 10 and 20 give events 11 to 20.
    if (upper <= lower)
        return {};
    const auto first = std::ranges::upper_bound(sorted_, lower, {}, &Event::eventID);
    return {first, std::ranges::upper_bound(sorted_, upper, {}, &Event::eventID)};
}

const EventTimeline::Event* EventTimeline::firstEvent(std::string_view path, std::uint64_t id) const
{
    const Path* found = find(path);
    if (!found)
        return nullptr;
    const auto place = firstAbove(*found, id);
    // A path numbered only as a folder of others has no events and gives null as well.
    return place == found->events.end() ? nullptr : &sorted_[*place];
}

const EventTimeline::Event* EventTimeline::renameSource(const Event& event) const
{
    // The event must be an element of sorted_, not a copy, because its source is read from the
    // place before it. The first element has none.
    if (!containsAny(event.kind, Kind::renamed) || &event == sorted_.data())
        return nullptr;
    const Event* const source = &event - 1;
    const bool isSource = containsAny(source->kind, Kind::renamed) && source->eventID + 1 == event.eventID &&
                          source->path != event.path && event.fileID() && source->fileID() == event.fileID();
    return isSource ? source : nullptr;
}

bool EventTimeline::changedAfter(std::string_view path, std::uint64_t id) const
{
    // Outside the covered range nothing is known, so the path counts as changed. The lower bound
    // itself is allowed, since the events after it are held.
    if (id < lowerExclusive_ || id > head_)
        return true;
    const Path* found = find(path);
    if (found && !found->events.empty() && sorted_[found->events.back()].eventID > id)
        return true;
    return anyFolder(path, [id](const Path& folder) { return folder.lastStructural > id; });
}

bool EventTimeline::folderAboveChangedAfter(std::string_view path, std::uint64_t id) const
{
    // Unlike changedAfter, this ignores mustScan events, the path's own events and the limits of
    // the covered range.
    return anyFolder(path, [id](const Path& folder) { return folder.lastFolderChange > id; });
}

bool EventTimeline::folderAboveChanged(std::string_view path, std::uint64_t lower, std::uint64_t upper) const
{
    return anyFolder(path, [&](const Path& folder) {
        if (folder.lastFolderChange <= lower)
            return false;
        // The last folder change may lie above the upper ID, so the events are walked. For 100 to
        // 200 with the last one at 250, an earlier one at 150 still counts.
        for (auto place = firstAbove(folder, lower); place != folder.events.end(); ++place) {
            const Event& event = sorted_[*place];
            // This ends the search in this folder only; anyFolder goes on with the one above.
            if (event.eventID > upper)
                return false;
            if (isFolderChange(event.kind))
                return true;
        }
        return false;
    });
}

const EventTimeline::Path* EventTimeline::find(std::string_view path) const
{
    const auto found = numbers_.find(path);
    return found == numbers_.end() ? nullptr : &paths_[found->second];
}

/// Folders above a numbered path are numbered too, so the first one found leads to all others.
const EventTimeline::Path* EventTimeline::nearestFolder(std::string_view path) const
{
    // A numbered path starts at its folder, so its own events are never taken for those of a
    // folder above.
    if (const Path* found = find(path))
        return found->folder == none ? nullptr : &paths_[found->folder];
    for (path = parentOrEmpty(path); !path.empty(); path = parentOrEmpty(path)) {
        if (const Path* found = find(path))
            return found;
    }
    return nullptr;
}

template <class Condition>
bool EventTimeline::anyFolder(std::string_view path, const Condition& condition) const
{
    for (const Path* folder = nearestFolder(path); folder;
         folder = folder->folder == none ? nullptr : &paths_[folder->folder]) {
        if (condition(*folder))
            return true;
    }
    return false;
}

std::vector<std::uint32_t>::const_iterator EventTimeline::firstAbove(const Path& path, std::uint64_t id) const
{
    return std::ranges::upper_bound(
        path.events, id, {}, [this](std::uint32_t place) { return sorted_[place].eventID; });
}

} // namespace corvane
