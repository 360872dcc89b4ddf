/*
 * Folds events into one summary per path: an event first becomes a summary of its own, which is
 * then stored or absorbed by the one already kept for its path.
 */
#include "Sources/Pending/EventSummaries.h"

namespace corvane {
namespace {

PathSummary summaryOf(const ChangeEvent& event)
{
    PathSummary summary;
    summary.path = event.path;
    // A single event is both the first and the last of its path, so absorbing needs no special
    // case for it.
    summary.firstID = summary.lastID = event.eventID;
    summary.firstKind = summary.lastKind = summary.kinds = event.kind;
    summary.lastObservedAt = event.observedAt;
    summary.lastSource = event.source;
    summary.fileID = summary.minFileID = summary.maxFileID = event.fileID;
    if (containsAny(event.kind, ChangeEvent::Kind::renamed)) {
        summary.firstRenameID = event.eventID;
        summary.firstRenameFileID = event.fileID;
    }
    return summary;
}

} // namespace

std::unordered_map<std::string, PathSummary> summarizeEvents(const std::vector<ChangeEvent>& events)
{
    std::unordered_map<std::string, PathSummary> summaries;
    for (const ChangeEvent& event : events) {
        // Tested before anything is stored, so that a skipped event does not even create an entry
        // for its path.
        if (containsAny(static_cast<FSEventFlags>(event.rawFlags), PathSummary::excludedFlags))
            continue;
        PathSummary summary = summaryOf(event);
        const auto [known, isNew] = summaries.try_emplace(event.path, summary);
        if (!isNew)
            known->second.absorb(summary);
    }
    return summaries;
}

} // namespace corvane
