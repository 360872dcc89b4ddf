/*
 * Decides whether scanning may go on with the current list of backups, by comparing its
 * destination with the one noted in the scan store. A check ends either with the accepted list or
 * with the phase that blocks scanning. The shared status follows: an accepted list publishes its
 * destination, a blocked check clears it. The store is changed only with permission to write,
 * either to note the first destination or to start over after the noted one is gone.
 */
#include "Sources/Scanner/Disks/DestinationCheck.h"

namespace corvane {
namespace {

constexpr const char* destinationKey = "destination";

// Where the known destinations can't be told, absence proves nothing, and only an explicit removal
// counts.
bool isGone(const std::string& destination, const ScanBackupList& list)
{
    return list.removedDestinations.count(destination) > 0 ||
           (list.knownDestinations && list.knownDestinations->count(destination) == 0);
}

} // namespace

DestinationCheck::Result DestinationCheck::run(bool mayWrite)
{
    ScanBackupList list;
    try {
        list = context_.services.backupList();
    } catch (const std::exception&) {
        context_.state.update([](ScannerState::Fields& fields) { fields.status.destination.reset(); });
        return {std::nullopt, Phase::noBackupList};
    }
    if (list.destinationsWithBackups > 1)
        return wait(Phase::severalDestinations,
            "more than one Time Machine destination holds backups; scanning waits (which list a backup left can't be "
            "told apart from a thinned backup)");
    if (!list.destinationID)
        return accept(std::move(list));

    const std::optional<std::string> scanned = context_.storedNote(destinationKey);
    // Without permission to write, the list is still accepted, but the note is left for a later
    // check.
    if (!scanned) {
        if (mayWrite)
            store(*list.destinationID);
    } else if (scanned != list.destinationID) {
        // Starting over deletes scans, so a destination that is merely different, or gone while
        // nothing may be written, makes the scanner wait instead.
        if (!mayWrite || !isGone(*scanned, list))
            return wait(Phase::otherDestination,
                "Time Machine's backups are now on another destination than the scans were made from; scanning waits "
                "(delete the scan file to start over for the new one)");
        startOver(list);
    }
    return accept(std::move(list));
}

std::optional<std::set<std::int64_t>> DestinationCheck::currentKeys()
{
    // This is a full check with permission to write: it can delete pairs and change the status.
    const Result result = run(true);
    return result.list ? std::optional(result.list->keys()) : std::nullopt;
}

DestinationCheck::Result DestinationCheck::accept(ScanBackupList list)
{
    // If the same obstacle returns after an accepted list, it is logged again.
    loggedReason_.reset();
    ScanDestination destination{.id = list.destinationID,
        .name = list.volumeName && !list.volumeName->empty() ? list.volumeName : std::nullopt,
        .isNetwork = list.isNetwork,
        .schedule = list.schedule};
    context_.state.update([&](ScannerState::Fields& fields) {
        fields.status.destination = std::move(destination);
        fields.listDestinationID = list.destinationID;
    });
    return {std::move(list), std::nullopt};
}

DestinationCheck::Result DestinationCheck::wait(Phase phase, const std::string& reason)
{
    // Checks that are blocked for the same reason in a row give one log line.
    if (loggedReason_ != reason)
        context_.log(PipelineLogLevel::notice, {"backfill: ", reason});
    loggedReason_ = reason;
    context_.state.update([](ScannerState::Fields& fields) { fields.status.destination.reset(); });
    return {std::nullopt, phase};
}

void DestinationCheck::store(const std::string& destinationID) const
{
    try {
        context_.services.store->setMeta(destinationKey, destinationID);
    } catch (const BackupScanStore::StoreError&) {
        // The next check stores it.
    }
}

void DestinationCheck::startOver(const ScanBackupList& list) const
{
    const std::set<std::int64_t> listed = list.keys();
    BackupScanStore& scans = *context_.services.store;
    try {
        for (const BackupScanStore::PairScan& pair : scans.pairs()) {
            // A pair needs both of its backups. With 20 and 30 listed, the pair 20 and 30 stays
            // and the pair 10 and 20 goes.
            if (listed.count(pair.olderKey) == 0 || listed.count(pair.newerKey) == 0)
                scans.deletePair(pair.keys());
        }
    } catch (const BackupScanStore::StoreError&) {
        // Pairs that stay are dropped as soon as they aren't planned.
    }
    // The note comes after the deletions: if the process ends in between, the old note remains,
    // and the next check that may write starts over again.
    store(*list.destinationID);
    context_.log(PipelineLogLevel::notice, {"backfill: the destination the scans were made from was removed; the scans "
                                            "start over on the one Time Machine uses now"});
}

} // namespace corvane
