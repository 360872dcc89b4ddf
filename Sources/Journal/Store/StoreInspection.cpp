/*
 * Gathers the key figures of a store file over a read-only connection of its own. Each figure or
 * group of figures has its own query through `readRows`, which swallows database errors, so a
 * missing or damaged table costs only the fields that it feeds. The inspection as a whole is
 * absent only if the file doesn't exist or can't be opened.
 */
#include "Sources/Journal/Store/StoreInspection.h"

#include "Platform/Database/Database.h"
#include "Platform/Foundation/Files.h"
#include "Platform/Foundation/Text.h"
#include "Sources/Journal/Store/JournalMeta.h"

namespace corvane {

using platform::Database;
using platform::Query;

namespace {

/// Calls `row` for each row, as far as they can be read.
template <class Row>
void readRows(Database& database, const std::string& sql, Row row)
{
    // Rows that were passed on before an error stay with the caller: if the fourth row fails, the
    // first three count.
    try {
        Query rows = database.query(sql);
        while (rows.step())
            row(rows);
    } catch (const platform::DatabaseError&) {
        // The store has no such table, or it is damaged: what is left out says so.
    }
}

std::optional<std::int64_t> count(Database& database, const char* table)
{
    // Stays absent if the query fails, while an empty table gives 0. The table name is joined into
    // the text because SQL can't bind names as parameters.
    std::optional<std::int64_t> count;
    readRows(database, platform::concat("SELECT count(*) FROM ", table),
        [&count](const Query& row) { count = row.integer(0); });
    return count;
}

void readMeta(Database& database, StoreInspection& summary)
{
    std::map<std::string, std::string> meta;
    readRows(database, "SELECT key, value FROM meta", [&meta](const Query& row) {
        // A row with a null key or value is treated as if the key were missing.
        if (!row.isNull(0) && !row.isNull(1))
            meta.insert_or_assign(row.string(0), row.string(1));
    });
    const auto value = [&meta](const char* key) {
        const auto found = meta.find(key);
        return found == meta.end() ? std::nullopt : std::optional(found->second);
    };
    summary.journalSchema = JournalMeta::number(value("journal_schema"));
    summary.lastEventID = JournalMeta::eventID(value(JournalMeta::lastEventIDKey));
    summary.storeUUID = value(JournalMeta::storeUUIDKey);
    summary.pendingGaps = value(JournalMeta::gapsKey);
    double seconds = 0;
    // Set only if the text parses; otherwise the initial 0 would pass for a real time.
    if (platform::parseNumber(value(JournalMeta::lastPruneKey).value_or(""), seconds))
        summary.lastPruneAt = platform::Time{seconds};
}

} // namespace

// The handler belongs to the whole function body, so it also catches what the constructor of
// `Database` throws.
std::optional<StoreInspection> StoreInspection::inspect(const std::string& store)
try {
    if (!platform::files::exists(store))
        return std::nullopt;
    Database database(store, Database::Access::readOnly, 1'000);
    StoreInspection summary;
    readMeta(database, summary);
    readRows(database, "SELECT version FROM index_schema WHERE component = 'change_index'",
        [&summary](const Query& row) { summary.indexSchema = row.integer(0); });
    summary.events = count(database, "events");
    summary.coverageRows = count(database, "coverage");
    summary.samples = count(database, "boundary_samples");
    readRows(database, "SELECT scope, from_id, to_id, store_uuid FROM coverage ORDER BY scope, from_id",
        [&summary](const Query& row) {
            // SQLite's integers are signed, so the cast restores IDs from the upper half of the
            // unsigned range: a stored -1 becomes 18446744073709551615.
            summary.coverage.push_back({row.string(0), static_cast<std::uint64_t>(row.integer(1)),
                static_cast<std::uint64_t>(row.integer(2)), row.optionalText(3)});
        });
    // Sets whose status is null are counted under "?".
    readRows(database, "SELECT scope, status, count(*) FROM change_sets GROUP BY scope, status",
        [&summary](
            const Query& row) { summary.sets[row.string(0)][row.optionalText(1).value_or("?")] = row.integer(2); });
    return summary;
} catch (const platform::DatabaseError&) {
    return std::nullopt; // can't be opened
}

} // namespace corvane
