#pragma once

#include "Platform/Foundation/TextHash.h"

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <functional>
#include <optional>
#include <string>
#include <string_view>
#include <type_traits>
#include <unordered_map>
#include <utility>
#include <vector>

namespace platform {
class Database;
}

namespace corvane {

/// A table of path nodes (`id`, `parent`, `name`) in a store file. A path is split at its slashes: "/a/b" is the node
/// "b" below "a" below the top node, whose name is empty; a path without a slash is a top node of its own. Paths are
/// bytes and come back as they were given.
///
/// The tree uses its owner's connection and lock, lives as long as the connection, and clears its cache whenever a
/// transaction is rolled back. Every failure is a `platform::DatabaseError`.
class PathTree {
public:
    using ID = std::int64_t; // never 0: that is the parent of top nodes

    /// `generationSQL` selects a text that changes whenever any connection deletes nodes from the table.
    PathTree(platform::Database& database, std::string table, std::string generationSQL);
    PathTree(const PathTree&) = delete;
    PathTree& operator=(const PathTree&) = delete;

    /// Clears the cached IDs if nodes were deleted since the last call. Call it in every transaction before the first
    /// path is resolved, and again after deleting nodes.
    void checkGeneration();

    /// The path's node; nothing where there is none.
    std::optional<ID> nodeID(std::string_view path);
    /// The path's node; missing nodes on the way are inserted.
    ID makeNode(std::string_view path);

    struct Entry {
        ID parent;
        std::string name;
    };
    Entry entry(ID id);
    /// "" for 0.
    std::string path(ID id);

    /// Resolves many nodes to paths during one read, caching the folders' paths.
    class Texts;

private:
    template <class Child>
    std::optional<ID> resolve(std::string_view path, Child child);
    std::optional<ID> childID(ID parent, std::string_view name);
    ID makeChild(ID parent, std::string_view name);
    void remember(std::string_view folder, ID id);
    void forget();

    platform::Database& database_;
    const std::string table_;
    const std::string generationSQL_;
    const std::string findSQL_;
    const std::string insertSQL_;
    const std::string entrySQL_;
    std::unordered_map<std::string, ID, platform::TextHash, std::equal_to<>> folders_;
    std::optional<std::string> generation_;
};

class PathTree::Texts {
public:
    enum class Scope {
        all,
        seeded // only nodes below folders given with `seed` have a path
    };

    explicit Texts(PathTree& tree, Scope scope = Scope::all) : tree_(tree), scope_(scope) {}

    /// Puts a folder's known path into the cache.
    void seed(ID folder, std::string path) { folders_.insert_or_assign(folder, std::move(path)); }

    /// The node's path; nothing for 0 and for nodes out of scope. It stays valid as long as this object.
    const std::optional<std::string>& directory(ID id);

    static std::string childPath(std::string_view folder, std::string_view name);

private:
    PathTree& tree_;
    Scope scope_;
    std::unordered_map<ID, std::optional<std::string>> folders_;
};

/// The order of SQLite's binary collation, in which stores keep their paths.
inline bool utf8Precedes(std::string_view a, std::string_view b) { return a < b; }

/// Sorts rows by the bytes of the path that `path` gives for each: a member, or a function that refers into the row.
/// Equal paths keep their order.
template <class Row, class Path>
void sortByPath(std::vector<Row>& rows, Path path)
{
    static_assert(std::is_reference_v<std::invoke_result_t<Path&, Row&>>, "the path must outlive the call");
    if (std::ranges::is_sorted(rows, utf8Precedes, path))
        return;
    // Rows are large: sort their indexes, then move each row once.
    std::vector<std::pair<std::string_view, std::size_t>> places;
    places.reserve(rows.size());
    for (Row& row : rows)
        places.emplace_back(std::invoke(path, row), places.size());
    std::ranges::sort(places);
    std::vector<Row> sorted;
    sorted.reserve(rows.size());
    for (const auto& [text, place] : places)
        sorted.push_back(std::move(rows[place]));
    rows = std::move(sorted);
}

} // namespace corvane
