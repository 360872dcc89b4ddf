/*
 * Maps paths to node IDs and back over a table of parents and names. Resolving a path starts at
 * the deepest folder cached in `folders_`, then finds or inserts one name at a time; `Texts`
 * climbs the parents instead and builds the text on the way down. Cached IDs are right only while
 * their rows exist, so a rollback or a changed generation text empties the cache.
 */
#include "Sources/Base/PathTree.h"

#include "Platform/Database/Database.h"
#include "Platform/Foundation/Text.h"

#include <sqlite3.h>

namespace corvane {

using platform::concat;
using platform::Query;

namespace {

constexpr std::size_t rememberedFolders = 20'000;
/// No path is this deep: parents that never end are damage.
constexpr std::size_t deepest = 100'000;

} // namespace

PathTree::PathTree(platform::Database& database, std::string table, std::string generationSQL)
    : database_(database),
      table_(std::move(table)),
      generationSQL_(std::move(generationSQL)),
      findSQL_(concat("SELECT id FROM ", table_, " WHERE parent = ? AND name = ?")),
      insertSQL_(concat("INSERT INTO ", table_, "(parent, name) VALUES (?, ?)")),
      entrySQL_(concat("SELECT parent, name FROM ", table_, " WHERE id = ?"))
{
    // Nodes inserted in the transaction vanish with it and SQLite may reuse their IDs, so no
    // cached ID may outlive a rollback.
    database_.onRollback([this] { forget(); });
}

void PathTree::forget()
{
    folders_.clear();
    generation_.reset();
}

void PathTree::checkGeneration()
{
    Query row = database_.query(generationSQL_);
    std::optional<std::string> generation;
    if (row.step())
        generation = row.string(0);
    if (generation == generation_)
        return;
    folders_.clear();
    generation_ = std::move(generation);
}

/// Walks down from the deepest folder that is remembered. `child` finds or makes a node below another.
template <class Child>
std::optional<PathTree::ID> PathTree::resolve(std::string_view path, Child child)
{
    ID parent = 0;
    std::size_t start = 0; // of the first name below `parent`
    // Tries the longest folder first: for "/a/b/c" the keys are "/a/b", "/a" and "", the last
    // being the top node. If "/a" is cached, the walk below starts at "b".
    for (std::size_t slash = path.rfind('/'); slash != path.npos; slash = path.rfind('/', slash - 1)) {
        const auto known = folders_.find(path.substr(0, slash));
        if (known != folders_.end()) {
            parent = known->second;
            start = slash + 1;
            break;
        }
        // At 0, `slash - 1` would wrap round and the search would start again from the end.
        if (slash == 0)
            break;
    }
    while (true) {
        const std::size_t slash = path.find('/', start);
        // After the last slash `slash` is npos, and `substr` cuts the huge length down to the rest
        // of the path.
        const std::optional<ID> id = child(parent, path.substr(start, slash - start));
        if (!id || slash == path.npos)
            return id;
        // The last name has already returned above, so only folders enter the cache, not the items
        // in them.
        remember(path.substr(0, slash), *id);
        parent = *id;
        start = slash + 1;
    }
}

std::optional<PathTree::ID> PathTree::nodeID(std::string_view path)
{
    return resolve(path, [this](ID parent, std::string_view name) { return childID(parent, name); });
}

PathTree::ID PathTree::makeNode(std::string_view path)
{
    return *resolve(path, [this](ID parent, std::string_view name) { return std::optional(makeChild(parent, name)); });
}

std::optional<PathTree::ID> PathTree::childID(ID parent, std::string_view name)
{
    Query row = database_.query(findSQL_);
    row.with(parent, name);
    return row.step() ? std::optional(row.integer(0)) : std::nullopt;
}

PathTree::ID PathTree::makeChild(ID parent, std::string_view name)
{
    // Looking first keeps one node for each parent and name.
    if (const auto id = childID(parent, name))
        return *id;
    database_.query(insertSQL_).with(parent, name).run();
    return database_.lastInsertedRow();
}

void PathTree::remember(std::string_view folder, ID id)
{
    // A full cache is dropped whole. That is harmless in the middle of a walk, because `resolve`
    // holds the current parent itself and lost entries are just looked up again.
    if (folders_.size() >= rememberedFolders)
        folders_.clear();
    folders_.emplace(folder, id);
}

PathTree::Entry PathTree::entry(ID id)
{
    Query row = database_.query(entrySQL_);
    row.bind(1, id);
    if (!row.step())
        database_.fail(SQLITE_CORRUPT, concat(table_, " row ", id, " missing"));
    return {row.integer(0), row.string(1)};
}

std::string PathTree::path(ID id)
{
    const std::optional<std::string> path = Texts(*this).directory(id);
    return path.value_or("");
}

const std::optional<std::string>& PathTree::Texts::directory(ID id)
{
    // Never destroyed, so references to it stay valid until the process ends.
    static const auto& none = *new std::optional<std::string>;
    // Up to the first node whose path is known, then down again.
    struct Step {
        ID id;
        std::string name;
    };
    std::vector<Step> way;
    auto known = folders_.end();
    while (id != 0 && (known = folders_.find(id)) == folders_.end()) {
        // Parents that form a ring would otherwise keep this loop climbing for ever.
        if (way.size() == deepest)
            tree_.database_.fail(SQLITE_CORRUPT, concat(tree_.table_, " row ", id, " has no top"));
        Entry entry = tree_.entry(id);
        way.push_back({id, std::move(entry.name)});
        id = entry.parent;
    }
    const std::optional<std::string>* path = id == 0 ? &none : &known->second;
    // Only a node directly below 0 is a top. For "/a/b" the texts become "", "/a" and "/a/b". With
    // `seeded`, an unseeded top gets nothing, and the nodes below it inherit that.
    for (bool isTop = id == 0; !way.empty(); isTop = false, way.pop_back()) {
        Step& step = way.back();
        std::optional<std::string> text;
        if (*path)
            text = childPath(**path, step.name);
        else if (isTop && scope_ == Scope::all)
            text = std::move(step.name);
        // Elements of an unordered map stay in place when it grows, so the pointer survives the
        // next insertions.
        path = &folders_.emplace(step.id, std::move(text)).first->second;
    }
    return *path;
}

std::string PathTree::Texts::childPath(std::string_view folder, std::string_view name)
{
    std::string path;
    path.reserve(folder.size() + 1 + name.size());
    return path.append(folder).append(1, '/').append(name);
}

} // namespace corvane
