/*
 * Reads the backup settings and status on a serial queue and passes the results to the observed
 * fields through the main loop, so the fields change on the main thread only. The constructor
 * starts a poll that publishes the state and then schedules itself again. User actions go through
 * perform, which puts them on the same queue, so that an action and a read never overlap.
 */
#include "Platform/Machine/timemachine-settings/PaneModel.h"

#include "Platform/Foundation/MachineRoot.h"
#include "Platform/Foundation/Process.h"
#include "Platform/Foundation/Text.h"
#include "Platform/Machine/BackupReport.h"
#include "Platform/Machine/BackupStatus.h"
#include "Platform/Machine/Destinations.h"
#include "Platform/Machine/Schedule.h"
#include "Platform/Threads/MainLoop.h"

namespace platform::timemachine {
namespace {

constexpr double pollInterval = 1;  // seconds
constexpr double startTimeout = 60; // for tmutil to put a backup into the background

PaneModel::Disk described(const Destination& destination)
{
    const std::optional<disks::Disk> disk = diskOf(destination);
    // The place is a mount point only for a local destination whose disk is found. The last stored
    // backup counts as the latest, and a foreign destination shows none even if it holds some.
    return {.id = destination.id,
        .name = destination.volumeName,
        .place = destination.isNetwork() || !disk ? destination.networkURL : disk->point,
        .isAvailable = isAvailable(destination),
        .latestBackup = destination.backups.empty() || destination.isForeign
                            ? std::nullopt
                            : std::optional(destination.backups.back().seconds),
        .refusal = refusalOf(destination)};
}

PaneModel::State readState()
{
    PaneModel::State state;
    const BackupPreferences preferences = BackupPreferences::read();
    for (const Destination& destination : preferences.destinations)
        state.disks.push_back(described(destination));
    state.loss = preferences.loss();
    state.isAutomatic = preferences.isAutomatic;
    state.isRunning = BackupStatus::isRunning();
    const PropertyList status = BackupStatus::current();
    // The fraction stays absent until the status has both "Progress" and "Percent" in it.
    if (const PropertyList* progress = status["Progress"]; progress && (*progress)["Percent"])
        state.fraction = (*progress)["Percent"]->number();
    if (const std::optional<BackupReport> report = BackupReport::latest()) {
        if (!report->failure.empty())
            state.failure = report->failure;
        for (const BackupReport::LeftOut& item : report->leftOut)
            state.leftOut.push_back(concat(item.path, ": ", item.reason()));
        state.leftOutCount = report->leftOutCount;
        state.linkedFolders = report->linkedFolders;
        state.torn = report->torn;
        state.tornCount = report->tornCount;
    }
    return state;
}

} // namespace

PaneModel::PaneModel()
{
    queue_.post([this] { poll(); });
}

void PaneModel::poll()
{
    publishState();
    // Scheduled only after the read is done, so slow disks stretch the interval instead of piling
    // up reads.
    queue_.postAfter(pollInterval, [this] { poll(); });
}

void PaneModel::publishState()
{
    // If readState throws, this keeps its defaults, so a failed read is published as an empty
    // state with only readError set.
    State read;
    try {
        read = readState();
    } catch (const std::exception& error) {
        read.readError = error.what();
    }
    MainLoop::shared().post([this, read] { state = std::optional(read); });
}

void PaneModel::perform(std::function<void()> action)
{
    // Set before the action is queued, so the pane is disabled at once and an old problem
    // disappears.
    problem = std::nullopt;
    isWorking = true;
    queue_.post([this, action = std::move(action)] {
        std::optional<std::string> failure;
        try {
            action();
        } catch (const std::exception& error) {
            failure = error.what();
        }
        // The new state is posted ahead of the closure that clears isWorking, so the pane shows
        // the result of the action before it can be used again.
        publishState();
        MainLoop::shared().post([this, failure] {
            problem = failure;
            isWorking = false;
        });
    });
}

void PaneModel::addDisk(const std::string& folder)
{
    perform([folder] {
        addDestination(folder);
        setAutomaticBackups(BackupPreferences::read().isAutomatic); // backupd doesn't run without a destination
    });
}

void PaneModel::removeDisk(const std::string& id)
{
    perform([id] { removeDestination(id); });
}

void PaneModel::setAutomatic(bool isOn)
{
    perform([isOn] { setAutomaticBackups(isOn); });
}

void PaneModel::backUpNow()
{
    perform([] {
        // In a process of its own, so that the backup goes on when the pane is closed.
        const auto result = runProcess(machine::path(machine::tmutil), {"startbackup"}, startTimeout);
        // No result is told as a timeout; with a nonzero exit code, tmutil's own error output
        // becomes the problem shown.
        if (!result || result->exitCode != 0)
            throw BackupError(result ? trimmed(result->errors) : "The backup did not begin in time.");
    });
}

void PaneModel::stopBackup() { perform(BackupStatus::requestStop); }

} // namespace platform::timemachine
