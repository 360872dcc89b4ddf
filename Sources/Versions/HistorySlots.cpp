/*
 * Cuts a file's history into groups of backups that are still to be read. Each run of neighbouring
 * unread entries becomes one group, and the known entries beside it may join as anchors, which
 * give the reader something to compare the run's ends with.
 */
#include "Sources/Versions/HistorySlots.h"

#include <algorithm>

namespace corvane {
namespace {

using Presence = FileHistory::Presence;

// An entry of unknown presence that has an observation was already looked at, so it isn't a gap.
bool isUnread(const Presence& presence) { return presence.kind == Presence::Kind::unknown && !presence.observation; }

/// What is known of a neighbour counts only for the path that the group reads.
std::optional<HistorySlot> anchorSlot(
    const Presence& presence, const std::string& readPath, const FileHistory& history, platform::Time now)
{
    HistorySlot slot{presence.backup, readPath, true};
    if (presence.observation && presence.observation->readPath == readPath) {
        slot.value = presence.observation;
        return slot;
    }
    if (readPath != history.path)
        return std::nullopt;
    // Absence known without an observation becomes an assumed value. In the remaining cases the
    // anchor has no value yet.
    if (!presence.observation && presence.kind == Presence::Kind::absent)
        slot.value = BackupObservation(history.path, presence.backup.id, std::nullopt, BackupObservation::State::absent,
            std::nullopt, std::nullopt, BackupObservation::Source::assumed, now);
    return slot;
}

} // namespace

HistorySlots historySlots(const FileHistory& history, platform::Time now)
{
    std::vector<Presence> presence = history.presence;
    // Done first, so that unread runs parted only by thinned backups become one.
    std::erase_if(presence, [](const Presence& entry) { return entry.backup.isThinned; });

    HistorySlots groups;
    auto begin = std::find_if(presence.begin(), presence.end(), isUnread);
    while (begin != presence.end()) {
        const auto end = std::find_if_not(begin, presence.end(), isUnread);
        // The path found for the first entry is used for the whole group.
        const std::string readPath = history.pathInBackup(begin->backup.id);
        std::vector<HistorySlot> group;
        const auto addAnchor = [&](const Presence& neighbour) {
            if (std::optional<HistorySlot> anchor = anchorSlot(neighbour, readPath, history, now))
                group.push_back(std::move(*anchor));
        };
        if (begin != presence.begin())
            addAnchor(*(begin - 1));
        for (auto entry = begin; entry != end; ++entry)
            group.push_back({entry->backup, readPath});
        if (end != presence.end())
            addAnchor(*end);
        groups.push_back(std::move(group));
        // Starts at `end`, so one known entry between two runs can be the last anchor of one group
        // and the first of the next.
        begin = std::find_if(end, presence.end(), isUnread);
    }
    return groups;
}

} // namespace corvane
