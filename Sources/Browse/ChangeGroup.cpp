/*
 * Keeps a group's changes and packages together with the rows arranged from them, and folds
 * neighbouring backups with unknown changes into runs. `rows_` is derived from `changes_` and
 * `packages_`, so the constructor and both setters rebuild it, and `insertLevel` ends in
 * `setPackages` for that reason. Folding merges empty groups only, so it touches headers and
 * reasons but no rows.
 */
#include "Sources/Browse/ChangeGroup.h"

#include "Platform/Foundation/Text.h"
#include "Sources/Browse/ChangeArrangement.h"

#include <algorithm>
#include <iterator>
#include <utility>

namespace corvane {
namespace {

bool isEmptyAndUnknown(const ChangeGroup& group) { return group.trust == BackupTrust::unknown && group.isEmpty(); }

/// The stretch in which a backup lies, named by its later end.
std::optional<std::int64_t> stretch(const BrowseBackup& backup)
{
    return backup.listedWith ? std::optional(backup.listedWith->until.id) : std::nullopt;
}

/// Whether the older `group` joins the run that `last` stands for.
bool joins(const ChangeGroup& group, const ChangeGroup& last)
{
    // Only a single backup can join, not a group that is already a run. Two backups without a
    // stretch compare equal, so they can share a run.
    const auto* backup = std::get_if<BrowseBackup>(&group.header);
    const BrowseBackup* newest = newestBackup(last.header);
    return backup && newest && isEmptyAndUnknown(group) && isEmptyAndUnknown(last) &&
           stretch(*newest) == stretch(*backup);
}

// The header must hold a backup or a run: for `NotBackedUpYet`, `std::get` throws.
UnindexedBackups run(const ChangeGroupHeader& header)
{
    if (const auto* run = std::get_if<UnindexedBackups>(&header))
        return *run;
    const auto& backup = std::get<BrowseBackup>(header);
    return {backup, backup, 1};
}

std::vector<UnknownReason> united(const std::vector<UnknownReason>& a, const std::vector<UnknownReason>& b)
{
    std::vector<UnknownReason> all = a;
    all.insert(all.end(), b.begin(), b.end());
    // `std::unique` drops only neighbouring duplicates, so equal reasons must be brought together
    // first.
    std::sort(all.begin(), all.end());
    all.erase(std::unique(all.begin(), all.end()), all.end());
    return all;
}

} // namespace

const BrowseBackup* newestBackup(const ChangeGroupHeader& header)
{
    if (const auto* run = std::get_if<UnindexedBackups>(&header))
        return &run->newest;
    return std::get_if<BrowseBackup>(&header);
}

// `rows_` is declared after `changes_` and `packages_`, so both are filled when it is built from
// them.
ChangeGroup::ChangeGroup(Header of, BackupTrust howSure, std::vector<BrowseChange> changes,
    std::vector<FolderRow> packages, HiddenSection hiddenChanges, bool cut)
    : header(std::move(of)),
      trust(howSure),
      hidden(std::move(hiddenChanges)),
      isCut(cut),
      changes_(std::move(changes)),
      packages_(std::move(packages)),
      rows_(ChangeArrangement::arrange(changes_, packages_))
{}

void ChangeGroup::setChanges(std::vector<BrowseChange> changes)
{
    changes_ = std::move(changes);
    rows_ = ChangeArrangement::arrange(changes_, packages_);
}

void ChangeGroup::setPackages(std::vector<FolderRow> packages)
{
    packages_ = std::move(packages);
    rows_ = ChangeArrangement::arrange(changes_, packages_);
}

std::string ChangeGroup::id() const
{
    const BrowseBackup* backup = newestBackup(header);
    if (!backup)
        return "pending";
    // A run goes by its newest backup, so its ID stays the same while older ones join: a run from
    // 42 down is "u42", a plain backup 42 is "b42".
    return platform::concat(std::holds_alternative<UnindexedBackups>(header) ? "u" : "b", backup->id);
}

std::int64_t ChangeGroup::shownCount() const
{
    auto count = static_cast<std::int64_t>(changes_.size());
    // Packages count by their totals, loaded or not: 3 changes and packages with totals of 5 and 2
    // make 10.
    for (const FolderRow& package : packages_)
        count += package.counts.total();
    return count;
}

std::int64_t ChangeGroup::entryCount() const
{
    return ChangeArrangement::itemCount(changes_) + static_cast<std::int64_t>(packages_.size());
}

std::vector<BrowseChange> ChangeGroup::allChanges() const
{
    std::vector<BrowseChange> all = changes_;
    const auto append = [&](std::vector<BrowseChange> more) {
        std::move(more.begin(), more.end(), std::back_inserter(all));
    };
    for (const FolderRow& package : packages_)
        append(package.changes());
    append(hidden.changes());
    return all;
}

std::optional<bool> ChangeGroup::levelIsLoaded(const std::string& folder) const
{
    for (const FolderRow& package : packages_) {
        if (package.path == folder)
            return package.isLoaded;
        // This tests whether a row was found, not whether it is loaded: a folder that is found but
        // not loaded ends the search with false.
        if (const auto inner = ChangeArrangement::loadedState(package.rows, folder))
            return inner;
    }
    return std::nullopt;
}

void ChangeGroup::insertLevel(ChangeLevel level, const std::string& folder)
{
    // The packages are moved out, so `packages_` holds emptied rows until `setPackages` replaces
    // them. Each top row must still be a folder when it is unpacked below.
    std::vector<ChangeListRow> rows(
        std::make_move_iterator(packages_.begin()), std::make_move_iterator(packages_.end()));
    rows = ChangeArrangement::insertUnder(level, folder, std::move(rows));
    std::vector<FolderRow> packages;
    for (ChangeListRow& row : rows)
        packages.push_back(std::move(*row.folder()));
    setPackages(std::move(packages));
}

std::vector<ChangeGroup> ChangeGroup::foldUnindexed(std::vector<ChangeGroup> groups)
{
    std::vector<ChangeGroup> folded;
    for (ChangeGroup& group : groups) {
        if (folded.empty() || !joins(group, folded.back())) {
            folded.push_back(std::move(group));
            continue;
        }
        // `joins` has made sure that the group's header is a single backup. As groups come newest
        // first, the one that joins is the oldest so far: IDs 9, 8, 7 end as newest 9, oldest 7,
        // count 3.
        ChangeGroup& last = folded.back();
        UnindexedBackups backups = run(last.header);
        backups.oldest = std::get<BrowseBackup>(group.header);
        ++backups.count;
        last.header = std::move(backups);
        last.unknownReasons = united(last.unknownReasons, group.unknownReasons);
    }
    // A lone unknown backup becomes a run of one. The `newestBackup` test keeps out
    // `NotBackedUpYet`, for which `run` would throw.
    for (ChangeGroup& group : folded) {
        if (isEmptyAndUnknown(group) && newestBackup(group.header))
            group.header = run(group.header);
    }
    return folded;
}

} // namespace corvane
