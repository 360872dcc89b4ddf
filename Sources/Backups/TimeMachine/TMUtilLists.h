#pragma once

#include "Platform/Foundation/Time.h"
#include "Platform/Language/Calendar.h"
#include "Sources/Backups/TimeMachine/TMUtil.h"

#include <optional>
#include <string>
#include <string_view>
#include <vector>

/// The `tmutil` verbs with line-based output. The functions that run the tool throw the errors of `run`.
namespace corvane::TMUtil {

/// The folders of the backups on all attached destinations.
std::vector<std::string> listBackups(double timeout = defaultTimeout);
std::optional<std::string> latestBackup(double timeout = defaultTimeout);
/// The lines that are paths.
std::vector<std::string> parseBackupList(std::string_view output);

/// The dates of the local snapshots, ascending. With `strict`, output that has lines but no date is an error.
std::vector<platform::Time> localSnapshotDates(bool strict, double timeout = defaultTimeout);
/// Dates are read in the calendar's time zone. Throws `ParseError`.
std::vector<platform::Time> parseSnapshotDates(
    std::string_view output, bool strict, const platform::Calendar& calendar = platform::Calendar::current());

} // namespace corvane::TMUtil
