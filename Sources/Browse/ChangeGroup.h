#pragma once

#include "Sources/Browse/BrowseBackup.h"
#include "Sources/Browse/ChangeListRow.h"
#include "Sources/Browse/HiddenSection.h"
#include "Sources/Browse/UnknownReason.h"

#include <cstdint>
#include <optional>
#include <string>
#include <variant>
#include <vector>

namespace corvane {

/// What a group of changes stands for: the changes since the last backup, one backup, or a run of backups whose
/// changes are unknown.
struct NotBackedUpYet {
    friend bool operator==(const NotBackedUpYet&, const NotBackedUpYet&) = default;
};
struct UnindexedBackups {
    BrowseBackup newest;
    BrowseBackup oldest;
    std::int64_t count = 1;

    friend bool operator==(const UnindexedBackups&, const UnindexedBackups&) = default;
};
using ChangeGroupHeader = std::variant<NotBackedUpYet, BrowseBackup, UnindexedBackups>;

/// The header's backup, or the newest of its run.
const BrowseBackup* newestBackup(const ChangeGroupHeader& header);

/// The changes of one header in a listing.
class ChangeGroup {
public:
    using Header = ChangeGroupHeader;

    Header header;
    BackupTrust trust = BackupTrust::unknown;
    HiddenSection hidden;
    bool isCut = false;                        // by the listing's limit
    bool mayBeIncomplete = false;              // some changes may be missing
    std::optional<std::int64_t> tooManyToList; // a lower bound of the changed items, if only some are listed
    bool listsKeptPaths = false;               // only the paths that were kept while too much changed
    std::vector<UnknownReason> unknownReasons; // none where the changes are known

    ChangeGroup() = default;
    /// `packages`: rows of packages whose changes come as counts only.
    ChangeGroup(Header header, BackupTrust trust, std::vector<BrowseChange> changes = {},
        std::vector<FolderRow> packages = {}, HiddenSection hidden = {}, bool isCut = false);

    /// The shown changes, in the producer's order.
    const std::vector<BrowseChange>& changes() const { return changes_; }
    const std::vector<FolderRow>& packages() const { return packages_; }
    /// The rows for the changes and packages. They are rebuilt whenever either is set, so set each only once.
    const std::vector<ChangeListRow>& rows() const { return rows_; }
    void setChanges(std::vector<BrowseChange> changes);
    void setPackages(std::vector<FolderRow> packages);

    std::string id() const;
    bool isEmpty() const { return changes_.empty() && packages_.empty() && hidden.isEmpty(); }
    std::int64_t shownCount() const;
    /// Every package counts as one.
    std::int64_t entryCount() const;
    /// Everything that is loaded: shown, inside packages, hidden.
    std::vector<BrowseChange> allChanges() const;

    /// Whether the row of that package, or of a folder inside one, is loaded; nothing where there is no such row.
    std::optional<bool> levelIsLoaded(const std::string& folder) const;
    /// Puts a loaded level under the row of that package, or of a folder inside one.
    void insertLevel(ChangeLevel level, const std::string& folder);

    /// Runs of backups whose changes are unknown become one group each. `groups`: newest first.
    static std::vector<ChangeGroup> foldUnindexed(std::vector<ChangeGroup> groups);

    friend bool operator==(const ChangeGroup&, const ChangeGroup&) = default;

private:
    std::vector<BrowseChange> changes_;
    std::vector<FolderRow> packages_;
    std::vector<ChangeListRow> rows_;
};

} // namespace corvane
