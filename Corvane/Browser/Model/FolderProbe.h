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

    /// Waits at most `timeLimit` seconds, and not at all while an earlier look at the path is still running. Without a
    /// fresh answer the result is the last one that came late, or else the normalised path with an `unknown` lookup.
    Result probe(const std::string& path, const Lookup& lookup, double timeLimit);

private:
    struct SlowFolder {
        std::future<Result> overdue;
        Result last;
    };

    std::map<std::string, SlowFolder> slow_;
};

} // namespace corvane
