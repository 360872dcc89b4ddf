/*
 * Decides which neighbouring backups still need a scan, from the list of backup keys and the
 * change sets that each scope already has. The work runs from `pairs`, which asks `isUnbuilt`
 * about every scope of every pair, to `next`, which picks one of the results, and to `progress`,
 * which counts backups against the same list. Nothing is kept between calls and the records are
 * only read, so a caller passes the same keys and records to `pairs` and `progress` if the two are
 * to agree.
 */
#include "Sources/Scan/BackfillPlan.h"

#include "Platform/Foundation/Text.h"
#include "Sources/Base/JournalPath.h"
#include "Sources/Index/SetNotes.h"

#include <algorithm>
#include <unordered_map>

namespace corvane {

using platform::Time;
using Method = ChangeSetRecord::Method;
using Status = ChangeSetRecord::Status;

namespace {

using platform::durations::day;
// The part of the note before its first ": ", or the whole note if it has none. Notes that differ
// only behind the colon are thus recognized alike.
constexpr std::string_view boundaryUnknown = SetNotes::boundaryUnknown.substr(0, SetNotes::boundaryUnknown.find(": "));

/// Whether the indexer will never finish a pending set by itself.
bool isLeftPending(const ChangeSetRecord& record, std::int64_t horizonStart, Time now)
{
    const std::string note = record.note.value_or("");
    if (note.find(SetNotes::givenUp) != std::string::npos || note.starts_with(SetNotes::outsideHorizon) ||
        note == SetNotes::beingSaved)
        return true;
    // An unknown boundary may still be cleared up for a recent backup, so it counts as left only
    // before the horizon or once the newer backup is a day old.
    return note.starts_with(boundaryUnknown) &&
           (record.newerKey < horizonStart || now.seconds - static_cast<double>(record.newerKey) >= day);
}

} // namespace

std::string BackfillPlan::Progress::text() const { return platform::concat(scanned, "/", total); }

std::optional<BackfillPlan::Progress> BackfillPlan::Progress::parse(std::string_view text)
{
    std::vector<std::int64_t> numbers;
    for (const std::string& part : platform::split(text, '/')) {
        if (std::int64_t number = 0; platform::parseNumber(part, number))
            numbers.push_back(number);
    }
    // The range check keeps `scanned` within `total`: "12/40" is read, while "40/12" and "12" give
    // nothing.
    if (numbers.size() != 2 || numbers[0] < 0 || numbers[1] < numbers[0])
        return std::nullopt;
    return Progress{numbers[0], numbers[1]};
}

std::vector<std::string> BackfillPlan::normalizedScopes(const std::vector<std::string>& paths)
{
    // The set sorts the folders and drops duplicates, which can appear only after normalizing.
    std::set<std::string> folders;
    for (const std::string& path : paths)
        folders.insert(JournalPath::normalize(path));
    std::vector<std::string> scopes;
    for (const std::string& folder : folders) {
        const auto isInside = [&](const std::string& other) {
            return other != folder && JournalPath::isDescendant(folder, other);
        };
        if (std::ranges::none_of(folders, isInside))
            scopes.push_back(folder);
    }
    return scopes;
}

// A scope is considered only if it has an entry in `records`; one without any sets needs an empty
// list there.
std::vector<BackfillPlan::Pair> BackfillPlan::pairs(
    const std::vector<std::int64_t>& keys, const RecordsByScope& records, std::int64_t horizonStart, Time now)
{
    // Sorted and without duplicates, so neighbours can be read off in any order of input: keys 30,
    // 10, 20 give the pairs (20, 30) and then (10, 20). Fewer than two keys give none.
    const std::set<std::int64_t> listed(keys.begin(), keys.end());
    std::map<std::string, std::unordered_map<std::int64_t, const ChangeSetRecord*>> byNewerKey;
    for (const auto& [scope, sets] : records) {
        auto& index = byNewerKey[scope];
        for (const ChangeSetRecord& record : sets)
            index.emplace(record.newerKey, &record); // the first one counts
    }

    std::vector<Pair> pairs;
    for (auto newer = listed.rbegin(); newer != listed.rend() && std::next(newer) != listed.rend(); ++newer) {
        Pair pair{*std::next(newer), *newer, {}};
        for (const auto& [scope, sets] : records) {
            const auto& index = byNewerKey[scope];
            const auto found = index.find(pair.newerKey);
            if (isUnbuilt(found == index.end() ? nullptr : found->second, pair.keys(), horizonStart, now, sets))
                pair.scopes.push_back(scope);
        }
        if (!pair.scopes.empty())
            pairs.push_back(std::move(pair));
    }
    return pairs;
}

bool BackfillPlan::hasCompleteSetSpanning(std::int64_t key, const std::vector<ChangeSetRecord>& records)
{
    // Both ends are exclusive: a set from 10 to 30 spans 20, but neither 10 nor 30.
    return std::ranges::any_of(records, [&](const ChangeSetRecord& record) {
        return record.status == Status::complete && record.olderKey < key && key < record.newerKey;
    });
}

bool BackfillPlan::isUnbuilt(const ChangeSetRecord* record, PairKeys keys, std::int64_t horizonStart, Time now,
    const std::vector<ChangeSetRecord>& records)
{
    const auto [olderKey, newerKey] = keys;
    // With a complete set from 10 to 30, backup 20 needs no set of its own, so the pair (10, 20)
    // is built.
    if (hasCompleteSetSpanning(newerKey, records))
        return false;
    if (!record)
        return newerKey < horizonStart;
    // This comes before the comparison of the older keys, so a complete set counts even if it
    // starts at another backup than the present neighbour.
    if (record->status == Status::complete)
        return false;
    // An unfinished set that starts elsewhere says nothing about this pair, which is treated as if
    // it had no record.
    if (record->olderKey != olderKey)
        return newerKey < horizonStart;
    switch (record->status) {
    case Status::needsFallback: return true;
    // A failure of another method is scanned at once; a failed scan is tried again after a day.
    case Status::failed: return record->method != Method::scan || now - record->builtAt >= day;
    case Status::pending: return isLeftPending(*record, horizonStart, now);
    case Status::complete: break;
    }
    return false;
}

BackfillPlan::Step BackfillPlan::next(const std::vector<Pair>& pairs, const std::set<PairKeys>& heldBack)
{
    if (pairs.empty())
        return {};
    Step waiting{.kind = Step::Kind::waiting, .pair = std::nullopt, .heldBack = {}};
    for (const Pair& pair : pairs) {
        // The first pair that isn't held back wins, so the newest comes first if `pairs` is in the
        // order that the function of that name gives.
        if (heldBack.count(pair.keys()) == 0)
            return {.kind = Step::Kind::scan, .pair = pair, .heldBack = {}};
        waiting.heldBack.insert(pair.keys());
    }
    return waiting;
}

BackfillPlan::Progress BackfillPlan::progress(
    const std::vector<Pair>& pairs, const std::vector<std::int64_t>& keys, const RecordsByScope& records)
{
    std::set<std::int64_t> planned;
    for (const Pair& pair : pairs)
        planned.insert(pair.newerKey);
    const std::set<std::int64_t> listed(keys.begin(), keys.end());
    std::set<std::int64_t> done;
    std::set<std::int64_t> all = planned;
    for (const auto& [scope, sets] : records) {
        for (const ChangeSetRecord& record : sets) {
            if (record.method != Method::scan || listed.count(record.newerKey) == 0)
                continue;
            // A backup that one scope has complete but another still needs is not done. With 30
            // planned, scans complete for 20 and 30 and a failed one for 10, the result is 1 of 3.
            if (record.status == Status::complete && planned.count(record.newerKey) == 0)
                done.insert(record.newerKey);
            if (record.status == Status::complete || record.status == Status::failed)
                all.insert(record.newerKey);
        }
    }
    return {static_cast<std::int64_t>(done.size()), static_cast<std::int64_t>(all.size())};
}

} // namespace corvane
