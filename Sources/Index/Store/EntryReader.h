#pragma once

#include "Platform/Database/Database.h"
#include "Sources/Base/PathTree.h"
#include "Sources/Index/ChangeEntry.h"
#include "Sources/Index/EntryFilter.h"

#include <cstdint>
#include <functional>
#include <string>

namespace corvane {

/// Turns rows of the entry table into change entries during one read. It works on its owner's connection, inside a read
/// transaction. Entries are visited in no particular order.
class EntryReader {
public:
    /// What a query over `change_entries e` selects for an entry, and the join that goes with it.
    static constexpr const char* columns =
        "e.change, e.is_dir, e.unit, e.older_state, e.newer_state, e.older_basis, e.newer_basis, e.certain, "
        "e.evidence, m.parent, m.name";
    static constexpr const char* movedFrom = "LEFT JOIN paths m ON m.id = e.moved_from_id ";

    using Visit = std::function<void(ChangeEntry&&)>;

    EntryReader(platform::Database& database, PathTree& tree) : database_(database), tree_(tree), texts_(tree) {}

    /// The entry whose columns begin at `column`.
    ChangeEntry entry(const platform::Query& row, int column, std::string path);

    void all(std::int64_t setID, const std::string& condition, const Visit& visit);
    /// Visits the entries at and below the folder by walking the folder's subtree.
    void walk(std::int64_t setID, const std::string& condition, PathTree::ID folder, const std::string& path,
        const Visit& visit);
    /// Visits the same entries as `walk` by scanning the set.
    void scan(std::int64_t setID, const std::string& condition, PathTree::ID folder, const std::string& path,
        const Visit& visit);
    /// Whether `walk` has fewer rows to read than `scan`.
    bool prefersWalk(std::int64_t setID, PathTree::ID folder);

private:
    std::string path(PathTree::ID parent, std::string_view name);

    platform::Database& database_;
    PathTree& tree_;
    PathTree::Texts texts_;
};

} // namespace corvane
