/*
 * Opens the store file, gives reads a common transaction and collects paths that no entry uses.
 * Opening for writing configures the database, runs the migration and, if that dropped old
 * entries, tidies up; opening read-only does none of this and accepts just the current schema
 * version. Database errors are turned into ChangeIndexError by the handler given to the database.
 * A Reading holds the recursive mutex together with a transaction, so the methods called inside it
 * can lock again and all see one state.
 */
#include "Sources/Index/Store/ChangeIndexStore.h"

#include "Platform/Foundation/Files.h"
#include "Platform/Foundation/Log.h"
#include "Platform/Foundation/Paths.h"
#include "Platform/Foundation/Text.h"
#include "Sources/Index/Store/ChangeIndexWriting.h"
#include "Sources/Index/Store/IndexMigration.h"
#include "Sources/Index/Store/UnusedPaths.h"
#include "Sources/Journal/BackupExclusion.h"

#include <algorithm>
#include <chrono>
#include <thread>

namespace corvane {

using platform::Database;

// The header repeats the number because it only forward-declares IndexMigration; raising just one
// of the two stops the build.
static_assert(ChangeIndexStore::currentSchemaVersion == IndexMigration::currentVersion);

namespace {

constexpr const char* inMemoryPath = ":memory:";
constexpr const char* generationSQL = "SELECT value FROM index_meta WHERE key = 'paths_generation'";
const platform::Log logger("store");

[[noreturn]] void fail(int code, const std::string& message) { throw ChangeIndexError(code, message); }

Database openFile(const std::string& path, Database::Access access, int busyMilliseconds)
{
    // Keeps the error code but replaces the message with one that names the file.
    try {
        return Database(path, access, busyMilliseconds, fail);
    } catch (const ChangeIndexError& error) {
        fail(error.code(), "cannot open " + path);
    }
}

Database openForWriting(const std::string& path)
{
    // An in-memory index has no folder. Folders created here are open to their owner only.
    if (path != inMemoryPath)
        platform::files::createFolders(platform::paths::parent(path), 0700);
    return openFile(path, Database::Access::readWrite, 5000);
}

void pause(double seconds)
{
    if (seconds > 0)
        std::this_thread::sleep_for(std::chrono::duration<double>(seconds));
}

} // namespace

// MARK: Opening

ChangeIndexStore::ChangeIndexStore(const std::string& path, MigrationOptions options)
    : database_(openForWriting(path)), tree_(database_, "paths", generationSQL), search_(database_, tree_)
{
    // The migration writes through this connection, so the connection is configured first.
    database_.configureStore();
    IndexMigration migration(database_, tree_, options);
    migration.run();
    if (migration.dropOldEntries())
        tidyAfterConversion(migration, options.pause);
    if (path != inMemoryPath)
        BackupExclusion::excludeStore(path);
}

// The order of the members in the class matters: tree_ and search_ are built from database_, which
// must be declared before them.
ChangeIndexStore::ChangeIndexStore(const std::string& path, ReadOnly)
    : database_(openFile(path, Database::Access::readOnly, 1000)),
      tree_(database_, "paths", generationSQL),
      search_(database_, tree_)
{}

ChangeIndexStore::~ChangeIndexStore() = default;

/// The index is complete by now: what fails here is only said, and done by a later write or never.
void ChangeIndexStore::tidyAfterConversion(IndexMigration& migration, double seconds)
{
    // The two steps are caught separately, so that a stopped collection doesn't keep the vacuum
    // from being tried.
    try {
        collectUnusedPaths({.pause = seconds});
    } catch (const StoreError& error) {
        logger.notice("index v7: paths GC after the migration stopped: ", error.what());
    }
    try {
        migration.vacuum();
    } catch (const StoreError& error) {
        logger.notice("index v7: incremental vacuum after the migration stopped: ", error.what());
    }
    database_.truncateLog();
}

std::unique_ptr<ChangeIndexStore> ChangeIndexStore::inMemory()
{
    return std::make_unique<ChangeIndexStore>(inMemoryPath);
}

std::unique_ptr<ChangeIndexStore> ChangeIndexStore::openReadOnly(const std::string& path)
{
    using Reason = ReadOnlyOpenError::Reason;
    // Tested before opening, so that a missing file is reported with its own reason and not as a
    // failed open.
    if (!platform::files::exists(path))
        throw ReadOnlyOpenError(Reason::missing);
    std::unique_ptr<ChangeIndexStore> store(new ChangeIndexStore(path, ReadOnly()));
    const std::int64_t version = store->storedVersion();
    // Stands both for a missing schema table and for a table without a row for this component. It
    // must be tested before the comparison below, which would call it an older schema.
    if (version == 0)
        throw ReadOnlyOpenError(Reason::noIndex);
    if (version != currentSchemaVersion)
        throw ReadOnlyOpenError(version > currentSchemaVersion ? Reason::newerSchema : Reason::olderSchema, version);
    return store;
}

std::int64_t ChangeIndexStore::storedVersion()
{
    if (!database_.hasTable("index_schema"))
        return 0;
    return database_.integer("SELECT version FROM index_schema WHERE component = 'change_index'").value_or(0);
}

bool ChangeIndexStore::truncateWAL()
{
    const std::lock_guard guard(lock_);
    return database_.truncateLog();
}

// MARK: Reading

ChangeIndexStore::Reading::Reading(ChangeIndexStore& store) : lock_(store.lock_)
{
    // SQLite can't nest plain transactions, so an inner scope joins the one that is open. The
    // recursive mutex ensures that it is this thread's own.
    if (!store.database_.isInTransaction())
        transaction_.emplace(store.database_, platform::Transaction::Kind::deferred);
    store.tree_.checkGeneration();
}

ChangeIndexStore::Reading::~Reading()
{
    // An exception must not leave a destructor. The transaction is declared after the lock and so
    // destroyed before it, which keeps the mutex held until the transaction has ended.
    try {
        if (transaction_)
            transaction_->commit();
    } catch (const StoreError&) {
        // Nothing was written; the transaction's own end rolls it back.
    }
}

IndexSnapshot ChangeIndexStore::invariantsSnapshot()
{
    // Every read below locks again by itself; this outer scope is what makes them agree on one
    // state of the file.
    const Reading reading(*this);
    IndexSnapshot snapshot;
    for (ChangeSetRecord& set : allChangeSets())
        snapshot.sets[set.scope].push_back(std::move(set));
    for (auto& [scope, sets] : snapshot.sets)
        std::ranges::reverse(sets); // they came newest first
    snapshot.backups = checkedBackups();
    snapshot.readKeys = backupReadKeys();
    snapshot.listed = listedBackups();
    snapshot.tags = loadDestinationTags();
    return snapshot;
}

// MARK: Paths

std::int64_t ChangeIndexStore::collectUnusedPaths(const Collection& collection)
{
    using Moment = std::chrono::steady_clock;
    UnusedPaths unused(database_, tree_);
    // Takes the lock only for the look itself, and spares a write transaction when there is
    // nothing to collect.
    const auto hasCandidates = [&] {
        const std::lock_guard guard(lock_);
        return unused.hasCandidates();
    };
    std::int64_t removed = 0;
    for (bool goesOn = hasCandidates(); goesOn;) {
        // The time reported to the observer includes opening the transaction and committing it.
        const Moment::time_point start = Moment::now();
        {
            // The block ends the transaction before the observer and the pause, so other writers
            // get their turn. If the caller held the recursive mutex, it would stay locked through
            // the pauses.
            Writing writing(*this);
            removed += unused.collectRound(collection.batch, collection.budget);
            writing.commit();
        }
        if (collection.observer)
            collection.observer(std::chrono::duration<double>(Moment::now() - start).count());
        // Asked again after each round, as one round is bounded by batch and budget; no pause
        // follows the last.
        goesOn = hasCandidates();
        if (goesOn)
            pause(collection.pause);
    }
    return removed;
}

std::int64_t ChangeIndexStore::pathCount()
{
    const std::lock_guard guard(lock_);
    return database_.integer("SELECT count(*) FROM paths").value_or(0);
}

} // namespace corvane
