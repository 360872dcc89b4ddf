/*
 * Vouches for events only as far as the journal's coverage reaches. `coveredEvents` takes the
 * covered head before and after it fetches the events and trusts the lower one;
 * `readCoveredEvents` passes that result on as a single batch.
 */
#include "Sources/Backups/Ports/JournalSource.h"

#include <algorithm>

namespace corvane {

namespace {

std::optional<std::uint64_t> head(JournalSource& journal, const std::string& path, std::uint64_t lowerExclusive,
    const std::optional<std::string>& storeUUID)
{
    std::vector<JournalCoverage> rows = journal.coverageRows();
    // Without a `storeUUID`, rows that have one are dropped: it doesn't stand for all stores here,
    // as it does in `holes`.
    std::erase_if(rows, [&](const JournalCoverage& row) { return row.storeUUID != storeUUID; });
    return coverageForPath(rows, path, lowerExclusive);
}

} // namespace

std::optional<JournalSource::CoveredEvents> JournalSource::coveredEvents(
    const std::string& path, std::uint64_t lowerExclusive, const std::optional<std::string>& storeUUID)
{
    const std::optional<std::uint64_t> before = head(*this, path, lowerExclusive, storeUUID);
    if (!before)
        return std::nullopt;
    CoveredEvents covered{events(path, lowerExclusive, *before), 0};
    // Events may have been pruned while they were read: only what is still covered afterwards is whole.
    const std::optional<std::uint64_t> after = head(*this, path, lowerExclusive, storeUUID);
    if (!after)
        return std::nullopt;
    // With 900 before and 850 after, the head is 850 and the events 851 to 900 are dropped.
    covered.head = std::min(*before, *after);
    std::erase_if(covered.events, [&](const ChangeEvent& event) { return event.eventID > covered.head; });
    return covered;
}

std::optional<std::uint64_t> JournalSource::readCoveredEvents(const std::string& path, std::uint64_t lowerExclusive,
    const std::optional<std::string>& storeUUID, const TakeEvents& take)
{
    std::optional<CoveredEvents> covered = coveredEvents(path, lowerExclusive, storeUUID);
    if (!covered)
        return std::nullopt;
    // An empty batch isn't handed over, but the head is still returned.
    if (!covered->events.empty())
        take(covered->events);
    return covered->head;
}

} // namespace corvane
