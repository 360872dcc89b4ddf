/*
 * Computes with range sets which events after a backup can be read from the journal, and whether
 * they are all there.
 */
#include "Sources/Pending/ReadingPlan.h"

#include "Sources/Base/EventRangeSets.h"
#include "Sources/Base/JournalPath.h"

#include <algorithm>

namespace corvane {

ReadingPlan planReads(const RecordingState& state, std::uint64_t since, const std::string& scope)
{
    std::vector<EventRange> recorded;
    std::uint64_t head = state.lastEventID;
    for (const JournalCoverage& row : state.coverage) {
        if (row.storeUUID != state.storeUUID || !JournalPath::isDescendant(scope, row.scope))
            continue;
        recorded.push_back({row.fromID, row.toID});
        head = std::max(head, row.toID);
    }
    ReadingPlan plan;
    // Even with nothing to read, the plan is complete only while a segment is open, since
    // otherwise newer events could go unrecorded.
    if (since >= head) {
        plan.isComplete = state.openSegment.has_value();
        return plan;
    }
    const std::vector<EventRange> span{{since, head}};
    plan.durable = subtractRanges(intersectRanges(recorded, span), state.holes);
    if (state.openSegment) {
        // Gaps are taken from the live part only. From 100 to 200, with 100–150 recorded, a
        // segment open from 140 and a gap 160–170, live becomes 150–160 and 170–200, and the plan
        // is incomplete.
        const std::vector<EventRange> missing = uniteRanges(state.holes, state.gaps);
        plan.live = intersectRanges({{*state.openSegment, head}}, span);
        plan.live = subtractRanges(plan.live, uniteRanges(plan.durable, missing));
    }
    plan.covered = uniteRanges(plan.durable, plan.live);
    plan.isComplete = state.openSegment && subtractRanges(span, plan.covered).empty();
    return plan;
}

} // namespace corvane
