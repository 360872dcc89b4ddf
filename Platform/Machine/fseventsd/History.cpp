/*
 * Keeps a numbered history of changes in an SQLite database, together with the paths of their
 * folders. Changes and folder rows gather in memory, where `add` merges repeats, until `commit`
 * writes them, the inventory's updates and the last ID in one transaction. `nextID_` runs ahead of
 * `committedID_` in between, and the distance tells `commit` whether there is something to write.
 * `describe` has to come before `commit`, which empties the queue. Once the history has outgrown
 * its limit by a step, `commit` also purges the oldest events.
 */
#include "Platform/Machine/fseventsd/History.h"

#include "Platform/Events/EventStream.h"
#include "Platform/Events/HistoryReader.h"
#include "Platform/Events/ServiceConnection.h"
#include "Platform/Foundation/Files.h"
#include "Platform/Foundation/Paths.h"
#include "Platform/Foundation/Text.h"
#include "Platform/Foundation/Time.h"
#include "Platform/Machine/fseventsd/ServiceLog.h"

#include <algorithm>
#include <cstdlib>
#include <span>
#include <utility>

namespace platform::fseventsd {

namespace {

constexpr std::int64_t defaultEvents = 10'000'000; // about half a gigabyte
constexpr std::int64_t longestPurge = 50'000;      // events; a longer deletion would keep new ones waiting
constexpr std::uint32_t drops = events::userDropped | events::kernelDropped;

/// After a crash of the whole machine the last commits may be missing: their IDs must not come again.
constexpr std::uint64_t idsAtRisk = 1 << 24;

/// A new history begins above all that an earlier one, now lost, can have reached: it would have had to number a
/// thousand changes in every second of its life.
std::uint64_t firstID() { return static_cast<std::uint64_t>(Time::now().floorSeconds()) << 10; }

std::int64_t eventLimit()
{
    std::int64_t limit = 0;
    const char* wanted = std::getenv("CORVANE_EVENT_HISTORY");
    return wanted && parseNumber(wanted, limit) && limit > 0 ? limit : defaultEvents;
}

std::string bootID() { return trimmed(files::read("/proc/sys/kernel/random/boot_id")); }

std::size_t placeHash(std::uint64_t folder, std::string_view name)
{
    return std::hash<std::string_view>()(name) ^ folder * 0x9E3779B97F4A7C15;
}

} // namespace

// A database that can't be opened is replaced once; a second failure reaches the caller. The
// inventory goes before the database it was built on, and the write-ahead log goes with the main
// file, because SQLite could otherwise apply old pages to the new one.
History::History(const std::string& folder, const std::string& volume) : boot_(bootID()), mostEvents_(eventLimit())
{
    const std::string file = paths::append(folder, events::historyName);
    try {
        open(file, volume);
    } catch (const DatabaseError& error) {
        log.error("the event history can't be read and starts anew: ", error.what());
        inventory_.reset();
        database_.reset();
        for (const char* suffix : {"", "-wal", "-shm"})
            files::remove(file + suffix);
        open(file, volume);
    }
    nextID_ = committedID_ + 1;
}

void History::open(const std::string& file, const std::string& volume)
{
    database_ = std::make_unique<Database>(file, Database::Access::readWriteAlone, 5000);
    database_->execute("PRAGMA journal_mode = WAL; PRAGMA synchronous = NORMAL; PRAGMA journal_size_limit = 67108864;"
                       "PRAGMA wal_autocheckpoint = 4000; PRAGMA cache_size = -8192");
    database_->execute(events::historySchema);
    inventory_.emplace(*database_);
    {
        Query store = database_->query("SELECT uuid, boot, last_id, events FROM store WHERE volume = ?1");
        if (store.with(volume).step()) {
            uuid_ = store.string(0);
            hasRestarted_ = store.text(1) != boot_;
            committedID_ = static_cast<std::uint64_t>(store.integer(2));
            events_ = store.integer(3);
            continues_ = true;
            return;
        }
    }
    // The file is new or holds another volume's history. In the second case the IDs go on above
    // the old ones, so the last one is read before `start` deletes its row.
    const auto lastID = database_->integer("SELECT last_id FROM store");
    committedID_ = lastID ? static_cast<std::uint64_t>(*lastID) + idsAtRisk : firstID();
    start(volume);
}

void History::start(const std::string& volume)
{
    Transaction transaction(*database_);
    for (const char* table : {"store", "folders", "events", "moments"})
        database_->execute(concat("DELETE FROM ", table));
    uuid_ = newUUID();
    events_ = 0;
    database_->query("INSERT INTO store VALUES(?1, ?2, ?3, ?4, ?4, 0)").with(uuid_, volume, boot_, committedID_).run();
    transaction.commit();
}

// The commit comes first so that `committedID_`, from which the new history counts, takes in the
// changes still queued.
void History::renew()
{
    commit();
    start(database_->text("SELECT volume FROM store").value());
    oldestGoodRow_ = nextID_;
}

// Takes effect once per opening: a next ID of 1,001 becomes 16,778,217. The gap alone makes the
// next `commit` write, which also stores the present boot ID, so that another start in the same
// boot skips nothing.
void History::leaveLostIDs()
{
    if (std::exchange(hasRestarted_, false))
        nextID_ += idsAtRisk;
}

// The row borrows the ID of the next change without using it up. A change has to be added before
// the next folder, or both rows get the same number.
std::uint64_t History::addFolder(const std::string& path)
{
    folders_.push_back({nextID_, path});
    return nextID_;
}

bool History::isRowGood(std::uint64_t row) const { return row >= oldestGoodRow_ && nextID_ - row < events::folderSpan; }

void History::add(std::uint64_t folderRow, std::string_view name, std::uint64_t item, std::uint32_t flags)
{
    // The slot leads to the newest change at a place. If item 7 is replaced by 9, a later change
    // of 7 gets an entry of its own, because the slot has passed to 9. The fields are compared as
    // well, so two places with the same hash are not mixed up.
    const auto [latest, isNew] = latest_.try_emplace(placeHash(folderRow, name), changes_.size());
    if (!isNew) {
        Change& change = changes_[latest->second];
        if (change.folder == folderRow && change.item == item && change.name == name) {
            change.flags |= flags;
            return;
        }
        latest->second = changes_.size();
    }
    changes_.push_back({nextID_++, folderRow, std::string(name), item, flags});
}

// Clearing the slot keeps later changes from merging into an earlier one across this event, and
// leaving this one out of `latest_` keeps them from merging into it.
void History::addAlone(std::uint64_t folderRow, std::string_view name, std::uint64_t item, std::uint32_t flags)
{
    latest_.erase(placeHash(folderRow, name));
    changes_.push_back({nextID_++, folderRow, std::string(name), item, flags});
}

// Adds the kind of item where a change has none yet; an item missing from `types` counts as a
// file. Drops stay without a kind.
void History::describe(const std::unordered_map<std::uint64_t, std::uint32_t>& types)
{
    for (Change& change : changes_) {
        if (change.flags & (events::itemIsFile | events::itemIsFolder | events::itemIsLink | drops))
            continue;
        const auto type = types.find(change.item);
        change.flags |= type == types.end() ? events::itemIsFile : type->second;
    }
}

void History::commit()
{
    if (committedID_ + 1 == nextID_ && inventory_->waiting() == 0)
        return;
    const auto count = static_cast<std::int64_t>(changes_.size());
    const bool isFirst = events_ == 0;
    std::int64_t removed = 0;
    {
        Transaction transaction(*database_);
        write();
        inventory_->write();
        if (isFirst)
            removed = removeLeadingDrops();
        database_->query("UPDATE store SET last_id = ?1, events = ?2, boot = ?3")
            .with(nextID_ - 1, events_ + count - removed, boot_)
            .run();
        transaction.commit();
    }
    // The members follow only once the transaction has gone through, so an error before that
    // leaves the changes queued.
    events_ += count - removed;
    committedID_ = nextID_ - 1;
    inventory_->didCommit();
    clear();
    if (events_ > mostEvents_ + purgeStep())
        purge();
}

void History::write()
{
    if (committedID_ + 1 == nextID_)
        return;
    {
        Query insert = database_->query("INSERT INTO folders VALUES(?1, ?2)");
        for (const FolderRow& folder : folders_)
            insert.again().with(folder.id, folder.path).run();
    }
    // Many rows in one statement where there are many: its start and end cost as much as a row.
    std::span<const Change> rest = changes_;
    // For example, 120 changes go out as two statements of 50 rows and twenty of one.
    for (const std::size_t rows : {std::size_t{50}, std::size_t{1}}) {
        if (rest.size() < rows)
            continue;
        Query insert = database_->query(
            "INSERT INTO events VALUES" + join(std::vector<std::string>(rows, "(?, ?, ?, ?, nullif(?, 0))"), ","));
        for (; rest.size() >= rows; rest = rest.subspan(rows)) {
            insert.again();
            int bound = 0;
            for (const Change& change : rest.first(rows)) {
                insert.bind(bound + 1, change.id).bind(bound + 2, change.folder).bind(bound + 3, change.name);
                insert.bind(bound + 4, change.flags).bind(bound + 5, change.item);
                bound += 5;
            }
            insert.run();
        }
    }
    database_->query("INSERT OR REPLACE INTO moments VALUES(?1, ?2)")
        .with(Time::now().floorSeconds(), nextID_ - 1)
        .run();
}

/// A history never begins with a drop, since it claims nothing for the time before it begins.
std::int64_t History::removeLeadingDrops()
{
    // With drops 101 and 102 before change 103, both go and `complete_after` ends at 102. If 102
    // was the last event, the next ID moves from 103 to 104, and the caller stores 103 as
    // `last_id`.
    std::int64_t removed = 0;
    while (true) {
        Query first = database_->query("SELECT id, flags FROM events ORDER BY id LIMIT 1");
        const bool isEmpty = !first.step();
        if (isEmpty && removed)
            ++nextID_; // an empty history begins after its last ID, and the drop has to lie before that
        if (isEmpty || !(first.integer(1) & drops))
            return removed;
        const std::int64_t id = first.integer(0);
        database_->query("DELETE FROM events WHERE id = ?1").with(id).run();
        database_->query("UPDATE store SET complete_after = ?1").with(id).run();
        ++removed;
    }
}

// With the default limit the step is 50,000, and a purge comes above 10,050,000 events; a limit of
// 100 gives 26. The added 1 keeps the step above zero for the smallest limits.
std::int64_t History::purgeStep() const { return std::min(longestPurge, mostEvents_ / 4 + 1); }

void History::purge()
{
    Transaction transaction(*database_);
    // `commit` purges only when there are more events than one step, so a row exists at this
    // offset.
    const std::int64_t last =
        database_->integer("SELECT id FROM events ORDER BY id LIMIT 1 OFFSET ?1", purgeStep() - 1).value();
    Query remove = database_->query("DELETE FROM events WHERE id <= ?1");
    remove.with(last).run();
    std::int64_t removed = database_->changes();
    // Remaining changes can name folder rows older than themselves. If the span were 1,000,
    // `isRowGood` would let change 5,001 use rows from 4,002 on, so a purge up to 5,000 could
    // delete those up to 4,000.
    const auto lastFolder = last - static_cast<std::int64_t>(events::folderSpan);
    database_->query("DELETE FROM folders WHERE id <= ?1").with(lastFolder).run();
    database_->query("DELETE FROM moments WHERE last_id <= ?1").with(last).run();
    database_->query("UPDATE store SET complete_after = ?1").with(last).run();
    removed += removeLeadingDrops();
    database_->query("UPDATE store SET events = ?1, last_id = ?2").with(events_ - removed, nextID_ - 1).run();
    transaction.commit();
    events_ -= removed;
    committedID_ = nextID_ - 1;
}

// IDs already given out are not taken back. Rows below `nextID_` stop being good, because their
// paths may have been among the folders thrown away here.
void History::discard()
{
    inventory_->discard();
    clear();
    oldestGoodRow_ = nextID_;
}

void History::clear()
{
    changes_.clear();
    folders_.clear();
    latest_.clear();
}

} // namespace platform::fseventsd
