/*
 * Switches an older store file to incremental auto-vacuum by rewriting it once. The whole attempt
 * runs under the store's mutex: it looks at the current mode, then at whether an earlier failure
 * still holds it off, then at the free space, and only then rewrites the file. A skipped attempt
 * is remembered both in the `meta` table and in the object, and its age decides when the next one
 * may run.
 */
#include "Platform/Foundation/Text.h"
#include "Sources/Journal/Store/JournalMeta.h"
#include "Sources/Journal/Store/JournalStore.h"

#include <chrono>
#include <filesystem>
#include <sqlite3.h>

namespace corvane {

using platform::concat;
using platform::Database;
using platform::Time;

namespace {

constexpr const char* attemptTimeKey = "incremental_vacuum_attempt_at";
constexpr const char* attemptReasonKey = "incremental_vacuum_attempt_reason";

// SQLite answers 2 for incremental mode. 0 (none) and 1 (full) count as off, and so does a query
// that fails.
bool isOn(Database& database)
{
    try {
        return database.integer("PRAGMA auto_vacuum") == 2;
    } catch (const JournalStore::StoreError&) {
        return false;
    }
}

/// What the user can still store on the volume of `path`.
std::optional<std::int64_t> volumeCapacity(const std::string& path)
{
    // Taking an error code keeps this from throwing. An unknown capacity doesn't stop `convert`,
    // which then goes ahead without the space check.
    std::error_code error;
    const std::filesystem::space_info space = std::filesystem::space(path, error);
    return error ? std::nullopt : std::optional(static_cast<std::int64_t>(space.available));
}

std::optional<vacuum::NotDue> recordedAttempt(const JournalStore::Guard& guard)
{
    const auto seconds = JournalMeta::number(JournalStore::metaValue(guard, attemptTimeKey));
    if (!seconds)
        return std::nullopt;
    return vacuum::NotDue{
        {static_cast<double>(*seconds)}, JournalStore::metaValue(guard, attemptReasonKey).value_or("?")};
}

/// How long the connection waits for others, for as long as this lives.
class Patience {
public:
    Patience(Database& database, int milliseconds) : database_(database)
    {
        sqlite3_busy_timeout(database_.handle(), milliseconds);
    }
    ~Patience() { sqlite3_busy_timeout(database_.handle(), usual); }

private:
    static constexpr int usual = 5'000;
    Database& database_;
};

IncrementalVacuumMigration convert(
    Database& database, const std::string& path, const JournalStore::VacuumMigrationOptions& options)
{
    constexpr std::int64_t megabyte = 1'000'000;
    const auto fileSize = [&database] {
        return database.integer("PRAGMA page_size").value_or(0) * database.integer("PRAGMA page_count").value_or(0);
    };
    try {
        const std::int64_t bytesBefore = fileSize();
        const auto capacity = options.freeCapacity ? options.freeCapacity(path) : volumeCapacity(path);
        // A file of 300 MB needs 600 MB: with 500 MB free it is skipped, with 600 MB it is
        // converted.
        if (capacity && *capacity < 2 * bytesBefore)
            return vacuum::Skipped{concat(*capacity / megabyte,
                " MB free on the volume, the one-time VACUUM needs about ", 2 * bytesBefore / megabyte, " MB")};

        const auto start = std::chrono::steady_clock::now();
        // In a file that already has tables, the new mode takes effect only through the VACUUM
        // after it, so the order matters.
        database.execute("PRAGMA auto_vacuum = INCREMENTAL; VACUUM");
        const std::chrono::duration<double> duration = std::chrono::steady_clock::now() - start;
        database.truncateLog();
        if (isOn(database))
            return vacuum::Converted{duration.count(), bytesBefore, fileSize()};
        return vacuum::Skipped{"auto_vacuum is still off after the VACUUM"};
    } catch (const JournalStore::StoreError& error) {
        return vacuum::Skipped{error.what()};
    }
}

} // namespace

bool JournalStore::isIncrementalVacuum()
{
    const Guard guard = lock();
    return isOn(database_);
}

IncrementalVacuumMigration JournalStore::migrateToIncrementalVacuum(
    const std::string& path, Time now, const VacuumMigrationOptions& options)
{
    const Guard guard = lock();
    if (isOn(database_))
        return vacuum::AlreadyOn();
    // Declared after the guard, so that the usual timeout is back before the mutex is released.
    const Patience patience(database_, options.busyMilliseconds);
    if (options.retryInterval > 0) {
        std::optional<vacuum::NotDue> last = recordedAttempt(guard);
        if (skippedVacuum_ && (!last || last->lastAttempt < skippedVacuum_->lastAttempt))
            last = skippedVacuum_;
        // After an attempt at second 1,000,000 with an interval of 86,400, calls up to 1,086,399
        // get the old result and 1,086,400 tries again. An attempt that lies in the future, as
        // after the clock was set back, holds nothing off.
        if (last && last->lastAttempt <= now && now - last->lastAttempt < options.retryInterval)
            return *last;
    }
    IncrementalVacuumMigration outcome = convert(database_, path, options);
    if (const auto* skipped = std::get_if<vacuum::Skipped>(&outcome)) {
        // Kept in the object first, because the writes below can fail for the same reason as the
        // conversion.
        skippedVacuum_ = {now, skipped->reason};
        try {
            setMetaValue(guard, attemptTimeKey, concat(static_cast<std::int64_t>(now.seconds)));
            setMetaValue(guard, attemptReasonKey, skipped->reason);
        } catch (const StoreError&) {
            // This process knows it all the same.
        }
    }
    return outcome;
}

} // namespace corvane
