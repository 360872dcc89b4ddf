#pragma once

#include "Sources/Browse/ChangeListRow.h"

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

namespace corvane {

/// How lists of changes are arranged under rows of folders and packages. Changes come in the order in which they are to
/// be shown, sorted by path as `platform::NameOrder` has it; a row takes the position of its first change.
namespace ChangeArrangement {

/// The number of changes directly in one folder from which it gets a row at the top of a group.
inline constexpr std::int64_t parentFolderMinimum = 12;
/// The number of changes in or below a folder from which it gets a row within a level.
inline constexpr std::int64_t levelFolderMinimum = 8;

/// The prefixes of the rows' IDs.
inline constexpr const char* shownPrefix = "mine:";
inline constexpr const char* hiddenPrefix = "bg:";
inline constexpr const char* packagePrefix = "pkg:";

/// The top rows of a group. `packages`: rows made ready for packages whose changes come as counts only.
std::vector<ChangeListRow> arrange(const std::vector<BrowseChange>& changes, std::vector<FolderRow> packages = {});

/// The rows right below a folder, their own contents still to be loaded. Without a folder: the top of a hidden section,
/// where folders in the home folder begin below it. At most `limit` single changes are listed.
ChangeLevel level(const std::vector<BrowseChange>& changes, const std::optional<std::string>& folder,
    const std::string& home, std::int64_t limit, const std::string& prefix);

/// The changes of all loaded rows, depth first.
std::vector<BrowseChange> flatten(const std::vector<ChangeListRow>& rows);

/// `rows` with the level put under every folder row of that path.
std::vector<ChangeListRow> insertUnder(
    const ChangeLevel& level, const std::string& folder, std::vector<ChangeListRow> rows);

/// `rows` with the contents that had been loaded in `old`, for folders whose counts are still the same.
std::vector<ChangeListRow> carryLoaded(std::vector<ChangeListRow> rows, const std::vector<ChangeListRow>& old);

/// Whether that folder's row is loaded; nothing where there is no such row.
std::optional<bool> loadedState(const std::vector<ChangeListRow>& rows, const std::string& folder);

/// How many items there are when a package with changes inside counts as one.
std::int64_t itemCount(const std::vector<BrowseChange>& changes);

} // namespace ChangeArrangement
} // namespace corvane
