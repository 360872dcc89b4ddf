/*
 * Finds the backup that can show a folder as it was at some moment. `backupKeys` makes the list of
 * backups, `chooseBackup` picks where to start, and `look` tries that backup and then older ones,
 * which `nearestBackup` supplies. After each failed listing, `Walk` decides whether the error is
 * the answer or the search goes on, and keeps what was passed over for the final outcome.
 */
#include "Sources/Versions/FolderLookup.h"

#include "Platform/Foundation/MachineRoot.h"
#include "Platform/Foundation/Paths.h"
#include "Sources/Backups/ReadError.h"

#include <algorithm>
#include <set>

namespace corvane {

using platform::Calendar;
using platform::Time;
using LookupOutcome = FolderLookup::Outcome::Kind;

namespace {

/// The end of the day that the user means.
Time endOfDay(const FolderLookup::Start& start, Time now, const Calendar& calendar)
{
    using StartKind = FolderLookup::Start::Kind;
    using Unit = Calendar::Unit;
    // The result is the first moment after the day that is meant, so backups have to be strictly
    // before it. For yesterday that is the start of today, and for last week, on the 10th, the
    // start of the 4th, which lets the whole 3rd count. Last month, on 10 May, gives the start of
    // 11 April. Where the calendar has no answer, the start of the day at hand is used.
    const Time today = calendar.startOfDay(now);
    switch (start.kind) {
    case StartKind::recently:
    case StartKind::yesterday: break;
    case StartKind::lastWeek: return calendar.adding(-6, Unit::day, today).value_or(today);
    case StartKind::lastMonth:
        return calendar.adding(1, Unit::day, calendar.adding(-1, Unit::month, today).value_or(today)).value_or(today);
    case StartKind::onDate: {
        const Time day = calendar.startOfDay(start.date);
        return calendar.adding(1, Unit::day, day).value_or(day);
    }
    }
    return today;
}

/// What the errors of a listing mean for the walk: an answer, or nothing where the next backup may have one.
class Walk {
public:
    // Only a disk other than the destination that isn't connected, and backups that are gone, let
    // the walk go on. The first is kept back until no older backup has answered.
    std::optional<FolderLookup::Outcome> answer(const ReadError& error, const BrowseBackup& backup)
    {
        switch (error.kind()) {
        case ReadError::Kind::destinationNotConnected:
            return FolderLookup::Outcome{LookupOutcome::diskNotConnected, backup};
        case ReadError::Kind::otherDiskNotConnected: remember(error, backup); return std::nullopt;
        case ReadError::Kind::backupNotOnDestination:
        case ReadError::Kind::snapshotGone: skipped_.push_back(backup); return std::nullopt;
        case ReadError::Kind::fileNotInBackup:
        case ReadError::Kind::isFolder: return outcome(LookupOutcome::folderNotThere, backup);
        case ReadError::Kind::onlyInCloud: return outcome(LookupOutcome::onlyInCloud, backup);
        case ReadError::Kind::notPermitted: return FolderLookup::Outcome{LookupOutcome::notReadable, backup};
        case ReadError::Kind::cancelled: return FolderLookup::Outcome{LookupOutcome::cancelled};
        case ReadError::Kind::tooLarge:
        case ReadError::Kind::needsClick:
        case ReadError::Kind::failed: break;
        }
        return failure(error, backup);
    }

    static FolderLookup::Outcome failure(const std::exception& error, const BrowseBackup& backup)
    {
        return {.kind = LookupOutcome::failed, .backup = backup, .text = error.what()};
    }

    // Adds the backups skipped so far. As `look` moves from newer to older ones, they are in the
    // order that `Outcome` promises.
    FolderLookup::Outcome outcome(LookupOutcome kind, const BrowseBackup& backup) const
    {
        return {.kind = kind, .backup = backup, .skipped = skipped_};
    }

    // A disk that can be connected outweighs the finding that no backup is left, even if others
    // were skipped.
    FolderLookup::Outcome end() const
    {
        if (missing_)
            return {LookupOutcome::diskNotConnected, missing_};
        return {.kind = LookupOutcome::noBackupLeft, .skipped = skipped_};
    }

private:
    void remember(const ReadError& error, const BrowseBackup& backup)
    {
        if (missing_)
            return;
        missing_ = backup;
        // The name and the network flag are replaced together, and only if the error names a disk;
        // otherwise the backup's own values stay.
        if (error.text() && !error.text()->empty()) {
            missing_->disk = error.text();
            missing_->diskIsNetwork = error.isNetwork();
        }
    }

    FolderLookup::Backups skipped_;
    std::optional<BrowseBackup> missing_; // the first one whose disk isn't connected
};

} // namespace

// The set both sorts and drops duplicates: times 10.2 and 10.9 both become key 10 and give one
// backup.
FolderLookup::Backups FolderLookup::backupKeys(const std::vector<Time>& listed)
{
    std::set<std::int64_t> keys;
    for (const Time date : listed)
        keys.insert(date.floorSeconds());
    Backups backups;
    for (const std::int64_t key : keys)
        backups.push_back(BrowseBackup::forKey(key));
    return backups;
}

std::optional<BrowseBackup> FolderLookup::chooseBackup(
    const Start& start, Backups backups, Time now, const Calendar& calendar)
{
    std::erase_if(backups, [](const BrowseBackup& backup) { return backup.isThinned; });
    if (backups.empty())
        return std::nullopt;
    // Both the last element as the newest and the search from the back rely on this order. With
    // backups on days 1, 5 and 9 and the limit at the start of day 6, day 5 is found; with the
    // limit at the start of day 1 nothing is, and the oldest is taken.
    std::stable_sort(
        backups.begin(), backups.end(), [](const BrowseBackup& a, const BrowseBackup& b) { return a.id < b.id; });
    if (start.kind == Start::Kind::recently)
        return backups.back();
    const Time end = endOfDay(start, now, calendar);
    const auto newest =
        std::find_if(backups.rbegin(), backups.rend(), [&](const BrowseBackup& backup) { return backup.date < end; });
    return newest == backups.rend() ? backups.front() : *newest;
}

// The list may be in any order. The id has to be strictly smaller, which is what makes the loop in
// `look` come to an end.
std::optional<BrowseBackup> FolderLookup::nearestBackup(const BrowseBackup& backup, const Backups& backups)
{
    const BrowseBackup* nearest = nullptr;
    for (const BrowseBackup& other : backups) {
        if (!other.isThinned && other.id < backup.id && (!nearest || other.id > nearest->id))
            nearest = &other;
    }
    return nearest ? std::optional(*nearest) : std::nullopt;
}

// A path counts as being on another disk if it is inside the volumes folder, either as the
// constant gives it or as `machine::path` returns it.
bool FolderLookup::isOnStartupDisk(const std::string& path)
{
    namespace machine = platform::machine;
    return !platform::paths::isInside(path, machine::volumes) &&
           !platform::paths::isInside(path, machine::path(machine::volumes));
}

FolderLookup::Outcome FolderLookup::look(const std::string& folder, const BrowseBackup& start, const Backups& backups,
    BackupFolderListing& lister, const BackupFolderEntry::CountsItems& countsItems,
    const std::function<bool()>& isCancelled, const Progress& progress)
{
    Walk walk;
    // The start is tried even if it isn't in the list, or is marked as thinned.
    for (std::optional<BrowseBackup> backup = start; backup; backup = nearestBackup(*backup, backups)) {
        if (isCancelled())
            return {LookupOutcome::cancelled};
        const auto report = [&](BackupObservation::Source source) { progress(*backup, source); };
        try {
            // Made before the listing, so that it already carries the backups skipped on the way
            // here.
            Outcome outcome = walk.outcome(LookupOutcome::listed, *backup);
            outcome.folder = lister.listFolder(folder, *backup, countsItems, isCancelled, report);
            return outcome;
        } catch (const ReadError& error) {
            if (std::optional<Outcome> answer = walk.answer(error, *backup))
                return std::move(*answer);
        } catch (const std::exception& error) {
            // Anything but a `ReadError` ends the walk at once; older backups are not tried.
            return Walk::failure(error, *backup);
        }
    }
    return walk.end();
}

} // namespace corvane
