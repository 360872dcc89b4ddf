/*
 * Reduces an invariants report to a verdict and to labelled figures, both taken from the same
 * counters.
 */
#include "Platform/Foundation/Text.h"
#include "Sources/Pipeline/IndexInvariants.h"

namespace corvane::IndexInvariants {

using platform::concat;

bool Report::isClean() const
{
    // Sets awaiting acceptance, spanning sets and unaccepted tags appear in summary() but don't
    // spoil the verdict: with 3 of each and zeros here the report is still clean.
    return unlistedEnds == 0 && overlaps == 0 && badSpanning == 0 && unlistedReads == 0 && tagProblems == 0 &&
           staleBackupRows == 0 && scanProblems == 0 && orphanEvents == 0;
}

std::vector<std::pair<std::string, std::string>> Report::summary() const
{
    // A capped count of 500 orphan events reads "≥ 500", a lower bound.
    return {{"unlisted set ends", concat(unlistedEnds)}, {"awaiting acceptance", concat(awaitingAcceptance)},
        {"overlapping sets", concat(overlaps)}, {"bad spanning sets", concat(badSpanning)},
        {"spanning sets", concat(spanning)}, {"unlisted backup reads", concat(unlistedReads)},
        {"tag problems", concat(tagProblems)}, {"unaccepted tags", concat(unacceptedTags)},
        {"stale backup rows", concat(staleBackupRows)}, {"scan file problems", concat(scanProblems)},
        {"orphan ranges", concat(orphanRanges.size())},
        {"orphan events", concat(orphanEventsCapped ? "≥ " : "", orphanEvents)}};
}

} // namespace corvane::IndexInvariants
