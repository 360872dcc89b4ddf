/*
 * Brings what depends on the shared fields in line after each change, and lets the scanner's
 * thread sleep until a deadline, a wake or the stop. `follow` runs inside `update` with the mutex
 * held, so it must not lock again.
 */
#include "Sources/Scanner/ScannerState.h"

#include "Platform/Threads/Semaphore.h"

namespace corvane {

using Phase = BackupScannerStatus::Phase;

namespace {

/// Whether the user's scan gets on in this phase, or will as soon as its disk or the index is there.
bool isWorthStayingAwake(Phase phase)
{
    return phase == Phase::starting || phase == Phase::scanning || phase == Phase::checking ||
           phase == Phase::waitingForDisk || phase == Phase::waitingForIndex;
}

} // namespace

void ScannerState::follow()
{
    BackupScannerStatus& status = fields_.status;
    // Both conditions are needed: until the backup is closed and the phase has moved on,
    // `stopping` stays set.
    if (fields_.hasLetGo && status.phase() != Phase::scanning && status.phase() != Phase::checking) {
        fields_.hasLetGo = false;
        status.manual.stopping = false;
    }
    if (!status.manual.state && status.phase() == Phase::pausedForBackup)
        status.manual.failure.reset();

    using State = ManualScanStatus::State;
    const bool getsOn = status.manual.state == State::connecting ||
                        (status.manual.state == State::connected && isWorthStayingAwake(status.phase()));
    const bool prevents = getsOn && services_.conditions->isOnACPower();
    if (prevents == preventsSleep_)
        return;
    preventsSleep_ = prevents;
    if (services_.idleSleep)
        services_.idleSleep->setHeld(prevents);
}

void ScannerState::sleep(double seconds)
{
    const platform::Deadline deadline = platform::Deadline::after(seconds);
    std::unique_lock guard(lock_);
    // A wake that came before the sleep is kept in the flag and ends this wait at once. Setting
    // `isStopped` notifies nobody, so stopping early takes a `wake` too.
    woken_.wait_until(guard, deadline.moment(), [&] { return isWoken_ || fields_.isStopped; });
    isWoken_ = false;
}

void ScannerState::wake()
{
    {
        const std::lock_guard guard(lock_);
        isWoken_ = true;
    }
    woken_.notify_all();
}

} // namespace corvane
