/*
 * Plays weeks of file changes and backups from a seeded random generator, and keeps a journal and
 * a change index in step with them. The simulated Mac changes files, numbers the events, takes
 * backups, thins them out and forgets old events. The store replays those events into its journal,
 * indexes the backups and prunes, using the real classes for this. Both sides share the Mac's
 * clock and event numbers, which move only when the Mac is told to live on or to replace its event
 * store. For sudden ends, clock and head queries and journal commits count down to a simulated
 * kill.
 */
#include "Tests/Sources/Retention/SimulatedMac.h"

#include "Platform/Foundation/Text.h"
#include "Sources/Indexer/DestinationRun.h"
#include "Tests/Support/FakeCatalog.h"

#include <algorithm>
#include <set>
#include <sqlite3.h>

namespace corvane {

using Kind = ChangeEvent::Kind;
using platform::concat;

namespace {

using platform::durations::day;
using platform::durations::hour;

// Refers to the Mac's own map, so it sees backups added later but must not be used once that Mac
// is gone. An unknown backup key makes at() throw, while an unknown path counts as absent.
struct Contents : BackupContents {
    const std::map<std::int64_t, std::map<std::string, FileStat>>& backups;

    explicit Contents(const std::map<std::int64_t, std::map<std::string, FileStat>>& all) : backups(all) {}
    std::optional<ItemState> state(const std::string& path, const BackupPoint& backup) override
    {
        const auto& files = backups.at(*backup.indexKey());
        const auto item = files.find(path);
        return item == files.end() ? ItemState::absent : item->second.state;
    }
    void prefetch(const std::vector<std::string>&, const BackupPoint&) override {}
    bool isPlaceholder(const std::string&, const BackupPoint&) override { return false; }
};

std::uint64_t replayHistory(const SimulatedMac& mac, JournalStore& journal, std::uint64_t since)
{
    // Read before the append, so that extendCoverage gets the generation as it was when the replay
    // began.
    const std::int64_t generation = journal.pruneGeneration();
    // Coverage may only claim events that the history still has. If 900 is asked for and the
    // history starts at 950, just the events after 950 are covered.
    since = std::max(since, mac.historyStart());
    journal.append(mac.history(since));
    if (since < mac.liveHead())
        journal.extendCoverage({SimulatedMac::scope, since, mac.liveHead(), mac.storeUUID()}, generation);
    return mac.liveHead();
}

struct Replayer : HistoryReplayer {
    const SimulatedMac& mac;
    JournalStore& journal;

    Replayer(const SimulatedMac& source, JournalStore& store) : mac(source), journal(store) {}
    std::optional<std::uint64_t> replay(const std::string&, std::uint64_t since) override
    {
        return replayHistory(mac, journal, since);
    }
};

} // namespace

SimulatedMac::SimulatedMac(std::uint32_t seed) : random_(seed), contents_(std::make_shared<Contents>(backedUp_)) {}

// MARK: Files

void SimulatedMac::liveOn()
{
    for (std::size_t count = 5 + choice(20); count > 0; --count)
        changeSomething();
    now_ = now_ + 6 * hour;
    backUp("one");
    if (chance(0.25)) {
        changeSomething();
        now_ = now_ + hour / 2;
        backUp("two");
    }
    for (Backup& backup : backups_) {
        if (backup.hiddenEventID && chance(0.05))
            backup.point.lastEventID = std::exchange(backup.hiddenEventID, std::nullopt);
    }
    thin();
    // The list can't run empty here: at least five events were recorded above, at most six and a
    // half hours ago. The ID of the last event dropped becomes the start, which matches history()
    // answering only with later events.
    while (now_ - history_.front().observedAt > 2 * day) {
        historyStart_ = history_.front().eventID;
        history_.erase(history_.begin());
    }
}

void SimulatedMac::changeSomething()
{
    auto& items = files_->items;
    // With no files there is nothing to modify or remove, and choice(0) would have no valid range.
    // The 200 possible paths come up again, so this branch also yields modifications.
    if (items.empty() || chance(0.4)) {
        const std::string path = concat(scope, "/", choice(5), "/", choice(40));
        const bool isNew = !items.contains(path);
        files_->add(path, now_);
        record(path, isNew ? Kind::created : Kind::modified, ++fileID_);
        return;
    }
    const auto item = std::next(items.begin(), static_cast<std::ptrdiff_t>(choice(items.size())));
    // A copy, since erasing the item below would take its key along.
    const std::string path = item->first;
    if (chance(0.5)) {
        item->second.mtime = now_;
        record(path, Kind::modified, ++fileID_);
        return;
    }
    items.erase(item);
    record(path, Kind::removed, ++fileID_);
}

void SimulatedMac::record(const std::string& path, Kind kind, std::uint64_t fileID)
{
    // Leaves gaps of up to two numbers but always rises, which keeps history_ sorted for the
    // binary search in history().
    eventID_ += 1 + choice(3);
    ChangeEvent event = testEvent(eventID_, path, kind);
    event.observedAt = now_;
    event.fileID = fileID;
    history_.push_back(std::move(event));
}

std::vector<ChangeEvent> SimulatedMac::history(std::uint64_t since) const
{
    return {std::ranges::upper_bound(history_, since, {}, &ChangeEvent::eventID), history_.end()};
}

void SimulatedMac::replaceEventStore()
{
    storeUUID_ += "'";
    // From 1,000,000 this goes back to 999,000, so the new event store's numbers overlap with
    // those of the old one.
    eventID_ -= eventID_ / 1'000;
    history_.clear();
    historyStart_ = eventID_;
}

// MARK: Backups

void SimulatedMac::backUp(const std::string& disk)
{
    Backup backup{testBackup(now_.floorSeconds(), eventID_, storeUUID_), std::nullopt};
    backup.point.destinationID = disk;
    // One backup in ten gets an estimated boundary, up to 29 events wide and ending at the true
    // one. Of the others, one in ten has its event ID hidden until liveOn() gives it back.
    if (chance(0.1))
        backup.point.boundaryEstimate = ClosedEventRange{eventID_ - choice(30), eventID_};
    else if (chance(0.1))
        backup.hiddenEventID = std::exchange(backup.point.lastEventID, std::nullopt);
    backedUp_.emplace(*backup.point.indexKey(), files_->items);
    backups_.push_back(std::move(backup));
}

/// All of two days, then one a day, after two weeks one a week.
void SimulatedMac::thin()
{
    std::set<std::string> kept;
    // The first backup of a disk in a day or week takes the slot and later ones are erased. As the
    // list is in the order of time, the oldest stays. The span is part of the key, so day and week
    // numbers can't be mixed up.
    std::erase_if(backups_, [&](const Backup& backup) {
        const double age = now_ - *backup.point.date;
        if (age < 2 * day)
            return false;
        const double span = age < 14 * day ? day : 7 * day;
        return !kept.insert(
                        concat(*backup.point.destinationID, span, " ", std::floor(backup.point.date->seconds / span)))
                    .second;
    });
}

MergedBackupList SimulatedMac::list(const std::optional<DestinationTags>& tags) const
{
    std::vector<TMDestination> disks;
    for (const char* id : {"one", "two"}) {
        TMDestination disk;
        disk.id = id;
        for (const Backup& backup : backups_) {
            if (backup.point.destinationID == id)
                disk.backupDates.push_back(*backup.point.date);
        }
        disks.push_back(std::move(disk));
    }
    return MergedBackupList::build(disks, tags, now_);
}

// MARK: The store

SimulatedStore::SimulatedStore(const SimulatedMac& mac, const std::string& path)
    : mac_(mac),
      journal_(JournalStore::open(path, {})),
      index_(std::make_shared<ChangeIndexStore>(path)),
      recorded_(mac.liveHead())
{
    index_->collectsPathsAfterWrites = false;
    switchEventStore();
}

void SimulatedStore::switchEventStore()
{
    journal_->switchStore(mac_.storeUUID(), mac_.liveHead());
    // The new numbers start lower. With the old position kept, record() would skip new events
    // until they had passed it.
    recorded_ = mac_.liveHead();
}

void SimulatedStore::record()
{
    replayHistory(mac_, *journal_, recorded_);
    // Set only after the replay came through, so one that was killed is repeated from the same
    // position.
    recorded_ = mac_.liveHead();
}

std::vector<ChangeSetRecord> SimulatedStore::index()
{
    FakeCatalog catalog;
    catalog.merged = mac_.list(index_->loadDestinationTags());
    for (const SimulatedMac::Backup& backup : mac_.backups())
        catalog.backups.push_back(backup.point);
    ChangeIndexer indexer;
    indexer.store = index_;
    indexer.journal = journal_;
    indexer.replayer = std::make_shared<Replayer>(mac_, *journal_);
    indexer.builder = {.fs = mac_.files(), .backupContents = mac_.contents()};
    indexer.currentStoreUUID = mac_.storeUUID();
    // Each look at the clock is a point where dieWhile() can end the run.
    indexer.now = [this] {
        step();
        return mac_.now();
    };

    std::vector<BackupPoint> backups = indexer.recordBackupList(catalog, nullptr);
    const auto run = DestinationRun::run(
        *catalog.merged, backups, {SimulatedMac::scope}, indexer, mac_.now(), [](PipelineLogLevel, const LogText&) {});
    ChangeIndexer::UpdateOptions options;
    if (run)
        options.notJudged = run->notJudged;
    std::vector<ChangeSetRecord> sets = indexer.update(SimulatedMac::scope, backups, options);
    // Accepted only after the update, so a run that dies in between is not taken as done.
    if (run)
        run->accept(backups, *index_, mac_.now());
    return sets;
}

JournalRetention::Report SimulatedStore::prune(bool dryRun)
{
    const MergedBackupList list = mac_.list(index_->loadDestinationTags());
    return JournalRetention::prune(*journal_, *index_,
        {.now = mac_.now(),
            .listedKeys = JournalRetention::backupKeys(MergedBackupList::dates(list.points)),
            .appHorizon = 60 * day,
            .destinations = list.destinationCount,
            .isMerged = list.isMerged},
        {.liveHead =
                [this] {
                    step();
                    return mac_.liveHead();
                },
            .dryRun = dryRun,
            .pause = 0,
            .deleteBatch = 20});
}

// MARK: Sudden ends

bool SimulatedStore::isLastStep() { return stepsToLive_ && (*stepsToLive_)-- == 0; }

void SimulatedStore::step()
{
    if (isLastStep())
        throw Killed();
}

bool SimulatedStore::dieWhile(const std::function<void()>& work, std::size_t steps)
{
    stepsToLive_ = steps;
    // The lock lasts only for this statement, so the journal is free again when the work begins.
    sqlite3* const handle = journal_->lock().database().handle();
    // SQLite turns a commit into a rollback when the hook returns non-zero. The journal then fails
    // with a StoreError, and what was committed before stays, as after a real kill.
    const auto refusesCommit = [](void* store) -> int { return static_cast<SimulatedStore*>(store)->isLastStep(); };
    sqlite3_commit_hook(handle, refusesCommit, this);
    bool isDead = false;
    try {
        work();
    } catch (const Killed&) {
        isDead = true;
    } catch (const JournalStore::StoreError&) {
        isDead = true;
    }
    sqlite3_commit_hook(handle, nullptr, nullptr);
    stepsToLive_.reset();
    return isDead;
}

} // namespace corvane
