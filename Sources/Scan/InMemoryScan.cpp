/*
 * Walks folders depth first with a stack of jobs instead of recursion, and gathers rows, counts
 * and errors in memory until no job is left, the visit limit is reached or a stop test ends it.
 */
#include "Sources/Scan/TreeScan.h"

#include <algorithm>
#include <iterator>
#include <ranges>

namespace corvane {

std::optional<InMemoryScan> TreeScan::inMemoryScan(const std::vector<std::string>& roots, std::int64_t maxVisits,
    ReservoirPick pick, const StopTest& shouldStop, const StopTest& shouldStopListing) const
{
    InMemoryScan scan;
    std::vector<ScanJob> jobs; // the next one is the last
    const auto add = [&](ScanStep step) {
        std::ranges::move(step.rows, std::back_inserter(scan.rows));
        scan.visited += step.visited;
        scan.skippedFolders += static_cast<std::int64_t>(step.skipped.size());
        for (const std::string& folder : step.skipped)
            pick.offer(folder);
        if (step.error)
            scan.errors.push_back(*step.error);
        // Reversed because the stack is taken from its end: jobs a, b are stored as b, a, so a
        // runs next.
        std::ranges::move(step.jobs | std::views::reverse, std::back_inserter(jobs));
    };

    for (const std::string& root : roots | std::views::reverse)
        add(list(root));
    while (!jobs.empty()) {
        if (shouldStop())
            return std::nullopt;
        // Tested between steps only, so the last step may carry `visited` past the limit. The jobs
        // still waiting become `unreached`.
        if (scan.visited >= maxVisits) {
            scan.isTruncated = true;
            std::rotate(jobs.begin(), jobs.end() - 1, jobs.end()); // the one whose turn it was comes first
            for (ScanJob& job : jobs)
                scan.unreached.push_back(std::move(job.path));
            break;
        }
        const ScanJob job = std::move(jobs.back());
        jobs.pop_back();
        try {
            add(step(job, shouldStopListing ? shouldStopListing : shouldStop));
        } catch (const ListingInterrupted&) {
            return std::nullopt;
        }
    }
    scan.pickedSkipped = std::move(pick.picked);
    return scan;
}

} // namespace corvane
