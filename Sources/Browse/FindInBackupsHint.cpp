/*
 * Works out which listed backups the index lacks and how strongly a search should point that out.
 * Backups are matched by their dates in whole seconds: KnownBackups sorts the source's backups by
 * what is known of them, missingKeys compares them with the list, and make splits the missing ones
 * into inner backups and gaps. Only the first run of gaps is described by dates; a flag tells
 * whether more follow.
 */
#include "Sources/Browse/FindInBackupsHint.h"

#include <algorithm>
#include <cstdint>
#include <map>
#include <set>

namespace corvane {
namespace {

using Keys = std::vector<std::int64_t>;

/// The source's backups by their keys; of equal keys the first one counts.
struct KnownBackups {
    // Both maps point into the vector given to the constructor, so they must not outlive it.
    std::map<std::int64_t, const BrowseBackup*> indexed;
    std::map<std::int64_t, const BrowseBackup*> inner; // inside a stretch known only as a whole

    explicit KnownBackups(const std::optional<std::vector<BrowseBackup>>& backups)
    {
        if (!backups)
            return;
        for (const BrowseBackup& backup : *backups) {
            if (backup.isThinned)
                continue;
            // A partly known backup counts as indexed. An unknown one without `listedWith` enters
            // neither map and so ends up among the gaps.
            if (backup.trust != BackupTrust::unknown)
                indexed.emplace(backup.id, &backup);
            else if (backup.listedWith)
                inner.emplace(backup.id, &backup);
        }
    }
};

Keys listedKeys(const std::vector<platform::Time>& dates)
{
    std::set<std::int64_t> keys;
    for (const platform::Time date : dates)
        keys.insert(date.floorSeconds());
    return {keys.begin(), keys.end()};
}

/// Listed backups that the index does not know although it knows a newer one. The oldest backup has nothing to be
/// compared with, so it is never missing.
Keys missingKeys(const Keys& listed, const KnownBackups& known)
{
    Keys missing;
    for (std::size_t index = 1; index < listed.size(); ++index) {
        // Backups newer than the newest indexed one are not missing. With 10, 20, 30, 40 and 50
        // listed and 20 and 40 indexed, only 30 is: 10 is the oldest and 50 is too new.
        if (!known.indexed.empty() && listed[index] < known.indexed.rbegin()->first &&
            !known.indexed.contains(listed[index]))
            missing.push_back(listed[index]);
    }
    return missing;
}

/// The first listed date of that second.
std::optional<platform::Time> dateOf(std::int64_t key, const std::vector<platform::Time>& dates)
{
    const auto found =
        std::find_if(dates.begin(), dates.end(), [&](platform::Time date) { return date.floorSeconds() == key; });
    return found == dates.end() ? std::nullopt : std::optional(*found);
}

} // namespace

FindInBackupsHint FindInBackupsHint::make(const Facts& facts)
{
    const KnownBackups known(facts.backups);
    const Keys listed = listedKeys(facts.listed);
    const Keys missing = missingKeys(listed, known);

    FindInBackupsHint hint;
    // With nothing indexed `missing` is empty, so that case has to be asked for separately.
    hint.indexIsPartial = known.indexed.empty() || !missing.empty();
    hint.emphasis = hint.indexIsPartial || facts.results == 0 ? Emphasis::prominent : Emphasis::quiet;
    if (!facts.listed.empty())
        hint.backupsStart = *std::min_element(facts.listed.begin(), facts.listed.end());
    if (!known.indexed.empty()) {
        hint.indexStart = known.indexed.begin()->second->date;
        // With 10, 20 and 30 listed, an index that begins at 20 reaches far enough and one that
        // begins at 30 does not. A single listed backup leaves this false.
        hint.indexReachesOldest = listed.size() > 1 && listed[1] >= known.indexed.begin()->first;
    }

    Keys gaps;
    for (const std::int64_t key : missing) {
        if (const auto inner = known.inner.find(key); inner != known.inner.end())
            hint.innerBackups.push_back(*inner->second);
        else
            gaps.push_back(key);
    }
    // Inner backups alone make the index partial, but the fields about a run keep their defaults.
    if (gaps.empty())
        return hint;

    // The gaps are a sorted part of `listed`, so the first one is found there and the run holds at
    // least one backup; `end - 1` below relies on this.
    const auto begin = std::lower_bound(listed.begin(), listed.end(), gaps.front());
    const auto end = std::find_if(
        begin, listed.end(), [&](std::int64_t key) { return !std::binary_search(gaps.begin(), gaps.end(), key); });
    hint.missingSince = dateOf(gaps.front(), facts.listed);
    hint.missingUntil = dateOf(*(end - 1), facts.listed);
    // With 10 to 60 listed in tens and 20, 30 and 50 as gaps, the run is 20 to 30. Its two backups
    // are fewer than the three gaps, so others follow.
    hint.missingAfterGap = static_cast<std::size_t>(end - begin) < gaps.size();
    // The gaps are in order, so if the oldest is recent, all are.
    hint.onlyRecentMissing = gaps.front() >= (facts.now - facts.recentWindow).floorSeconds();
    hint.recentAddedByItself = hint.onlyRecentMissing && facts.fillsInByItself;
    // Only indexed backups older than the first gap are looked at.
    hint.olderPartly = std::any_of(known.indexed.begin(), known.indexed.lower_bound(gaps.front()),
        [](const auto& backup) { return backup.second->trust == BackupTrust::partial; });
    return hint;
}

} // namespace corvane
