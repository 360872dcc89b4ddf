#include "Sources/Backups/Disks/BackupDiskTurns.h"

#include "Platform/Threads/Semaphore.h"
#include "Sources/Backups/ReadError.h"
#include "Sources/Base/UILanguage.h"

#include <algorithm>

namespace corvane {
namespace {

using platform::Deadline;
constexpr double cancellationInterval = 0.1; // seconds

std::string busyMessage()
{
    // tr: Reason a version or a folder in the backups can’t be read: the background scan of older backups didn’t let go
    // of the backup disk in time. Shown after “… can’t be read:” in the window, so it starts lowercase and has no final
    // period.
    return UILanguage::engineString("the backup disk is busy with the scan of older backups; try again in a moment");
}

} // namespace

BackupDiskTurns::BackupDiskTurns(platform::Clock now, double userTimeout, double grace)
    : now_(std::move(now)), userTimeout_(userTimeout), grace_(grace)
{}

BackupDiskTurns::UserRead::UserRead(BackupDiskTurns& turns) : turns_(turns)
{
    const Guard guard(turns_.lock_);
    ++turns_.userReads_;
}

BackupDiskTurns::UserRead::~UserRead()
{
    {
        const Guard guard(turns_.lock_);
        --turns_.userReads_;
        turns_.lastUserEnd_ = turns_.now_();
    }
    turns_.changed_.notify_all();
}

void BackupDiskTurns::waitForTurn(double timeout, const CancellationTest& isCancelled)
{
    const Deadline deadline = Deadline::after(timeout);
    Guard guard(lock_);
    while (backfillHolds_) {
        if (isCancelled())
            throw ReadError(ReadError::Kind::cancelled);
        if (deadline.hasPassed())
            throw ReadError::failed(busyMessage());
        changed_.wait_until(guard, std::min(Deadline::after(cancellationInterval).moment(), deadline.moment()));
    }
}

bool BackupDiskTurns::backfillTryHold()
{
    const Guard guard(lock_);
    if (userHoldsDisk(guard))
        return false;
    backfillHolds_ = true;
    return true;
}

void BackupDiskTurns::backfillRelease()
{
    {
        const Guard guard(lock_);
        backfillHolds_ = false;
    }
    changed_.notify_all();
}

bool BackupDiskTurns::userHoldsDisk() const { return userHoldsDisk(Guard(lock_)); }

bool BackupDiskTurns::isBackfillHolding() const
{
    const Guard guard(lock_);
    return backfillHolds_;
}

bool BackupDiskTurns::userHoldsDisk(const Guard&) const
{
    if (userReads_ > 0)
        return true;
    if (!lastUserEnd_)
        return false;
    const double elapsed = now_() - *lastUserEnd_;
    return elapsed >= 0 && elapsed < grace_; // a clock that went back ends the grace
}

} // namespace corvane
