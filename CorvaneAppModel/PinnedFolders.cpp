/*
 * Keeps the list of pinned folders and derives from it what the sidebar shows and offers.
 * Additions go through `pin`, which adds a path only if `pinning` allows it, so the list's rules
 * are enforced in one place.
 */
#include "CorvaneAppModel/PinnedFolders.h"

#include "Platform/Foundation/Paths.h"
#include "Platform/Foundation/Text.h"
#include "Platform/Language/NameOrder.h"

#include <algorithm>
#include <tuple>

namespace corvane {
namespace {

bool isSamePinnedPath(const std::string& a, const std::string& b)
{
    // Bytes that are not valid UTF-8 are never composed; such paths match only if they are
    // identical.
    return a == b ||
           (platform::isValidUTF8(a) && platform::isValidUTF8(b) && platform::composed(a) == platform::composed(b));
}

bool liesBelowFolder(const std::string& path, const std::string& folder)
{
    // The added slash keeps "/Users/ab" from counting as below "/Users/a". The root already ends
    // in one.
    return path != folder && path.starts_with(folder == "/" ? folder : folder + '/');
}

} // namespace

PinnedFolders::PinnedFolders(const std::vector<std::string>& paths)
{
    for (const std::string& path : paths)
        pin(path, "/");
}

bool PinnedFolders::contains(const std::string& path) const
{
    return std::ranges::any_of(paths_, std::bind_front(isSamePinnedPath, path));
}

PinnedFolders::Pinning PinnedFolders::pinning(const std::string& path, const std::string& home) const
{
    // Comes before the other tests, so a pinned folder can still be selected when the list is full
    // or the folder lies outside `home`.
    if (path == home || contains(path))
        return Pinning::select;
    if (!liesBelowFolder(path, home))
        return Pinning::outsideHome;
    return isFull() ? Pinning::full : Pinning::pin;
}

PinnedFolders::Pinning PinnedFolders::pin(const std::string& path, const std::string& home)
{
    const Pinning outcome = pinning(path, home);
    if (outcome == Pinning::pin)
        paths_.push_back(path);
    return outcome;
}

bool PinnedFolders::unpin(const std::string& path)
{
    return std::erase_if(paths_, std::bind_front(isSamePinnedPath, path)) > 0;
}

void PinnedFolders::keepInside(const std::string& folder)
{
    std::erase_if(paths_, [&](const std::string& path) { return !liesBelowFolder(path, folder); });
}

PinnedFolders PinnedFolders::keepingInside(const std::string& folder) const
{
    PinnedFolders kept = *this;
    kept.keepInside(folder);
    return kept;
}

std::vector<PinnedFolders::Row> PinnedFolders::rows(
    const std::function<std::string(const std::string&)>& displayName) const
{
    std::vector<Row> list;
    for (const std::string& path : paths_)
        list.push_back({path, displayName(path)});

    const auto foldedName = [](const Row& row) { return platform::lowercased(platform::composed(row.name)); };
    for (Row& row : list) {
        // The count includes the row itself, so more than 1 means a namesake. Names that differ
        // only in case count as the same.
        if (std::ranges::count(list, foldedName(row), foldedName) > 1)
            row.parent = displayName(platform::paths::parent(row.path));
    }

    const platform::NameOrder order;
    std::ranges::sort(list, {}, [&](const Row& row) {
        // Needs the parents filled in above, which order the namesakes. The path comes last and
        // settles what is still equal, so the order doesn't depend on that of pinning.
        return std::tuple(order.key(foldedName(row)), order.key(row.parent.value_or("")), row.path);
    });
    return list;
}

std::vector<std::string> PinnedFolders::suggestions(
    const std::string& home, const std::function<bool(const std::string&)>& isOffered) const
{
    std::vector<std::string> offered;
    for (const char* name : {"Desktop", "Documents", "Downloads", "Pictures", "Movies", "Music",
             "Library/Mobile Documents/com~apple~CloudDocs"}) {
        const std::string path = platform::paths::append(home, name);
        if (!contains(path) && isOffered(path))
            offered.push_back(path);
    }
    return offered;
}

PinnedFolders::ShowChanges PinnedFolders::showChanges(
    const std::string& path, const std::string& home, bool isPackage, const std::function<FileLookup()>& lookup) const
{
    // The lookup comes last, so it is skipped for packages and for items outside `home`. An item
    // that is gone isn't offered even if it is pinned.
    if (isPackage || !liesBelowFolder(path, home) || isGone(lookup()))
        return ShowChanges::notOffered;
    if (contains(path))
        return ShowChanges::select;
    return isFull() ? ShowChanges::full : ShowChanges::pin;
}

std::string PinnedFolders::validLocation(
    const std::string& selected, const std::vector<std::string>& listed, const std::string& home) const
{
    const auto isListed = [&](const std::string& path) { return std::ranges::find(listed, path) != listed.end(); };
    // A pinned folder stays selected though it isn't listed. The test for an empty list also
    // protects `front()` below.
    if (listed.empty() || isListed(selected) || contains(selected))
        return selected;
    return isListed(home) ? home : listed.front();
}

bool PinnedFolders::isGone(const FileLookup& lookup)
{
    // A lookup that isn't `missing` but has no stat proves nothing, so the folder doesn't count as
    // gone.
    return lookup.kind() == FileLookup::Kind::missing ||
           (lookup.stat() && lookup.stat()->state != ItemState::directory);
}

} // namespace corvane
