/*
 * Decides whether a backup list lacks indexed backups in a way that thinning does not explain.
 * `refusal` judges the list as a whole and `destinationRefusals` one destination at a time; both
 * fill a `ListCheck` with keys from the sets and the list and let it compare them. `runRefusals`
 * gathers the results per destination over several scopes, then drops those of destinations that
 * have a newer backup than the index accepted.
 */
#include "Sources/Indexer/ChangeIndexer.h"

#include "Platform/Foundation/Text.h"
#include "Sources/Base/JournalPath.h"
#include "Sources/Indexer/SetChains.h"

#include <algorithm>
#include <limits>

namespace corvane {

using platform::concat;

namespace {

using KeySet = std::set<std::int64_t>;

/// One list of backups beside what the index has of them.
struct ListCheck {
    const PredecessorMap& predecessors;
    // Must not be empty, like `listed`: `refusal` takes the last key of each.
    KeySet indexed;    // backups that sets end at
    KeySet setEnds;    // and those that sets begin at
    KeySet listed;     // not empty
    std::string label; // in front of every message
    std::string_view whose;

    std::optional<ListRefusal> refusal() const;

private:
    std::optional<ListRefusal> missingRefusal(bool isReplaced) const;
};

std::optional<ListRefusal> ListCheck::refusal() const
{
    const bool isReplaced = std::ranges::none_of(setEnds, [this](std::int64_t key) { return listed.contains(key); });
    if (*listed.rbegin() >= *indexed.rbegin())
        return missingRefusal(isReplaced);
    std::string message = concat(label, "the backup list ends before ", whose, " newest indexed backup");
    if (isReplaced)
        message += concat(" and has none of ", whose, " indexed backups");
    // `listReplaced` stays false here even if no indexed backup is listed; in this case only the
    // message tells it.
    return ListRefusal{std::move(message), false, true};
}

/// Thinning takes single backups that another one is near to. Whatever else is missing is suspicious.
std::optional<ListRefusal> ListCheck::missingRefusal(bool isReplaced) const
{
    const KeySet recent = recentKeys(indexed, *listed.rbegin());
    KeySet missing;
    std::ranges::set_difference(recent, listed, std::inserter(missing, missing.end()));
    // At least two must be gone, and more than half: 3 of 5 refuse here (5 < 6), while 2 of 4 do
    // not (4 < 4) and go on to the check of each key.
    if (missing.size() >= 2 && recent.size() < 2 * missing.size()) {
        std::string message = concat(label, missing.size(), " of the ", recent.size(),
            " backups from the last 24 h are missing from the backup list");
        if (isReplaced)
            message += concat(", which has none of ", whose, " indexed backups");
        return ListRefusal{std::move(message), isReplaced, false};
    }
    const auto unexplained = std::ranges::count_if(missing, [this](std::int64_t key) {
        // The direct predecessor may be missing as well, so the distance is taken to the nearest
        // one in the chain that is still listed.
        const std::optional<std::int64_t> before = predecessors.listedBefore(key, listed);
        return !before || key - *before > nearness;
    });
    if (unexplained == 0)
        return std::nullopt;
    return ListRefusal{concat(label, unexplained,
                           " backup(s) from the last 24 h are missing from the backup list, "
                           "not within 2 h after a listed one"),
        isReplaced, false};
}

std::optional<std::int64_t> newestKey(const std::vector<BackupPoint>& backups, const std::string& destination)
{
    std::optional<std::int64_t> newest;
    for (const BackupPoint& backup : backups) {
        if (backup.date && backup.destinationID == destination)
            newest = std::max(newest, backup.indexKey());
    }
    return newest;
}

/// Whether the destination has a backup newer than those that the index accepted for it.
bool hasMoved(const std::vector<BackupPoint>& backups, const std::string& destination, const DestinationTags& tags)
{
    const auto accepted = tags.accepted.find(destination);
    // The last accepted key is taken as the newest. Where none was accepted, the minimum makes any
    // dated backup count as newer.
    const std::int64_t known = accepted == tags.accepted.end() || accepted->second.empty()
                                   ? std::numeric_limits<std::int64_t>::min()
                                   : accepted->second.back();
    const std::optional<std::int64_t> newest = newestKey(backups, destination);
    return newest && *newest > known;
}

} // namespace

std::optional<ListRefusal> ChangeIndexer::refusal(const std::vector<ChangeSetRecord>& sets, const Keys& listed)
{
    // Tested before the list: with no sets there is nothing to protect, so even an empty list
    // passes. After both tests the key sets of the check have entries, as it requires.
    if (sets.empty())
        return std::nullopt;
    if (listed.empty())
        return Refusal{"the backup list is empty"};
    const PredecessorMap predecessors(sets);
    ListCheck check{predecessors, {}, {}, KeySet(listed.begin(), listed.end()), "", "the"};
    for (const ChangeSetRecord& set : sets) {
        check.indexed.insert(set.newerKey);
        check.setEnds.insert({set.olderKey, set.newerKey});
    }
    return check.refusal();
}

std::map<std::string, ListRefusal> ChangeIndexer::destinationRefusals(const std::vector<ChangeSetRecord>& sets,
    const Keys& listed, const DestinationOfKey& listedDestinations, const DestinationOfKey& indexedDestinations,
    const std::set<std::string>& judged)
{
    // The links come from all sets, whatever their destination, so a chain can pass through
    // backups of other destinations before it meets a listed one of the judged destination.
    const PredecessorMap predecessors(sets);
    std::map<std::string, ListCheck> checks;
    for (const std::string& destination : judged) {
        const std::string label = concat("destination ", MergedBackupList::shortTag(destination), ": ");
        checks.emplace(destination, ListCheck{predecessors, {}, {}, {}, label, "its"});
    }
    // Files a key in one of the sets of its destination's check. Keys whose destination is unknown
    // or not judged are dropped.
    const auto add = [&](const DestinationOfKey& destinations, std::int64_t key, KeySet ListCheck::*keys) {
        const auto destination = destinations.find(key);
        const auto check = destination == destinations.end() ? checks.end() : checks.find(destination->second);
        if (check != checks.end())
            (check->second.*keys).insert(key);
    };
    for (const std::int64_t key : listed)
        add(listedDestinations, key, &ListCheck::listed);
    for (const ChangeSetRecord& set : sets) {
        add(indexedDestinations, set.newerKey, &ListCheck::indexed);
        add(indexedDestinations, set.newerKey, &ListCheck::setEnds);
        // The older end does not count as indexed, but it can still show that the list shares a
        // backup with the index.
        add(indexedDestinations, set.olderKey, &ListCheck::setEnds);
    }

    std::map<std::string, Refusal> refusals;
    for (const auto& [destination, check] : checks) {
        // `refusal` needs keys on both sides, so a destination that lacks either is not refused.
        if (check.indexed.empty() || check.listed.empty())
            continue;
        if (std::optional<Refusal> refused = check.refusal())
            refusals.emplace(destination, std::move(*refused));
    }
    return refusals;
}

std::map<std::string, ListRefusal> ChangeIndexer::scopeRefusals(
    const std::string& scope, const std::vector<BackupPoint>& backups, const std::set<std::string>& notJudged)
{
    Keys listed;
    DestinationOfKey listedDestinations;
    std::set<std::string> judged;
    for (const BackupPoint& backup : backups) {
        if (!backup.date)
            continue;
        listed.push_back(*backup.indexKey());
        // Of several backups with the same key, the first gives the key its destination, and a
        // later one does not get its own destination judged. A destination in `notJudged` still
        // claims its keys.
        if (backup.destinationID && listedDestinations.emplace(listed.back(), *backup.destinationID).second &&
            !notJudged.contains(*backup.destinationID))
            judged.insert(*backup.destinationID);
    }
    DestinationOfKey indexedDestinations;
    for (const ListedBackup& backup : store->listedBackups().value_or(std::vector<ListedBackup>()))
        indexedDestinations.emplace(backup.key, backup.destination);
    return destinationRefusals(store->checkedChangeSets(JournalPath::normalize(scope)), listed, listedDestinations,
        indexedDestinations, judged);
}

std::map<std::string, ListRefusal> ChangeIndexer::runRefusals(const std::vector<std::string>& scopes,
    const std::vector<BackupPoint>& backups, const std::set<std::string>& notJudged)
{
    const std::optional<DestinationTags> tags = store->loadDestinationTags();
    std::map<std::string, Refusal> refusals;
    if (!tags)
        return refusals;
    for (const std::string& scope : scopes)
        refusals.merge(scopeRefusals(scope, backups, notJudged));
    // A refusal is lifted where the destination went on: with 300 accepted last, a listed backup
    // 400 removes it, but 300 alone does not.
    std::erase_if(refusals, [&](const auto& refused) { return hasMoved(backups, refused.first, *tags); });
    return refusals;
}

} // namespace corvane
