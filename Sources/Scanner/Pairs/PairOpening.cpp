/*
 * Opens the two backups of a pair and sorts what can go wrong by who has to wait for what. A
 * success hands out the trees and clears the traces of earlier trouble. A closed gate or a missing
 * disk makes the scanner wait without blaming the pair, and what is left goes to fail(), which
 * looks for other explanations before PairFailures counts it. On each way but success the backups
 * are closed first.
 */
#include "Sources/Scanner/Pairs/PairOpening.h"

#include <utility>

namespace corvane {

using Fields = ScannerState::Fields;
using Phase = ScannerContext::Phase;

PairOpening::Result PairOpening::open(const ScanPair& pair, const std::vector<std::string>* scopes)
{
    OpenBackups::Result opened = backups_.open(pair);
    if (PairTrees* const trees = std::get_if<PairTrees>(&opened)) {
        noteOpened(pair, scopes != nullptr);
        return {std::move(*trees), {}, {}};
    }
    backups_.closeAll();
    if (const Phase* const gate = std::get_if<Phase>(&opened)) {
        context_.state.setPhase(*gate);
        return {{}, ScannerOutcome::wait(context_.gateWait(*gate)), {}};
    }
    // The other two alternatives are ruled out above, so this get can't throw. The reference
    // points into `opened`, which outlives both calls below.
    const auto& failure = std::get<OpenBackups::Failure>(opened);
    return failure.kind == OpenBackups::Failure::Kind::notAttached ? waitForDisk() : fail(pair, scopes, failure);
}

void PairOpening::noteOpened(const ScanPair& pair, bool isScan)
{
    // A mere check leaves the count alone: that the backups open for it doesn't reset the wait of
    // a scan.
    if (isScan) {
        try {
            context_.services.store->clearOpenFailures(pair.keys());
        } catch (const BackupScanStore::StoreError&) {
            // The walk clears them, too, as soon as it gets on.
        }
    }
    context_.state.update([](Fields& fields) {
        if (!fields.session)
            fields.status.manual.failure.reset();
        // The exchange clears the flag and tells whether it was set, so `stopping` is taken back
        // only after a letting go.
        if (std::exchange(fields.hasLetGo, false))
            fields.status.manual.stopping = false;
        fields.status.diskLookup.reset();
    });
    // Emptying the key also makes the next wait for the disk log its reason again, even if it is
    // the same one.
    if (std::exchange(loggedLookup_, std::nullopt))
        context_.log(PipelineLogLevel::notice, {"backfill: the backup disk was found; scanning goes on"});
}

PairOpening::Result PairOpening::waitForDisk()
{
    if (context_.state.status().manual.state == ManualScanStatus::State::connected)
        userScans_.connect(true);
    const std::optional<BackupDiskLookup> lookup =
        context_.configuration.manualOnly ? std::nullopt : context_.services.mounter->lastNotAttached();
    logDiskLookup(lookup);
    context_.state.update([&](Fields& fields) {
        fields.status.setPhase(Phase::waitingForDisk);
        fields.status.diskLookup = lookup;
    });
    return {{}, ScannerOutcome::wait(context_.configuration.diskRecheck), {}};
}

PairOpening::Result PairOpening::fail(
    const ScanPair& pair, const std::vector<std::string>* scopes, const OpenBackups::Failure& failure)
{
    const BackupScannerConfiguration& configuration = context_.configuration;
    const bool isPermanent = failure.kind == OpenBackups::Failure::Kind::permanent;
    const LogText message{failure.backup.name, ": ", failure.error};
    context_.recordError(message.text());
    // A passing failure is offered to the user's scan first. If that takes it, the pair's count
    // stays as it is and the scanner just looks again after `readsRecheck`.
    if (!isPermanent && userScans_.noteOpenFailure(message)) {
        context_.state.setPhase(Phase::waitingForDisk);
        return {{}, ScannerOutcome::wait(configuration.readsRecheck), {}};
    }
    const std::optional<std::set<std::int64_t>> listed = destination_.currentKeys();
    // A list that can't be read proves nothing, so the failure then goes on to be counted. Only a
    // list that was read and lacks the backup's key shows that the backup is gone.
    if (listed && listed->count(failure.backup.key) == 0) {
        if (scopes) {
            try {
                context_.services.store->deletePair(pair.keys());
            } catch (const BackupScanStore::StoreError&) {
                // It isn't planned any more, and so dropped later.
            }
        }
        context_.log(PipelineLogLevel::notice, {"backfill: ", failure.backup.name, " went while opening it (thinned)"});
        return {{}, ScannerOutcome::again(), {}};
    }
    // A check gets the message back in the result but writes nothing to the store.
    if (!scopes)
        return {{}, ScannerOutcome::wait(configuration.retryDelay), message};
    return {{}, failures_.record(pair, *scopes, message, isPermanent), message};
}

void PairOpening::logDiskLookup(const std::optional<BackupDiskLookup>& lookup)
{
    // Waiting repeats at each recheck, but a line is logged only when the key changes. The first
    // wait finds no key and so logs.
    const std::string key = lookup ? lookup->changeKey() : "unknown";
    if (std::exchange(loggedLookup_, key) == key)
        return;
    if (!lookup)
        return context_.log(PipelineLogLevel::info, {"backfill: waiting for the backup disk (not attached)"});
    const bool isMounted =
        lookup->hasMountedVolume(context_.state.read([](const Fields& fields) { return fields.listDestinationID; }));
    context_.log(isMounted ? PipelineLogLevel::error : PipelineLogLevel::notice,
        {"backfill: waiting for the backup disk: ", lookup->summary(),
            isMounted ? " (its volume is mounted: Backup Health says it can't read the backups)" : ""});
}

} // namespace corvane
