/*
 * Builds BrowseChange values for tests and joins them into lists; the more special builders start
 * from change and set one more field.
 */
#pragma once

#include "Sources/Browse/BrowseChange.h"

#include <string>
#include <vector>

/// A change of a file, or of a folder where the path ends with a slash.
inline corvane::BrowseChange change(
    std::string path, corvane::BrowseChange::Kind kind = corvane::BrowseChange::Kind::modified)
{
    corvane::BrowseChange change;
    if (path.ends_with('/')) {
        // The slash only marks the folder: "a/b/" is stored as "a/b".
        path.pop_back();
        change.isFolder = true;
    }
    change.path = std::move(path);
    change.kind = kind;
    return change;
}

inline corvane::BrowseChange moved(std::string from, std::string path)
{
    // A move is an addition at the new path that remembers the old one. A slash at the end of the
    // old path is kept, as only change strips it.
    corvane::BrowseChange moved = change(std::move(path), corvane::BrowseChange::Kind::added);
    moved.movedFrom = std::move(from);
    return moved;
}

inline corvane::BrowseChange inPackage(const std::string& package, std::string path)
{
    corvane::BrowseChange inside = change(std::move(path));
    inside.package = package;
    return inside;
}

/// So many changed files in one folder.
inline std::vector<corvane::BrowseChange> files(const std::string& folder, int count)
{
    std::vector<corvane::BrowseChange> changes;
    for (int index = 0; index < count; ++index)
        changes.push_back(change(folder + "/file" + std::to_string(index) + ".txt"));
    return changes;
}

inline std::vector<corvane::BrowseChange> operator+(
    std::vector<corvane::BrowseChange> a, const std::vector<corvane::BrowseChange>& b)
{
    // The left list is a copy, so the caller's own list stays as it was.
    a.insert(a.end(), b.begin(), b.end());
    return a;
}
