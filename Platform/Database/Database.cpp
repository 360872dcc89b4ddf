/*
 * Wraps one SQLite connection, keeps its prepared statements for reuse and turns failed calls into
 * exceptions. query() lends out an idle statement for the same SQL text or prepares one; the Query
 * binds and steps it, and its destructor puts it back through giveBack(), so a Query must end
 * before its Database. Such errors pass through fail(), which lets the store throw its own type
 * first. Transaction begins and commits through queries, but rolls back by a direct call that does
 * not throw, and then runs the actions registered for a rollback.
 */
#include "Platform/Database/Database.h"

#include <chrono>
#include <sqlite3.h>
#include <thread>

namespace platform {

// Codes that SQLite reports are cut to their low byte before they get here, so extended ones count
// as well: SQLITE_BUSY_SNAPSHOT is 517, and 517 & 0xFF = 5 = SQLITE_BUSY.
bool DatabaseError::isBusy() const { return code_ == SQLITE_BUSY; }

// MARK: Query

Query::Query(Database& database, std::string_view sql, sqlite3_stmt* statement)
    : database_(&database), sql_(sql), statement_(statement)
{}

Query::Query(Query&& other) noexcept : database_(other.database_), sql_(other.sql_), statement_(other.statement_)
{
    // The moved-from Query must not give the same statement back a second time.
    other.statement_ = nullptr;
}

Query::~Query()
{
    if (statement_)
        database_->giveBack(sql_, statement_);
}

Query& Query::bind(int parameter, std::int64_t value)
{
    if (sqlite3_bind_int64(statement_, parameter, value) != SQLITE_OK)
        database_->fail();
    return *this;
}

Query& Query::bind(int parameter, double value)
{
    if (sqlite3_bind_double(statement_, parameter, value) != SQLITE_OK)
        database_->fail();
    return *this;
}

Query& Query::bind(int parameter, std::string_view value)
{
    // A default-made string_view has a null pointer, which SQLite would bind as NULL.
    const char* bytes = value.data() ? value.data() : "";
    if (sqlite3_bind_text64(statement_, parameter, bytes, value.size(), SQLITE_TRANSIENT, SQLITE_UTF8) != SQLITE_OK)
        database_->fail();
    return *this;
}

Query& Query::bindNull(int parameter)
{
    if (sqlite3_bind_null(statement_, parameter) != SQLITE_OK)
        database_->fail();
    return *this;
}

Query& Query::bindValue(int parameter, const Query& row, int column)
{
    if (sqlite3_bind_value(statement_, parameter, sqlite3_column_value(row.statement_, column)) != SQLITE_OK)
        database_->fail();
    return *this;
}

bool Query::step()
{
    switch (sqlite3_step(statement_)) {
    case SQLITE_ROW: return true;
    case SQLITE_DONE: return false;
    default: database_->fail();
    }
}

void Query::run()
{
    while (step()) {
    }
}

Query& Query::again()
{
    sqlite3_reset(statement_);
    // A reset alone keeps the old values bound, and a parameter left out next time would reuse
    // them.
    sqlite3_clear_bindings(statement_);
    return *this;
}

bool Query::isNull(int column) const { return sqlite3_column_type(statement_, column) == SQLITE_NULL; }
std::int64_t Query::integer(int column) const { return sqlite3_column_int64(statement_, column); }
double Query::real(int column) const { return sqlite3_column_double(statement_, column); }

std::string_view Query::text(int column) const
{
    // Fetched before the byte count: the call may convert the value, such as the integer 42 to
    // "42", and the count must be that of the text.
    const auto* bytes = reinterpret_cast<const char*>(sqlite3_column_text(statement_, column));
    return bytes ? std::string_view(bytes, static_cast<std::size_t>(sqlite3_column_bytes(statement_, column)))
                 : std::string_view();
}

std::optional<std::int64_t> Query::optionalInteger(int column) const
{
    return isNull(column) ? std::nullopt : std::optional(integer(column));
}

std::optional<Time> Query::optionalTime(int column) const
{
    return isNull(column) ? std::nullopt : std::optional(time(column));
}

std::optional<std::string> Query::optionalText(int column) const
{
    return isNull(column) ? std::nullopt : std::optional(string(column));
}

// MARK: Database

Database::Database(const std::string& path, Access access, int busyMilliseconds, Failure failure)
    : busyMilliseconds_(busyMilliseconds), failure_(failure)
{
    const bool writes = access == Access::readWrite || access == Access::readWriteAlone;
    const bool isAlone = access == Access::readWriteAlone || access == Access::readOnlyAlone;
    const int flags = (isAlone ? SQLITE_OPEN_NOMUTEX : SQLITE_OPEN_FULLMUTEX) |
                      (writes ? SQLITE_OPEN_READWRITE | SQLITE_OPEN_CREATE : SQLITE_OPEN_READONLY);
    const int result = sqlite3_open_v2(path.c_str(), &handle_, flags, nullptr);
    if (result != SQLITE_OK) {
        const std::string message = handle_ ? sqlite3_errmsg(handle_) : sqlite3_errstr(result);
        // The message is copied first, as it belongs to the handle. The destructor does not run
        // when a constructor throws, so the handle is closed here.
        sqlite3_close_v2(handle_);
        fail(result & 0xFF, message);
    }
    // Where opening for writing fails, be it for a moment, SQLite falls back to reading and says nothing.
    if (writes && sqlite3_db_readonly(handle_, "main") == 1) {
        sqlite3_close_v2(handle_);
        fail(SQLITE_READONLY, sqlite3_errstr(SQLITE_READONLY));
    }
    sqlite3_busy_timeout(handle_, busyMilliseconds);
}

Database::~Database()
{
    // Statements that are still open would keep the connection alive behind sqlite3_close_v2().
    forgetStatements();
    sqlite3_close_v2(handle_);
}

void Database::configureStore()
{
    using Moment = std::chrono::steady_clock;
    const auto deadline = Moment::now() + std::chrono::milliseconds(busyMilliseconds_);
    // SQLite's own time-out does not cover the switch to the write-ahead log.
    while (true) {
        try {
            if (integer("PRAGMA auto_vacuum") != 2) // setting it writes to the file, also where it is set
                execute("PRAGMA auto_vacuum = INCREMENTAL");
            execute("PRAGMA journal_mode = WAL; PRAGMA synchronous = NORMAL; PRAGMA journal_size_limit = 8388608");
            return;
        } catch (const DatabaseError& error) {
            // A busy time-out of 0 gives one attempt. The deadline is looked at only after a
            // failure, and an attempt may itself wait, so the whole can take longer than the
            // time-out.
            if (!error.isBusy() || Moment::now() >= deadline)
                throw;
        }
        std::this_thread::sleep_for(std::chrono::milliseconds(10));
    }
}

Query Database::query(std::string_view sql)
{
    auto kept = idle_.find(sql);
    if (kept == idle_.end())
        kept = idle_.emplace(std::string(sql), std::vector<sqlite3_stmt*>()).first;
    // Empty for a new text, and also while earlier queries on it are still alive: each of them has
    // a statement to itself. The Query refers to the map's key, which stays in place when the map
    // grows.
    if (kept->second.empty())
        return Query(*this, kept->first, prepare(sql));
    sqlite3_stmt* statement = kept->second.back();
    kept->second.pop_back();
    return Query(*this, kept->first, statement);
}

sqlite3_stmt* Database::prepare(std::string_view sql) const
{
    sqlite3_stmt* statement = nullptr;
    const int length = static_cast<int>(sql.size());
    if (sqlite3_prepare_v3(handle_, sql.data(), length, SQLITE_PREPARE_PERSISTENT, &statement, nullptr) != SQLITE_OK)
        fail();
    // SQLite reports success without a statement for a text of only spaces or comments.
    if (!statement)
        fail(SQLITE_MISUSE, "empty statement");
    return statement;
}

void Database::giveBack(std::string_view sql, sqlite3_stmt* statement) noexcept
{
    sqlite3_reset(statement);
    sqlite3_clear_bindings(statement);
    idle_.find(sql)->second.push_back(statement);
}

void Database::execute(const std::string& sql)
{
    if (sqlite3_exec(handle_, sql.c_str(), nullptr, nullptr, nullptr) != SQLITE_OK)
        fail();
}

bool Database::hasTable(std::string_view name)
{
    return query("SELECT 1 FROM sqlite_master WHERE type = 'table' AND name = ?1").with(name).step();
}

bool Database::truncateLog() noexcept
{
    if (sqlite3_db_readonly(handle_, "main") != 0)
        return false;
    int logged = 0;
    int copied = 0;
    // The passive checkpoint copies what it can without waiting. With 120 frames logged and 80
    // copied, the rest is still to be moved and the log has to stay; logged is -1 where there is
    // no write-ahead log.
    if (sqlite3_wal_checkpoint_v2(handle_, nullptr, SQLITE_CHECKPOINT_PASSIVE, &logged, &copied) != SQLITE_OK ||
        logged < 0 || logged != copied)
        return false;
    // Off for this one call, so that it fails at once instead of waiting for other connections;
    // the time-out is restored on either result.
    sqlite3_busy_timeout(handle_, 0);
    const int result = sqlite3_wal_checkpoint_v2(handle_, nullptr, SQLITE_CHECKPOINT_TRUNCATE, nullptr, nullptr);
    sqlite3_busy_timeout(handle_, busyMilliseconds_);
    return result == SQLITE_OK;
}

std::int64_t Database::lastInsertedRow() const { return sqlite3_last_insert_rowid(handle_); }
std::int64_t Database::changes() const { return sqlite3_changes64(handle_); }
std::int64_t Database::totalChanges() const { return sqlite3_total_changes64(handle_); }
bool Database::isInTransaction() const { return !sqlite3_get_autocommit(handle_); }

void Database::forgetStatements()
{
    for (auto& [sql, statements] : idle_) {
        for (sqlite3_stmt* statement : statements)
            sqlite3_finalize(statement);
        // The keys stay, since a Query still alive refers to its key and giveBack() looks it up.
        statements.clear();
    }
}

void Database::fail() const { fail(sqlite3_errcode(handle_) & 0xFF, sqlite3_errmsg(handle_)); }

void Database::fail(int code, const std::string& message) const
{
    if (failure_)
        failure_(code, message);
    throw DatabaseError(code, message);
}

void Database::rolledBack()
{
    // An action must not throw: rollBack() is noexcept, so an exception would end the program.
    for (const auto& action : rollbackActions_)
        action();
}

// MARK: Transaction

Transaction::Transaction(Database& database, Kind kind) : database_(&database)
{
    // IMMEDIATE takes the write lock here, so a busy file shows before any work is done.
    database.query(kind == Kind::immediate ? "BEGIN IMMEDIATE" : "BEGIN").run();
}

Transaction::~Transaction() { rollBack(); }

void Transaction::commit()
{
    database_->query("COMMIT").run();
    // Cleared only after COMMIT has succeeded; if it throws, the destructor still rolls back.
    database_ = nullptr;
}

void Transaction::rollBack() noexcept
{
    if (!database_)
        return;
    // SQLite may have rolled back by itself, after a full disk for one; that is no second failure.
    if (database_->isInTransaction())
        sqlite3_exec(database_->handle(), "ROLLBACK", nullptr, nullptr, nullptr);
    database_->rolledBack();
    database_ = nullptr;
}

// A plain BEGIN takes no snapshot yet; the first read does.
ReadTransaction::ReadTransaction(Database& database) : database_(database) { database.query("BEGIN").run(); }

ReadTransaction::~ReadTransaction()
{
    // Nothing was written, so both ways out are the same; `Transaction`'s rollback would drop its owner's caches.
    if (database_.isInTransaction())
        sqlite3_exec(database_.handle(), "ROLLBACK", nullptr, nullptr, nullptr);
}

} // namespace platform
