/*
 * Does a scan in separate steps that keep nothing between them. `list` looks up the root in both
 * backups and gives the first job, if there is one; `step` does one job and returns rows together
 * with the jobs for the folders below, which the caller has to pass back in. Folders with the same
 * inode in both backups are recorded as skipped, those with different inodes are compared, and
 * folders of a single backup are walked only if recordUnitContents is set.
 */
#include "Sources/Scan/TreeScan.h"

#include "Platform/Foundation/Text.h"
#include "Sources/Scan/PairedItems.h"

#include <cerrno>

namespace corvane {

namespace {

/// Nothing, with the reason in the step, where no scan can begin at `root`.
std::optional<ScanItem> rootFolder(const BackupTree& tree, const std::string& root, ScanStep& step)
{
    try {
        std::optional<ScanItem> item = tree.item(root);
        // The lookup counts even if it found nothing, so a root that both backups have gives 2
        // visits in `list`.
        ++step.visited;
        if (item && item->isWalkable())
            return item;
        // ENOTDIR means that there is an item but it can't be entered, ENOENT that there is none.
        step.error = BackupTreeError::unreadable(root, item ? ENOTDIR : ENOENT);
    } catch (const BackupTreeError& error) {
        if (!error.isLasting())
            throw;
        step.error = error;
    }
    return std::nullopt;
}

} // namespace

ScanStep TreeScan::list(const std::string& root) const
{
    ScanStep step;
    const std::optional<ScanItem> ours = rootFolder(*target, root, step);
    if (!ours)
        return step;
    const std::optional<ScanItem> theirs = rootFolder(*reference, root, step);
    // The step's error is set as well here, because rootFolder has stored the reason.
    if (!theirs)
        step.rootMissingInReference = true;
    else if (ours->inode == theirs->inode)
        step.skipped.push_back(root);
    else
        step.jobs.push_back({root, ScanJob::Mode::compare});
    return step;
}

ScanStep TreeScan::step(const ScanJob& job, const StopTest& shouldStop) const
{
    try {
        return job.mode == ScanJob::Mode::compare ? compareFolder(job.path, shouldStop) : walkFolder(job, shouldStop);
    } catch (const BackupTreeError& error) {
        if (!error.isLasting())
            throw;
        // A fresh step, so that an error comes without rows or jobs.
        ScanStep step;
        step.error = error;
        return step;
    }
}

std::string TreeScan::childPath(const std::string& folder, const std::string& name)
{
    // The root is replaced by an empty text, so "/" and "usr" give "/usr" and not "//usr".
    return platform::concat(folder == "/" ? "" : folder, "/", name);
}

// Tells the change from the older backup to the newer one, whichever is the target. An item only
// in the target is added if the target is newer (true != false) and removed if it is older (true
// != true).
ScanChange TreeScan::changeOfMissing(bool isOurs) const
{
    return isOurs != targetIsOlder ? ScanChange::added : ScanChange::removed;
}

// MARK: Folders of both backups

ScanStep TreeScan::compareFolder(const std::string& folder, const StopTest& shouldStop) const
{
    BackupTree::Comparison both = target->compare(folder, *reference, shouldStop);
    ScanStep step;
    step.visited = both.listed;
    forEachName(both.here, both.there, [&](const ScanItem* ours, const ScanItem* theirs) {
        std::string path = childPath(folder, (ours ? ours : theirs)->name);
        if (ours && theirs)
            addDifference(std::move(path), *ours, *theirs, step);
        else
            addMissing(std::move(path), ours ? *ours : *theirs, ours != nullptr, step);
    });
    return step;
}

void TreeScan::addDifference(std::string path, const ScanItem& ours, const ScanItem& theirs, ScanStep& step) const
{
    using Mode = ScanJob::Mode;
    // Two folders get no row of their own, even if their state differs; what changed shows in the
    // rows of their contents.
    if (ours.isWalkable() && theirs.isWalkable()) {
        if (ours.inode == theirs.inode)
            step.skipped.push_back(std::move(path));
        else
            step.jobs.push_back({std::move(path), Mode::compare});
        return;
    }
    // A difference in isOtherDevice matters only if at least one side is a directory.
    const bool isFolder = ours.kind == ScanItem::Kind::directory || theirs.kind == ScanItem::Kind::directory;
    if (ours.sameState(theirs) && (!isFolder || ours.isOtherDevice == theirs.isOtherDevice))
        return;
    // At most one of these two jobs is added, as the case of two walkable items has returned
    // above. If a folder became a file, only the folder's contents are walked.
    if (recordUnitContents && ours.isWalkable())
        step.jobs.push_back({path, Mode::walk});
    if (recordUnitContents && theirs.isWalkable())
        step.jobs.push_back({path, Mode::walkReference});
    // The row is a unit where a directory took the place of something else or the reverse, but not
    // between two directories.
    const bool isUnit = isFolder && ours.kind != theirs.kind;
    step.rows.push_back({std::move(path), ScanChange::modified, ours, isUnit, theirs, std::nullopt});
}

void TreeScan::addMissing(std::string path, const ScanItem& item, bool isOurs, ScanStep& step) const
{
    // The job copies the path, so it has to come before the row, which moves it away.
    if (recordUnitContents && item.isWalkable())
        step.jobs.push_back({path, isOurs ? ScanJob::Mode::walk : ScanJob::Mode::walkReference});
    const bool isUnit = item.kind == ScanItem::Kind::directory;
    step.rows.push_back({std::move(path), changeOfMissing(isOurs), item, isUnit, std::nullopt, std::nullopt});
}

// MARK: Folders of one backup

ScanStep TreeScan::walkFolder(const ScanJob& job, const StopTest& shouldStop) const
{
    const bool isOurs = job.mode == ScanJob::Mode::walk;
    std::vector<ScanItem> items = (isOurs ? target : reference)->listInterruptible(job.path, shouldStop);
    // Puts rows and jobs in the order of names that ScanStep promises.
    std::ranges::sort(items, std::less<>(), &ScanItem::name);
    ScanStep step;
    step.visited = static_cast<std::int64_t>(items.size());
    step.rows.reserve(items.size());
    for (ScanItem& item : items) {
        std::string path = childPath(job.path, item.name);
        // Must be asked before the row below moves the item away; the path needs its name first,
        // too.
        if (item.isWalkable())
            step.jobs.push_back({path, job.mode});
        step.rows.push_back(
            {std::move(path), ScanChange::present, std::move(item), false, std::nullopt, changeOfMissing(isOurs)});
    }
    return step;
}

} // namespace corvane
