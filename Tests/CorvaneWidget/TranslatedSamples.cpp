/*
 * Produces the same kind of samples as the handwritten ones, but through WidgetContentBuilder, so
 * the texts come from the chosen language. Inputs for each state are derived from a few base
 * cases, and translatedContents then builds their contents under a fixed calendar and moment. The
 * two states without a reading, not running and stale, have builder calls of their own.
 */
#include "Tests/CorvaneWidget/Samples.h"

#include "Sources/Base/UILanguage.h"
#include "Sources/WatchdogStatus/WidgetContentBuilder.h"

using namespace corvane;
using namespace platform::durations;

namespace samples {
namespace {

/// A disk with a year of backups, the newest made `age` ago, and much that is not backed up yet.
WidgetInputs backedUp(double age)
{
    TMDestination disk;
    disk.id = "A";
    disk.volumeName = "Anna’s Backup Disk 2024";
    // The dates run from oldest to newest, and the last one decides how late the backup is.
    disk.backupDates = {now - 441 * day, now - age - day, now - age};

    WidgetInputs inputs;
    inputs.timeMachine.destinations = {disk};
    inputs.timeMachine.schedule = TMSchedule{true, hour, false};
    inputs.timeMachine.status = TMStatus();
    inputs.checkedAt = now;
    inputs.pending = PendingSummary{now - age, {.documents = 1214, .projects = 3, .mayBeIncomplete = true}};
    inputs.pendingConfirmedAt = inputs.riskCountedAt = now;
    inputs.riskCount = 12;
    return inputs;
}

WidgetInputs backingUp(WidgetInputs inputs)
{
    // The destinationID must equal the id given to the disk in backedUp, or the progress would
    // belong to no known disk.
    inputs.timeMachine.status = {.running = true, .backupPhase = "Copying", .destinationID = "A", .percent = 0.42};
    return inputs;
}

WidgetInputs withReading(TimeMachineReading reading) { return {.timeMachine = std::move(reading), .checkedAt = now}; }

std::vector<std::pair<std::string, WidgetInputs>> everyState()
{
    WidgetInputs late = backedUp(3 * day);
    late.storeProblem = {"database or disk is full", now - hour};
    WidgetInputs stalled = backingUp(backedUp(4 * hour));
    stalled.stall = BackupStall{now - 3 * hour};
    WidgetInputs never = backedUp(0);
    // Only the dates are cleared. The disk stays, which sets "never" apart from "no-disk".
    never.timeMachine.destinations->front().backupDates.clear();
    // An empty list of destinations says that there is no disk, while the last two states leave
    // destinations unset because reading failed. These two differ only in the error text.
    return {
        {"normal", backedUp(12 * minute)},
        {"late", late},
        {"running", backingUp(backedUp(hour))},
        {"stalled", stalled},
        {"never", never},
        {"first", backingUp(never)},
        {"no-disk", withReading({.destinations = std::vector<TMDestination>(), .status = TMStatus()})},
        {"no-access", withReading({.errors = {"Preferences: Permission denied"}})},
        {"unreadable", withReading({.errors = {"Preferences: damaged"}})},
    };
}

} // namespace

std::vector<Sample> translatedContents(const std::string& language)
{
    // The override has to stay alive while the contents are built, so it is a named local that
    // lasts to the end of the function.
    const UILanguage::Override inLanguage(language);
    const platform::Calendar calendar("UTC");
    const platform::Locale locale(language);
    // 26 hours before 14:00 is 12:00 on the day before, so the text has to speak of yesterday.
    std::vector<Sample> all{
        {"not-running", WidgetContentBuilder::notRunning()},
        {"stale", WidgetContentBuilder::stale(now - 26 * hour, now, calendar, locale)},
    };
    for (const auto& [name, inputs] : everyState())
        all.push_back({name, WidgetContentBuilder::content(inputs, now, calendar, locale)});
    return all;
}

} // namespace samples
