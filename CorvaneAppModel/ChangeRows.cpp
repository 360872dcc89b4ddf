/*
 * Flattens a group's tree of folders and changes into the rows of a list, and finds places in that
 * tree by row id. `GroupLayout` walks only the open levels, whereas `locateRow` searches all
 * loaded ones, open or not; comparing its path with the open keys tells which row is visible. Ids
 * are built from the group, so a lookup needs the group that the row belongs to. Rows and places
 * point into the groups and are valid only while these stay unchanged.
 */
#include "CorvaneAppModel/ChangeRows.h"

#include <algorithm>
#include <utility>

namespace corvane::ChangeRows {
namespace {

/// Compares the path first, which spares making an id for each of thousands of changes.
bool hasID(const BrowseChange& change, const std::string& id) { return id.ends_with(change.path) && change.id() == id; }

struct GroupLayout {
    const ChangeGroup& group;
    const OpenRows& open;
    const LevelErrors& errors;
    std::vector<Row> rows = {};

    // Works depth first with `appendLevel`: a folder's row is added before its contents, which go
    // one level deeper. This gives the order on screen.
    void appendRows(const std::vector<ChangeListRow>& entries, int depth, const FolderRow* parent, bool isCut)
    {
        for (const ChangeListRow& entry : entries) {
            if (const BrowseChange* change = entry.change()) {
                rows.push_back({.id = change->id(), .kind = Row::Kind::change, .depth = depth, .change = change});
                continue;
            }
            const FolderRow* folder = entry.folder();
            const std::string key = folderRowID(group, *folder);
            // In a group that was cut, a folder's count is a lower bound, but a package's is not.
            // The value is passed down, so folders inside a package are not marked either.
            const bool atLeast = isCut && !folder->isPackage;
            rows.push_back({.id = key,
                .kind = Row::Kind::folder,
                .depth = depth,
                .folder = folder,
                .parent = parent,
                .atLeast = atLeast});
            appendLevel(key, *folder, depth + 1, folder, atLeast);
        }
    }

    /// `level` is a `FolderRow` or a `HiddenSection`.
    template <class Level>
    void appendLevel(const std::string& key, const Level& level, int depth, const FolderRow* parent, bool isCut)
    {
        if (!open.contains(key))
            return;
        // An error comes before loaded rows: the level then shows the note even if it has
        // contents. A note without an error stands for a level that is not loaded yet.
        if (errors.contains(key) || !level.isLoaded) {
            rows.push_back({.id = key + "|note", .kind = Row::Kind::note, .depth = depth, .level = key});
            if (errors.contains(key))
                rows.back().error = errors.at(key);
            return;
        }
        appendRows(level.rows, depth, parent, isCut);
        // The link has the depth of the rows that it continues.
        // `BrowserSelection::rowInPlaceOfLink` depends on this and on the `|more` suffix.
        if (level.moreChanges > 0)
            rows.push_back({.id = key + "|more",
                .kind = Row::Kind::more,
                .depth = depth,
                .level = key,
                .count = level.moreChanges});
    }
};

/// A change or folder row with the folders around it, outermost first.
struct RowPlace {
    const ChangeListRow* row = nullptr;
    std::vector<const FolderRow*> folders;
    bool isInHiddenSection = false;
};

// On success `place.folders` holds exactly the folders around the row, without the row itself. On
// failure each folder pushed has been popped again, so `locateRow` can use the same place for its
// second search.
bool locateIn(
    const std::vector<ChangeListRow>& entries, const std::string& id, const ChangeGroup& group, RowPlace& place)
{
    for (const ChangeListRow& entry : entries) {
        const FolderRow* folder = entry.folder();
        // The comparison of endings rules out most rows before a full id is built.
        if (folder ? id.ends_with(folder->id) && id == folderRowID(group, *folder) : hasID(*entry.change(), id)) {
            place.row = &entry;
            return true;
        }
        if (folder) {
            place.folders.push_back(folder);
            if (locateIn(folder->rows, id, group, place))
                return true;
            place.folders.pop_back();
        }
    }
    return false;
}

std::optional<RowPlace> locateRow(const std::string& id, const ChangeGroup& group)
{
    RowPlace place;
    if (locateIn(group.rows(), id, group, place))
        return place;
    place.isInHiddenSection = true;
    return locateIn(group.hidden.rows, id, group, place) ? std::optional(place) : std::nullopt;
}

} // namespace

Target Target::of(const BrowseChange& change)
{
    // A package counts as being a package, not as being inside one, so a change to it leaves the
    // fourth value empty and sets the last.
    return {change.path, change.isFolder, change.isHidden(),
        change.isInsidePackage() ? std::optional(*change.package) : std::nullopt, change.package == change.path};
}

std::string hiddenRowID(const ChangeGroup& group) { return group.id() + "|hidden"; }

std::string folderRowID(const ChangeGroup& group, const FolderRow& folder) { return group.id() + "|" + folder.id; }

std::vector<Row> rows(const ChangeGroup& group, const OpenRows& open, const LevelErrors& errors)
{
    GroupLayout layout{group, open, errors};
    layout.appendRows(group.rows(), 0, nullptr, group.isCut);
    if (!group.hidden.isEmpty()) {
        layout.rows.push_back({.id = hiddenRowID(group), .kind = Row::Kind::hidden});
        layout.appendLevel(hiddenRowID(group), group.hidden, 1, nullptr, false);
    }
    // The move is explicit because a member of a local variable would otherwise be copied on
    // return.
    return std::move(layout.rows);
}

const BrowseChange* findChange(const std::string& id, const ChangeGroup& group)
{
    // A folder's id is found here too and gives null, as its row holds no change. `target` relies
    // on that to tell the two apart.
    if (const auto place = locateRow(id, group))
        return place->row->change();
    // A package's own change has no row where the package's row stands for it.
    const auto found =
        std::ranges::find_if(group.changes(), [&](const BrowseChange& change) { return hasID(change, id); });
    return found == group.changes().end() ? nullptr : &*found;
}

// `rows` are the new ones, `group` still has the former contents. Open folders take over what was
// loaded, but keep their new counts. A folder that `group` does not know stays as it is.
void keepContents(std::vector<ChangeListRow>& rows, const ChangeGroup& group, const OpenRows& open)
{
    for (ChangeListRow& row : rows) {
        FolderRow* folder = row.folder();
        if (!folder || !open.contains(folderRowID(group, *folder)))
            continue;
        if (const auto former = locateRow(folderRowID(group, *folder), group))
            folder->counts = std::exchange(*folder, *former->row->folder()).counts;
    }
}

// An empty list means that the row lies at the top level, and nothing means that the group does
// not hold it. For a row in folder B inside folder A of the Hidden section, the keys are Hidden,
// A, B.
std::optional<std::vector<std::string>> ancestorKeys(const std::string& id, const ChangeGroup& group)
{
    std::vector<std::string> keys;
    if (id == hiddenRowID(group) && !group.hidden.isEmpty())
        return keys;
    const auto place = locateRow(id, group);
    if (!place)
        return std::nullopt;
    if (place->isInHiddenSection)
        keys.push_back(hiddenRowID(group));
    for (const FolderRow* folder : place->folders)
        keys.push_back(folderRowID(group, *folder));
    return keys;
}

std::optional<std::string> visibleRow(const std::string& id, const ChangeGroup& group, const OpenRows& open)
{
    const auto keys = ancestorKeys(id, group);
    if (!keys)
        return std::nullopt;
    // The keys run from the outside in, so the first closed one is the row on screen. With A open
    // and B and C closed inside it, a row in C is represented by B.
    const auto closed = std::ranges::find_if(*keys, [&](const std::string& key) { return !open.contains(key); });
    return closed == keys->end() ? id : *closed;
}

const BrowseChange* firstChange(const std::vector<ChangeGroup>& groups, const OpenRows& open)
{
    for (const ChangeGroup& group : groups) {
        for (const Row& row : rows(group, open)) {
            // Changes in closed folders have no row here and are skipped. The pointer leads into
            // `groups`, so it outlives the temporary rows.
            if (row.change)
                return row.change;
        }
    }
    return nullptr;
}

std::optional<Target> target(const std::string& id, const std::vector<ChangeGroup>& groups)
{
    for (const ChangeGroup& group : groups) {
        if (const BrowseChange* change = findChange(id, group))
            return Target::of(*change);
        if (const auto place = locateRow(id, group)) {
            // `findChange` gave nothing although the row exists, so it must be a folder and the
            // pointer is not null.
            const FolderRow& folder = *place->row->folder();
            // Searched from the outermost folder, so with nested packages the outer one is named.
            const auto package = std::ranges::find_if(place->folders, &FolderRow::isPackage);
            return Target{folder.path, true, place->isInHiddenSection,
                package == place->folders.end() ? std::nullopt : std::optional((*package)->path), folder.isPackage};
        }
    }
    return std::nullopt;
}

} // namespace corvane::ChangeRows
