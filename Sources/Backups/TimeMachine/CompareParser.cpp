/*
 * Turns a printed property list of changes into `CompareEntry` values. `parse` checks the outer
 * structure and throws where it is wrong, then hands each change to `entry`, which tries the
 * possible item keys in turn through `item`. `item` maps the path inside the backup to one on this
 * computer with `livePath`. A wrong outer structure is thus an error, while a single change
 * without a path is just dropped.
 */
#include "Sources/Backups/TimeMachine/CompareParser.h"

#include "Platform/Foundation/Text.h"
#include "Sources/Backups/TimeMachine/PropertyValues.h"
#include "Sources/Base/JournalPath.h"

#include <algorithm>

namespace corvane {

using platform::PropertyList;
using Change = CompareEntry::Change;

namespace {

/// The item under `key` of a change; nothing where it has no path.
std::optional<CompareEntry> item(const PropertyList& change, const char* key, Change kind)
{
    const PropertyList* found = change[key];
    const std::optional<std::string> path = found ? propertyValues::text((*found)["Path"]) : std::nullopt;
    if (!path)
        return std::nullopt;
    // `found` can't be null here, since without it there would be no path. A missing size doesn't
    // drop the item.
    return CompareEntry{kind, CompareParser::livePath(*path), {}, propertyValues::integer((*found)["Size"])};
}

std::optional<CompareEntry> entry(const PropertyList& change)
{
    if (std::optional<CompareEntry> added = item(change, "AddedItem", Change::added))
        return added;
    if (std::optional<CompareEntry> removed = item(change, "RemovedItem", Change::removed))
        return removed;
    // The newer side gives path and size; the older one counts only where the newer has no path.
    std::optional<CompareEntry> changed = item(change, "NewerItem", Change::changed);
    if (!changed)
        changed = item(change, "OlderItem", Change::changed);
    // One element that isn't a string empties the whole list of differences, but the entry stays.
    if (changed)
        changed->differences = propertyValues::texts(change["Differences"]).value_or(std::vector<std::string>());
    return changed;
}

} // namespace

CompareParser::ParseError::ParseError(std::string why)
    : std::runtime_error("compare plist: " + why), reason(std::move(why))
{}

std::vector<CompareEntry> CompareParser::parse(std::string_view output)
{
    const PropertyList list = PropertyList::parse(output);
    if (!list.dictionary())
        throw ParseError("top level is not a dictionary");
    const PropertyList* changes = list["Changes"];
    if (!changes)
        return {};
    const std::optional<platform::PropertyArray> dictionaries = propertyValues::dictionaries(changes);
    if (!dictionaries)
        throw ParseError("Changes is not an array of dictionaries");

    std::vector<CompareEntry> entries;
    for (const PropertyList& change : *dictionaries)
        if (std::optional<CompareEntry> found = entry(change))
            entries.push_back(std::move(*found));
    return entries;
}

std::string CompareParser::livePath(std::string_view path)
{
    std::vector<std::string> components = platform::split(path, '/');
    std::erase(components, "");
    // A backup's folder is mounted in one of its own name; the volume's folder comes next.
    const auto backup = std::ranges::adjacent_find(components, [](const std::string& outer, const std::string& inner) {
        return outer == inner && outer.ends_with(".backup");
    });
    if (backup == components.end())
        return JournalPath::normalize(path);
    constexpr std::ptrdiff_t folders = 3;
    // Removes everything up to the volume's folder: "/Volumes/x/d.backup/d.backup/Data/Users/a"
    // becomes "/Users/a". Where the path ends with the pair, only two components are left from
    // `backup` on, and `std::min` keeps the erase within the vector.
    components.erase(components.begin(), backup + std::min(folders, components.end() - backup));
    return JournalPath::normalize("/" + platform::join(components, "/"));
}

} // namespace corvane
