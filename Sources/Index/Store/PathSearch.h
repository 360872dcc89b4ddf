#pragma once

#include "Platform/Database/Database.h"
#include "Sources/Base/PathTree.h"
#include "Sources/Index/PathMatch.h"

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

namespace corvane {

/// Finds changed paths by their names, a page at a time. It uses the first of three plans that stays within its limits:
/// the full-text index, a tree walk in result order that stops when the page is full, and a full scan of the names,
/// whose result is cached for the next pages. It works on its owner's connection, inside a read transaction. Inside
/// cancelled `BlockingWork` it throws `platform::TaskCancelled`.
class PathSearch {
public:
    struct Limits {
        std::int64_t candidates = 100'000; // rows that the full-text index may give
        std::int64_t walkBudget = 60'000;  // paths that the walk may visit

        friend bool operator==(const Limits&, const Limits&) = default;
    };

    PathSearch(platform::Database& database, PathTree& tree) : database_(database), tree_(tree) {}

    std::vector<PathMatch> find(std::vector<std::string> forms, const std::optional<std::string>& after,
        std::int64_t limit, const Limits& limits);

private:
    /// The state of the file as this connection sees it.
    using Version = std::pair<std::int64_t, std::int64_t>;
    /// A path whose name matches. Whether a complete set changed it is looked up only when a page reaches it.
    struct Candidate {
        std::string path;
        PathTree::ID id;
    };
    struct Answer {
        std::vector<std::string> forms;
        Version version;
        std::vector<Candidate> candidates; // all of them, in order
    };
    enum class Matching { fullText, everyName };
    struct Item;
    struct Frame;

    Version version();
    std::vector<PathMatch> page(const std::optional<std::string>& after, std::int64_t limit);
    std::optional<std::vector<Candidate>> candidates(
        const std::vector<std::string>& forms, Matching matching, std::int64_t limit);
    std::optional<std::vector<PathMatch>> walk(const std::vector<std::string>& forms,
        const std::optional<std::string>& after, std::int64_t limit, std::int64_t budget);
    std::vector<Item> items(PathTree::ID folder);
    std::optional<bool> changedAsFolder(PathTree::ID id, std::string_view name);

    platform::Database& database_;
    PathTree& tree_;
    std::optional<Answer> last_;
};

} // namespace corvane
