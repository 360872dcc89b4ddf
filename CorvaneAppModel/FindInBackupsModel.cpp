/*
 * Looks a folder up in one Time Machine backup after another and keeps what the sheet shows of it.
 * `find` reads the list of backups off the main thread and `chooseBackup` picks one, then `list`
 * starts `listFolder`, whose answer lands in `state_`. The listing, the shown entries and the
 * entry behind the selection are derived from that state. Opening a subfolder, going up and
 * stepping to an older backup re-enter at `list` with the backups of the latest find. A lookup is
 * stopped before another takes its place in `lookup_`, and each task checks for cancellation after
 * its wait, before it writes to the model.
 */
#include "CorvaneAppModel/FindInBackupsModel.h"

#include "Platform/Foundation/Paths.h"
#include "Platform/Foundation/Text.h"
#include "Sources/Backups/Disks/DatalessFlag.h"
#include "Sources/Base/BlockingWork.h"

#include <algorithm>
#include <cerrno>
#include <utility>

namespace corvane {

using platform::Quality;

namespace {

/// An item that can't be looked at counts as there. Blocks.
std::unordered_set<std::string> namesNotOnThisMac(const std::string& folder, const BackupFolder& contents)
{
    return DatalessFlag::withoutMaterializing([&] {
        std::unordered_set<std::string> names;
        for (const BackupFolderEntry& entry : contents.entries) {
            BlockingWork::checkCancellation();
            int error = 0;
            // ENOTDIR comes where a part of the path is a file by now, so the item can't be there
            // either. An error such as EACCES proves nothing, and the name is left out.
            if (!platform::files::info(entry.path(folder), &error) && (error == ENOENT || error == ENOTDIR))
                names.insert(entry.name);
        }
        return names;
    });
}

/// Sorts here, once, so that the main thread only filters. Blocks.
std::shared_ptr<const FindListing> makeListing(const std::string& folder, FolderLookup::Outcome outcome)
{
    outcome.folder->sortByName();
    // Has to read the folder before the next statement moves it into the listing. Only an outcome
    // of kind `listed` may come here, as both its folder and its backup are dereferenced.
    std::unordered_set<std::string> gone = namesNotOnThisMac(folder, *outcome.folder);
    return std::make_shared<const FindListing>(
        FindListing{*outcome.backup, folder, std::move(*outcome.folder), std::move(outcome.skipped), std::move(gone)});
}

FindInBackupsState stateAfterLookup(const std::string& folder, FolderLookup::Outcome outcome)
{
    using Outcome = FolderLookup::Outcome::Kind;
    const auto problem = [&](FindProblem::Kind kind) {
        return FindProblem{kind, outcome.backup.value_or(BrowseBackup()), folder, outcome.text};
    };
    switch (outcome.kind) {
    case Outcome::listed: return makeListing(folder, std::move(outcome));
    case Outcome::folderNotThere: return problem(FindProblem::Kind::folderNotThere);
    case Outcome::onlyInCloud: return problem(FindProblem::Kind::onlyInCloud);
    case Outcome::noBackupLeft: return problem(FindProblem::Kind::noBackupLeft);
    case Outcome::diskNotConnected: return problem(FindProblem::Kind::diskNotConnected);
    case Outcome::notReadable: return problem(FindProblem::Kind::notReadable);
    case Outcome::failed: return problem(FindProblem::Kind::failed);
    // The form is only a filler here: `listFolder` drops the answer of a cancelled task.
    case Outcome::cancelled: break;
    }
    return FindForm();
}

/// The backup that gave the answer, which is older than the one asked for where that was removed meanwhile.
std::optional<BrowseBackup> answeringBackup(const FindInBackupsState& state)
{
    if (const auto* const listing = std::get_if<std::shared_ptr<const FindListing>>(&state))
        return (*listing)->backup;
    const auto* const problem = std::get_if<FindProblem>(&state);
    return problem && problem->kind != FindProblem::Kind::noBackupLeft ? std::optional(problem->backup) : std::nullopt;
}

} // namespace

const BackupFolderEntry* FindInBackupsModel::Entries::named(const std::string& wanted) const
{
    const auto found = std::ranges::find(all, wanted, &BackupFolderEntry::name);
    return found == all.end() ? nullptr : *found;
}

// `onDate` is declared before `services_` and so is initialized first, while `services` still
// holds its clock. With the declarations swapped, the clock would be called after the move.
FindInBackupsModel::FindInBackupsModel(Services services) : onDate(services.now()), services_(std::move(services)) {}

void FindInBackupsModel::setFolder(std::optional<std::string> folder)
{
    if (!folder_.set(std::move(folder)))
        return;
    stopLookup();
    subfolders_.set({});
    state_ = FindForm();
    current_ = std::nullopt;
    selection = std::nullopt;
    showAll = false;
}

// MARK: What is shown

std::shared_ptr<const FindListing> FindInBackupsModel::listing() const
{
    const auto* const listed = std::get_if<std::shared_ptr<const FindListing>>(&state());
    return listed ? *listed : nullptr;
}

std::optional<std::string> FindInBackupsModel::listedFolder() const
{
    std::optional<std::string> path = folder();
    for (const std::string& subfolder : subfolders())
        path = platform::paths::append(path.value_or(""), subfolder);
    return path;
}

std::optional<BrowseBackup> FindInBackupsModel::olderBackup() const
{
    const std::optional<BrowseBackup>& current = current_;
    // While a new find still reads the list of backups, `current_` holds the backup of the
    // previous one, so there is no answer during a lookup.
    return current && !isLooking() ? FolderLookup::nearestBackup(*current, backups_) : std::nullopt;
}

std::string FindInBackupsModel::trimmedName() const { return platform::trimmed(*name); }

// The name narrows only the folder that the user chose; an opened subfolder is shown whole.
bool FindInBackupsModel::isFiltering() const { return !showAll && subfolders().empty() && !trimmedName().empty(); }

std::shared_ptr<const FindInBackupsModel::Entries> FindInBackupsModel::shownEntries() const
{
    Entries entries{listing(), isFiltering() ? trimmedName() : "", {}};
    // Comparing pointers is enough: `shown_` keeps its listing alive, so no new listing can have
    // the same address. Where no folder is listed, both the pointer and the entries are empty.
    if (shown_ && shown_->listing == entries.listing && shown_->filter == entries.filter)
        return shown_;
    if (entries.listing)
        entries.all = entries.listing->contents.filteredEntries(entries.filter);
    shown_ = std::make_shared<const Entries>(std::move(entries));
    return shown_;
}

const BackupFolderEntry* FindInBackupsModel::selectedEntry() const
{
    return *selection ? shownEntries()->named(**selection) : nullptr;
}

// MARK: Looking

void FindInBackupsModel::stopLookup()
{
    lookup_.cancel();
    // Cancelling can't recall progress reports that are already on their way. They carry the old
    // count, say 4, and no longer match once it is 5.
    ++lookupsStopped_;
}

void FindInBackupsModel::cancel()
{
    stopLookup();
    if (isLooking())
        state_ = FindForm();
}

void FindInBackupsModel::find()
{
    if (!canFind())
        return;
    stopLookup();
    subfolders_.set({});
    showAll = false;
    selection = std::nullopt;
    if (!FolderLookup::isOnStartupDisk(*folder())) {
        // Without a current backup, `tryAgain` starts over with `find` and no older backup is
        // offered.
        current_ = std::nullopt;
        state_ = FindProblem{FindProblem::Kind::notOnStartupDisk};
        return;
    }
    state_ = FindLooking();
    lookup_ = tasks_.start([this, start = FolderLookup::Start{lastHadIt, onDate}] { return chooseBackup(start); });
}

platform::Task<> FindInBackupsModel::chooseBackup(FolderLookup::Start start)
{
    // Taken before the wait, so that the choice counts from the moment of asking, however long the
    // list takes to read.
    const platform::Time askedAt = now();
    const auto read = [listed = services_.listed] { return FolderLookup::backupKeys(listed()); };
    FolderLookup::Backups backups;
    try {
        backups = co_await BlockingWork::run("Find in Backups: backups", Quality::userInitiated, read);
    } catch (const std::exception&) {
        // The text for an empty list covers a list that can't be read.
    }
    if (platform::isTaskCancelled())
        co_return;
    backups_ = std::move(backups);
    current_ = FolderLookup::chooseBackup(start, backups_, askedAt, platform::Calendar::current());
    // `list` cancels what `lookup_` holds, which is this very task, so nothing that checks for
    // cancellation may follow.
    if (*current_)
        list(**current_);
    else
        state_ = FindProblem{FindProblem::Kind::noBackups};
}

void FindInBackupsModel::list(const BrowseBackup& backup, const std::optional<std::string>& nameToSelect)
{
    stopLookup();
    // Callers pass `**current_`, so `backup` can refer into `current_` itself. Clearing `current_`
    // before the copies below are taken would leave the reference dangling.
    current_ = backup;
    selection = std::nullopt;
    backupRunning_ = services_.isBackupRunning();
    state_ = FindLooking{backup};
    lookup_ = tasks_.start(
        [this, path = listedFolder().value(), backup, nameToSelect] { return listFolder(path, backup, nameToSelect); });
}

platform::Task<> FindInBackupsModel::listFolder(
    std::string path, BrowseBackup backup, std::optional<std::string> nameToSelect)
{
    if (platform::isTaskCancelled())
        co_return;
    // Runs off the main thread, so it gets copies and doesn't touch the model. `progressReporter`
    // is called here, still on the main thread, because it reads the count of stopped lookups.
    const auto look = [path, backup, backups = backups_, lister = services_.lister, progress = progressReporter()] {
        const auto countsItems = [](const std::string&) { return true; };
        return stateAfterLookup(
            path, FolderLookup::look(path, backup, backups, *lister, countsItems, BlockingWork::isCancelled, progress));
    };
    FindInBackupsState answer;
    try {
        answer = co_await BlockingWork::run("Find in Backups: listing", Quality::userInitiated, look);
    } catch (const std::exception& error) {
        answer = FindProblem{FindProblem::Kind::failed, backup, path, error.what()};
    }
    if (platform::isTaskCancelled())
        co_return;
    // Steps to older backups go on from the one that answered. If Tuesday's backup was asked for
    // but is gone and Monday's was listed, the next step leads to the one before Monday's. This
    // must read `answer` before it is moved away.
    current_ = answeringBackup(answer).value_or(backup);
    state_ = std::move(answer);
    selectAfterListing(nameToSelect);
}

/// For the lookup's thread.
FolderLookup::Progress FindInBackupsModel::progressReporter()
{
    return [this, lookup = lookupsStopped_, send = reports_.sender()](
               const BrowseBackup& backup, BackupObservation::Source source) {
        // Only this inner action may read the model, as the outer function is called on the
        // lookup's thread. The count drops reports of a stopped lookup. A lookup that finishes
        // doesn't raise the count, so `isLooking` is what keeps its late reports from overwriting
        // the answer.
        send([this, lookup, progress = FindLooking{backup, source}] {
            if (lookup == lookupsStopped_ && isLooking())
                state_ = progress;
        });
    };
}

void FindInBackupsModel::selectAfterListing(const std::optional<std::string>& nameToSelect)
{
    // Reads the listing from `state_`, which must be set by now. After a problem the entries are
    // empty and nothing gets selected.
    const std::shared_ptr<const Entries> shown = shownEntries();
    if (nameToSelect && shown->named(*nameToSelect))
        selection = nameToSelect;
    else
        selection = shown->all.size() == 1 ? std::optional(shown->all.front()->name) : std::nullopt;
}

// MARK: Actions on a listing

void FindInBackupsModel::listOlderBackup()
{
    if (const std::optional<BrowseBackup> older = olderBackup())
        list(*older);
}

void FindInBackupsModel::tryAgain()
{
    if (*current_)
        list(**current_);
    else
        find();
}

void FindInBackupsModel::open(const BackupFolderEntry& entry)
{
    if (entry.kind != BackupFolderEntry::Kind::folder || entry.isOnlyInCloud || !*current_)
        return;
    // `entry` usually points into the listing that `list` is about to replace, so its name is
    // copied first.
    subfolders_.edit([&](std::vector<std::string>& names) { names.push_back(entry.name); });
    list(**current_);
}

void FindInBackupsModel::up()
{
    if (subfolders().empty() || !*current_)
        return;
    const std::string left = subfolders().back();
    subfolders_.edit([](std::vector<std::string>& names) { names.pop_back(); });
    list(**current_, left);
}

void FindInBackupsModel::openHistory(const BackupFolderEntry& entry)
{
    const std::shared_ptr<const FindListing> listed = listing();
    if (listed && entry.kind != BackupFolderEntry::Kind::folder)
        services_.showHistory(entry.path(listed->folder),
            entry.observation(listed->folder, listed->backup, listed->contents.source, now()));
}

FindInBackupsModel::Primary FindInBackupsModel::primary() const
{
    const BackupFolderEntry* const entry = selectedEntry();
    if (!entry || entry->isOnlyInCloud)
        return Primary::find;
    return entry->kind == BackupFolderEntry::Kind::folder ? Primary::openFolder : Primary::showHistory;
}

void FindInBackupsModel::performPrimary()
{
    // Any result but `find` implies a selected entry, which makes the dereferences below valid.
    switch (primary()) {
    case Primary::find: return find();
    case Primary::showHistory: return openHistory(*selectedEntry());
    case Primary::openFolder: return open(*selectedEntry());
    }
}

} // namespace corvane
