/*
 * Follows change sets from backup to backup, where the newer key of one set is the older key of
 * the next. `PredecessorMap` walks these links back in time, to find the listed backup before a
 * missing one. `spanningSegments` walks them forward and collects chains that pass over listed
 * backups, and `canSplit` tells whether the pieces of a chain are sound enough to be divided. The
 * remaining functions describe merged sets and find the missing backups that only another
 * destination's backup explains.
 */
#include "Sources/Indexer/SetChains.h"

#include "Platform/Foundation/Text.h"
#include "Sources/Index/SetNotes.h"
#include "Sources/Indexer/JournalWindow.h"

#include <algorithm>
#include <iterator>

namespace corvane {

using Method = ChangeSetRecord::Method;

namespace {

// Shorter than a day by `nearness`, so that for a key in this span, whatever lies up to `nearness`
// before it is still within 24 h of the newest.
constexpr std::int64_t recentSeconds = 24 * 3'600 - nearness;

} // namespace

PredecessorMap::PredecessorMap(const std::vector<ChangeSetRecord>& sets)
{
    for (const ChangeSetRecord& set : sets) {
        // Links lead to smaller keys only, which is what ends the loop in `listedBefore`. Of
        // several sets with the same newer key, the first counts.
        if (set.olderKey < set.newerKey)
            older_.emplace(set.newerKey, set.olderKey);
    }
}

std::optional<std::int64_t> PredecessorMap::before(std::int64_t key) const
{
    const auto found = older_.find(key);
    return found == older_.end() ? std::nullopt : std::optional(found->second);
}

std::optional<std::int64_t> PredecessorMap::listedBefore(std::int64_t key, const std::set<std::int64_t>& listed) const
{
    std::optional<std::int64_t> older = before(key);
    // With the sets 100 to 200 and 200 to 300 and only 100 listed, the search from 300 skips 200
    // and gives 100. It gives nothing when the chain runs out first.
    while (older && !listed.contains(*older))
        older = before(*older);
    return older;
}

std::set<std::int64_t> recentKeys(const std::set<std::int64_t>& keys, std::int64_t newest)
{
    // The cutoff itself is left out. Keys above `newest` are included, as there is no upper limit.
    return {keys.upper_bound(newest - recentSeconds), keys.end()};
}

std::vector<SetSegment> spanningSegments(const SetsByNewer& sets, const std::vector<std::int64_t>& listed)
{
    const std::set<std::int64_t> listedKeys(listed.begin(), listed.end());
    std::map<std::int64_t, const ChangeSetRecord*> byOlder;
    for (const auto& [newerKey, set] : sets) // rising: the nearest end is met first
        byOlder.emplace(set.olderKey, &set);

    std::vector<SetSegment> segments;
    for (const auto& [newerKey, first] : sets) {
        if (!listedKeys.contains(first.olderKey))
            continue;
        // With the sets 100 to 200 and 200 to 400 and the list 100, 300, 400, the segment starts
        // as 100 to 200. As 200 is not listed, the second set is added, `b` becomes 400, and 300
        // is the inner backup.
        SetSegment segment{first.olderKey, newerKey, {first}, {}};
        while (!listedKeys.contains(segment.b)) {
            const auto next = byOlder.find(segment.b);
            // The chain ends or does not move forward. `b` is then still unlisted, and the segment
            // is dropped below.
            if (next == byOlder.end() || next->second->newerKey <= segment.b)
                break;
            segment.pieces.push_back(*next->second);
            segment.b = next->second->newerKey;
        }
        if (!listedKeys.contains(segment.b))
            continue;
        std::ranges::copy_if(listed, std::back_inserter(segment.inner),
            [&](std::int64_t key) { return segment.a < key && key < segment.b; });
        // Without a listed backup strictly between the ends there is nothing to split at.
        if (!segment.inner.empty())
            segments.push_back(std::move(segment));
    }
    return segments;
}

bool canSplit(
    const std::vector<ChangeSetRecord>& pieces, const BackupPoint& start, const std::vector<EventRange>& holes)
{
    // `pieces` must not be empty. A missing lower ID counts as 0, which makes the window as wide
    // as possible.
    const std::uint64_t first = std::min(JournalWindow::lowerBound(start), pieces.front().lowerID.value_or(0));
    return std::ranges::all_of(pieces, [&](const ChangeSetRecord& piece) {
        if (!piece.id || piece.status != ChangeSetRecord::Status::complete)
            return false;
        if (piece.method != Method::journal)
            return true;
        const bool isEstimated = piece.boundary == ChangeSetRecord::Boundary::estimated;
        // An estimated piece may begin earlier than its lower ID says, so its window is stretched
        // back to `first`. With a start bound of 900 and a first piece from 1000, an estimated
        // piece 1200 to 1500 is tested from 900 to 1500.
        const EventRange window{
            isEstimated ? first : piece.lowerID.value_or(0), piece.upperID.value_or(EventRange::open)};
        return std::ranges::none_of(holes, [&](const EventRange& hole) { return hole.overlaps(window); });
    });
}

Method mergedMethod(const std::vector<ChangeSetRecord>& pieces)
{
    const auto madeBy = [](std::optional<Method> method) {
        return [method](const ChangeSetRecord& piece) { return piece.method == method; };
    };
    // One compared piece decides for the whole. Journal needs all pieces to agree, so journal with
    // scan gives scan, and so does a piece without a method.
    if (std::ranges::any_of(pieces, madeBy(Method::compare)))
        return Method::compare;
    return std::ranges::all_of(pieces, madeBy(Method::journal)) ? Method::journal : Method::scan;
}

std::string mergedNote(const std::vector<ChangeSetRecord>& pieces)
{
    std::string note = platform::concat("merged ", pieces.size(), " sets after thinning");
    // The mark of an estimated boundary has to outlive the merge, as the notes of the pieces are
    // not taken over otherwise.
    const bool isKept = std::ranges::any_of(pieces, [](const ChangeSetRecord& piece) {
        return piece.note && piece.note->find(SetNotes::keptEstimated) != std::string::npos;
    });
    return isKept ? platform::concat(note, "; ", SetNotes::keptEstimated) : note;
}

std::map<std::string, std::vector<std::int64_t>> mergedWalkOnly(const std::vector<ChangeSetRecord>& sets,
    const std::vector<std::int64_t>& listed, const std::map<std::int64_t, std::string>& listedDestinations,
    const std::map<std::int64_t, std::string>& recordedDestinations, const std::set<std::string>& destinations)
{
    const PredecessorMap predecessors(sets);
    const std::set<std::int64_t> listedKeys(listed.begin(), listed.end());
    const auto belongs = [](const std::map<std::int64_t, std::string>& owners, std::int64_t key,
                             const std::string& destination) {
        const auto owner = owners.find(key);
        return owner != owners.end() && owner->second == destination;
    };

    std::map<std::string, std::vector<std::int64_t>> found;
    for (const std::string& destination : destinations) {
        std::set<std::int64_t> own;
        for (const std::int64_t key : listedKeys) {
            if (belongs(listedDestinations, key, destination))
                own.insert(key);
        }
        if (own.empty())
            continue;
        std::set<std::int64_t> missing;
        for (const ChangeSetRecord& set : sets) {
            // Missing means absent from the whole list, not just from the destination's part of
            // it.
            if (belongs(recordedDestinations, set.newerKey, destination) && !listedKeys.contains(set.newerKey))
                missing.insert(set.newerKey);
        }
        for (const std::int64_t key : recentKeys(missing, *own.rbegin())) {
            const std::optional<std::int64_t> before = predecessors.listedBefore(key, listedKeys);
            // The key is not listed, so `lower_bound` gives the first own backup after it and the
            // one before that is the nearest older one, if there is any.
            const auto ownAbove = own.lower_bound(key);
            const bool ownIsNear = ownAbove != own.begin() && key - *std::prev(ownAbove) <= nearness;
            // Reported where the chain leads to a listed backup close enough, of whatever
            // destination, but no own backup is that close. Judged by its own list alone, the
            // destination would have no explanation for the gap.
            if (before && key - *before <= nearness && !ownIsNear)
                found[destination].push_back(key);
        }
    }
    return found;
}

} // namespace corvane
