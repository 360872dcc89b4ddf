/*
 * Passes calls on to a ScannerLoop that runs on a detached thread. The thread has its own shared
 * pointer to the loop, which therefore stays alive if this object is destroyed before the thread
 * ends. Most calls go through the loop's state, but setDiskTurns and setIndexReady write straight
 * into its context, which is why they belong before the start.
 */
#include "Sources/Scanner/BackupScanner.h"

#include "Platform/Language/Settings.h"
#include "Platform/Threads/Thread.h"
#include "Sources/Scanner/ScannerLoop.h"

#include <utility>

namespace corvane {

using Fields = ScannerState::Fields;

BackupScanner::BackupScanner(Configuration configuration, ScannerServices services)
    : loop_(std::make_shared<ScannerLoop>(std::move(configuration), std::move(services)))
{}

BackupScanner::~BackupScanner() { stop(0); }

void BackupScanner::setDiskTurns(std::shared_ptr<BackupDiskTurns> turns)
{
    loop_->context().services.diskTurns = std::move(turns);
}

void BackupScanner::setIndexReady(std::function<bool()> isReady) { loop_->context().isIndexReady = std::move(isReady); }

void BackupScanner::start()
{
    isStarted_ = true;
    platform::startThread(platform::Settings::shared().bundleIdentifier + ".backfill", platform::Quality::background,
        [loop = loop_] { loop->run(); })
        .detach();
}

void BackupScanner::stop(double timeout)
{
    ScannerState& state = loop_->context().state;
    // The flag is set before the wake, so that the thread finds it when it looks.
    state.update([](Fields& fields) { fields.isStopped = true; });
    state.wake();
    // Without a start, no thread would signal the end and the wait would just use up the timeout.
    // A successful wait consumes the signal, so it is given back for a later call, such as the
    // destructor's.
    if (isStarted_ && loop_->hasEnded.wait(platform::Deadline::after(timeout)))
        loop_->hasEnded.signal(); // for whoever asks again
}

BackupScanner::Status BackupScanner::status() const { return loop_->context().state.status(); }

bool BackupScanner::scanOlderBackupsNow() { return loop_->userScans().start(); }

void BackupScanner::stopManualScan() { loop_->userScans().end({"stopped by the user"}, std::nullopt, true); }

void BackupScanner::noteWake()
{
    const platform::Time now = loop_->context().now();
    loop_->context().state.update([&](Fields& fields) { fields.wokeAt = now; });
}

std::vector<std::string> BackupScanner::connectedSessionDevices() const
{
    return loop_->context().state.read([](const Fields& fields) {
        // A session alone isn't enough: the list stays empty until the user's scan counts as
        // connected.
        const bool isConnected = fields.session && fields.status.manual.state == ManualScanStatus::State::connected;
        return isConnected ? fields.session->devices : std::vector<std::string>();
    });
}

std::optional<BackupScanner::ChecksCleanup> BackupScanner::lastChecksCleanup() const
{
    return loop_->checksCleanup().last();
}

} // namespace corvane
