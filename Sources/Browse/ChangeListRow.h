#pragma once

#include "Sources/Browse/BrowseChange.h"
#include "Sources/Browse/ChangeCounts.h"

#include <cstdint>
#include <string>
#include <utility>
#include <variant>
#include <vector>

namespace corvane {

class ChangeListRow;

/// A folder or package that stands for several changes in a list.
struct FolderRow {
    std::string id; // a prefix and the path: the same folder may have a row among shown and among hidden changes
    std::string path;
    ChangeCounts counts;
    bool includesSubfolders = false; // or only changes directly in the folder
    std::vector<ChangeListRow> rows; // its contents, once loaded
    bool isLoaded = false;
    std::int64_t moreChanges = 0; // that a limit left out of the loaded contents
    bool isPackage = false;

    std::string name() const;
    ContentKind kind() const { return contentKind(path, true); }
    /// Those of the loaded rows, at any depth.
    std::vector<BrowseChange> changes() const;

    friend bool operator==(const FolderRow&, const FolderRow&);
};

/// One row of a list of changes: a change or a folder.
class ChangeListRow {
public:
    ChangeListRow(BrowseChange change) : row_(std::move(change)) {}
    ChangeListRow(FolderRow folder) : row_(std::move(folder)) {}

    /// Null for the other kind of row.
    const BrowseChange* change() const { return std::get_if<BrowseChange>(&row_); }
    const FolderRow* folder() const { return std::get_if<FolderRow>(&row_); }
    FolderRow* folder() { return std::get_if<FolderRow>(&row_); }

    std::string id() const;

    friend bool operator==(const ChangeListRow&, const ChangeListRow&) = default;

private:
    std::variant<BrowseChange, FolderRow> row_;
};

inline bool operator==(const FolderRow&, const FolderRow&) = default;

/// One level of a folder's rows, as it is loaded when the user opens the folder.
struct ChangeLevel {
    std::vector<ChangeListRow> rows;
    std::int64_t moreChanges = 0; // single changes that the limit left out

    friend bool operator==(const ChangeLevel&, const ChangeLevel&) = default;
};

} // namespace corvane
