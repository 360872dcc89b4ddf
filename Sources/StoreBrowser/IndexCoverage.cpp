/*
 * Joins change sets with the listed backups and answers which backups, sets and trust apply to a
 * folder or path. The constructor builds every lookup table once, and the other methods only read
 * them. Keys rise in the tables, while sets keep their newest-first order, and several searches
 * rely on these orders. In a merged list a set may span listed backups between its two ends; such
 * spans lower trust and widen what is shown.
 */
#include "Sources/StoreBrowser/IndexCoverage.h"

#include "Sources/Base/JournalPath.h"

#include <algorithm>

namespace corvane {
namespace {

template <class Map, class Key>
const typename Map::mapped_type& valueOrEmpty(const Map& map, const Key& key)
{
    // The empty value is allocated once for each instantiation and never destroyed, so a returned
    // reference stays valid even for an unknown key.
    static const auto& empty = *new typename Map::mapped_type;
    const auto found = map.find(key);
    return found == map.end() ? empty : found->second;
}

} // namespace

IndexCoverage::IndexCoverage(std::vector<ChangeSetRecord> sets, std::set<std::int64_t> listedKeys,
    const std::vector<std::int64_t>& storedKeys, BrowseDestinations destinations)
    : sets_(std::move(sets)), destinations_(std::move(destinations))
{
    // Copied first, because `listedKeys` may be moved into `existing_` just below.
    std::set<std::int64_t> keys = listedKeys;
    // Stored keys count only where nothing is listed. `existing_` then stays without a value, so a
    // set that exists is never empty.
    if (listedKeys.empty())
        keys.insert(storedKeys.begin(), storedKeys.end());
    else
        existing_ = std::move(listedKeys);
    // This must come before the loop, which calls `listedKeysInside` and so searches `listed_`.
    if (existing_ && destinations_.isMerged)
        listed_.assign(existing_->begin(), existing_->end());

    for (std::size_t index = 0; index < sets_.size(); ++index) {
        const ChangeSetRecord& set = sets_[index];
        // The newer end of an incomplete set becomes a known backup too, though such a set is not
        // recorded as spanning others.
        keys.insert(set.newerKey);
        setsByKey_[set.newerKey].push_back(set);
        byScope_[set.scope].push_back(set);
        if (!isComplete(set))
            continue;
        for (const std::int64_t key : listedKeysInside(set))
            insideOf_[key].push_back(index);
    }
    allKeys_.assign(keys.begin(), keys.end());
    for (const auto& entry : byScope_)
        scopes_.push_back(entry.first);
}

IndexCoverage IndexCoverage::withSingleDestination() const
{
    // The known keys go in as stored keys, which matter only where no backups are listed;
    // otherwise the listed keys and the sets give the same keys again.
    return {sets_, existing_.value_or(std::set<std::int64_t>()), allKeys_, BrowseDestinations::single()};
}

const std::vector<ChangeSetRecord>& IndexCoverage::setsOf(std::int64_t key) const
{
    return valueOrEmpty(setsByKey_, key);
}

const std::vector<ChangeSetRecord>& IndexCoverage::setsOfScope(const std::string& scope) const
{
    return valueOrEmpty(byScope_, scope);
}

IndexCoverage::Locations IndexCoverage::locations(const std::optional<std::string>& location) const
{
    return location ? Locations{*location} : scopes_;
}

bool IndexCoverage::meets(const std::string& scope, const Locations& locations)
{
    return std::ranges::any_of(locations, [&](const std::string& location) {
        return JournalPath::isDescendant(location, scope) || JournalPath::isDescendant(scope, location);
    });
}

std::vector<std::int64_t> IndexCoverage::shownKeys(const Locations& locations) const
{
    // Sets come newest first, so the search from the back finds the oldest one that meets the
    // locations, complete or not.
    const auto oldest = std::find_if(
        sets_.rbegin(), sets_.rend(), [&](const ChangeSetRecord& set) { return meets(set.scope, locations); });
    if (oldest == sets_.rend())
        return {allKeys_.rbegin(), allKeys_.rend()};

    // A set that spans listed backups lets the list reach down to the first of them.
    std::int64_t floor = oldest->newerKey;
    // If the oldest set runs from 100 to 400 and 200 and 300 are listed inside it, the floor falls
    // from 400 to 200. Backup 100 is only the starting point and is left out, unless another set
    // ends there.
    for (const ChangeSetRecord& set : setsOf(oldest->newerKey)) {
        if (const auto inside = listedKeysInside(set);
            !inside.empty() && isComplete(set) && meets(set.scope, locations))
            floor = std::min(floor, inside.front());
    }
    // The reversed lower bound ends the range just after the floor, so the floor itself is the
    // last key shown.
    return {allKeys_.rbegin(), std::make_reverse_iterator(std::ranges::lower_bound(allKeys_, floor))};
}

std::vector<IndexCoverage::Source> IndexCoverage::sources(std::int64_t key, const Locations& locations) const
{
    std::vector<Source> sources;
    for (const ChangeSetRecord& set : setsOf(key)) {
        if (!isComplete(set) || !set.id)
            continue;
        // Each location is tested by itself, so one set can give several sources: one for each
        // folder inside its scope, and the whole set for each location that contains the scope.
        // The set pointers lead into this object's own tables.
        for (const std::string& location : locations) {
            if (JournalPath::isDescendant(location, set.scope))
                sources.push_back({&set, location});
            else if (JournalPath::isDescendant(set.scope, location))
                sources.push_back({&set, std::nullopt});
        }
    }
    return sources;
}

// MARK: Backups

BrowseBackup IndexCoverage::browseBackup(std::int64_t key, const Locations& locations) const
{
    BrowseBackup backup = BrowseBackup::forKey(key, trust(key, locations), existing_ && !existing_->contains(key));
    backup.date = mention(key).date;
    // Only a merged list has anything in `listed_`; other lists need no disk names or spans.
    if (listed_.empty())
        return backup;

    if (const auto found = destinations_.byKey.find(key); found != destinations_.byKey.end()) {
        backup.destinationID = found->second.id;
        backup.disk = found->second.name;
    }
    backup.span = spanEndingAt(key, locations);
    // A set that spans other listed backups cannot tell which of them a change belongs to, so its
    // trust is no longer exact.
    if (backup.span && backup.trust == BackupTrust::exact)
        backup.trust = BackupTrust::estimated;
    // This is the opposite case: the backup lies within a set that ends later, and is listed
    // together with that set.
    if (const ChangeSetRecord* around = longerSetAround(key, locations))
        backup.listedWith = spanningSet(*around, listedKeysInside(*around));
    return backup;
}

BackupTrust IndexCoverage::trust(std::int64_t key, const Locations& locations) const
{
    std::vector<BackupTrust> trusts;
    // Every location is judged against all sets of the backup, and the single verdicts are then
    // combined.
    for (const std::string& location : locations)
        trusts.push_back(trustForLocation(location, setsOf(key)));
    return combinedTrust(trusts);
}

BackupMention IndexCoverage::mention(std::int64_t key) const
{
    // The key itself serves as the date until a set with a recorded date for this backup is found.
    BackupMention mention{key, {static_cast<double>(key)}, std::nullopt};
    const std::vector<ChangeSetRecord>& sets = setsOf(key);
    const auto dated = std::ranges::find_if(sets, [](const ChangeSetRecord& set) { return set.newerDate.has_value(); });
    if (dated != sets.end())
        mention.date = *dated->newerDate;
    if (const auto found = destinations_.byKey.find(key); found != destinations_.byKey.end())
        mention.disk = found->second.name;
    return mention;
}

// MARK: Sets that span listed backups

std::span<const std::int64_t> IndexCoverage::listedKeysInside(const ChangeSetRecord& set) const
{
    // An older key below 1 names no backup. The second test keeps the bounds in order: with equal
    // ends, the upper bound would lie behind the lower bound.
    if (set.olderKey < 1 || set.olderKey >= set.newerKey)
        return {};
    // Both ends are left out: with 100, 200, 300 and 400 listed, a set from 100 to 400 yields 200
    // and 300. The span points into `listed_` and must not outlive this object.
    return {std::ranges::upper_bound(listed_, set.olderKey), std::ranges::lower_bound(listed_, set.newerKey)};
}

const ChangeSetRecord* IndexCoverage::longerSetAround(std::int64_t key, const Locations& locations) const
{
    const ChangeSetRecord* first = nullptr;
    // `insideOf_` holds complete sets only, so completeness needs no test here. On equal ends, the
    // set that comes first in `sets_` wins.
    for (const std::size_t index : valueOrEmpty(insideOf_, key)) {
        const ChangeSetRecord& set = sets_[index];
        if (meets(set.scope, locations) && (!first || set.newerKey < first->newerKey))
            first = &set;
    }
    return first;
}

std::optional<SpanningSet> IndexCoverage::spanEndingAt(std::int64_t key, const Locations& locations) const
{
    // All of these sets end at `key`, so the longest one spans every backup that another one spans.
    const ChangeSetRecord* longest = nullptr;
    for (const ChangeSetRecord& set : setsOf(key)) {
        const bool spans = isComplete(set) && meets(set.scope, locations) && !listedKeysInside(set).empty();
        if (spans && (!longest || set.olderKey < longest->olderKey))
            longest = &set;
    }
    return longest ? std::optional(spanningSet(*longest, listedKeysInside(*longest))) : std::nullopt;
}

SpanningSet IndexCoverage::spanningSet(const ChangeSetRecord& set, std::span<const std::int64_t> inner) const
{
    // The inner mentions keep the rising order of the listed keys.
    SpanningSet span{mention(set.olderKey), mention(set.newerKey), {}};
    for (const std::int64_t key : inner)
        span.inner.push_back(mention(key));
    return span;
}

// MARK: One path

const ChangeSetRecord* IndexCoverage::coveringSet(const std::string& path, std::int64_t key) const
{
    const ChangeSetRecord* best = nullptr;
    for (const ChangeSetRecord& set : setsOf(key)) {
        if (!isComplete(set) || !JournalPath::isDescendant(path, set.scope))
            continue;
        // A smaller trust value is the better one. On a tie, the earlier set stays.
        if (!best || trustForChangeSet(set) < trustForChangeSet(*best))
            best = &set;
    }
    return best;
}

std::optional<EventRange> IndexCoverage::journalWindow(const std::string& path, std::int64_t key) const
{
    for (const ChangeSetRecord& set : setsOf(key)) {
        // Both IDs must be there and enclose something; an empty or reversed range is passed over
        // for the next set. The first fitting set is taken, without comparing trust.
        const bool hasWindow = set.lowerID && set.upperID && *set.lowerID < *set.upperID;
        if (hasWindow && isComplete(set) && JournalPath::isDescendant(path, set.scope))
            return EventRange{*set.lowerID, *set.upperID};
    }
    return std::nullopt;
}

std::uint64_t IndexCoverage::sampleFloor() const
{
    std::optional<std::uint64_t> floor;
    for (const ChangeSetRecord& set : sets_) {
        // Incomplete sets and sets without a lower ID do not affect the floor. Lower IDs of 500
        // and 300 give 300.
        if (isComplete(set) && set.lowerID)
            floor = std::min(floor.value_or(*set.lowerID), *set.lowerID);
    }
    return floor.value_or(0);
}

} // namespace corvane
