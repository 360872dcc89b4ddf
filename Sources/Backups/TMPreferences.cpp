/*
 * Reads destinations and the schedule from Time Machine's property list. `parse` and
 * `parseSchedule` work on bytes, and throw `ParseError` if the top level isn't a dictionary; below
 * that, values that are missing or of the wrong type are left empty or skipped. The small helpers
 * at the top give this tolerance: they accept a null value and return nothing or an empty list.
 */
#include "Sources/Backups/TMPreferences.h"

#include "Platform/Foundation/Files.h"
#include "Platform/Foundation/MachineRoot.h"
#include "Platform/Foundation/Paths.h"
#include "Platform/Foundation/PropertyList.h"
#include "Sources/Backups/BackupDate.h"

#include <algorithm>
#include <optional>
#include <utility>

namespace corvane::TMPreferences {

namespace {

using platform::PropertyList;
using platform::Time;

PropertyList parseDictionary(std::string_view bytes)
{
    PropertyList list = PropertyList::parse(bytes);
    if (!list.dictionary())
        throw ParseError("top level is not a dictionary");
    return list;
}

std::optional<std::string> text(const PropertyList* value)
{
    return value && value->text() ? std::optional(*value->text()) : std::nullopt;
}

std::optional<bool> truth(const PropertyList* value)
{
    // Any number but 0 is true. A missing value stays unknown instead of becoming false, so
    // callers can tell "off" from "not set".
    const std::optional<double> number = value ? value->number() : std::nullopt;
    return number ? std::optional(*number != 0) : std::nullopt;
}

/// A date, or a text that holds one.
std::optional<Time> date(const PropertyList* value, const platform::Calendar& calendar)
{
    if (!value)
        return std::nullopt;
    // A text is read with the given calendar; if that fails, there is no date.
    return value->text() ? TMUtil::backupDate(*value->text(), calendar) : value->date();
}

platform::PropertyArray elements(const PropertyList* value)
{
    return value && value->array() ? *value->array() : platform::PropertyArray();
}

std::vector<Time> sortedDates(const PropertyList* value)
{
    std::vector<Time> dates;
    // Takes only real dates: unlike in `date`, a text that holds one is skipped.
    for (const PropertyList& element : elements(value))
        if (const std::optional<Time> date = element.date())
            dates.push_back(*date);
    // `TMDestination` promises ascending dates, whatever the order in the file.
    std::ranges::sort(dates);
    return dates;
}

TMDestination readDestination(std::string id, const PropertyList& source, const platform::Calendar& calendar)
{
    // Filled from the destination's own entry alone; `parse` adds what comes from the top level.
    // `isForeign` keeps its default.
    TMDestination destination;
    destination.id = std::move(id);
    destination.volumeName = text(source["LastKnownVolumeName"]);
    destination.backupDates = sortedDates(source["SnapshotDates"]);
    destination.lastActivity = date(source["LastBackupActivity"], calendar);
    destination.referenceLocalSnapshotDate = date(source["ReferenceLocalSnapshotDate"], calendar);
    destination.attemptDates = sortedDates(source["AttemptDates"]);
    destination.networkURL = text(source["NetworkURL"]);
    for (const PropertyList& element : elements(source["DestinationUUIDs"]))
        if (element.text())
            destination.volumeUUIDs.push_back(*element.text());
    return destination;
}

} // namespace

// The message is built from `reason_` before it is moved into `reason`, as the base comes first.
ParseError::ParseError(std::string reason_)
    : std::runtime_error("TimeMachine preferences: " + reason_), reason(std::move(reason_))
{}

std::string filePath() { return platform::machine::path(platform::machine::timeMachinePreferences); }

std::string resolvedPath(const std::map<std::string, std::string>& environment)
{
    const auto named = environment.find(environmentVariable);
    // A variable that is set but empty counts as not set.
    if (named == environment.end() || named->second.empty())
        return filePath();
    return platform::paths::expandingTilde(named->second);
}

std::vector<TMDestination> parse(std::string_view bytes, const platform::Calendar& calendar)
{
    const PropertyList preferences = parseDictionary(bytes);
    platform::PropertyArray sources = elements(preferences["Destinations"]);
    // Must come before the count of `sources` below: a stray entry that isn't a dictionary would
    // otherwise make a sole destination look like one of two.
    std::erase_if(sources, [](const PropertyList& source) { return !source.dictionary(); });
    const std::optional<std::string> lastID = text(preferences["LastDestinationID"]);

    std::vector<TMDestination> destinations;
    for (const PropertyList& source : sources) {
        std::optional<std::string> id = text(source["DestinationID"]);
        // The ID is what identifies a destination, so an entry without one is left out.
        if (!id || id->empty())
            continue;
        TMDestination destination = readDestination(std::move(*id), source, calendar);
        // The top level has one activity date, with no ID of its own. It goes to a sole
        // destination or to the one used last: with "A" and "B" and the last ID "B", only "B" gets
        // it, and a date of its own takes precedence.
        if (!destination.lastActivity && (sources.size() == 1 || destination.id == lastID))
            destination.lastActivity = date(preferences["LastBackupActivity"], calendar);
        // The disk image's name is stored once for all, and matters only for network destinations,
        // where `displayName` compares it with the volume's name.
        if (destination.networkURL)
            destination.diskImageVolumeName = text(preferences["LocalizedDiskImageVolumeName"]);
        destinations.push_back(std::move(destination));
    }
    return destinations;
}

TMSchedule parseSchedule(std::string_view bytes)
{
    const PropertyList preferences = parseDictionary(bytes);
    TMSchedule schedule;
    schedule.automatic = truth(preferences["AutoBackup"]);
    schedule.requiresACPower = truth(preferences["RequiresACPower"]);
    if (const PropertyList* interval = preferences["AutoBackupInterval"])
        schedule.interval = interval->number();
    // Written as a negation so that NaN is dropped too, along with 0 and negative intervals.
    if (schedule.interval && !(*schedule.interval > 0))
        schedule.interval = std::nullopt;
    return schedule;
}

// Errors of reading and of parsing both reach the caller.
TMSchedule readSchedule(const std::string& path) { return parseSchedule(platform::files::read(path)); }

bool canRead(const std::string& path)
{
    try {
        // Actually reads the file and discards the bytes, so the answer reflects a real attempt.
        // Only a `SystemError` means no; other exceptions pass through.
        platform::files::read(path);
        return true;
    } catch (const platform::SystemError&) {
        return false;
    }
}

} // namespace corvane::TMPreferences
