#pragma once

#include "Sources/Browse/ChangeListing.h"

#include <map>
#include <optional>
#include <set>
#include <string>
#include <vector>

/// Lays a group of the change list out as a flat sequence of rows, and finds rows by id. All functions are pure.
///
///     change        "1700000000:/a/b", "pending:/a/b"
///     folder        GROUP|mine:/a, GROUP|pkg:/a, GROUP|bg:/a      also the key of the folder's level
///     Hidden row    GROUP|hidden                                  also the key of its level
///     note, link    LEVEL|note, LEVEL|more
///
/// File names may contain "|", so a folder's id can equal a link's: where a `Row` is at hand, go by its kind.
namespace corvane::ChangeRows {

using OpenRows = std::set<std::string>;
using LevelErrors = std::map<std::string, std::string>; // by level key

/// Points into its group, which must outlive it.
struct Row {
    enum class Kind {
        change,
        folder,
        hidden,
        note, // stands for a level that is loading or can't be read
        more, // the link that loads more of a level
    };

    std::string id;
    Kind kind = Kind::change;
    int depth = 0;
    const BrowseChange* change = nullptr;
    const FolderRow* folder = nullptr;
    const FolderRow* parent = nullptr;     // of a folder: the folder row that holds it
    bool atLeast = false;                  // of a folder: its counts are lower bounds
    std::string level = {};                // of a note or link: the key of its level
    std::int64_t count = 0;                // of a link: the changes that are not loaded
    std::optional<std::string> error = {}; // of a note; absent while the level loads

    bool isExpandable() const { return kind == Kind::folder || kind == Kind::hidden; }
};

struct ScrollTarget {
    std::string id;
    bool belowHeader = false; // leave room for the group's header above the row

    friend bool operator==(const ScrollTarget&, const ScrollTarget&) = default;
};

/// What a row's context menu acts on.
struct Target {
    std::string path;
    bool isFolder = false;
    bool isHidden = false;                   // it is listed under Hidden
    std::optional<std::string> package = {}; // that it lies in
    bool isPackage = false;

    static Target of(const BrowseChange& change);

    friend bool operator==(const Target&, const Target&) = default;
};

/// The link after the last group.
inline constexpr const char* olderBackupsID = "olderBackups|more-backups";

std::string hiddenRowID(const ChangeGroup& group);
std::string folderRowID(const ChangeGroup& group, const FolderRow& folder);

/// In display order.
std::vector<Row> rows(const ChangeGroup& group, const OpenRows& open, const LevelErrors& errors = {});

/// Among the group's loaded changes; null where there is none.
const BrowseChange* findChange(const std::string& id, const ChangeGroup& group);
/// The rows that must be open for this row to be shown, outermost first. Nothing where the group has no such row.
std::optional<std::vector<std::string>> ancestorKeys(const std::string& id, const ChangeGroup& group);
/// The outermost closed row around this one, else the row itself. Nothing where the group has no such row.
std::optional<std::string> visibleRow(const std::string& id, const ChangeGroup& group, const OpenRows& open);
/// Gives the open folders among a new level's `rows` the contents that the group has for them, until theirs are read.
void keepContents(std::vector<ChangeListRow>& rows, const ChangeGroup& group, const OpenRows& open);
/// In display order; null where no change row is shown.
const BrowseChange* firstChange(const std::vector<ChangeGroup>& groups, const OpenRows& open);
/// Nothing for a row that is neither a change nor a folder.
std::optional<Target> target(const std::string& id, const std::vector<ChangeGroup>& groups);

} // namespace corvane::ChangeRows
