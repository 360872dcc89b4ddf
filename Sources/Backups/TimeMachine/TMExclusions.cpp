/*
 * Asks `tmutil isexcluded` about a set of paths. `excludedPaths` first replaces each path by a
 * probe, then `ask` runs the tool in batches and `parse` reads every output, and finally the
 * answer for a probe is given to all paths that share it.
 */
#include "Sources/Backups/TimeMachine/TMExclusions.h"

#include "Platform/Foundation/Files.h"
#include "Sources/Backups/TimeMachine/PropertyValues.h"
#include "Sources/Backups/TimeMachine/TMUtil.h"
#include "Sources/Base/JournalPath.h"

#include <vector>

namespace corvane {

using platform::PropertyList;

namespace {

/// The path that the tool is asked about.
std::string probe(const std::string& path)
{
    std::string last = path;
    if (platform::files::exists(path))
        return path;
    // Relies on `ancestors` giving the nearest folder first. If none exists, the last one tried is
    // returned, or the path itself where it has no ancestors.
    for (std::string& folder : JournalPath::ancestors(path)) {
        last = std::move(folder);
        if (platform::files::exists(last))
            break;
    }
    return last;
}

std::map<std::string, bool> ask(const std::set<std::string>& probes, double timeout)
{
    constexpr std::size_t batch = 200;
    std::map<std::string, bool> answers;
    std::vector<std::string> arguments{"-X"};
    for (auto next = probes.begin(); next != probes.end();) {
        arguments.push_back(*next++);
        // `arguments` also counts "-X", so a run starts at 201 arguments, which are 200 paths, or
        // at the last probe: 450 probes make runs of 200, 200 and 50. Without probes the tool
        // isn't started.
        if (arguments.size() <= batch && next != probes.end())
            continue;
        answers.merge(TMExclusions::parse(TMUtil::run(TMUtil::ReadOnlyVerb::isexcluded, arguments, timeout)));
        // Keeps "-X" for the next batch.
        arguments.resize(1);
    }
    return answers;
}

} // namespace

std::set<std::string> TMExclusions::excludedPaths(const std::set<std::string>& paths, double timeout)
{
    std::map<std::string, std::string> probeOf;
    std::set<std::string> probes;
    for (const std::string& path : paths)
        probes.insert(probeOf[path] = probe(path));

    const std::map<std::string, bool> answers = ask(probes, timeout);
    std::set<std::string> excluded;
    for (const auto& [path, asked] : probeOf) {
        // Probes are matched by their exact text; one that the output doesn't name counts as not
        // excluded.
        const auto answer = answers.find(asked);
        if (answer != answers.end() && answer->second)
            excluded.insert(path);
    }
    return excluded;
}

std::map<std::string, bool> TMExclusions::parse(std::string_view output)
{
    const PropertyList list = PropertyList::parse(output);
    // Both forms are accepted: an array of dictionaries, or a single dictionary at the top level.
    // If a path occurs twice, its last entry wins.
    platform::PropertyArray entries = propertyValues::dictionaries(&list).value_or(platform::PropertyArray());
    if (list.dictionary())
        entries.push_back(list);
    std::map<std::string, bool> answers;
    for (const PropertyList& entry : entries)
        if (std::optional<std::string> path = propertyValues::text(entry["Path"]))
            answers[std::move(*path)] = propertyValues::truth(entry["IsExcluded"]).value_or(false);
    return answers;
}

} // namespace corvane
