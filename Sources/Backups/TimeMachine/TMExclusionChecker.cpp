/*
 * Finds which paths are excluded, by themselves or through a folder above them. The paths and all
 * their ancestors go into one question to `TMExclusions`, and the answer is then mapped back to
 * the paths that the caller gave.
 */
#include "Sources/Backups/TimeMachine/TMExclusionChecker.h"

#include "Sources/Backups/TimeMachine/TMExclusions.h"
#include "Sources/Base/JournalPath.h"

#include <algorithm>

namespace corvane {

std::set<std::string> TMExclusionChecker::excludedPaths(const std::set<std::string>& paths)
{
    // A set, so that a folder shared by many paths is asked about once.
    std::set<std::string> asked = paths;
    for (const std::string& path : paths) {
        const std::vector<std::string> folders = JournalPath::ancestors(path);
        asked.insert(folders.begin(), folders.end());
    }
    const std::set<std::string> excluded = TMExclusions::excludedPaths(asked, timeout_);

    std::set<std::string> found;
    if (excluded.empty())
        return found;
    const auto isExcluded = [&](const std::string& path) { return excluded.contains(path); };
    // Goes through `paths` and not `excluded`, which may hold ancestors that nobody asked for: if
    // only "/a" is excluded, asking for "/a/b" gives "/a/b" alone.
    std::ranges::copy_if(paths, std::inserter(found, found.end()), [&](const std::string& path) {
        return isExcluded(path) || std::ranges::any_of(JournalPath::ancestors(path), isExcluded);
    });
    return found;
}

} // namespace corvane
