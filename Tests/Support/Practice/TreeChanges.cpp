/*
 * Brings two accounts of what changed between backups into one form, so that a test can compare
 * them for equality. One account is a list of change entries, the other a walk through both backup
 * trees. Both end as a map from live path to a word, with everything below a whole unit left out.
 * The walk needs the entries too, since it can't see by itself that a folder was replaced.
 */
#include "Tests/Support/Practice/TreeChanges.h"

#include "Platform/Machine/TreeComparison.h"

#include <set>

namespace corvane {

namespace {

/// Where a path of a backup lies on the live machine.
std::string livePath(const std::string& path, const PracticeBackup& backup)
{
    // The search starts behind the backup's folder and its slash, to skip the volume's name: with
    // the folder "/b/one", "/b/one/Data/Users/a" becomes "/Users/a".
    const std::size_t volume = path.find('/', backup.folder.size() + 1);
    return path.substr(volume);
}

/// Folders that were replaced as a whole: comparing can't tell them from those that changed inside.
std::set<std::string> replacedFolders(const std::vector<ChangeEntry>& entries)
{
    std::set<std::string> replaced;
    for (const ChangeEntry& entry : entries) {
        if (entry.isUnit && entry.change == ChangeEntry::Change::modified)
            replaced.insert(entry.path);
    }
    return replaced;
}

bool isInsideAny(const std::string& path, const std::set<std::string>& folders)
{
    // Tries the parents from the nearest up: for "/a/b/c" first "/a/b", then "/a". The path itself
    // is not tried, so a unit does not count as inside itself.
    for (std::size_t slash = path.rfind('/'); slash != 0 && slash != std::string::npos;
         slash = path.rfind('/', slash - 1)) {
        if (folders.contains(path.substr(0, slash)))
            return true;
    }
    return false;
}

} // namespace

TreeChanges foldEntries(const std::vector<ChangeEntry>& entries)
{
    // Collected in a pass of its own, since an entry may come before the unit that holds it.
    std::set<std::string> units;
    for (const ChangeEntry& entry : entries) {
        if (entry.isUnit)
            units.insert(entry.path);
    }
    TreeChanges changes;
    for (const ChangeEntry& entry : entries) {
        const bool comesOrGoes =
            entry.change == ChangeEntry::Change::added || entry.change == ChangeEntry::Change::removed;
        if (!isInsideAny(entry.path, units))
            changes.emplace(entry.path, comesOrGoes ? caseName(entry.change) : "changed");
    }
    return changes;
}

TreeChanges compareBackups(
    const PracticeBackup& older, const PracticeBackup& newer, const std::vector<ChangeEntry>& entries)
{
    using platform::timemachine::TreeDifference;
    const std::set<std::string> replaced = replacedFolders(entries);
    TreeChanges changes;
    for (const std::string& path : replaced) {
        if (!isInsideAny(path, replaced))
            changes.emplace(path, "changed");
    }
    platform::timemachine::compareTrees(older.home, newer.home, [&](const TreeDifference& difference) {
        const bool isRemoved = difference.kind == TreeDifference::Kind::removed;
        // A removed item has its path in the older backup, any other in the newer one, and the
        // prefix to cut differs.
        const std::string path = livePath(difference.path, isRemoved ? older : newer);
        if (isInsideAny(path, replaced))
            return;
        const char* change = isRemoved                                        ? "removed"
                             : difference.kind == TreeDifference::Kind::added ? "added"
                                                                              : "changed";
        if (const auto [known, isNew] = changes.emplace(path, change); !isNew)
            known->second = "changed"; // one kind of item went, another came
    });
    return changes;
}

} // namespace corvane
