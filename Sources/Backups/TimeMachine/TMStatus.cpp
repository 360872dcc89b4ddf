/*
 * Reads the tool's `status` output into a `TMStatus` and works out the overall progress from it.
 * `parseStatus` stores the values as they were printed, without checking ranges; `overallProgress`
 * does that later and gives nothing where they make no sense together.
 */
#include "Sources/Backups/TimeMachine/TMStatus.h"

#include "Platform/Foundation/Text.h"
#include "Sources/Backups/TimeMachine/PropertyValues.h"

namespace corvane {

using platform::PropertyList;

namespace {

std::optional<double> numberOrText(const PropertyList* value)
{
    const std::optional<std::string> text = propertyValues::text(value);
    double number = 0;
    // A text that isn't a number gives nothing.
    if (text)
        return platform::parseNumber(*text, number) ? std::optional(number) : std::nullopt;
    return propertyValues::number(value);
}

} // namespace

std::optional<double> TMStatus::overallProgress() const
{
    // The negated range check also rejects NaN, for which both comparisons are false.
    if (!percent || !(*percent >= 0 && *percent <= 1))
        return std::nullopt;
    if (!fractionOfProgressBar)
        return percent;
    // Copying fills the last part of the progress bar, as wide as the fraction says.
    const double fraction = *fractionOfProgressBar;
    // With a fraction present, the share of the bar can be placed only while copying; another
    // phase, or none, gives nothing.
    if (backupPhase != "Copying" || !(fraction > 0 && fraction <= 1))
        return std::nullopt;
    // With a fraction of 0.9 and half of the phase done, this is 0.1 + 0.5 * 0.9 = 0.55. At 0
    // percent it starts at 0.1, and at the end of the phase it reaches 1.
    return (1 - fraction) + *percent * fraction;
}

TMStatus TMUtil::status(double timeout) { return parseStatus(run(ReadOnlyVerb::status, {"-X"}, timeout)); }

TMStatus TMUtil::parseStatus(std::string_view bytes)
{
    const PropertyList list = parseDictionary(ReadOnlyVerb::status, bytes);
    TMStatus status;
    status.running = propertyValues::truth(list["Running"]).value_or(false);
    status.backupPhase = propertyValues::text(list["BackupPhase"]);
    status.destinationID = propertyValues::text(list["DestinationID"]);
    status.destinationMountPoint = propertyValues::text(list["DestinationMountPoint"]);
    status.dateOfStateChange = propertyValues::date(list["DateOfStateChange"]);
    status.fractionOfProgressBar = numberOrText(list["FractionOfProgressBar"]);
    // Without this dictionary `percent` stays empty, and with it `overallProgress`.
    if (const PropertyList* progress = list["Progress"]) {
        status.percent = propertyValues::number((*progress)["Percent"]);
        status.bytes = propertyValues::integer((*progress)["bytes"]);
        status.files = propertyValues::integer((*progress)["files"]);
    }
    return status;
}

} // namespace corvane
