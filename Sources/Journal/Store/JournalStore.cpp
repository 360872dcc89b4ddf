/*
 * Opens the journal's database in its different modes and reads and writes its settings, coverage,
 * holes and recording state. Every constructor connects first and then checks the layout; only a
 * writable store is configured and converted. Most queries come in two forms: one takes the lock
 * itself, the other expects the caller's `Guard` and so can be combined with others under one
 * lock. The locking forms of the simple reads answer with nothing on failure, while those with a
 * `Guard` throw.
 */
#include "Sources/Journal/Store/JournalStore.h"

#include "Platform/Foundation/Files.h"
#include "Platform/Foundation/Paths.h"
#include "Sources/Journal/BackupExclusion.h"
#include "Sources/Journal/Store/JournalMeta.h"
#include "Sources/Journal/Store/JournalSchema.h"

#include <algorithm>
#include <fcntl.h>
#include <sqlite3.h>

namespace corvane {

using platform::Database;

namespace {

constexpr int writerWait = 5'000; // milliseconds, for another connection's transaction
constexpr int readerWait = 1'000;

// Handed to `Database` as its error handler, so that its failures arrive as `StoreError`, the type
// that `orNothing` and the destructor catch.
[[noreturn]] void fail(int code, const std::string& problem) { throw JournalStore::StoreError(code, problem); }

// The two waits differ: a reader gives up after one second, a writer after five. A failure to open
// keeps its SQLite code, but the message names the path instead.
Database connect(const std::string& path, Database::Access access)
{
    try {
        return Database(path, access, access == Database::Access::readOnly ? readerWait : writerWait, fail);
    } catch (const JournalStore::StoreError& error) {
        fail(error.code(), "cannot open " + path);
    }
}

/// Makes the folder and an empty file where there are none, so that their paths can be resolved, and answers what the
/// store leaves out. SQLite says what is wrong if there is no file then.
SelfExclusion prepare(const std::string& path, std::optional<SelfExclusion> selfExclusion)
{
    platform::files::createFolders(platform::paths::parent(path), 0700);
    // Without O_TRUNC, a store that already exists keeps its contents. The result isn't checked;
    // connecting reports the problem.
    platform::Descriptor(::open(path.c_str(), O_WRONLY | O_CREAT | O_CLOEXEC, 0644));
    return selfExclusion ? std::move(*selfExclusion) : SelfExclusion::forStore(path);
}

/// The IDs of retired event stores may lie above the current one's: down past their events.
std::uint64_t newestOfCurrentStore(const JournalStore::Guard& guard)
{
    const JournalMeta::Spans retired =
        JournalMeta::spans(JournalStore::metaValue(guard, JournalMeta::retiredSpansKey).value_or(""));
    // Starts at the newest event of all and jumps below each retired span it lands in. With events
    // 50, 150 and 180 and a retired span of 100-200, 180 lies in the span, so the search goes on
    // at 100 or below and finds 50. A span excludes its lower end, so each jump goes strictly down
    // and the loop ends, even if spans overlap.
    std::int64_t newest = guard.database().integer("SELECT max(event_id) FROM events").value_or(0);
    while (newest > 0) {
        const auto span = std::ranges::find_if(
            retired, [newest](const auto& entry) { return entry.second.contains(static_cast<std::uint64_t>(newest)); });
        if (span == retired.end())
            return static_cast<std::uint64_t>(newest);
        newest = guard.database()
                     .integer("SELECT max(event_id) FROM events WHERE event_id <= ?1",
                         storedBound(span->second.lowerExclusive))
                     .value_or(0);
    }
    return 0;
}

/// For what is only shown: nothing where it can't be read.
template <class Read>
auto orNothing(Read read) -> decltype(read())
{
    // An empty result can thus mean either "none" or "not readable". Decisions that depend on the
    // difference need a form that throws, such as `checkedHoles`. Exceptions of other types pass
    // through.
    try {
        return read();
    } catch (const JournalStore::StoreError&) {
        return {};
    }
}

} // namespace

JournalStore::StoreError::StoreError(int code, const std::string& problem)
    : DatabaseError(code, "journal store: " + problem), message(problem)
{}

// MARK: Opening

JournalStore::JournalStore(const std::string& path, std::optional<SelfExclusion> selfExclusion)
    : JournalStore(Access::writable, path, prepare(path, std::move(selfExclusion)))
{
    // Runs after the delegated constructor, when the store has been opened and brought up to date;
    // if that throws, this is never reached.
    BackupExclusion::excludeStore(path);
}

std::unique_ptr<JournalStore> JournalStore::open(const std::string& path, SelfExclusion selfExclusion)
{
    // Skips `prepare` and the backup exclusion, so the folder must exist already. That also makes
    // it fit for ":memory:", which has no file to prepare.
    return std::unique_ptr<JournalStore>(new JournalStore(Access::writable, path, std::move(selfExclusion)));
}

std::unique_ptr<JournalStore> JournalStore::openInMemory(SelfExclusion selfExclusion)
{
    return open(":memory:", std::move(selfExclusion));
}

std::unique_ptr<JournalStore> JournalStore::openReadOnly(const std::string& path)
{
    // A reader records nothing, so its exclusion is left empty.
    return std::unique_ptr<JournalStore>(new JournalStore(Access::readOnly, path, {}));
}

JournalStore::JournalStore(Access access, const std::string& path, SelfExclusion selfExclusion)
    : database_(connect(path, access == Access::readOnly ? Database::Access::readOnly : Database::Access::readWrite)),
      tree_(database_, "nodes", "SELECT value FROM meta WHERE key = 'nodes_generation'"),
      selfExclusion_(std::move(selfExclusion))
{
    // A reader can't convert an older layout, so it refuses one that lacks the basic tables. It
    // has to return before the steps below, which write.
    if (access == Access::readOnly) {
        if (!JournalSchema::isReadable(database_))
            fail(SQLITE_ERROR, "no journal of this layout in " + path);
        JournalSchema::checkVersion(database_);
        return;
    }
    JournalSchema::checkVersion(database_, "; use a newer build"); // before anything is written
    database_.configureStore();
    JournalSchema::bringUpToDate(database_, tree_);
}

JournalStore::~JournalStore()
{
    // An exception that leaves a destructor would end the program.
    try {
        flushResumePoint();
    } catch (const StoreError&) {
        // A later start reads a little more of the event service's history.
    }
}

// MARK: Settings

std::optional<std::string> JournalStore::metaValue(std::string_view key)
{
    // The guard is held until the read is done, including a failed one.
    const Guard guard = lock();
    return orNothing([&] { return metaValue(guard, key); });
}

std::optional<std::string> JournalStore::metaValue(const Guard& guard, std::string_view key)
{
    return guard.database().text("SELECT value FROM meta WHERE key = ?", key);
}

// The temporary guard lives until the end of the full expression, so the lock is held for the
// whole write.
void JournalStore::setMetaValue(std::string_view key, std::string_view value) { setMetaValue(lock(), key, value); }

void JournalStore::setMetaValue(const Guard& guard, std::string_view key, std::string_view value)
{
    // The upsert keeps one row per key, whether the key was there or not.
    guard.database()
        .query("INSERT INTO meta(key, value) VALUES (?, ?) ON CONFLICT(key) DO UPDATE SET value = excluded.value")
        .with(key, value)
        .run();
}

// MARK: Coverage and holes

std::vector<JournalCoverage> JournalStore::coverageRows()
{
    const Guard guard = lock();
    return orNothing([&] { return coverageRows(guard); });
}

std::vector<JournalCoverage> JournalStore::coverageRows(const Guard& guard)
{
    std::vector<Coverage> coverage;
    platform::Query rows = guard.database().query("SELECT scope, from_id, to_id, store_uuid FROM coverage");
    while (rows.step()) {
        coverage.push_back({rows.string(0), static_cast<std::uint64_t>(rows.integer(1)),
            static_cast<std::uint64_t>(rows.integer(2)), rows.optionalText(3)});
    }
    return coverage;
}

std::vector<EventRange> JournalStore::holes(const std::optional<std::string>& storeUUID)
{
    return orNothing([&] { return checkedHoles(storeUUID); });
}

std::vector<EventRange> JournalStore::checkedHoles(const std::optional<std::string>& storeUUID)
{
    // Unlike `holes`, this throws if the table can't be read, so a failure can't pass for a
    // journal without holes.
    const Guard guard = lock();
    return holesInWindow(guard, storeUUID, {0, EventRange::open});
}

std::vector<EventRange> JournalStore::holesInWindow(
    const Guard& guard, const std::optional<std::string>& storeUUID, const EventRange& window)
{
    std::vector<EventRange> holes;
    // Without a UUID, the holes of all stores match; a hole without a store matches any UUID. Both
    // ranges exclude their lower end, so ones that merely touch don't overlap: for the window
    // 10-20, the holes 5-10 and 20-30 are left out and 19-30 is found. A hole without an end
    // reaches into every window above its start.
    platform::Query rows = guard.database().query(R"(
SELECT from_id, to_id FROM holes
WHERE (?1 IS NULL OR store_uuid IS NULL OR store_uuid = ?1) AND from_id < ?3 AND (to_id IS NULL OR to_id > ?2)
ORDER BY from_id)");
    rows.with(storeUUID, storedBound(window.lowerExclusive), storedBound(window.upperInclusive));
    while (rows.step()) {
        holes.push_back({static_cast<std::uint64_t>(rows.integer(0)),
            rows.isNull(1) ? EventRange::open : static_cast<std::uint64_t>(rows.integer(1))});
    }
    return holes;
}

bool JournalStore::covers(const std::string& path, const EventRange& window)
{
    // If coverage can't be read, the test runs on no rows instead of throwing.
    return isWindowCovered(coverageRows(), path, window.lowerExclusive, window.upperInclusive);
}

std::optional<std::uint64_t> JournalStore::coveredHead(const std::string& path, std::uint64_t lowerExclusive)
{
    return coverageForPath(coverageRows(), path, lowerExclusive);
}

// MARK: Recording state

RecordingState JournalStore::recordingState() { return recordingState(lock()); }

RecordingState JournalStore::recordingState(const Guard& guard)
{
    Database& database = guard.database();
    // All reads below see the same state of the database. Otherwise another connection's commit
    // could pair the gaps of one event store with the UUID of the next.
    const platform::ReadTransaction transaction(database);
    RecordingState state;
    state.storeUUID = metaValue(guard, JournalMeta::storeUUIDKey);
    const std::string uuid = state.storeUUID.value_or("");
    state.gaps = JournalMeta::ranges(JournalMeta::payload(metaValue(guard, JournalMeta::gapsKey), uuid).value_or(""));
    // Derived from the events themselves, not from the value under `lastEventIDKey`.
    state.lastEventID = newestOfCurrentStore(guard);
    state.openSegment = JournalMeta::eventID(JournalMeta::payload(metaValue(guard, JournalMeta::openSegmentKey), uuid));
    // Asks whether an event since the segment's start carries either flag; the first match settles
    // it. Without an open segment, `liveDropped` keeps its default.
    if (state.openSegment) {
        constexpr FSEventFlags dropped = FSEventFlags::userDropped | FSEventFlags::kernelDropped;
        state.liveDropped = database
                                .integer("SELECT 1 FROM events WHERE event_id > ?1 AND (flags & ?2) != 0 LIMIT 1",
                                    storedBound(*state.openSegment), dropped)
                                .has_value();
    }
    // Coverage and holes may be unreadable in an older store opened for reading; they stay empty
    // then and the rest of the state is still returned. Failures of the reads above do reach the
    // caller.
    state.coverage = orNothing([&] { return coverageRows(guard); });
    state.holes = orNothing([&] { return holesInWindow(guard, state.storeUUID, {0, EventRange::open}); });
    return state;
}

} // namespace corvane
