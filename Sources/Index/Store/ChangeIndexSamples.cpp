/*
 * Stores samples of the event position in the table boundary_samples, reads them back by time,
 * counts them and deletes old ones. Both range reads go through readSamplesInto, which fills the
 * caller's vector: samples keeps what arrived before a failure, while checkedSamples lets the
 * failure through. Pruning has two steps. First pruneGaps works out, without touching the file,
 * which open intervals before the cutoff no kept range covers; then deleteSamples empties them in
 * one transaction.
 */
#include "Sources/Index/Store/ChangeIndexStore.h"

#include "Sources/Index/Store/ChangeIndexWriting.h"

#include <algorithm>
#include <limits>

namespace corvane {

using platform::Query;
using platform::Time;

void ChangeIndexStore::write(const BoundarySample& sample)
{
    const std::lock_guard guard(lock_);
    database_.query("INSERT INTO boundary_samples(at, event_id, store_uuid, backup_running) VALUES (?1, ?2, ?3, ?4)")
        .with(sample.at, sample.eventID, sample.storeUUID, sample.backupRunning)
        .run();
}

void ChangeIndexStore::readSamplesInto(std::vector<BoundarySample>& samples, Time from, Time to)
{
    const std::lock_guard guard(lock_);
    Query rows = database_.query("SELECT at, event_id, store_uuid, backup_running FROM boundary_samples "
                                 "WHERE at >= ?1 AND at <= ?2 ORDER BY at");
    // SQLite integers are signed, so an event ID in the upper half of the unsigned range comes
    // back negative; the cast restores it, as -1 becomes 2^64 - 1.
    for (rows.with(from, to); rows.step();)
        samples.push_back(
            {rows.time(0), static_cast<std::uint64_t>(rows.integer(1)), rows.string(2), rows.integer(3) != 0});
}

std::vector<BoundarySample> ChangeIndexStore::samples(Time from, Time to)
{
    std::vector<BoundarySample> samples;
    try {
        readSamplesInto(samples, from, to);
    } catch (const StoreError&) {
        // What was read is shown.
    }
    return samples;
}

std::vector<BoundarySample> ChangeIndexStore::checkedSamples(Time from, Time to)
{
    std::vector<BoundarySample> samples;
    readSamplesInto(samples, from, to);
    return samples;
}

std::int64_t ChangeIndexStore::sampleCount()
{
    const std::lock_guard guard(lock_);
    try {
        return database_.integer("SELECT count(*) FROM boundary_samples").value_or(0);
    } catch (const StoreError&) {
        return 0;
    }
}

std::optional<std::int64_t> ChangeIndexStore::sampleCountInFile(const std::string& path)
{
    try {
        // This constructor neither migrates nor checks the version, so any schema that has the
        // table can be counted. A failure gives nothing instead of 0, which would mean an empty
        // table.
        ChangeIndexStore store(path, ReadOnly());
        return store.database_.integer("SELECT count(*) FROM boundary_samples");
    } catch (const StoreError&) {
        return std::nullopt;
    }
}

// With cutoff 100 and the ranges 10-20, 15-30 and 50-60, the gaps are everything before 10, then
// 30-50 and 60-100. Without any range, the only gap is all the time before the cutoff.
std::vector<ChangeIndexStore::TimeGap> ChangeIndexStore::pruneGaps(Time cutoff, std::vector<TimeRange> keep)
{
    // The single pass below needs the ranges in the order of their starts.
    std::ranges::sort(keep);
    std::vector<TimeGap> gaps;
    std::optional<Time> end; // of what is kept so far
    for (const auto& [first, last] : keep) {
        if (first >= cutoff || (end && *end >= cutoff))
            break;
        if (!end || first > *end)
            gaps.push_back({end, first});
        // A range inside an earlier one must not pull the end back: after 10-50, the range 20-30
        // leaves it at 50.
        end = std::max(end.value_or(last), last);
    }
    if (!end || *end < cutoff)
        gaps.push_back({end, cutoff});
    return gaps;
}

std::int64_t ChangeIndexStore::deleteSamples(const std::vector<TimeGap>& gaps)
{
    Writing writing(*this);
    std::int64_t deleted = 0;
    for (const TimeGap& gap : gaps) {
        // Both comparisons are strict, so a sample exactly at the edge of a kept range or at the
        // cutoff stays. The lowest double stands for a missing lower end.
        database_.query("DELETE FROM boundary_samples WHERE at > ?1 AND at < ?2")
            .with(gap.lower.value_or(Time{std::numeric_limits<double>::lowest()}), gap.upper)
            .run();
        deleted += database_.changes();
    }
    writing.commit();
    return deleted;
}

std::int64_t ChangeIndexStore::pruneSamples(Time cutoff, const std::vector<TimeRange>& keep)
{
    return deleteSamples(pruneGaps(cutoff, keep));
}

} // namespace corvane
