/*
 * Answers from journal events whether a path changed since the newest backup and, for a missing
 * item, when and how surely it was deleted. `forPath` settles the backup's boundary and the ranges
 * to read, and the other methods work on these. The boundary has a low and a high end; events
 * between them may or may not be in the backup, so they never give a definite answer. Events of
 * the folders around the path are read too, and failed reads weaken the answer instead of
 * throwing.
 */
#include "Sources/StoreBrowser/JournalFacts.h"

#include "Sources/Backups/Ports/FileSystemProbe.h"
#include "Sources/Base/EventRangeSets.h"
#include "Sources/Base/JournalPath.h"
#include "Sources/Index/Store/ChangeIndexStore.h"
#include "Sources/Pending/EventSummaries.h"
#include "Sources/StoreBrowser/IndexCoverage.h"
#include "Sources/StoreBrowser/TimeCache.h"

#include <algorithm>

namespace corvane {
namespace {

/// A folder's own modification or change of attributes does not count.
bool countsAsChange(const PathSummary& summary)
{
    using Kind = ChangeEvent::Kind;
    constexpr Kind comesOrGoes = Kind::created | Kind::removed | Kind::renamed;
    const bool isFolder = containsAny(summary.kinds, Kind::directory);
    // All events of a path are judged together: a folder that was created and modified counts, one
    // that was only modified does not, and a file that was only modified does.
    return containsAny(summary.kinds, isFolder ? comesOrGoes : comesOrGoes | Kind::modified | Kind::metadata);
}

bool holdsChange(const std::vector<ChangeEvent>& events)
{
    return std::ranges::any_of(summarizeEvents(events), [](const auto& entry) { return countsAsChange(entry.second); });
}

bool isRemovalEvent(const ChangeEvent& event)
{
    // A rename does not tell whether the item came or went, so `pendingDeletion` also looks at the
    // disk for folders.
    return containsAny(event.kind, ChangeEvent::Kind::removed | ChangeEvent::Kind::renamed);
}

bool isRescanEvent(const ChangeEvent& event) { return containsAny(event.kind, ChangeEvent::Kind::mustScan); }

} // namespace

std::optional<JournalFacts> JournalFacts::forPath(std::string path, std::string home, const IndexCoverage& coverage,
    ChangeIndexStore& store, std::shared_ptr<JournalStore> journal)
{
    if (!journal || coverage.allKeys().empty() || !JournalPath::isDescendant(path, home))
        return std::nullopt;
    JournalFacts facts;
    try {
        facts.state_ = journal->recordingState();
    } catch (const platform::DatabaseError&) {
        return std::nullopt;
    }
    const std::vector<BackupPoint> backups = store.readBackups();
    // Takes the last key as the newest, so the coverage's keys have to be in ascending order.
    const auto newest = std::ranges::find(backups, std::optional(coverage.allKeys().back()), &BackupPoint::indexKey);
    if (newest == backups.end())
        return std::nullopt;
    const std::optional<PendingBoundary> boundary = PendingBoundary::forBackupPoint(*newest, facts.state_.storeUUID);
    if (!boundary)
        return std::nullopt;

    facts.boundary_ = *boundary;
    // Planned from the low end, so that the uncertain part of the boundary can be read as well.
    facts.plan_ = planReads(facts.state_, boundary->low, home);
    // The time map has to reach back to the earliest event that may need a date: a low end of 500
    // and a floor of 800 give 500.
    facts.sampleFloor_ = std::min(boundary->low, coverage.sampleFloor());
    facts.path_ = std::move(path);
    // Moved only now, since `planReads` above still needs it.
    facts.home_ = std::move(home);
    facts.journal_ = std::move(journal);
    return facts;
}

std::optional<bool> JournalFacts::changedSinceLastBackup(bool includesContents) const
{
    // With a boundary from 100 to 120, a change at 150 gives true and one at 110 alone gives
    // nothing. No change at all gives false, provided that the journal has all events.
    const std::optional<bool> changed = changedInRange({boundary_.high, EventRange::open}, includesContents);
    // An unknown result differs from false too, so both true and unknown end here.
    if (changed != false)
        return changed;
    if (!hasAllEvents() || changedInRange({boundary_.low, boundary_.high}, includesContents) != false)
        return std::nullopt;
    return false;
}

/// Looks at the part of the range that the journal covers; nothing where a read failed.
std::optional<bool> JournalFacts::changedInRange(const EventRange& range, bool includesContents) const
{
    const auto eventsUnder = [&](const EventRange& window) {
        // Lock and transaction last for one window only. The transaction is declared second and so
        // ends before the lock is released.
        const JournalStore::Guard guard = journal_->lock();
        const platform::ReadTransaction transaction(guard.database());
        return JournalStore::eventsUnder(guard, path_, window);
    };
    std::vector<ChangeEvent> events;
    try {
        // Parts of the range that the plan does not cover are skipped silently, so a false result
        // proves nothing without `hasAllEvents`.
        for (const EventRange& window : intersectRanges(plan_.covered, {range})) {
            std::ranges::move(includesContents ? eventsUnder(window) : journal_->eventsOfPath(path_, window),
                std::back_inserter(events));
            // The contents of a folder that is moved or swapped have no events of their own.
            for (const std::string& folder : foldersAround())
                std::ranges::copy_if(
                    journal_->eventsOfPath(folder, window), std::back_inserter(events), isRemovalEvent);
        }
    } catch (const platform::DatabaseError&) {
        return std::nullopt;
    }
    return holdsChange(events);
}

JournalFacts::Deletion JournalFacts::pendingDeletion(FileSystemProbe& files, TimeCache& times) const
{
    const std::vector<ChangeEvent> own = pathEvents(path_);
    bool needsRescan = std::ranges::any_of(own, isRescanEvent);
    std::optional<ChangeEvent> cause;
    bool isRemoval = false;
    if (holdsChange(own)) {
        // The last event dates the deletion even if it is no removal; the certainty then stays
        // `inferred`.
        cause = own.back();
        isRemoval = isRemovalEvent(*cause);
    }
    for (const std::string& folder : foldersAround()) {
        const std::vector<ChangeEvent> events = pathEvents(folder);
        needsRescan = needsRescan || std::ranges::any_of(events, isRescanEvent);
        const auto removal = std::find_if(events.rbegin(), events.rend(), isRemovalEvent);
        // The newest removal wins. With an own event 40, a folder's removal at 55 becomes the
        // cause and one at 30 is passed over.
        if (removal == events.rend() || (cause && removal->eventID <= cause->eventID))
            continue;
        cause = *removal;
        // Only firm if nothing happened to the folder afterwards and it is still gone. A folder
        // that was replaced by another of the same name leaves the deletion inferred.
        isRemoval = removal == events.rbegin() && files.lookup(folder).kind() == FileLookup::Kind::missing;
    }
    if (!cause)
        return {};

    Deletion deletion{.time = times.timeMap(state_.storeUUID, sampleFloor_)->changeTime(*cause)};
    // Checked first, because an event near the boundary stays doubtful however complete the
    // journal is.
    if (boundary_.isNear(cause->eventID))
        deletion.certainty = BrowseChange::Certainty::nearBoundary;
    else if (isRemoval && hasAllEvents() && !needsRescan)
        deletion.certainty = BrowseChange::Certainty::certain;
    return deletion;
}

/// The path's ancestors below the home folder, the parent first.
std::vector<std::string> JournalFacts::foldersAround() const
{
    std::vector<std::string> folders = JournalPath::ancestors(path_);
    // Drops the home folder itself and all above it: for /Users/a/x/y in the home /Users/a, only
    // /Users/a/x is left.
    std::erase_if(folders, [&](const std::string& folder) { return JournalPath::isDescendant(home_, folder); });
    return folders;
}

/// Since the boundary, oldest first, without the stream's notices.
std::vector<ChangeEvent> JournalFacts::pathEvents(const std::string& path) const
{
    std::vector<ChangeEvent> events;
    for (const EventRange& window : plan_.covered) {
        try {
            std::ranges::move(journal_->eventsOfPath(path, window), std::back_inserter(events));
        } catch (const platform::DatabaseError&) {
            continue; // the other ranges may still date the deletion
        }
    }
    // `pendingDeletion` takes the last event as the latest thing that happened to the path, which
    // a notice must not be.
    std::erase_if(events, [](const ChangeEvent& event) {
        return containsAny(static_cast<FSEventFlags>(event.rawFlags), PathSummary::excludedFlags);
    });
    return events;
}

} // namespace corvane
