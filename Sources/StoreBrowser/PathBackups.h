#pragma once

#include "Sources/Base/SharedOptional.h"
#include "Sources/StoreBrowser/IndexCoverage.h"

#include <cstdint>
#include <string>
#include <unordered_map>

namespace corvane {

/// `IndexCoverage::browseBackup` as seen from single paths, memoised for one request on one thread. The answer depends
/// only on how the path lies to each scope, so the many changes of a list share a few values.
class PathBackups {
public:
    /// The backups as seen from all paths that lie alike to the scopes.
    class View {
    public:
        View(const IndexCoverage& coverage, std::string path) : coverage_(coverage), path_{std::move(path)} {}

        /// Never absent.
        const SharedOptional<BrowseBackup>& backup(std::int64_t key);

    private:
        const IndexCoverage& coverage_;
        const IndexCoverage::Locations path_;
        std::unordered_map<std::int64_t, SharedOptional<BrowseBackup>> backups_;
    };

    explicit PathBackups(const IndexCoverage& coverage) : coverage_(coverage) {}

    const IndexCoverage& coverage() const { return coverage_; }
    View& seenFrom(const std::string& path);

private:
    const IndexCoverage& coverage_;
    std::unordered_map<std::string, View> views_; // the key has one character a scope
};

} // namespace corvane
