/*
 * Brings a comparison of two backup trees and a list of index entries into one form, a map from
 * live path to a word, so that the two can be held against each other. compareBackups turns each
 * difference from compareTrees into a live path; foldEntries takes the entries' paths as they
 * stand and then drops what lies inside units.
 */
#include "Tests/Sources/Indexer/Practice/TreeChanges.h"

#include "Platform/Machine/TreeComparison.h"

#include <set>

namespace corvane {

namespace {

/// Where a path of a backup lies on the live machine.
std::string livePath(const std::string& path, const PracticeBackup& backup)
{
    // The search starts behind the slash after the backup's folder and so finds the end of the
    // volume's name: with the folder "/b/1", "/b/1/Data/Users/x" gives "/Users/x". The path must
    // go below the volume's folder, as substr throws if there is no further slash.
    const std::size_t volume = path.find('/', backup.folder.size() + 1);
    return path.substr(volume);
}

TreeChanges withoutContents(const TreeChanges& changes, const std::set<std::string>& whole)
{
    TreeChanges folded;
    for (const auto& [path, change] : changes) {
        bool isInside = false;
        // Looks up the parents but not the path itself, so a unit keeps its own line: "/a/b/c" is
        // tried as "/a/b" and "/a", never as the root.
        for (std::size_t slash = path.rfind('/'); slash != 0 && slash != std::string::npos;
             slash = path.rfind('/', slash - 1))
            isInside = isInside || whole.contains(path.substr(0, slash));
        if (!isInside)
            folded.emplace(path, change);
    }
    return folded;
}

} // namespace

TreeChanges compareBackups(const PracticeBackup& older, const PracticeBackup& newer)
{
    using platform::timemachine::TreeDifference;
    TreeChanges changes;
    platform::timemachine::compareTrees(older.home, newer.home, [&](const TreeDifference& difference) {
        const bool isRemoved = difference.kind == TreeDifference::Kind::removed;
        // A removed item has its path in the older backup, the others in the newer one, and the
        // folder cut off has to match.
        const std::string path = livePath(difference.path, isRemoved ? older : newer);
        const char* change = isRemoved                                        ? "removed"
                             : difference.kind == TreeDifference::Kind::added ? "added"
                                                                              : "changed";
        if (const auto [known, isNew] = changes.emplace(path, change); !isNew)
            known->second = "changed"; // one kind of item went, another came
    });
    return changes;
}

TreeChanges foldEntries(const std::vector<ChangeEntry>& entries)
{
    TreeChanges changes;
    std::set<std::string> whole;
    for (const ChangeEntry& entry : entries) {
        const bool comesOrGoes =
            entry.change == ChangeEntry::Change::added || entry.change == ChangeEntry::Change::removed;
        changes.emplace(entry.path, comesOrGoes ? std::string(caseName(entry.change)) : "changed");
        if (entry.isUnit)
            whole.insert(entry.path);
    }
    return withoutContents(changes, whole);
}

} // namespace corvane
