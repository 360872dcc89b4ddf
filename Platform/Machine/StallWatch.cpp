/*
 * Looks at intervals, on a queue of its own, whether the backup still moves, and calls `end` after
 * twelve looks in a row that found neither a step nor the destination. The backup shares only an
 * atomic flag with the queue. Each look schedules the next one when it is done, so looks don't
 * overlap, and none follows the call of `end`.
 */
#include "Platform/Machine/StallWatch.h"

#include "Platform/Disks/Volumes.h"
#include "Platform/Machine/BackupReport.h"
#include "Platform/Machine/BackupStatus.h"
#include "Platform/Machine/Destinations.h"

#include <cstdlib>
#include <system_error>
#include <unistd.h>

namespace platform::timemachine {
namespace {

/// Of the running backup; empty before it has chosen one.
std::string currentDestination()
{
    const PropertyList status = BackupStatus::current();
    const PropertyList* const id = status["DestinationID"];
    return id && id->text() ? *id->text() : "";
}

} // namespace

StallWatch::StallWatch(std::function<void()> end, double secondsBetweenLooks, double answerTimeout)
    : end_(std::move(end)), secondsBetweenLooks_(secondsBetweenLooks), answerTimeout_(answerTimeout)
{
    try {
        queue_.postAfter(secondsBetweenLooks_, [this] { look(); });
    } catch (const std::system_error&) {
        // Without a thread the backup is made all the same.
    }
}

void StallWatch::look()
{
    // The flag is cleared before the disk is asked, which may take long, and read again
    // afterwards, so a step made meanwhile still counts. One step or one answer sets the count
    // back to 0.
    const bool isStalled = !hasStepped_.exchange(false) && isDestinationLost() && !hasStepped_;
    lostLooks_ = isStalled ? lostLooks_ + 1 : 0;
    if (lostLooks_ == mostLooks)
        return end_();
    queue_.postAfter(secondsBetweenLooks_, [this] { look(); });
}

bool StallWatch::isDestinationLost() const
{
    try {
        BackupPreferences preferences = BackupPreferences::read();
        const Destination* const destination = preferences.find(currentDestination());
        const std::optional<disks::Disk> disk = destination ? diskOf(*destination) : std::nullopt;
        // A destination that can't be determined doesn't count as lost, so doubt never ends a
        // backup.
        return disk && !disks::isThere(*disk, answerTimeout_);
    } catch (const std::runtime_error&) {
        return false; // the preferences or the registry can't be read
    }
}

void StallWatch::endProcess()
{
    // Starting from the latest report keeps the fields that aren't set here. `_exit` then runs no
    // destructors, which might wait for the stuck thread.
    BackupReport report = BackupReport::latest().value_or(BackupReport());
    report.date = Time::now();
    report.destinationID = currentDestination();
    report.failure = "The backup disk is not available.";
    report.publish();
    ::close_range(3, ~0u, 0);
    ::_exit(EXIT_FAILURE);
}

} // namespace platform::timemachine
