/*
 * Reads destinations and schedule from the bytes of the preferences file, and finds and reads the
 * file itself. `parse` and `parseSchedule` both start with `parseDictionary`, the only place here
 * that throws `ParseError`; below the top level, unfit values are skipped or left empty.
 * `readDestination` fills in what a destination's own dictionary says, and `parse` then adds what
 * is stored for all destinations together.
 */
#include "Sources/Backups/TimeMachine/TMPreferences.h"

#include "Platform/Foundation/Files.h"
#include "Platform/Foundation/MachineRoot.h"
#include "Platform/Foundation/Paths.h"
#include "Sources/Backups/BackupDate.h"
#include "Sources/Backups/TimeMachine/PropertyValues.h"

#include <algorithm>
#include <optional>
#include <utility>

namespace corvane::TMPreferences {

namespace {

using namespace propertyValues;
using platform::PropertyList;
using platform::Time;

PropertyList parseDictionary(std::string_view bytes)
{
    PropertyList list = PropertyList::parse(bytes);
    if (!list.dictionary())
        throw ParseError("top level is not a dictionary");
    return list;
}

/// A date, or a text that holds one.
std::optional<Time> dateOrText(const PropertyList* value, const platform::Calendar& calendar)
{
    // A text that can't be read as a date gives nothing.
    const std::optional<std::string> written = text(value);
    return written ? TMUtil::backupDate(*written, calendar) : date(value);
}

std::vector<Time> sortedDates(const PropertyList* value)
{
    std::vector<Time> dates;
    // Elements that aren't finite dates are skipped one by one, and the rest come out oldest
    // first, whatever their order in the file. Dates written as text aren't taken here, unlike in
    // `dateOrText`.
    for (const PropertyList& element : elements(value))
        if (const std::optional<Time> found = date(&element))
            dates.push_back(*found);
    std::ranges::sort(dates);
    return dates;
}

TMDestination readDestination(std::string id, const PropertyList& source, const platform::Calendar& calendar)
{
    TMDestination destination;
    destination.id = std::move(id);
    destination.volumeName = text(source["LastKnownVolumeName"]);
    destination.backupDates = sortedDates(source["SnapshotDates"]);
    destination.isForeign = truth(source["BelongsToOtherComputer"]).value_or(false);
    destination.lastActivity = dateOrText(source["LastBackupActivity"], calendar);
    destination.referenceLocalSnapshotDate = dateOrText(source["ReferenceLocalSnapshotDate"], calendar);
    destination.attemptDates = sortedDates(source["AttemptDates"]);
    destination.networkURL = text(source["NetworkURL"]);
    // Skips single elements that aren't strings, where `propertyValues::texts` would give up the
    // whole list.
    for (const PropertyList& element : elements(source["DestinationUUIDs"]))
        if (element.text())
            destination.volumeUUIDs.push_back(*element.text());
    return destination;
}

} // namespace

// The base class is initialised before `reason`, so the message is built before the text is moved
// away.
ParseError::ParseError(std::string reason_)
    : std::runtime_error("TimeMachine preferences: " + reason_), reason(std::move(reason_))
{}

std::string filePath() { return platform::machine::path(platform::machine::timeMachinePreferences); }

std::string resolvedPath(const std::map<std::string, std::string>& environment)
{
    const auto named = environment.find(environmentVariable);
    // An empty variable counts as unset.
    if (named == environment.end() || named->second.empty())
        return filePath();
    return platform::paths::expandingTilde(named->second);
}

std::vector<TMDestination> parse(std::string_view bytes, const platform::Calendar& calendar)
{
    const PropertyList preferences = parseDictionary(bytes);
    platform::PropertyArray sources = elements(preferences["Destinations"]);
    // Must come before `sources.size()` is used below, so that stray elements don't hide that
    // there is a single destination.
    std::erase_if(sources, [](const PropertyList& source) { return !source.dictionary(); });
    const std::optional<std::string> lastID = text(preferences["LastDestinationID"]);

    std::vector<TMDestination> destinations;
    for (const PropertyList& source : sources) {
        std::optional<std::string> id = text(source["DestinationID"]);
        if (!id || id->empty())
            continue;
        TMDestination destination = readDestination(std::move(*id), source, calendar);
        // The activity at the top level doesn't name its destination. It is used only where the
        // destination has none of its own, and is either the sole one or the one that
        // "LastDestinationID" names. Without that ID the comparison with the empty optional is
        // false, so with two destinations neither gets the date.
        if (!destination.lastActivity && (sources.size() == 1 || destination.id == lastID))
            destination.lastActivity = dateOrText(preferences["LastBackupActivity"], calendar);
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
    // Left empty where the key is missing, so that "not known" stays distinct from "off".
    schedule.automatic = truth(preferences["AutoBackup"]);
    schedule.requiresACPower = truth(preferences["RequiresACPower"]);
    schedule.interval = number(preferences["AutoBackupInterval"]);
    // Written as a negation so that NaN is dropped too, along with 0 and negative intervals.
    if (schedule.interval && !(*schedule.interval > 0))
        schedule.interval = std::nullopt;
    return schedule;
}

TMSchedule readSchedule(const std::string& path) { return parseSchedule(platform::files::read(path)); }

bool canRead(const std::string& path)
{
    try {
        // Reads the whole file and discards it: success is judged by a real read. Errors other
        // than `SystemError` pass through.
        platform::files::read(path);
        return true;
    } catch (const platform::SystemError&) {
        return false;
    }
}

} // namespace corvane::TMPreferences
