/*
 * Records checks with their samples, lists them and clears out old ones. A check's counts are kept
 * as one text such as "a=1,b=2", which encodedCounts writes and decodedCounts reads. Recording and
 * deleting span several statements and commit once at the end. countOldChecks and deleteOldChecks
 * share one selection, oldChecks, so that both follow the same rules.
 */
#include "Platform/Foundation/Text.h"
#include "Sources/Scan/ScanStoreWriting.h"

namespace corvane {

using platform::concat;
using platform::Query;

namespace {

// Names a running total of the pair checks that deleteOldChecks removed, which outlives their
// rows.
constexpr const char* deletedPairChecksKey = "deletedPairChecks";

/// "a=1,b=2"
std::string encodedCounts(const std::map<std::string, std::int64_t>& counts)
{
    std::vector<std::string> items;
    // Nothing is escaped, so a category has to be free of "," and "=". The map's order makes equal
    // counts give equal text.
    for (const auto& [category, count] : counts)
        items.push_back(concat(category, "=", count));
    return platform::join(items, ",");
}

std::map<std::string, std::int64_t> decodedCounts(std::string_view text)
{
    std::map<std::string, std::int64_t> counts;
    for (const std::string& item : platform::split(text, ',')) {
        // Leading "=" are passed over. For "a=1" the start is 0 and the end is 1, which leaves "1"
        // as the number. An item without a second part or with no number in it is dropped, and a
        // repeated category keeps its last count.
        const std::size_t start = std::min(item.find_first_not_of('='), item.size());
        const std::size_t end = item.find('=', start);
        std::int64_t count = 0;
        if (end != std::string::npos && platform::parseNumber(std::string_view(item).substr(end + 1), count))
            counts[item.substr(start, end - start)] = count;
    }
    return counts;
}

// Reads by position, so the numbers have to follow the column order of the query in `checks`. An
// unknown kind is read as pair, a missing time as the distant past.
BackupScanStore::Check readCheck(const Query& row)
{
    using Kind = BackupScanStore::Check::Kind;
    BackupScanStore::Check check;
    check.id = row.integer(0);
    check.kind = caseNamed<Kind>(row.text(1)).value_or(Kind::pair);
    check.scope = row.string(2);
    check.olderKey = row.integer(3);
    check.newerKey = row.integer(4);
    check.path = row.optionalText(5);
    check.checkedAt = row.optionalTime(6).value_or(platform::Time::distantPast());
    check.outcome = row.string(7);
    check.counts = decodedCounts(row.text(8));
    check.visited = row.integer(9);
    check.seconds = row.real(10);
    check.note = row.optionalText(11);
    check.orientation = row.optionalText(12);
    return check;
}

} // namespace

std::int64_t BackupScanStore::recordCheck(const Check& check, const std::vector<Sample>& samples)
{
    Writing writing(*this);
    database_
        .query("INSERT INTO checks(kind, scope, older_key, newer_key, path, checked_at, outcome, counts, visited, "
               "seconds, note, orientation) VALUES (?1, ?2, ?3, ?4, ?5, ?6, ?7, ?8, ?9, ?10, ?11, ?12)")
        .with(caseName(check.kind), check.scope, check.olderKey, check.newerKey, check.path, check.checkedAt,
            check.outcome, encodedCounts(check.counts), check.visited, check.seconds, check.note, check.orientation)
        .run();
    // Has to be read before the samples are inserted, as each of those inserts changes the last
    // inserted row.
    const std::int64_t id = database_.lastInsertedRow();
    Query insert =
        database_.query("INSERT INTO check_samples(check_id, category, path, detail) VALUES (?1, ?2, ?3, ?4)");
    for (const Sample& sample : samples) {
        insert.with(id, sample.category, sample.path, sample.detail).run();
        // The one prepared query has to be reset before it can take the next sample.
        insert.again();
    }
    writing.commit();
    return id;
}

std::vector<BackupScanStore::Check> BackupScanStore::checks(std::optional<Check::Kind> kind)
{
    const std::lock_guard guard(lock_);
    Query rows = database_.query("SELECT id, kind, scope, older_key, newer_key, path, checked_at, outcome, counts, "
                                 "visited, seconds, note, orientation FROM checks WHERE ?1 IS NULL OR kind = ?1 "
                                 "ORDER BY checked_at, id");
    // Without a kind this binds null, which makes the condition true for all rows, so one query
    // serves both cases.
    rows.bind(1, kind ? std::optional(caseName(*kind)) : std::nullopt);
    std::vector<Check> checks;
    while (rows.step())
        checks.push_back(readCheck(rows));
    return checks;
}

std::vector<BackupScanStore::Sample> BackupScanStore::samples(std::int64_t checkID)
{
    const std::lock_guard guard(lock_);
    // Row ids grow with each insert, so the samples come back in the order in which they were
    // recorded.
    Query rows = database_.query("SELECT category, path, detail FROM check_samples WHERE check_id = ?1 ORDER BY rowid");
    rows.with(checkID);
    std::vector<Sample> samples;
    while (rows.step())
        samples.push_back({rows.string(0), rows.string(1), rows.string(2)});
    return samples;
}

// MARK: Clean-up

BackupScanStore::OldChecks BackupScanStore::oldChecks(
    platform::Time cutoff, const std::set<std::int64_t>& live, std::int64_t keep)
{
    const std::lock_guard guard(lock_);
    // Newest first, so that the places in `keep` go to the latest checks.
    Query rows = database_.query("SELECT id, kind, older_key, newer_key, checked_at, outcome FROM checks "
                                 "ORDER BY checked_at DESC, id DESC");
    OldChecks old;
    std::int64_t kept = 0; // checks of pairs that did not fail
    while (rows.step()) {
        const bool isPairCheck = rows.text(1) == caseName(Check::Kind::pair);
        const std::string_view outcome = rows.text(5);
        if (isPairCheck && kept < keep) {
            // A failed check met on the way is kept without using up a place. With keep at 2 and
            // pair checks that went ok, failed, ok, ok from the newest on, the first three stay
            // and the fourth is judged by its age.
            kept += outcome != "failed";
            continue;
        }
        // A check without a time does not count as old and so stays.
        const bool isOld = !rows.isNull(4) && rows.time(4) < cutoff;
        const bool isLive = live.contains(rows.integer(2)) && live.contains(rows.integer(3));
        // Besides recent checks, those whose two backups both still exist in `live` and those that
        // found a mismatch stay, whatever their age.
        if (!isOld || isLive || outcome == "mismatch")
            continue;
        old.ids.push_back(rows.integer(0));
        old.pairChecks += isPairCheck;
    }
    return old;
}

std::int64_t BackupScanStore::countOldChecks(
    platform::Time cutoff, const std::set<std::int64_t>& live, std::int64_t keep)
{
    return static_cast<std::int64_t>(oldChecks(cutoff, live, keep).ids.size());
}

std::int64_t BackupScanStore::deleteOldChecks(
    platform::Time cutoff, const std::set<std::int64_t>& live, std::int64_t keep)
{
    Writing writing(*this);
    // Chosen within the same Writing that deletes them.
    const OldChecks old = oldChecks(cutoff, live, keep);
    for (const std::int64_t id : old.ids) {
        database_.query("DELETE FROM check_samples WHERE check_id = ?1").with(id).run();
        database_.query("DELETE FROM checks WHERE id = ?1").with(id).run();
    }
    if (old.pairChecks > 0) {
        std::int64_t deleted = 0;
        platform::parseNumber(metaValue(deletedPairChecksKey).value_or("0"), deleted);
        // A stored "5" and three more pair checks give "8"; a missing total starts from 0.
        setMeta(deletedPairChecksKey, concat(deleted + old.pairChecks));
    }
    writing.commit();
    return static_cast<std::int64_t>(old.ids.size());
}

} // namespace corvane
