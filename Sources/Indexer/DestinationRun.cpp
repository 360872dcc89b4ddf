/*
 * Opens and closes an indexing run that follows a merged list of several destinations. The opening
 * step brings the stored tags in line with the list, finds the destinations to hold and rewrites
 * the caller's backups with substitutes for the refused ones. The closing step records the
 * accepted backups and lifts holds that no longer apply. The two share the store and the set
 * notJudged, which keeps a destination held in this run from being released at its end. The list
 * can be derived again afterwards from the tags as they then stand.
 */
#include "Sources/Indexer/DestinationRun.h"

#include "Platform/Foundation/Text.h"

#include <algorithm>
#include <exception>
#include <sqlite3.h>

namespace corvane {

using platform::concat;
using Destination = MergedBackupList::Destination;
using TagChange = DestinationTagChange;

namespace {

std::set<std::string> heldByList(const MergedBackupList& list)
{
    std::set<std::string> held;
    for (const Destination& destination : list.destinations) {
        if (destination.held)
            held.insert(destination.id);
    }
    return held;
}

// A point is new when its key is neither among the set end keys nor tagged for some destination.
// Keys are compared without their destination, so a key known from one destination isn't new in
// another.
std::int64_t countOfNew(const MergedBackupList& list, const DestinationTags& tags, ChangeIndexStore& store)
{
    std::set<std::int64_t> known = store.setEndKeys().first;
    for (const auto& [destination, keys] : tags.tagged)
        known.insert(keys.begin(), keys.end());
    return std::ranges::count_if(
        list.points, [&](const MergedBackupList::Point& point) { return !known.contains(point.key()); });
}

bool isHeld(const DestinationTags& tags, const std::string& destination)
{
    const auto row = tags.destinations.find(destination);
    // A destination without a row counts as not held.
    return row != tags.destinations.end() && row->second.heldSince;
}

/// "3f2a moving 12 [1700000000…1700040000]"
std::string phrase(const MergedBackupList& list, const Destination& destination)
{
    std::vector<std::int64_t> keys;
    for (const MergedBackupList::Point& point : list.points) {
        if (point.destinationID == destination.id)
            keys.push_back(point.key());
    }
    // The range shows the first and last key in list order. Without points it reads "0 [0…0]",
    // since front and back need a key that is there.
    return concat(MergedBackupList::shortTag(destination.id), " ", caseName(destination.state), " ", keys.size(), " [",
        keys.empty() ? 0 : keys.front(), "…", keys.empty() ? 0 : keys.back(), "]");
}

std::string summary(const MergedBackupList& list, const DestinationTags& tags)
{
    // A key accepted for one destination counts for all points with that key. With 12 points, 9 of
    // them accepted, the log says 3 are not accepted yet.
    std::set<std::int64_t> accepted;
    for (const auto& [destination, keys] : tags.accepted)
        accepted.insert(keys.begin(), keys.end());
    std::vector<std::string> phrases;
    for (const Destination& destination : list.destinations)
        phrases.push_back(phrase(list, destination));
    const auto isAccepted = [&](const MergedBackupList::Point& point) { return accepted.contains(point.key()); };
    return concat("index: merged list: ", list.destinationCount, " destination(s), ", list.points.size(), " backups, ",
        std::ranges::count_if(list.points, &MergedBackupList::Point::held), " held, ",
        list.points.size() - static_cast<std::size_t>(std::ranges::count_if(list.points, isAccepted)),
        " not accepted yet; ", platform::join(phrases, ", "));
}

} // namespace

std::optional<DestinationRun> DestinationRun::run(const MergedBackupList& list, std::vector<BackupPoint>& backups,
    const std::vector<std::string>& scopes, ChangeIndexer& indexer, platform::Time now, const EngineLog& log)
{
    ChangeIndexStore& store = *indexer.store;
    store.forgetTagTablesCheck();
    if (store.checkTagTables(platform::Time::now())) {
        // Thrown before this run has written anything, so a new attempt can start with a freshly
        // read list.
        if (!list.hasTags)
            throw ChangeIndexStore::StoreError(
                SQLITE_ERROR, "the backup list was read without the index's tag tables; the run is retried");
    } else {
        // A plain list ends the run here, with the backups unchanged and no tags stored.
        if (!list.isMerged)
            return std::nullopt;
        store.storeDestinationTags(list, now);
        log(PipelineLogLevel::notice,
            {"index: several destinations hold backups: the index follows one merged list from now on"});
    }
    // These tags are read once and not refreshed by the writes below. The isHeld checks therefore
    // tell holds of earlier runs from those that this run adds.
    const std::optional<DestinationTags> tags = store.loadDestinationTags();
    if (!tags)
        return std::nullopt;

    DestinationRun run;
    // A list without tags gets here only after its tags were first stored above, so its
    // destinations are worked out from them now.
    run.list = list.hasTags ? list : list.presentDestinations(tags, now);
    if (const auto changes = destinationTagChanges(run.list.destinations, now, tags->destinations); !changes.empty())
        store.applyDestinationTagChanges(changes);
    run.inserted = countOfNew(run.list, *tags, store);
    store.tagListed(run.list.points);

    // The destinations held by the list itself must be known before the refusals are looked for,
    // as runRefusals takes them into account.
    run.notJudged = heldByList(run.list);
    run.held = indexer.runRefusals(scopes, backups, run.notJudged);
    std::copy_if(run.notJudged.begin(), run.notJudged.end(),
        std::inserter(run.heldDestinations, run.heldDestinations.end()),
        [&](const std::string& destination) { return isHeld(*tags, destination); });
    // Only a new refusal becomes a hold. If A and B are refused and A was held before, only B is
    // stored and logged and makes newlyHeld true, but both get substitutes.
    std::vector<TagChange> holds;
    std::set<std::string> refused;
    for (const auto& [destination, refusal] : run.held) {
        refused.insert(destination);
        if (!isHeld(*tags, destination))
            holds.push_back({TagChange::Kind::held, destination, now});
    }
    // Refused destinations join the set here so that accept doesn't release at once what this run
    // has just held.
    run.notJudged.insert(refused.begin(), refused.end());
    run.heldDestinations.insert(refused.begin(), refused.end());
    run.newlyHeld = !holds.empty();
    if (run.newlyHeld)
        store.applyDestinationTagChanges(holds);
    for (const TagChange& hold : holds)
        log(PipelineLogLevel::notice, {"index: held ", run.held.at(hold.destinationID).message,
                                          ": its last accepted backups stand in until it moves"});

    // Substitution comes before the keys are gathered, so the keys are those of the backups that
    // the scopes will be updated with.
    backups = indexer.substituteHeld(std::move(backups), refused);
    std::set<std::int64_t> keys;
    for (const BackupPoint& backup : backups) {
        if (backup.date)
            keys.insert(*backup.indexKey());
    }
    // A run without a dated backup prunes nothing, so an empty list doesn't cost the stored reads.
    if (!keys.empty())
        store.pruneBackupReads(keys);
    log(PipelineLogLevel::info, {summary(run.list, *tags)});
    return run;
}

bool DestinationRun::accept(const std::vector<BackupPoint>& backups, ChangeIndexStore& store, platform::Time now) const
{
    std::vector<MergedBackupList::Point> points;
    for (const BackupPoint& backup : backups) {
        // A point needs both a date and a destination; a backup lacking either isn't recorded as
        // accepted.
        if (backup.date && backup.destinationID)
            points.push_back({*backup.date, *backup.destinationID});
    }
    std::set<std::string> removed;
    for (const Destination& destination : list.destinations) {
        if (destination.state == MergedBackupList::State::removed)
            removed.insert(destination.id);
    }
    store.acceptRun(points, now - MergedBackupList::removalGrace, removed);

    std::vector<TagChange> released;
    // The tags are loaded again after acceptRun, so the holds are judged by what is stored now.
    // Missing tags act as an empty map and release nothing.
    for (const auto& [destination, row] : store.loadDestinationTags().value_or(DestinationTags()).destinations) {
        // A hold is lifted when neither the list nor a refusal of this run asks for it any longer.
        if (row.heldSince && !notJudged.contains(destination))
            released.push_back({TagChange::Kind::released, destination, {}});
    }
    if (!released.empty())
        store.applyDestinationTagChanges(released);
    return !released.empty();
}

std::optional<MergedBackupList> DestinationRun::rebuiltList(ChangeIndexStore& store, platform::Time now) const
{
    try {
        const std::optional<DestinationTags> tags = store.loadDestinationTags();
        // The list of this run is combined with the tags of this moment, so a call after accept
        // reflects what accept has stored.
        return tags ? std::optional(list.presentDestinations(tags, now)) : std::nullopt;
    } catch (const std::exception&) {
        return std::nullopt;
    }
}

std::optional<std::string> DestinationRun::listSignature(ChangeIndexStore& store, platform::Time now) const
{
    const std::optional<MergedBackupList> rebuilt = rebuiltList(store, now);
    return rebuilt ? rebuilt->destinationSummary() : std::nullopt;
}

} // namespace corvane
