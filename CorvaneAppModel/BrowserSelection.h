#pragma once

#include "CorvaneAppModel/BrowserSection.h"
#include "CorvaneAppModel/ChangeRows.h"
#include "Sources/Browse/Glance/Glance.h"
#include "Sources/Browse/Risk/RiskListing.h"

/// The rules that give the browser's selection, a row id, its meaning, and that carry it from one answer to the next.
/// All functions are pure.
namespace corvane::BrowserSelection {

using Selection = std::optional<std::string>;

/// The change that a selection stands for.
struct Selected {
    BrowseChange change;
    std::optional<ChangeGroup::Header> header = {}; // of the group that it is shown under

    friend bool operator==(const Selected&, const Selected&) = default;
};

/// An open folder of At a Glance lists at most so many documents.
inline constexpr std::size_t glanceMemberLimit = 100;

/// Looks in the one of the three answers that the section shows; each may be null. Nothing for folder rows, Hidden
/// rows and links.
std::optional<Selected> resolve(const Selection& selection, const BrowserSection& section, const Glance* glance,
    const RiskListing* risk, const ChangeListing* listing);

/// The id of the line that stands for a backup inside a stretch known only as a whole.
std::string innerID(const ChangeGroup& group);
/// The group whose line is selected, or null.
const ChangeGroup* innerGroup(const Selection& selection, const std::vector<ChangeGroup>& groups);

/// The selection stays while its row is there. Otherwise it moves to the same path in the backup that has just been
/// made, to the closed folder, package or Hidden row that now holds it, or to the first change.
Selection keptAfterListing(const ChangeListing& listing, const Selection& selection, const ChangeRows::OpenRows& open);
/// For a selected link to more rows: the first of those that it has brought, or the link again. Nothing for other rows.
Selection rowInPlaceOfLink(const Selection& selection, const ChangeListing& old, const ChangeListing& listing,
    const ChangeRows::OpenRows& open);
Selection keptAfterGlance(const Glance& glance, const Selection& selection, const ChangeRows::OpenRows& open);
Selection keptAfterRisk(const RiskListing& risk, const Selection& selection);

struct Reveal {
    std::optional<ChangeRows::ScrollTarget> scrollTarget;
    Selection selection;
};
/// How to bring a backup's group into view; nothing where no group shows that backup.
std::optional<Reveal> reveal(std::int64_t backup, const ChangeListing& listing, const ChangeRows::OpenRows& open);

/// The closed row that hides the selection; nothing where the selection can stay.
Selection collapsedAncestor(const Selection& selection, const ChangeListing& listing, const ChangeRows::OpenRows& open);

/// `listing` with the Hidden sections and package contents that `old` had loaded, where their groups and counts are
/// unchanged. On a refresh "Not backed up yet" keeps them whatever has changed: its open levels are read again.
ChangeListing carryLoadedLevels(ChangeListing listing, const ChangeListing& old, bool isRefresh);

/// What a level key names.
struct Level {
    const ChangeGroup* group = nullptr;
    std::optional<std::string> folder; // absent for the top of the Hidden section
    bool isHidden = false;
};
std::optional<Level> level(const std::string& key, const std::vector<ChangeGroup>& groups);

/// Backup ids, both ends included.
struct BackupRange {
    std::int64_t first = 0;
    std::int64_t last = 0;

    bool contains(std::int64_t backup) const { return first <= backup && backup <= last; }
    friend bool operator==(const BackupRange&, const BackupRange&) = default;
};
/// One range for each group that names backups.
std::vector<BackupRange> coverage(const std::vector<ChangeGroup>& groups);

/// Everything that the answer to "where do older changes continue" depends on.
struct OlderChangesKey {
    std::int64_t olderKnown = 0;
    platform::Time since;
    std::vector<BrowseBackup> backups;
    FolderOverrides overrides;

    /// Nothing where no older backup is known.
    static std::optional<OlderChangesKey> of(const Glance& glance, const FolderOverrides& overrides);

    friend bool operator==(const OlderChangesKey&, const OlderChangesKey&) = default;
};

/// The offer to show older backups: the backup to reveal, and the backup limit that reaches it.
struct OlderChanges {
    std::int64_t backup = 0;
    std::int64_t backupLimit = 0;

    friend bool operator==(const OlderChanges&, const OlderChanges&) = default;
};
/// Offered only while the changes above the target take less than half of the list limit.
std::optional<OlderChanges> olderChanges(
    const std::optional<OlderChangesTarget>& target, std::int64_t listLimit, std::int64_t backupLimit);

} // namespace corvane::BrowserSelection
