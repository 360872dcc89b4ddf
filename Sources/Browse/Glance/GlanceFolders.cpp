/*
 * Picks, for a batch of document paths, the folder each is gathered under, or none. Each path
 * becomes its chain of ancestors below a root; projects claim their documents first, then the
 * other folders claim what is left, from the deepest up. The results are views into the text of
 * the paths passed in, which must outlive them.
 */
#include "Sources/Browse/Glance/GlanceFolders.h"

#include "Platform/Foundation/Paths.h"
#include "Sources/Base/ParentPaths.h"
#include "Sources/Browse/FolderChains.h"

#include <algorithm>
#include <utility>

namespace corvane {

using platform::paths::isInside;

namespace {

constexpr std::size_t projectMinimum = 3;

using Members = std::unordered_map<std::string_view, std::vector<std::size_t>>;

/// The folders with at least so many members, deeper ones first.
std::vector<std::string_view> deepestFirst(const Members& members, std::size_t minimum)
{
    std::vector<std::pair<std::ptrdiff_t, std::string_view>> sorted;
    for (const auto& [folder, documents] : members) {
        if (documents.size() >= minimum)
            sorted.emplace_back(-std::count(folder.begin(), folder.end(), '/'), folder);
    }
    // Slash counts are negated, so ascending order puts deep folders first: 4 slashes sort as -4,
    // before -3. Equal depths fall back to the path, which makes the result independent of the
    // hash map's order.
    std::sort(sorted.begin(), sorted.end());
    std::vector<std::string_view> folders;
    for (const auto& entry : sorted)
        folders.push_back(entry.second);
    return folders;
}

} // namespace

// The folder test is kept by reference, so it must outlive this object.
GlanceFolders::GlanceFolders(std::string home, const GlanceBuilder::FolderTest& isProjectFolder)
    : home_(std::move(home)),
      cloudDrive_(home_ + "/Library/Mobile Documents/com~apple~CloudDocs"),
      cloudContainers_{home_ + "/Library/Mobile Documents", home_ + "/Library/CloudStorage"},
      isProjectFolder_(isProjectFolder)
{}

std::string GlanceFolders::root(std::string_view path) const
{
    if (isInside(path, cloudDrive_))
        return cloudDrive_;
    for (const std::string& container : cloudContainers_) {
        // Cuts after the container's direct child: with the home folder "/Users/a",
        // "/Users/a/Library/CloudStorage/Drive/Work/b.txt" gives
        // "/Users/a/Library/CloudStorage/Drive".
        if (path != container && isInside(path, container))
            return std::string(path.substr(0, path.find('/', container.size() + 1)));
    }
    return path != home_ && isInside(path, home_) ? home_ : "/";
}

std::vector<std::string_view> GlanceFolders::chain(std::string_view path) const
{
    return foldersBelow(root(path), parentOrRoot(path));
}

bool GlanceFolders::isProject(std::string_view folder)
{
    const auto [entry, isNew] = projects_.try_emplace(std::string(folder));
    if (isNew)
        entry->second = isProjectFolder_(entry->first);
    return entry->second;
}

// Walks each chain from the outside in, so the outermost project takes all documents below it,
// even those in a nested project. Position 0, the folder right below the root, is neither counted
// nor tested.
void GlanceFolders::groupProjects(const Chains& chains, std::vector<std::string_view>& folders)
{
    std::unordered_map<std::string_view, std::size_t> documents;
    for (const auto& chain : chains) {
        for (std::size_t position = 1; position < chain.size(); ++position)
            ++documents[chain[position]];
    }
    for (std::size_t index = 0; index < chains.size(); ++index) {
        for (std::size_t position = 1; position < chains[index].size(); ++position) {
            const std::string_view folder = chains[index][position];
            if (documents[folder] < projectMinimum)
                break; // nor do the folders in it hold enough: the disk need not be asked
            if (isProject(folder)) {
                folders[index] = folder;
                break;
            }
        }
    }
}

std::vector<std::string_view> GlanceFolders::group(const std::vector<std::string_view>& paths, std::size_t minimum)
{
    Chains chains;
    chains.reserve(paths.size());
    for (const std::string_view path : paths)
        chains.push_back(chain(path));
    std::vector<std::string_view> folders(paths.size());
    groupProjects(chains, folders);

    Members members;
    for (std::size_t index = 0; index < chains.size(); ++index) {
        // A project's documents must not help the folders around it to reach the minimum.
        if (!folders[index].empty())
            continue;
        // The outermost folder, such as Documents, stands only for what lies directly in it.
        if (chains[index].size() == 1)
            members[chains[index].front()].push_back(index);
        for (std::size_t position = 1; position < chains[index].size(); ++position)
            members[chains[index][position]].push_back(index);
    }
    for (const std::string_view folder : deepestFirst(members, minimum)) {
        std::vector<std::size_t>& documents = members[folder];
        // Deeper folders may have claimed some documents by now, so the minimum is checked again.
        // With a minimum of 3, Trips/Rome takes its 3 documents; Trips, which holds those and 2
        // more, is left with 2, and they stay single.
        std::erase_if(documents, [&](std::size_t index) { return !folders[index].empty(); });
        if (documents.size() < minimum)
            continue;
        for (const std::size_t index : documents)
            folders[index] = folder;
    }
    return folders;
}

} // namespace corvane
