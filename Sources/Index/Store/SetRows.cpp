/*
 * Turns a change set record into a row of `change_sets` and back. Reading goes by position, so the
 * numbers in `record` must follow the order of `SetRows::columns`, while the insert has its own
 * list without the ID. Enum values are stored by their case names.
 */
#include "Sources/Index/Store/SetRows.h"

namespace corvane {

using platform::Query;

namespace {

std::optional<std::uint64_t> eventID(const Query& row, int column)
{
    // SQLite's integers are signed; the cast reads a negative one as an ID in the upper half of
    // the range, so -1 gives 2^64 - 1.
    return row.isNull(column) ? std::nullopt : std::optional(static_cast<std::uint64_t>(row.integer(column)));
}

} // namespace

ChangeSetRecord SetRows::record(const Query& row)
{
    // An unknown status becomes `failed`, so such a set doesn't pass for complete; a method has no
    // fallback and stays empty.
    return {
        .id = row.integer(0),
        .scope = row.string(1),
        .olderKey = row.integer(2),
        .newerKey = row.integer(3),
        .older = row.string(4),
        .newer = row.string(5),
        .newerDate = row.optionalTime(6),
        .lowerID = eventID(row, 7),
        .upperID = eventID(row, 8),
        .boundary = caseNamed<ChangeSetRecord::Boundary>(row.text(9)).value_or(ChangeSetRecord::Boundary::estimated),
        .method = caseNamed<ChangeSetRecord::Method>(row.text(10)),
        .status = caseNamed<ChangeSetRecord::Status>(row.text(11)).value_or(ChangeSetRecord::Status::failed),
        .rescan = caseNamed<ChangeSetRecord::Rescan>(row.text(12)).value_or(ChangeSetRecord::Rescan::none),
        .builtAt = row.optionalTime(13).value_or(platform::Time::distantPast()),
        .note = row.optionalText(14),
        .entryCount = row.integer(15),
    };
}

// `record.id` is ignored, and `entryCount` is stored as given, so the caller must have set it.
std::int64_t SetRows::insert(platform::Database& database, const ChangeSetRecord& record)
{
    const std::optional<std::string_view> method =
        record.method ? std::optional(caseName(*record.method)) : std::nullopt;
    database
        .query("INSERT INTO change_sets(scope, older_key, newer_key, older, newer, newer_date, lower_id, upper_id, "
               "boundary, method, status, rescan, built_at, note, entry_count) "
               "VALUES (?1, ?2, ?3, ?4, ?5, ?6, ?7, ?8, ?9, ?10, ?11, ?12, ?13, ?14, ?15)")
        .with(record.scope, record.olderKey, record.newerKey, record.older, record.newer, record.newerDate,
            record.lowerID, record.upperID, caseName(record.boundary), method, caseName(record.status),
            caseName(record.rescan), record.builtAt, record.note, record.entryCount)
        .run();
    return database.lastInsertedRow();
}

} // namespace corvane
