#include "Sources/Scan/BackupScanStore.h"

#include "Platform/Foundation/Files.h"
#include "Platform/Foundation/Paths.h"
#include "Platform/Foundation/Text.h"
#include "Sources/Base/StoreLocation.h"
#include "Sources/Journal/BackupExclusion.h"
#include "Sources/Scan/ScanStoreWriting.h"

#include <cerrno>

namespace corvane {

using platform::concat;
using platform::Database;
namespace files = platform::files;
namespace paths = platform::paths;

namespace {

constexpr const char* inMemoryPath = ":memory:";
constexpr int busyMilliseconds = 5000;
constexpr std::int64_t earlierVersion = 1; // scans that this version has no use for

// Tables that begin with a pair's two keys are stored in the order of their primary key, so one
// pair's rows lie together, sorted by path or number. There are no foreign keys: whoever deletes a
// pair or a check must delete its dependent rows too. `IF NOT EXISTS` leaves a table as it is, so
// changing a column takes more than a higher version number; existing files must be migrated or
// removed.
constexpr const char* schema = R"(
CREATE TABLE IF NOT EXISTS pairs(
    older_key INTEGER NOT NULL,
    newer_key INTEGER NOT NULL,
    older_name TEXT NOT NULL,
    newer_name TEXT NOT NULL,
    state TEXT NOT NULL,
    entries INTEGER NOT NULL DEFAULT 0,
    visited INTEGER NOT NULL DEFAULT 0,
    skipped INTEGER NOT NULL DEFAULT 0,
    errors INTEGER NOT NULL DEFAULT 0,
    attempts INTEGER NOT NULL DEFAULT 0,
    open_failures INTEGER NOT NULL DEFAULT 0,
    permanent_failures INTEGER NOT NULL DEFAULT 0,
    failed_at REAL,
    failing_since REAL,
    started_at REAL,
    finished_at REAL,
    active_seconds REAL NOT NULL DEFAULT 0,
    last_error TEXT,
    updated_at REAL,
    PRIMARY KEY(older_key, newer_key)) WITHOUT ROWID;
CREATE TABLE IF NOT EXISTS frontier(
    older_key INTEGER NOT NULL,
    newer_key INTEGER NOT NULL,
    seq INTEGER NOT NULL,
    path TEXT NOT NULL,
    mode INTEGER NOT NULL,
    PRIMARY KEY(older_key, newer_key, seq)) WITHOUT ROWID;
CREATE TABLE IF NOT EXISTS rows(
    older_key INTEGER NOT NULL,
    newer_key INTEGER NOT NULL,
    path TEXT NOT NULL,
    change INTEGER NOT NULL,
    kind INTEGER NOT NULL,
    unit INTEGER NOT NULL,
    size INTEGER NOT NULL,
    mtime_ns INTEGER NOT NULL,
    ino INTEGER NOT NULL,
    other_device INTEGER NOT NULL,
    old_kind INTEGER,
    old_size INTEGER,
    old_mtime_ns INTEGER,
    old_ino INTEGER,
    old_other_device INTEGER,
    side INTEGER,
    PRIMARY KEY(older_key, newer_key, path)) WITHOUT ROWID;
CREATE INDEX IF NOT EXISTS rows_ino ON rows(older_key, newer_key, ino);
CREATE TABLE IF NOT EXISTS scan_errors(
    older_key INTEGER NOT NULL,
    newer_key INTEGER NOT NULL,
    path TEXT NOT NULL,
    errno INTEGER NOT NULL,
    PRIMARY KEY(older_key, newer_key, path)) WITHOUT ROWID;
CREATE TABLE IF NOT EXISTS checks(
    id INTEGER PRIMARY KEY,
    kind TEXT NOT NULL,
    scope TEXT NOT NULL,
    older_key INTEGER NOT NULL,
    newer_key INTEGER NOT NULL,
    path TEXT,
    checked_at REAL NOT NULL,
    outcome TEXT NOT NULL,
    orientation TEXT,
    counts TEXT NOT NULL,
    visited INTEGER NOT NULL,
    seconds REAL NOT NULL,
    note TEXT);
CREATE INDEX IF NOT EXISTS checks_pair ON checks(kind, older_key, newer_key);
CREATE TABLE IF NOT EXISTS check_samples(
    check_id INTEGER NOT NULL,
    category TEXT NOT NULL,
    path TEXT NOT NULL,
    detail TEXT NOT NULL);
CREATE INDEX IF NOT EXISTS check_samples_check ON check_samples(check_id);
CREATE TABLE IF NOT EXISTS meta(key TEXT PRIMARY KEY, value TEXT NOT NULL);
)";

[[noreturn]] void fail(int code, const std::string& message) { throw BackupScanStoreError(code, message); }
// Code 0 marks failures that this class finds itself, without an error code from the database.
[[noreturn]] void fail(const std::string& message) { fail(0, message); }

Database openFile(const std::string& path, bool readOnly)
{
    try {
        // Passing `fail` makes errors of this connection arrive as `BackupScanStoreError`, the
        // type that the class promises to its callers.
        return Database(
            path, readOnly ? Database::Access::readOnly : Database::Access::readWrite, busyMilliseconds, fail);
    } catch (const BackupScanStoreError& error) {
        fail(error.code(), "cannot open " + path);
    }
}

void removeIfPossible(const std::string& file)
{
    try {
        files::remove(file);
    } catch (const platform::SystemError&) {
        // Opening what stays behind says what is wrong.
    }
}

} // namespace

// MARK: Opening

std::string BackupScanStore::storeURL(const std::string& indexFile)
{
    // An index with another name gets a scan store named after it, so that several can share a
    // folder: "work.sqlite" leads to "work-backup-scan.sqlite" beside it.
    const std::string name = paths::lastComponent(indexFile);
    const std::string storeName = name == StoreLocation::storeName
                                      ? "backup-scan.sqlite"
                                      : concat(paths::withoutExtension(name), "-backup-scan.sqlite");
    return paths::append(paths::parent(indexFile), storeName);
}

// The lock has a file of its own, which `openForScanning` doesn't remove with an obsolete store,
// so a lock held on it outlasts the replacement.
std::string BackupScanStore::lockURL(const std::string& store) { return store + ".lock"; }

std::unique_ptr<BackupScanStore> BackupScanStore::openForScanning(const std::string& store)
{
    files::createFolders(paths::parent(store), 0700);
    // A missing or unreadable file has no version and so never equals the earlier one. It isn't
    // deleted here but goes on to the constructor, which creates it or throws.
    if (userVersion(store) == earlierVersion) {
        // The write-ahead log and its shared-memory file belong to the database file and must go
        // with it; a new database must not meet the log of the old one.
        for (const char* suffix : {"", "-wal", "-shm"})
            removeIfPossible(store + suffix);
    }
    auto opened = std::make_unique<BackupScanStore>(store, false);
    // Only after opening is it certain that there is a file to exclude.
    BackupExclusion::excludeStore(store);
    return opened;
}

std::unique_ptr<BackupScanStore> BackupScanStore::openExisting(const std::string& store)
{
    if (!files::exists(store))
        fail("no scan file at " + store);
    // A reader must not replace the file as `openForScanning` does, so it fails with an
    // explanation.
    if (userVersion(store) == earlierVersion)
        fail(concat(store, " is an earlier scan file (schema ", earlierVersion,
            ", the shadow scans); the app makes it again at its next launch"));
    return std::make_unique<BackupScanStore>(store, true);
}

std::unique_ptr<BackupScanStore> BackupScanStore::openInMemory()
{
    return std::make_unique<BackupScanStore>(inMemoryPath, false);
}

BackupScanStore::BackupScanStore(const std::string& path, bool readOnly) : database_(openFile(path, readOnly))
{
    // SQLite reports 0 for a database whose version was never set, such as a new file or one in
    // memory, so these get the schema below.
    const std::int64_t version = database_.integer("PRAGMA user_version").value_or(0);
    // Checked before anything is written, so a file from a newer build stays untouched.
    if (version > currentSchemaVersion)
        fail(concat("schema version ", version, " is newer than this build (", currentSchemaVersion, ")"));
    if (readOnly)
        return;
    database_.configureStore();
    if (version == currentSchemaVersion)
        return;
    // The tables and the version number are committed together. If this breaks off earlier, the
    // version stays behind and the next opening for writing starts over.
    Writing writing(*this);
    database_.execute(schema);
    database_.execute(concat("PRAGMA user_version = ", currentSchemaVersion));
    writing.commit();
}

std::optional<std::int64_t> BackupScanStore::userVersion(const std::string& store)
{
    if (!files::exists(store))
        return std::nullopt;
    try {
        // The connection lasts only for this statement, so `openForScanning` can remove the files
        // afterwards without holding them open itself.
        return Database(store, Database::Access::readOnly, busyMilliseconds).integer("PRAGMA user_version");
    } catch (const platform::DatabaseError&) {
        return std::nullopt;
    }
}

bool BackupScanStore::checkpoint()
{
    // The mutex is recursive, so a thread that has called `hold()` can still use this and the
    // other methods.
    const std::lock_guard guard(lock_);
    return database_.truncateLog();
}

void BackupScanStore::vacuum()
{
    const std::lock_guard guard(lock_);
    try {
        database_.execute("PRAGMA incremental_vacuum");
    } catch (const StoreError&) {
        // The free pages are used again, or given back another time.
    }
    // In write-ahead mode the shrinking is first recorded in the log; the file itself gets smaller
    // only when the log is checkpointed. The result is ignored, as the space can also be returned
    // later.
    database_.truncateLog();
}

// MARK: Notes

std::optional<std::string> BackupScanStore::metaValue(const std::string& key)
{
    const std::lock_guard guard(lock_);
    return database_.text("SELECT value FROM meta WHERE key = ?1", key);
}

void BackupScanStore::setMeta(const std::string& key, const std::string& value)
{
    const std::lock_guard guard(lock_);
    // One statement inserts or overwrites, so a key has a single row and there is no moment
    // without a value. `excluded` is the row that could not be inserted.
    database_
        .query("INSERT INTO meta(key, value) VALUES (?1, ?2) ON CONFLICT(key) DO UPDATE SET value = excluded.value")
        .with(key, value)
        .run();
}

void BackupScanStore::deleteMeta(const std::string& key)
{
    const std::lock_guard guard(lock_);
    // Deleting a key that isn't there changes nothing and is no error.
    database_.query("DELETE FROM meta WHERE key = ?1").with(key).run();
}

} // namespace corvane
