/*
 * Normalises the given folders once and hands the recorder the same list, so that recording and
 * indexing cover the same paths.
 */
#include "Sources/Pipeline/PipelineConfiguration.h"

#include "Sources/Base/JournalPath.h"

#include <utility>

namespace corvane {

PipelineConfiguration::PipelineConfiguration(std::string store, const std::vector<std::string>& folders)
    : storeURL(std::move(store))
{
    for (const std::string& folder : folders)
        paths.push_back(JournalPath::normalize(folder));
    recorder.paths = paths;
}

} // namespace corvane
