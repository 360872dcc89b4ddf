#include "Sources/WatchdogStatus/StatusTexts.h"

#include <algorithm>
#include <initializer_list>

namespace corvane {

using platform::concat;
using platform::TextKey;
using namespace statusTexts;

namespace {

/// What Time Machine does, in a word; nothing for a phase that this build doesn't know.
std::optional<std::string> phaseWord(const std::string& phase)
{
    const auto isAny = [&](std::initializer_list<std::string_view> names) {
        return std::ranges::find(names, phase) != names.end();
    };
    if (phase == "Copying")
        // tr: What a running backup does: Time Machine copies files. Stands before the percent: “Copying 42%”.
        return engineString("Copying");
    if (isAny({"FindingChanges", "SizingChanges"}))
        // tr: What a running backup does: Time Machine looks for what changed.
        return engineString("Finding changes");
    if (isAny({"Starting", "PreparingSourceVolumes", "MountingBackupVol", "FindingBackupVol", "ThinningPreBackup",
            "MountingDiskImage"}))
        // tr: What a running backup does: Time Machine prepares the backup disk.
        return engineString("Preparing");
    if (isAny({"Finishing", "ThinningPostBackup", "DeletingOldBackups", "LazyThinning"}))
        // tr: What a running backup does: Time Machine finishes and removes old backups.
        return engineString("Finishing");
    if (phase == "Stopping")
        // tr: What a running backup does: it is being stopped.
        return engineString("Stopping");
    if (phase.starts_with("HealthCheck") || phase.starts_with("MountingBackupVol"))
        // tr: What a running backup does: Time Machine verifies the backup.
        return engineString("Checking backup");
    return std::nullopt;
}

std::string progressOf(const std::optional<TMStatus>& status)
{
    return WatchdogStatus::progressText(status.value_or(TMStatus{}));
}

} // namespace

std::string WatchdogStatus::progressText(const TMStatus& status)
{
    std::optional<std::string> word = phaseWord(status.backupPhase.value_or(""));
    if (!word)
        // tr: Progress of a running backup when what it does has no word; shown after “ · ” in the header subtitle.
        word = engineString("In progress");
    const std::optional<double> progress = status.overallProgress();
    if (!progress)
        return *word;
    // tr: Progress of a running backup, such as “Copying 42%”. %1$@: what it does; %2$lld: the percent done.
    return engineString({"%@ %lld%%", *word, whole(*progress * 100, 1)});
}

const TMDestination* statusTexts::runningDestination(const TimeMachineReading& reading)
{
    if (!reading.destinations)
        return nullptr;
    const std::vector<TMDestination>& destinations = *reading.destinations;
    if (reading.status && reading.status->destinationID) {
        const auto found = std::ranges::find(destinations, *reading.status->destinationID, &TMDestination::id);
        if (found != destinations.end())
            return &*found;
    }
    return destinations.size() == 1 ? &destinations.front() : nullptr;
}

std::string statusTexts::backingUpSubtitle(const TimeMachineReading& reading)
{
    const TMDestination* destination = runningDestination(reading);
    const std::string where = destination ? naming(destination->displayName(),
                                                // tr: Header subtitle while a late backup runs, followed by “ · ” and
                                                // its progress. %@: the backup disk's name.
                                                TextKey("Backing up to %@ now"),
                                                // tr: Header subtitle while a late backup runs to a disk without a
                                                // name, followed by “ · ” and its progress.
                                                TextKey("Backing up to the backup disk now"))
                                          // tr: Popover/window headline (or subtitle) while a backup runs.
                                          : engineString("Backing up now");
    return concat(where, partSeparator, progressOf(reading.status));
}

std::string statusTexts::stalledSubtitle(
    platform::Time since, const std::optional<TMStatus>& status, const StatusFormatting& formatting)
{
    return concat(progressOf(status), partSeparator,
        // tr: Part of the header subtitle, after the progress and “ · ”, when a running backup stands still. %@: a
        // time, or a day and time.
        engineString({"no progress since %@", formatting.dayAndTime(since)}));
}

} // namespace corvane
