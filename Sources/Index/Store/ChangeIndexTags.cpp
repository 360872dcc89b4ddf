/*
 * Keeps in two tables which destination each listed backup belongs to and when a destination was
 * first seen, went missing or was held. storeDestinationTags has to come first: it creates the
 * tables and tags the backups the index already knows, whereas the other writers name the tables
 * without looking for them. Readers ask checkTagTables and return nullopt while the tables don't
 * exist. A method that opens a Writing commits once at its end, so its statements take effect
 * together or not at all.
 */
#include "Sources/Index/Store/ChangeIndexStore.h"

#include "Platform/Foundation/Text.h"
#include "Sources/Base/EpochKey.h"
#include "Sources/Index/Store/ChangeIndexWriting.h"

#include <algorithm>
#include <sqlite3.h>

namespace corvane {

using platform::Query;
using platform::Time;
using Destination = MergedBackupList::Destination;

namespace {

/// Seconds after which missing tag tables are looked for again.
constexpr double lookupInterval = 60;

/// The first destination whose list has the backup.
const Destination* holder(const std::vector<Destination>& destinations, std::int64_t key)
{
    const auto found = std::ranges::find_if(destinations, [&](const Destination& destination) {
        return std::ranges::any_of(
            destination.currentDates, [&](Time date) { return isSameBackup(epochKey(date), key); });
    });
    return found == destinations.end() ? nullptr : &*found;
}

/// The destination with the latest backup; of several the first.
const Destination* latest(const std::vector<Destination>& destinations)
{
    // back() stands for the latest date, so dates have to be in ascending order and no list may be
    // empty; the caller erases empty ones first.
    const auto found = std::ranges::max_element(
        destinations, {}, [](const Destination& destination) { return destination.currentDates.back(); });
    return found == destinations.end() ? nullptr : &*found;
}

} // namespace

// MARK: Whether destinations are tagged

bool ChangeIndexStore::checkTagTables(Time now)
{
    const std::lock_guard guard(lock_);
    if (faults.tagLookups > 0) {
        --faults.tagLookups;
        throw StoreError(SQLITE_ERROR, "tag tables lookup failed (test fault)");
    }
    // A positive answer is kept: forgetTagTablesCheck clears only the time of the check, not this
    // flag.
    if (tagTablesSeen_)
        return true;
    // A check in the future was made before the clock was set back.
    if (tagTablesCheckedAt_ && now >= *tagTablesCheckedAt_ && now - *tagTablesCheckedAt_ < lookupInterval)
        return false;
    // A negative answer holds for less than lookupInterval. After a check at 100 s, a call at 130
    // s returns false without a lookup, and one at 160 s looks again, as 60 < 60 is false. If
    // hasTable throws, the time isn't stored and the next call looks again.
    tagTablesSeen_ = database_.hasTable("index_listed") && database_.hasTable("index_destinations");
    tagTablesCheckedAt_ = now;
    return tagTablesSeen_;
}

bool ChangeIndexStore::tagTablesExist() { return checkTagTables(Time::now()); }

void ChangeIndexStore::forgetTagTablesCheck()
{
    const std::lock_guard guard(lock_);
    tagTablesCheckedAt_.reset();
}

bool ChangeIndexStore::tagTablesSeen() const
{
    const std::lock_guard guard(lock_);
    return tagTablesSeen_;
}

// MARK: Reading

std::optional<std::vector<ListedBackup>> ChangeIndexStore::listedBackups()
{
    const std::lock_guard guard(lock_);
    // Locks a second time inside checkTagTables, which works because the mutex is recursive.
    // Nullopt means no tables; tables without rows give an empty vector.
    if (!tagTablesExist())
        return std::nullopt;
    std::vector<ListedBackup> listed;
    Query rows = database_.query("SELECT key, destination, accepted FROM index_listed ORDER BY key");
    while (rows.step())
        listed.push_back({rows.integer(0), rows.string(1), rows.integer(2) != 0});
    return listed;
}

std::optional<DestinationTags> ChangeIndexStore::loadDestinationTags()
{
    const Reading reading(*this);
    if (!tagTablesExist())
        return std::nullopt;
    DestinationTags tags;
    Query rows = database_.query("SELECT id, first_seen, missing_since, held_since FROM index_destinations");
    while (rows.step())
        tags.destinations[rows.string(0)] = {rows.string(0), rows.optionalTime(1).value_or(Time::distantPast()),
            rows.optionalTime(2), rows.optionalTime(3)};
    const std::optional<std::vector<ListedBackup>> listed = listedBackups();
    // The rows come by ascending key, so each destination's vectors are ascending too.
    for (const ListedBackup& backup : *listed) {
        tags.tagged[backup.destination].push_back(backup.key);
        if (backup.accepted)
            tags.accepted[backup.destination].push_back(backup.key);
    }
    return tags;
}

// MARK: Writing

bool ChangeIndexStore::storeDestinationTags(const MergedBackupList& list, Time now)
{
    Writing writing(*this);
    // Asked within the write transaction and not taken from tagTablesSeen_, so that tables created
    // through another connection are noticed and known backups aren't tagged again.
    const bool isNew = !database_.hasTable("index_listed");
    if (isNew) {
        database_.execute("CREATE TABLE IF NOT EXISTS index_listed("
                          "key INTEGER PRIMARY KEY, destination TEXT NOT NULL, accepted INTEGER NOT NULL);"
                          "CREATE INDEX IF NOT EXISTS index_listed_accepted ON index_listed(accepted, destination);"
                          "CREATE TABLE IF NOT EXISTS index_destinations("
                          "id TEXT PRIMARY KEY, first_seen REAL NOT NULL, missing_since REAL, held_since REAL)");
        tagKnownBackups(writing, list, now);
    }
    writing.commit();
    tagTablesSeen_ = true;
    return isNew;
}

/// Until now the index followed one destination. Its newest change set tells which one; the backups of all change sets
/// are taken for that destination's unless another one lists them. Of a destination that became another computer's,
/// only the held backups are this computer's.
void ChangeIndexStore::tagKnownBackups(const Writing& writing, const MergedBackupList& list, Time now)
{
    const auto [keys, newest] = setEndKeys();
    std::vector<Destination> destinations = list.destinations;
    for (Destination& destination : destinations) {
        if (!destination.isForeign)
            continue;
        destination.currentDates.clear();
        for (const std::int64_t key : destination.heldKeys)
            destination.currentDates.push_back({static_cast<double>(key)});
    }
    std::erase_if(destinations, [](const Destination& destination) { return destination.currentDates.empty(); });
    // owner points into the vector, which must not change from here on.
    const Destination* owner = newest ? holder(destinations, *newest) : nullptr;
    if (!owner)
        owner = latest(destinations);
    if (!owner)
        return;

    // max keeps an accepted mark: a key tagged 0 and then 1, or 1 and then 0, ends at 1.
    const auto tag = [this](std::int64_t key, const Destination& destination, bool isAccepted) {
        database_
            .query("INSERT INTO index_listed(key, destination, accepted) VALUES (?1, ?2, ?3) ON CONFLICT(key) "
                   "DO UPDATE SET destination = excluded.destination, accepted = max(accepted, excluded.accepted)")
            .with(key, destination.id, isAccepted)
            .run();
    };
    // First each known key gets a destination without being accepted, then the owner's dates are
    // accepted and override that. If A is the owner and lists 300 while B lists 100, the known
    // keys 50, 100 and 300 end as A/0, B/0 and A/1.
    for (const std::int64_t key : keys) {
        const Destination* destination = holder(destinations, key);
        tag(key, destination ? *destination : *owner, false);
    }
    for (const Time date : owner->currentDates)
        tag(epochKey(date), *owner, true);
    for (const Destination& destination : destinations)
        addDestination(writing, destination.id, now);
}

// The unnamed parameter makes the caller show that it holds a Writing. A known destination keeps
// its first_seen, as OR IGNORE skips the row.
void ChangeIndexStore::addDestination(const Writing&, const std::string& id, Time firstSeen)
{
    database_.query("INSERT OR IGNORE INTO index_destinations(id, first_seen) VALUES (?1, ?2)")
        .with(id, firstSeen)
        .run();
}

void ChangeIndexStore::applyDestinationTagChanges(const std::vector<DestinationTagChange>& changes)
{
    using Kind = DestinationTagChange::Kind;
    if (changes.empty())
        return;
    Writing writing(*this);
    const auto setTime = [this](const char* sql, const std::string& id, std::optional<Time> time) {
        database_.query(sql).with(id, time).run();
    };
    constexpr const char* missingSince = "UPDATE index_destinations SET missing_since = ?2 WHERE id = ?1";
    constexpr const char* heldSince = "UPDATE index_destinations SET held_since = ?2 WHERE id = ?1";
    // Changes apply in order, so a later one for the same destination wins. An UPDATE without a
    // matching row does nothing: missing therefore adds the destination first, while back, held
    // and released have no effect on an unknown ID.
    for (const DestinationTagChange& change : changes) {
        const std::string& id = change.destinationID;
        switch (change.kind) {
        case Kind::firstSeen: addDestination(writing, id, change.time); break;
        case Kind::missing:
            addDestination(writing, id, change.time);
            setTime(missingSince, id, change.time);
            break;
        case Kind::back: setTime(missingSince, id, std::nullopt); break;
        case Kind::held: setTime(heldSince, id, change.time); break;
        case Kind::released: setTime(heldSince, id, std::nullopt); break;
        }
    }
    writing.commit();
}

void ChangeIndexStore::tagListed(const std::vector<MergedBackupList::Point>& points)
{
    Writing writing(*this);
    for (const MergedBackupList::Point& point : points) {
        // An existing row changes its destination but keeps its accepted mark, the reverse of the
        // conflict rule in acceptRun.
        if (!point.held)
            database_
                .query("INSERT INTO index_listed(key, destination, accepted) VALUES (?1, ?2, 0) "
                       "ON CONFLICT(key) DO UPDATE SET destination = excluded.destination")
                .with(point.key(), point.destinationID)
                .run();
    }
    writing.commit();
}

ChangeIndexStore::Forgotten ChangeIndexStore::acceptRun(const std::vector<MergedBackupList::Point>& points,
    Time missingCutoff, const std::set<std::string>& removedDestinations)
{
    Writing writing(*this);
    // Marks are cleared and set anew, so that only this run's points are accepted. A backup left
    // at 0 stays while a change set begins or ends at it: of 10, 20 and 30, with point 30 and a
    // set from 10 to 30, only 20 is deleted.
    database_.query("UPDATE index_listed SET accepted = 0 WHERE accepted != 0").run();
    for (const MergedBackupList::Point& point : points)
        database_
            .query("INSERT INTO index_listed(key, destination, accepted) VALUES (?1, ?2, 1) "
                   "ON CONFLICT(key) DO UPDATE SET accepted = 1")
            .with(point.key(), point.destinationID)
            .run();
    Forgotten forgotten;
    database_
        .query("DELETE FROM index_listed WHERE accepted = 0 AND key NOT IN (SELECT older_key FROM change_sets) "
               "AND key NOT IN (SELECT newer_key FROM change_sets)")
        .run();
    // changes() counts the rows of the last statement, so it is read before the next one runs.
    forgotten.listed = database_.changes();
    // Runs after the backups are deleted, as a destination stays while one is still listed for it.
    // With a cutoff of 1000, one missing since 1000 can go and one missing since 1001 stays.
    database_
        .query("DELETE FROM index_destinations WHERE missing_since IS NOT NULL AND missing_since <= ?1 "
               "AND id NOT IN (SELECT destination FROM index_listed)")
        .with(missingCutoff)
        .run();
    forgotten.destinations = database_.changes();
    for (const std::string& id : removedDestinations)
        database_.query("DELETE FROM oldest_backup_checks WHERE destination = ?1").with(id).run();
    writing.commit();
    return forgotten;
}

} // namespace corvane
