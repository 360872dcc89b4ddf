/*
 * Finds the changes between two copies that the event history doesn't tell. The two records are
 * compared first; the history is then read once, collecting flags for the differing paths and
 * their folders, and the differences that these flags explain are dropped. An empty list means
 * that nothing went unreported, while no value means that the history couldn't be read and nothing
 * is known.
 */
#include "Platform/Machine/SilentChanges.h"

#include "Platform/Events/EventHistory.h"
#include "Platform/Foundation/Files.h"
#include "Platform/Foundation/Text.h"
#include "Platform/Machine/Exclusions.h"

#include <algorithm>
#include <cerrno>
#include <sys/stat.h>
#include <unordered_map>

namespace platform::timemachine {
namespace {

struct Difference {
    std::string_view path;     // without the leading slash
    std::uint32_t flags;       // of the event that would tell it
    std::uint32_t explainedBy; // an event at the path with one of these flags has told it
};

std::uint32_t typeFlagOf(const CopyRecord::Item& item)
{
    return S_ISDIR(item.mode) ? events::itemIsFolder : S_ISLNK(item.mode) ? events::itemIsLink : events::itemIsFile;
}

// Reports at most one difference for an item, and the type is compared first because the later
// tests assume equal types. Each test also sets how strong the evidence must be: a file that grew
// from 100 to 120 bytes needs an event of writing, coming or going, whereas a new date or mode is
// also explained by a metadata event.
std::optional<Difference> differenceAt(std::string_view path, const CopyRecord::Item& was, const CopyRecord::Item& is)
{
    constexpr std::uint32_t writing = comingOrGoing | events::itemModified;
    constexpr std::uint32_t anyChange = writing | events::itemMetadataChanged;
    const std::uint32_t type = typeFlagOf(is);
    if (typeFlagOf(was) != type)
        return Difference{path, events::itemRemoved | events::itemCreated | type, comingOrGoing};
    // A folder's size and date follow from its entries, which are compared by themselves.
    if (type == events::itemIsFolder)
        return std::nullopt;
    if (was.size != is.size)
        return Difference{path, events::itemModified | type, writing};
    if (was.modified != is.modified)
        return Difference{path, events::itemModified | type, anyChange};
    if (was.mode != is.mode)
        return Difference{path, events::itemMetadataChanged | type, anyChange};
    // Reached only if size, date and mode agree, so this mark is all that tells the contents
    // apart.
    if (is.hasOtherContents)
        return Difference{path, events::itemModified | type, anyChange};
    return std::nullopt;
}

// Items found in both records are taken out of `unmatched`, so what remains at the end was
// removed. With a and b before, b and c now, b is compared, c created and a removed. The results
// refer to paths held by the two records, which must outlive them.
std::vector<Difference> differencesBetween(const CopyRecord& older, const CopyRecord& newer)
{
    std::unordered_map<std::string_view, std::size_t> unmatched(older.size());
    for (std::size_t index = 0; index < older.size(); ++index)
        unmatched.emplace(older[index].path, index);
    std::vector<Difference> differences;
    for (std::size_t index = 0; index < newer.size(); ++index) {
        const auto [item, path] = newer[index];
        const auto before = unmatched.extract(path);
        if (!before)
            differences.push_back({path, events::itemCreated | typeFlagOf(item), comingOrGoing});
        else if (const std::optional<Difference> difference = differenceAt(path, older[before.mapped()].item, item))
            differences.push_back(*difference);
    }
    for (const auto& [path, index] : unmatched)
        differences.push_back({path, events::itemRemoved | typeFlagOf(older[index].item), comingOrGoing});
    return differences;
}

/// An item that is missing from the copy because it can't be read has not been removed; the backup's report lists it.
bool isOnlyUnreadable(const std::string& path, const Exclusions& exclusions)
{
    int error = 0;
    // An excluded path does count as removed, even if the item still exists: the exclusion is why
    // the copy lacks it.
    return !exclusions.covers(path) && (files::info(path, &error) || error == EACCES);
}

} // namespace

std::optional<std::vector<events::Entry>> silentChanges(
    const CopyRecord& older, std::uint64_t since, const CopyRecord& newer, const Exclusions& exclusions)
{
    const std::vector<Difference> differences = differencesBetween(older, newer);
    std::vector<events::Entry> silent;
    if (differences.empty())
        return silent;

    // The history can be long, so flags are kept only for the differing paths and the folders above them.
    std::unordered_map<std::string_view, std::uint32_t> flagsAt;
    // The walk upwards ends at the first path already entered, as its folders are entered too:
    // after a/b/c, the path a/b/d adds only itself. All these entries are needed, because the
    // lookups with `at` below throw for an unknown path.
    for (const Difference& difference : differences)
        anyAtOrAbove(difference.path, [&](std::string_view path) { return !flagsAt.emplace(path, 0).second; });
    const events::Position now = events::currentPosition();
    const auto note = [&](const events::Entry& event) {
        // Events have a leading slash and records don't. Flags of several events at one path add
        // up.
        if (const auto known = flagsAt.find(std::string_view(event.path).substr(1)); known != flagsAt.end())
            known->second |= event.flags;
    };
    if (now.storeUUID.empty() || !events::readHistory(since, now.eventID, note))
        return std::nullopt;

    const auto cameOrWent = [&](std::string_view path) { return (flagsAt.at(path) & comingOrGoing) != 0; };
    for (const Difference& difference : differences) {
        // A folder that came or went explains all below it: renaming it gives an event for the
        // folder, but none for each file inside.
        if (flagsAt.at(difference.path) & difference.explainedBy || anyAtOrAbove(difference.path, cameOrWent))
            continue;
        std::string path = concat("/", difference.path);
        const bool isRemoval = (difference.flags & comingOrGoing) == events::itemRemoved;
        // A removal is reported only if the item is really gone or now excluded.
        if (!isRemoval || !isOnlyUnreadable(path, exclusions))
            silent.push_back({.flags = difference.flags, .path = std::move(path)});
    }
    std::ranges::sort(silent, {}, &events::Entry::path); // a folder comes before its contents, as when it is created
    return silent;
}

} // namespace platform::timemachine
