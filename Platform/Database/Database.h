#pragma once

#include "Platform/Foundation/TextHash.h"
#include "Platform/Foundation/Time.h"

#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <stdexcept>
#include <string>
#include <string_view>
#include <type_traits>
#include <unordered_map>
#include <vector>

struct sqlite3;
struct sqlite3_stmt;

namespace platform {

/// SQLite's error message and result code.
class DatabaseError : public std::runtime_error {
public:
    DatabaseError(int code, const std::string& message) : std::runtime_error(message), code_(code) {}

    int code() const { return code_; } // the primary result code
    bool isBusy() const;

private:
    int code_;
};

class Database;

/// One use of a prepared statement: bind, step through the rows, read their columns. The end of its scope resets the
/// statement, on every way out, so that no read transaction stays open behind it. Parameters count from 1, columns from
/// 0. Every failure throws `DatabaseError`.
class Query {
public:
    Query(Query&&) noexcept;
    Query& operator=(Query&&) = delete;
    ~Query();

    Query& bind(int parameter, std::int64_t value);
    Query& bind(int parameter, double value);
    /// Text is copied; an empty text is bound as text, never as NULL.
    Query& bind(int parameter, std::string_view value);
    Query& bind(int parameter, const char* value) { return bind(parameter, std::string_view(value)); }
    /// As seconds since 1970, like every stored time.
    Query& bind(int parameter, Time value) { return bind(parameter, value.seconds); }
    Query& bindNull(int parameter);
    /// The value of another query's current row, whatever its type.
    Query& bindValue(int parameter, const Query& row, int column);
    template <class Integer>
    requires(std::is_integral_v<Integer> || std::is_enum_v<Integer>) Query& bind(
        int parameter, Integer value) // unsigned 64-bit numbers by their bit pattern
    {
        return bind(parameter, static_cast<std::int64_t>(value));
    }
    template <class Value>
    Query& bind(int parameter, const std::optional<Value>& value)
    {
        return value ? bind(parameter, *value) : bindNull(parameter);
    }
    /// Binds parameters 1, 2, … in turn.
    template <class... Values>
    Query& with(const Values&... values)
    {
        [[maybe_unused]] int parameter = 0; // unused if there are no values
        (bind(++parameter, values), ...);
        return *this;
    }

    /// True on a row, false after the last one.
    bool step();
    /// Steps to the end, discarding any rows.
    void run();
    /// Resets the statement and clears its bindings, for reuse.
    Query& again();

    bool isNull(int column) const;
    std::int64_t integer(int column) const;
    double real(int column) const;
    /// The column's bytes, valid until the next step; "" for NULL.
    std::string_view text(int column) const;
    std::string string(int column) const { return std::string(text(column)); }
    std::optional<std::int64_t> optionalInteger(int column) const;
    std::optional<std::string> optionalText(int column) const;
    Time time(int column) const { return {real(column)}; }
    std::optional<Time> optionalTime(int column) const;

    sqlite3_stmt* handle() const { return statement_; }

private:
    friend class Database;
    Query(Database& database, std::string_view sql, sqlite3_stmt* statement);

    Database* database_;
    std::string_view sql_; // the cache's own copy
    sqlite3_stmt* statement_;
};

/// One connection to a SQLite file, with its prepared statements. Not thread-safe: the owner must serialise its use.
class Database {
public:
    /// The two `…Alone` turn off SQLite's connection mutex, which takes a quarter of the time of a long read. Strictly
    /// one thread at a time may use such a connection.
    enum class Access { readWrite, readWriteAlone, readOnly, readOnlyAlone };
    /// Throws a store's own subclass of `DatabaseError`, so that a failure names its store.
    using Failure = void (*)(int code, const std::string& message);

    /// Opens the file; `readWrite` creates it where it is missing. ":memory:" gives a private in-memory database.
    Database(const std::string& path, Access access, int busyMilliseconds, Failure failure = nullptr);
    ~Database();
    Database(const Database&) = delete;
    Database& operator=(const Database&) = delete;

    /// Runs the pragmas that a writable store begins with: incremental auto-vacuum, write-ahead log, normal
    /// synchronisation and a log of at most 8 MiB. Several processes may open a new file at once: while one of them has
    /// it, this tries again, for as long as the busy time-out.
    void configureStore();

    /// A query on the cached prepared statement for exactly this SQL text.
    Query query(std::string_view sql);
    /// Runs one or more statements that need no values.
    void execute(const std::string& sql);

    /// The first column of the first row, where there is one. `values` are the statement's parameters, in turn.
    template <class... Values>
    std::optional<std::int64_t> integer(std::string_view sql, const Values&... values)
    {
        Query rows = query(sql);
        rows.with(values...);
        return rows.step() ? rows.optionalInteger(0) : std::nullopt;
    }
    template <class... Values>
    std::optional<std::string> text(std::string_view sql, const Values&... values)
    {
        Query rows = query(sql);
        rows.with(values...);
        return rows.step() ? rows.optionalText(0) : std::nullopt;
    }

    bool hasTable(std::string_view name);

    /// Checkpoints and truncates the write-ahead log. It never waits: false while another connection still needs the
    /// log, on a read-only connection and on any failure.
    bool truncateLog() noexcept;

    std::int64_t lastInsertedRow() const;
    std::int64_t changes() const;
    std::int64_t totalChanges() const;
    bool isInTransaction() const;

    /// Called after every rollback, so that what was cached inside the transaction can be dropped.
    void onRollback(std::function<void()> action) { rollbackActions_.push_back(std::move(action)); }

    /// Finalises the cached statements, as needed before VACUUM or ALTER.
    void forgetStatements();

    sqlite3* handle() const { return handle_; }
    [[noreturn]] void fail() const; // with the connection's last error
    [[noreturn]] void fail(int code, const std::string& message) const;

private:
    friend class Query;
    friend class Transaction;

    sqlite3_stmt* prepare(std::string_view sql) const;
    void giveBack(std::string_view sql, sqlite3_stmt* statement) noexcept;
    void rolledBack();

    sqlite3* handle_ = nullptr;
    int busyMilliseconds_;
    Failure failure_;
    std::unordered_map<std::string, std::vector<sqlite3_stmt*>, TextHash, std::equal_to<>> idle_;
    std::vector<std::function<void()>> rollbackActions_;
};

/// A scoped transaction, rolled back unless it is committed.
class Transaction {
public:
    enum class Kind { deferred, immediate };

    explicit Transaction(Database& database, Kind kind = Kind::immediate);
    ~Transaction();
    Transaction(const Transaction&) = delete;
    Transaction& operator=(const Transaction&) = delete;

    void commit();
    void rollBack() noexcept;

private:
    Database* database_; // null once it has ended
};

/// A scoped read transaction: every read sees the same snapshot of the file, whatever other connections write.
class ReadTransaction {
public:
    explicit ReadTransaction(Database& database);
    ~ReadTransaction();
    ReadTransaction(const ReadTransaction&) = delete;
    ReadTransaction& operator=(const ReadTransaction&) = delete;

private:
    Database& database_;
};

} // namespace platform
