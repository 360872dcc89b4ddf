#pragma once

#include "Platform/Foundation/Text.h"
#include "Platform/Foundation/Time.h"
#include "Sources/Backups/TMDestination.h"
#include "Sources/Backups/TimeMachine/TMStatus.h"
#include "Sources/Base/UILanguage.h"
#include "Sources/WatchdogStatus/WatchdogStatus.h"

#include <cmath>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

/// Building blocks of this folder's texts. Private to this folder.
namespace corvane::statusTexts {

inline constexpr std::string_view partSeparator = " · ";

/// The first wording with the name in it, or the second where there is no name.
inline std::string naming(
    const std::optional<std::string>& name, platform::TextKey withName, platform::TextKey withoutName)
{
    return name ? engineString({withName, *name}) : engineString(withoutName);
}

/// The number of whole units in `seconds`.
inline std::int64_t whole(double seconds, double unit) { return platform::Time{seconds / unit}.floorSeconds(); }

inline std::int64_t rounded(double number) { return platform::Time{std::round(number)}.floorSeconds(); }

std::string replacing(std::string text, std::string_view old, std::string_view replacement);

/// "No backup for 26 hours"
std::string overdueHeadline(double seconds);
std::optional<WatchdogStatus::NextBackup> expectedNextBackup(platform::Time latestBackup,
    const std::optional<TMSchedule>& schedule, const std::optional<bool>& onBattery, platform::Time now);

// Of the destinations:

WatchdogStatus::DestinationLine destinationLine(const TMDestination& destination, const StatusFormatting& formatting);

/// What a header says below its headline, and its button.
struct Advice {
    std::string subtitle;
    std::optional<WatchdogStatus::PrimaryAction> action;
};
/// `usual`, unless the backups wait for the disk to be connected, or are turned off.
Advice connectionAdvice(Advice usual, const TimeMachineReading& reading, const TMDestination* destination,
    const BackupHealth::Attached& attached);
/// Where a network destination that isn't attached can be connected.
std::optional<std::string> connectURL(const TMDestination& destination, const std::vector<TMDestinationInfo>& infos,
    const BackupHealth::Attached& attached);

// Of a backup that runs:

/// The destination it goes to; null where that isn't known.
const TMDestination* runningDestination(const TimeMachineReading& reading);
/// "Backing up to Studio NAS now · Copying 42%"
std::string backingUpSubtitle(const TimeMachineReading& reading);
/// "Copying 42% · no progress since 14:10"
std::string stalledSubtitle(
    platform::Time since, const std::optional<TMStatus>& status, const StatusFormatting& formatting);

// What is not backed up yet:

/// Nothing if no changes are pending.
std::optional<std::string> pendingText(const PendingSummary& summary, const StatusFormatting& formatting);
/// The rules of the popover's line and the widget's: the count is fresh and starts from the latest backup.
bool isPendingCurrent(const WatchdogStatus& status, const std::optional<PendingSummary>& summary,
    const std::optional<platform::Time>& latestBackup, const std::optional<platform::Time>& confirmedAt,
    platform::Time now);

} // namespace corvane::statusTexts
