/*
 * Holds the configuration, services and state that the scanner's parts share, and answers whether
 * work may begin or go on. `currentGate` gives the first reason to pause, `shouldStopWork` adds an
 * ended user scan and the start delay, and `mustStop` tests a shorter list. Long work takes
 * `sessionsEnded` at its start and hands it back to these tests.
 */
#include "Sources/Scanner/ScannerContext.h"

#include "Platform/Foundation/SystemError.h"
#include "Sources/Scan/BackupTreeError.h"

#include <string_view>

namespace corvane {

using platform::Private;
using Fields = ScannerState::Fields;

// `state` is built from the member `services`, as the argument has been moved from by then. This
// needs `services` to be declared before `state`.
ScannerContext::ScannerContext(BackupScannerConfiguration given, ScannerServices available)
    : configuration(std::move(given)),
      services(std::move(available)),
      isIndexReady([] { return true; }),
      state(services)
{
    state.update([&](Fields& fields) {
        fields.status.horizon = configuration.horizon;
        fields.status.scopes = configuration.scopes;
    });
}

void ScannerContext::recordError(const std::string& text)
{
    const platform::Time at = now();
    state.update([&](Fields& fields) {
        fields.status.lastError = text;
        fields.status.lastErrorAt = at;
    });
}

std::optional<std::string> ScannerContext::storedNote(const std::string& key) const
{
    try {
        return services.store->metaValue(key);
    } catch (const BackupScanStore::StoreError&) {
        return std::nullopt;
    }
}

// The order decides which phase is shown when several reasons apply: a stop comes first, a running
// backup last.
std::optional<ScannerContext::Phase> ScannerContext::currentGate() const
{
    if (state.read([](const Fields& fields) { return fields.isStopped; }))
        return Phase::stopped;
    if (services.diskTurns && services.diskTurns->userHoldsDisk())
        return Phase::pausedForReads;
    if (!services.conditions->isOnACPower())
        return Phase::pausedOnBattery;
    const std::optional<bool> backsUp = services.conditions->backupActivity();
    // An unknown backup status pauses the work too, but with a phase of its own.
    if (!backsUp)
        return Phase::waitingForBackupStatus;
    return *backsUp ? std::optional(Phase::pausedForBackup) : std::nullopt;
}

double ScannerContext::gateWait(Phase gate) const
{
    return gate == Phase::pausedForReads ? configuration.readsRecheck : configuration.gatedRecheck;
}

bool ScannerContext::waitsForAutomaticStart() const
{
    const platform::Time time = now();
    return state.read(
        [&](const Fields& fields) { return fields.automaticFrom && time < *fields.automaticFrom && !fields.session; });
}

std::int64_t ScannerContext::sessionsEnded() const
{
    return state.read([](const Fields& fields) { return fields.sessionsEnded; });
}

bool ScannerContext::shouldStopWork(std::int64_t endedAtStart) const
{
    // Comparing counts also notices a scan that ended and was followed by a new one: work begun at
    // 3 stops at 4, though a session is there again.
    return currentGate() || sessionsEnded() != endedAtStart || waitsForAutomaticStart();
}

bool ScannerContext::mustStop(std::int64_t endedAtStart) const
{
    const bool isOver =
        state.read([&](const Fields& fields) { return fields.isStopped || fields.sessionsEnded != endedAtStart; });
    // Leaves out the user's reads and the start delay. An unknown backup status counts as a
    // running backup.
    return isOver || !services.conditions->isOnACPower() || services.conditions->backupActivity().value_or(true);
}

LogText errorText(const std::exception& error)
{
    const std::string text = error.what();
    std::size_t privateLength = 0;
    if (const auto* const unreadable = dynamic_cast<const BackupTreeError*>(&error))
        privateLength = unreadable->path().size();
    else if (const auto* const system = dynamic_cast<const platform::SystemError*>(&error))
        privateLength = text.size() - std::min(text.size(), platform::errorText(system->number()).size() + 2);
    if (privateLength == 0)
        return {text};
    return {Private{text.substr(0, privateLength)}, text.substr(privateLength)};
}

} // namespace corvane
