/*
 * Builds popovers from sample readings around one fixed time, so that tests see the same ages on
 * each run. A test makes a reading, often with backedUp, alters it where needed, and popover takes
 * it through the health evaluation to the watchdog status.
 */
#pragma once

#include "Corvane/Popover/StatusPopover.h"
#include "Sources/Base/UILanguage.h"

namespace corvane::samples {

inline const platform::Time now{1'791'030'120}; // 3 October 2026, 14:22 in Berlin

/// One destination whose last backup is so many seconds old.
inline TimeMachineReading backedUp(double age)
{
    // The destination and its info share the id "A", which ties them together. backedUp(600) gives
    // a last backup at 14:12 in Berlin.
    return {.destinations = {{{.id = "A", .volumeName = "Studio NAS", .backupDates = {now - age}}}},
        .status = TMStatus(),
        .infos = {{.id = "A", .kind = {{"Local"}}, .mountPoint = "/Volumes/Studio NAS"}},
        .schedule = TMSchedule{.automatic = true, .interval = 3600}};
}

// Of the lines only the next backup is filled in; other lines and the actions are left to the
// test.
inline StatusPopover popover(const TimeMachineReading& reading, const std::optional<BackupStall>& stall = {})
{
    const platform::Calendar calendar = platform::Calendar::current();
    const BackupHealth::Report report = BackupHealth::evaluate(reading.destinations, reading.status,
        BackupHealth::attachedDestinations(reading.infos, reading.status), now, {}, stall);
    const WatchdogStatus status = WatchdogStatus::make(reading, report, {now, calendar, UILanguage::currentLocale()});
    return {.status = status,
        .lastChecked = now,
        .lines = {.next = status.nextBackupText(now, calendar, UILanguage::currentLocale())}};
}

} // namespace corvane::samples
