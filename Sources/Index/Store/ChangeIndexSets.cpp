/*
 * Reads, replaces, annotates and deletes change sets, of which a scope has one for each newer
 * backup. Whole sets are removed and inserted again in one write transaction. Large sets come in
 * batches instead: saveScanSet inserts a pending row and returns its ID, appendEntries adds
 * entries under that ID, and finishScanSet sets the final status, note and count. Between these
 * calls no transaction is open, so the pending status together with the note SetNotes::beingSaved
 * marks the row as still belonging to the scan, and both later steps check it.
 */
#include "Sources/Index/Store/ChangeIndexStore.h"

#include "Platform/Foundation/Text.h"
#include "Sources/Index/SetNotes.h"
#include "Sources/Index/Store/ChangeIndexWriting.h"
#include "Sources/Index/Store/SetRows.h"
#include "Sources/Index/Store/SetWriter.h"

#include <algorithm>
#include <sqlite3.h>

namespace corvane {

using platform::concat;
using platform::Query;

// MARK: Reading

void ChangeIndexStore::readSetsInto(std::vector<ChangeSetRecord>& sets, const std::string& scope)
{
    // Fills the caller's vector row by row, so that changeSets still has the rows read before a
    // failure; checkedChangeSets drops them and throws.
    const std::lock_guard guard(lock_);
    Query rows = database_.query(
        concat("SELECT ", SetRows::columns, " FROM change_sets s WHERE s.scope = ?1 ORDER BY s.newer_key"));
    for (rows.with(scope); rows.step();)
        sets.push_back(SetRows::record(rows));
}

std::vector<ChangeSetRecord> ChangeIndexStore::changeSets(const std::string& scope)
{
    std::vector<ChangeSetRecord> sets;
    try {
        readSetsInto(sets, scope);
    } catch (const StoreError&) {
        // What was read is shown.
    }
    return sets;
}

std::vector<ChangeSetRecord> ChangeIndexStore::checkedChangeSets(const std::string& scope)
{
    std::vector<ChangeSetRecord> sets;
    readSetsInto(sets, scope);
    return sets;
}

std::vector<ChangeSetRecord> ChangeIndexStore::allChangeSets()
{
    const std::lock_guard guard(lock_);
    std::vector<ChangeSetRecord> sets;
    Query rows =
        database_.query(concat("SELECT ", SetRows::columns, " FROM change_sets s ORDER BY s.newer_key DESC, s.scope"));
    while (rows.step())
        sets.push_back(SetRows::record(rows));
    return sets;
}

std::vector<std::string> ChangeIndexStore::scopes()
{
    try {
        return checkedScopes();
    } catch (const StoreError&) {
        // No scopes and a failed read look the same here; checkedScopes tells them apart.
        return {};
    }
}

std::vector<std::string> ChangeIndexStore::checkedScopes()
{
    const std::lock_guard guard(lock_);
    std::vector<std::string> scopes;
    Query rows = database_.query("SELECT DISTINCT scope FROM change_sets ORDER BY scope");
    while (rows.step())
        scopes.push_back(rows.string(0));
    return scopes;
}

std::optional<ChangeSetRecord> ChangeIndexStore::changeSetByNewerKey(const std::string& scope, std::int64_t newerKey)
{
    const std::lock_guard guard(lock_);
    try {
        Query row = database_.query(
            concat("SELECT ", SetRows::columns, " FROM change_sets s WHERE s.scope = ?1 AND s.newer_key = ?2"));
        return row.with(scope, newerKey).step() ? std::optional(SetRows::record(row)) : std::nullopt;
    } catch (const StoreError&) {
        // A failed read looks like a missing set.
        return std::nullopt;
    }
}

std::optional<ChangeSetRecord> ChangeIndexStore::changeSetByNewerName(
    const std::string& scope, const std::string& newer)
{
    // Names are compared in memory, in the order of the newer keys, so if two sets share a name,
    // the one with the lowest key is found.
    const std::vector<ChangeSetRecord> sets = changeSets(scope);
    const auto found = std::ranges::find(sets, newer, &ChangeSetRecord::newer);
    return found == sets.end() ? std::nullopt : std::optional(*found);
}

std::pair<std::set<std::int64_t>, std::optional<std::int64_t>> ChangeIndexStore::setEndKeys()
{
    const std::lock_guard guard(lock_);
    std::pair<std::set<std::int64_t>, std::optional<std::int64_t>> ends;
    // Both ends of each set go into the key set, but only newer keys count for the maximum. Sets
    // 10 to 20 and 20 to 30 give the keys 10, 20, 30 and the maximum 30; an empty table gives no
    // keys and no maximum.
    for (Query rows = database_.query("SELECT older_key, newer_key FROM change_sets"); rows.step();) {
        ends.first.insert({rows.integer(0), rows.integer(1)});
        ends.second = std::max(ends.second.value_or(rows.integer(1)), rows.integer(1));
    }
    return ends;
}

// MARK: Whole sets

ChangeSetRecord ChangeIndexStore::replaceSet(const ChangeSetRecord& record, const std::vector<ChangeEntry>& entries)
{
    // Declared before the Writing and therefore destroyed after it, when the transaction is over
    // and its lock released. Collecting unused paths must not run under the store's lock, so this
    // order matters here and in the methods below.
    const CollectionAfterwards collection(*this);
    Writing writing(*this);
    SetWriter writer(database_, tree_);
    // Removing and inserting share one transaction, so no reader finds the scope without its set,
    // and a failed insert leaves the old one in place.
    writer.remove(record.scope, record.newerKey);
    ChangeSetRecord stored = writer.insert(record, entries);
    writing.commit();
    return stored;
}

std::optional<ChangeSetRecord> ChangeIndexStore::replaceSetUnlessComplete(
    const ChangeSetRecord& record, const std::vector<ChangeEntry>& entries)
{
    const CollectionAfterwards collection(*this);
    Writing writing(*this);
    std::optional<ChangeSetRecord> stored;
    // Checked inside the write transaction, so that no other writer can complete the set between
    // this look and the replacement.
    if (!hasCompleteSet(writing, record.scope, record.newerKey)) {
        SetWriter writer(database_, tree_);
        writer.remove(record.scope, record.newerKey);
        stored = writer.insert(record, entries);
    }
    writing.commit();
    return stored;
}

std::vector<ChangeSetRecord> ChangeIndexStore::writeSet(
    const std::string& scope, std::int64_t newerKey, const std::vector<SetWithEntries>& parts)
{
    // Lets tests fail at a chosen point. For two parts the positions are -1 after the removal, 0
    // and 1 after the parts, and 2 before the commit; a throw at any of them leaves the
    // transaction uncommitted.
    const auto fault = [this](std::int64_t position) {
        if (faults.replaceSet)
            faults.replaceSet(position);
    };
    const CollectionAfterwards collection(*this);
    Writing writing(*this);
    SetWriter writer(database_, tree_);
    writer.remove(scope, newerKey);
    fault(-1);
    std::vector<ChangeSetRecord> stored;
    for (const auto& [record, entries] : parts) {
        // A part may have another newer key than the one removed above, and then the set stored
        // for that key has to go as well.
        writer.remove(record.scope, record.newerKey);
        stored.push_back(writer.insert(record, entries));
        fault(static_cast<std::int64_t>(stored.size()) - 1);
    }
    fault(static_cast<std::int64_t>(parts.size()));
    writing.commit();
    return stored;
}

// MARK: Sets whose entries come in batches

bool ChangeIndexStore::hasCompleteSet(const Writing&, const std::string& scope, std::int64_t newerKey)
{
    // The unnamed Writing parameter makes callers show that they are inside a write transaction,
    // without which the answer could be outdated before they act on it.
    return database_.query("SELECT 1 FROM change_sets WHERE scope = ?1 AND newer_key = ?2 AND status = 'complete'")
        .with(scope, newerKey)
        .step();
}

std::optional<std::int64_t> ChangeIndexStore::saveScanSet(const ChangeSetRecord& record)
{
    const CollectionAfterwards collection(*this);
    Writing writing(*this);
    // A backup is covered by a complete set that ends at it or spans it. A complete set from 10 to
    // 30 covers 20 and 30 but not 10, because the older end is compared strictly.
    const bool isCovered =
        hasCompleteSet(writing, record.scope, record.newerKey) ||
        database_
            .query("SELECT 1 FROM change_sets "
                   "WHERE scope = ?1 AND newer_key > ?2 AND older_key < ?2 AND status = 'complete' LIMIT 1")
            .with(record.scope, record.newerKey)
            .step();
    std::optional<std::int64_t> id;
    if (!isCovered) {
        SetWriter(database_, tree_).remove(record.scope, record.newerKey);
        // The caller's status, note and count are held back until finishScanSet; until then the
        // row must carry the two marks that the later steps look for.
        ChangeSetRecord pending = record;
        pending.status = ChangeSetRecord::Status::pending;
        pending.note = SetNotes::beingSaved;
        pending.entryCount = 0;
        id = SetRows::insert(database_, pending);
    }
    writing.commit();
    return id;
}

void ChangeIndexStore::appendEntries(const std::vector<ChangeEntry>& entries, std::int64_t setID)
{
    // An empty batch returns before the check below, so it doesn't tell whether the set has been
    // replaced.
    if (entries.empty())
        return;
    Writing writing(*this);
    // The ID of a replaced set may have been given out again.
    const bool isBeingSaved =
        database_.query("SELECT 1 FROM change_sets WHERE id = ?1 AND status = 'pending' AND note = ?2")
            .with(setID, SetNotes::beingSaved)
            .step();
    if (!isBeingSaved)
        throw StoreError(SQLITE_CONSTRAINT, concat("change set ", setID, " is not being saved any more"));
    SetWriter(database_, tree_).insertEntries(entries, setID);
    writing.commit();
}

bool ChangeIndexStore::finishScanSet(std::int64_t setID, const ChangeSetRecord& record)
{
    Writing writing(*this);
    // The entry count is taken from the stored rows, not from the record. The WHERE clause sees
    // the status and note from before the update, so a row that is no longer being saved is left
    // alone.
    database_
        .query("UPDATE change_sets SET status = ?2, note = ?3, rescan = ?4, built_at = ?5, "
               "entry_count = (SELECT count(*) FROM change_entries WHERE set_id = ?1) "
               "WHERE id = ?1 AND status = 'pending' AND note = ?6")
        .with(
            setID, caseName(record.status), record.note, caseName(record.rescan), record.builtAt, SetNotes::beingSaved)
        .run();
    // No changed row means that the set was replaced or already finished.
    const bool isFinished = database_.changes() > 0;
    writing.commit();
    return isFinished;
}

// MARK: Deletion and notes

std::int64_t ChangeIndexStore::deleteSets(const std::string& scope, const std::set<std::int64_t>& keep)
{
    std::int64_t deleted = 0;
    // The checked read throws before anything is deleted if the list can't be read in full.
    for (const ChangeSetRecord& set : checkedChangeSets(scope)) {
        if (keep.contains(set.newerKey))
            continue;
        // One transaction per set lets other writers in between, and it is why sets deleted before
        // a failure stay deleted.
        Writing writing(*this);
        SetWriter(database_, tree_).remove(scope, set.newerKey);
        writing.commit();
        ++deleted;
    }
    // Collects once for all deleted sets, after the last transaction has ended.
    if (deleted > 0 && collectsPathsAfterWrites)
        collectUnusedPaths();
    if (faults.deleteSets)
        faults.deleteSets();
    return deleted;
}

std::int64_t ChangeIndexStore::appendNote(
    const std::string& text, const std::optional<std::string>& marker, const std::vector<std::int64_t>& setIDs)
{
    Writing writing(*this);
    std::int64_t changed = 0;
    for (const std::int64_t id : setIDs) {
        // A note "a" becomes "a; b" for the text "b", and an empty one becomes "b". NULL needs its
        // own test, since instr of NULL is NULL and the row would be skipped. An ID given twice is
        // changed once, because the second update finds the text already there.
        database_
            .query("UPDATE change_sets SET note = "
                   "CASE WHEN note IS NULL OR note = '' THEN ?1 ELSE note || '; ' || ?1 END "
                   "WHERE id = ?2 AND (note IS NULL OR (instr(note, ?1) = 0 AND instr(note, ?3) = 0))")
            .with(text, id, marker.value_or(text))
            .run();
        changed += database_.changes();
    }
    writing.commit();
    return changed;
}

} // namespace corvane
