/*
 * Compares the backups of each destination with what was remembered of it, and stores changes of
 * the oldest backup as moves in the change index, with a periodic confirmation where nothing
 * moved. A pass works on a copy of the memory, which replaces the real one only after the store
 * has taken the write, so after a failure the next pass finds the same moves again. Destinations
 * not yet remembered are first looked up in the index, so a new process compares with what an
 * earlier one stored.
 */
#include "Sources/Pipeline/OldestBackupTracker.h"

#include "Sources/Base/LogDate.h"

#include <algorithm>
#include <exception>
#include <set>

namespace corvane {

using platform::Time;

namespace {

constexpr double confirmationInterval = 3600;

} // namespace

std::optional<OldestBackupTracker::Destinations> OldestBackupTracker::track()
{
    Destinations destinations;
    try {
        destinations = destinations_();
    } catch (const std::exception&) {
        // Forgets the last store error, so the same message is logged again if it returns after
        // this.
        lastError_.reset();
        return std::nullopt;
    }
    try {
        record(destinations);
        lastError_.reset();
    } catch (const ChangeIndexStore::StoreError& error) {
        // A message that repeats from pass to pass is logged only the first time. The caller still
        // gets the destinations, since only the history is affected.
        if (lastError_ != error.what())
            log_(PipelineLogLevel::error, {"backups: storing the oldest backup failed: ", error.what()});
        lastError_ = error.what();
    }
    return destinations;
}

void OldestBackupTracker::record(const Destinations& destinations)
{
    const Time now = now_();
    Memory memory = memory_;
    // Must come before the comparison, which needs the earlier state of each destination.
    recall(memory, destinations);
    const std::vector<BackupSpan::Move> moves = BackupSpan::Move::detect(destinations, memory.seen, now);
    std::set<std::string> moved;
    for (const BackupSpan::Move& move : moves)
        moved.insert(move.destinationID);

    ChangeIndexStore::OldestBackupChecks checks;
    for (const TMDestination& destination : destinations) {
        const std::optional<BackupSpan::Known> known = BackupSpan::Known::of(destination, now);
        if (!known)
            continue;
        memory.seen[destination.id] = *known;
        const auto stored = memory.storedAt.find(destination.id);
        // Stored at 10:00, a destination that has not moved is skipped at 10:59 and confirmed
        // again at 11:00.
        const bool isRecent = stored != memory.storedAt.end() && now - stored->second < confirmationInterval &&
                              stored->second <= now; // the clock may have been set back
        if (isRecent && !moved.contains(destination.id))
            continue;
        checks[destination.id] = *known;
        memory.storedAt[destination.id] = now;
    }
    store_->recordOldestBackup(moves, checks);
    // Not reached if the store throws; the old memory then stays and the moves are not lost.
    memory_ = std::move(memory);
    for (const BackupSpan::Move& move : moves)
        logMove(move);
}

/// What the index knows of destinations that this process meets for the first time.
void OldestBackupTracker::recall(Memory& memory, const Destinations& destinations) const
{
    // An unknown destination without backups does not by itself cause a read of the index.
    const bool knowsAll = std::ranges::all_of(destinations, [&memory](const TMDestination& destination) {
        return destination.backupDates.empty() || memory.seen.contains(destination.id);
    });
    if (knowsAll)
        return;
    for (const auto& [destination, known] : store_->oldestBackupChecks()) {
        // What this process already remembers is kept over what the index says.
        if (!memory.seen.emplace(destination, known).second)
            continue;
        memory.storedAt.erase(destination);
        // Without a time in the index the destination has no entry here, so it does not count as
        // recent and is confirmed in the same pass.
        if (known.seenAt)
            memory.storedAt.emplace(destination, *known.seenAt);
    }
}

void OldestBackupTracker::logMove(const BackupSpan::Move& move) const
{
    const std::string confirmed = move.previousSeenAt ? logDate(*move.previousSeenAt) : "never";
    const std::string note =
        move.previous ? " (was " + logDate(*move.previous) + ", confirmed " + confirmed + ")" : " (first seen)";
    log_(PipelineLogLevel::notice, {"backups: ", move.destinationID, "'s oldest backup is ", logDate(move.oldest), note,
                                       ", ", move.backupCount, " backups"});
}

} // namespace corvane
