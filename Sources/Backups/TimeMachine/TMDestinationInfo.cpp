/*
 * Runs the `destinationinfo` verb and turns its property list into `TMDestinationInfo` values, in
 * the order printed. Only a top level that is no dictionary raises a `ParseError`; a
 * "Destinations" value that is missing or holds anything but dictionaries gives an empty list.
 */
#include "Sources/Backups/TimeMachine/TMDestinationInfo.h"

#include "Sources/Backups/TimeMachine/PropertyValues.h"

namespace corvane {

using platform::PropertyList;

std::vector<TMDestinationInfo> TMUtil::destinationInfo(double timeout)
{
    return parseDestinationInfo(run(ReadOnlyVerb::destinationinfo, {"-X"}, timeout));
}

std::vector<TMDestinationInfo> TMUtil::parseDestinationInfo(std::string_view bytes)
{
    const PropertyList list = parseDictionary(ReadOnlyVerb::destinationinfo, bytes);
    const std::optional<platform::PropertyArray> entries = propertyValues::dictionaries(list["Destinations"]);
    std::vector<TMDestinationInfo> destinations;
    if (!entries)
        return destinations;
    for (const PropertyList& entry : *entries) {
        std::optional<std::string> id = propertyValues::text(entry["ID"]);
        if (!id)
            continue;
        // Added only once the ID is known, so that a skipped entry leaves no half-filled element
        // behind. The reference holds until the next `emplace_back`, which comes only in the next
        // round.
        TMDestinationInfo& destination = destinations.emplace_back();
        destination.id = std::move(*id);
        destination.name = propertyValues::text(entry["Name"]);
        if (std::optional<std::string> word = propertyValues::text(entry["Kind"]))
            destination.kind = TMDestinationInfo::Kind{std::move(*word)};
        destination.url = propertyValues::text(entry["URL"]);
        destination.mountPoint = propertyValues::text(entry["MountPoint"]);
        // Without a readable flag the destination doesn't count as the last one.
        destination.isLastDestination = propertyValues::truth(entry["LastDestination"]).value_or(false);
    }
    return destinations;
}

} // namespace corvane
