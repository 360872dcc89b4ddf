#pragma once

#include "Sources/Backups/FileLookup.h"

#include <functional>
#include <future>
#include <map>
#include <string>

namespace corvane {

/// Looks at folders for the main thread, which needs an answer at once but must not hang on a dead network mount. The
/// look runs on a thread of its own and is waited for only briefly. Main thread only.
class FolderProbe {
public:
    using Lookup = std::function<FileLookup(const std::string& path)>;

    struct Result {
        std::string path; // with links resolved
        FileLookup lookup = FileLookup::unknown();
    };

    /// If the disk does not answer in time, the result is the normalised path with an `unknown` lookup, and further
    /// calls for the path neither wait nor start a thread until the disk has answered.
    Result probe(const std::string& path, const Lookup& lookup);

private:
    std::map<std::string, std::future<Result>> overdue_;
};

} // namespace corvane
