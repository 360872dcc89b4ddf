/*
 * Works out which journal events may be deleted. Each scope's sets are sorted by backup, judged
 * against their neighbours, and joined with runs of given-up sets; the ranges that every scope
 * allows make up the plan, and the events below the oldest backup are added at the end. SetRules
 * answers the questions about single backups and sets for all of these steps. Nothing is deleted
 * here: the result is ranges, notes and the IDs of the sets that lose events.
 */
#include "Platform/Foundation/Text.h"
#include "Sources/Base/EpochKey.h"
#include "Sources/Base/EventRangeLists.h"
#include "Sources/Index/Store/ChangeIndexStore.h"
#include "Sources/Retention/JournalRetention.h"

#include <algorithm>
#include <unordered_map>

namespace corvane {

using platform::concat;

using Boundary = ChangeSetRecord::Boundary;
using Status = ChangeSetRecord::Status;

namespace {

using BelowOldest = JournalRetention::BelowOldest;
using Keep = JournalRetention::Keep;
using Sets = std::vector<ChangeSetRecord>;
using Verdict = JournalRetention::Verdict;

/// The first event that a set behind this backup may need.
std::uint64_t startOf(const BackupPoint& backup)
{
    // Without an estimate the backup must have a lastEventID, so callers pass only backups that
    // came from known or usable.
    return backup.boundaryEstimate ? backup.boundaryEstimate->lower : *backup.lastEventID;
}

/// What the rules say of single backups and sets.
class SetRules {
public:
    // Keeps references to the rules and the UUID and pointers into backups, so all three must
    // outlive this object and the vector must not change meanwhile.
    SetRules(
        const std::vector<BackupPoint>& backups, const std::string& storeUUID, const JournalRetention::Rules& rules)
        : rules_(rules),
          storeUUID_(storeUUID),
          finalCut_(epochKey(rules.now - rules.minimumAge)),
          giveUpCut_(std::min(finalCut_, epochKey(rules.now - rules.giveUpAge)))
    {
        // Backups without a key are left out, and of several with the same key the first one
        // counts.
        for (const BackupPoint& backup : backups) {
            if (const auto key = backup.indexKey())
                backups_.emplace(*key, &backup);
        }
        if (rules.appHorizon)
            horizonCut_ = epochKey(rules.now - *rules.appHorizon);
    }

    const JournalRetention::Rules& given() const { return rules_; }
    /// Whether all destinations' backups are in the list.
    bool isListWhole() const { return rules_.destinations == 1 || rules_.isMerged; }
    bool isOldEnough(std::int64_t key) const { return key <= finalCut_; }

    /// A backup whose place among the events is known, of whatever event store.
    const BackupPoint* known(std::int64_t key) const
    {
        // A backup without an event ID is treated like one that the index doesn't have.
        const auto found = backups_.find(key);
        return found != backups_.end() && found->second->lastEventID ? found->second : nullptr;
    }
    // A backup without a store UUID compares as unequal and so belongs to no store.
    bool isOfStore(const BackupPoint& backup) const { return backup.fsEventStoreUUID == storeUUID_; }
    /// Known, and of the event store that the journal records.
    const BackupPoint* usable(std::int64_t key) const
    {
        const BackupPoint* backup = known(key);
        return backup && isOfStore(*backup) ? backup : nullptr;
    }

    /// Where the set begins to read events.
    std::optional<std::uint64_t> startOf(const ChangeSetRecord& set) const
    {
        // The older backup's estimate may lie below the set's own lowerID, so the backup is asked
        // first. The result is empty when neither is known.
        const BackupPoint* older = known(set.olderKey);
        return older ? std::optional(corvane::startOf(*older)) : set.lowerID;
    }

    /// Nothing will make the set anew.
    bool isFinal(const ChangeSetRecord& set) const
    {
        // Callers rely on this check: a final set has both IDs, with the lower one below the upper
        // one, so they may be dereferenced.
        if (set.status != Status::complete || !isOldEnough(set.newerKey) || !set.lowerID || !set.upperID ||
            *set.lowerID >= *set.upperID)
            return false;
        const BackupPoint* older = usable(set.olderKey);
        const BackupPoint* newer = usable(set.newerKey);
        // The set must still match what the index says of its two backups. If a backup's event ID
        // has changed since, the set was made from an outdated boundary and isn't final.
        if (!older || !newer || older->lastEventID != set.lowerID || newer->lastEventID != set.upperID)
            return false;
        // A set made from an estimate whose backups now have exact boundaries isn't final, nor is
        // the reverse. Where both sides agree on an estimate, allowEstimated decides.
        const bool isEstimated = older->boundaryEstimate || newer->boundaryEstimate;
        return isEstimated == (set.boundary == Boundary::estimated) && (!isEstimated || rules_.allowEstimated);
    }

    /// The set is old, and what it lacks won't come any more.
    bool isGivenUp(const ChangeSetRecord& set) const
    {
        // Only pending sets can be given up, and only once the newer backup has passed the cut,
        // however hopeless the set looks before that.
        return set.status == Status::pending && set.newerKey <= giveUpCut_ && canGiveUp(set);
    }
    // Weaker than final: a complete set counts even if it is young or its boundaries have changed.
    // It is what a neighbour must be, not what the set to delete must be.
    bool isSettled(const ChangeSetRecord& set) const { return set.status == Status::complete || isGivenUp(set); }

private:
    // False for every key when the list couldn't be read, so an unreadable list gives up no set.
    bool isUnlisted(std::int64_t key) const { return rules_.listedKeys && !rules_.listedKeys->contains(key); }

    bool canGiveUp(const ChangeSetRecord& set) const
    {
        if (horizonCut_ && set.newerKey <= *horizonCut_)
            return true;
        for (const std::int64_t key : {set.olderKey, set.newerKey}) {
            const BackupPoint* backup = known(key);
            // One bad end is enough. A backup is bad if it is gone from the list or belongs to
            // another event store; one whose position isn't known counts as bad only when an app
            // horizon is set. Without a horizon, such a set keeps waiting for its boundary.
            if (isUnlisted(key) || (backup ? !isOfStore(*backup) : horizonCut_.has_value()))
                return true;
        }
        return false;
    }

    const JournalRetention::Rules& rules_;
    const std::string& storeUUID_;
    // Must stay declared before giveUpCut_, whose initializer reads it.
    const std::int64_t finalCut_; // the newest key that is old enough
    // The older of the two cuts, so a giveUpAge below minimumAge can't give up a set that is still
    // too young. With a giveUpAge of 86,400 and a minimumAge of 259,200, the latter decides.
    const std::int64_t giveUpCut_;
    // Empty without an app horizon; no set is then given up for its age alone.
    std::optional<std::int64_t> horizonCut_;
    std::unordered_map<std::int64_t, const BackupPoint*> backups_;
};

// MARK: One scope

/// For each set, where the first of the later ones begins.
std::vector<std::uint64_t> floors(const Sets& sets, const SetRules& rules)
{
    // The last set has no later ones and keeps the open end. Going backwards, each entry takes the
    // lowest start of all sets behind it: starts of 100, 250 and 200 give floors of 200, 200 and
    // open. A set without a known start sets no limit.
    std::vector<std::uint64_t> floors(sets.size(), EventRange::open);
    for (std::size_t index = sets.size(); index-- > 1;)
        floors[index - 1] = std::min(floors[index], rules.startOf(sets[index]).value_or(EventRange::open));
    return floors;
}

/// Why the set at `index` stays as a whole; nothing where only later sets may need some of its events.
std::optional<Keep> reasonToKeep(
    const Sets& sets, std::size_t index, const SetRules& rules, std::optional<std::int64_t> oldestListed)
{
    const ChangeSetRecord& set = sets[index];
    if (!rules.isFinal(set))
        return Keep::notFinal;
    // A later set may still need to begin where the newest one ends, so it stays until it has a
    // successor.
    if (index + 1 == sets.size())
        return Keep::newest;
    if (index == 0) {
        // An empty oldestListed is unequal to any key, so the first set also stays when the list
        // is unreadable or doesn't cover all destinations.
        if (oldestListed != set.olderKey)
            return Keep::firstNotFromOldest;
    } else if (const ChangeSetRecord& before = sets[index - 1];
               before.newerKey != set.olderKey || !rules.isSettled(before)) {
        // The set before must end at the very backup where this one begins; a gap counts as
        // unsettled, since a set may still be made for it.
        return Keep::previousUnsettled;
    }
    const ChangeSetRecord& after = sets[index + 1];
    if (after.olderKey != set.newerKey || !rules.isSettled(after))
        return Keep::nextUnsettled;
    return std::nullopt;
}

std::vector<Verdict> judge(const Sets& sets, const std::vector<std::uint64_t>& floors, const SetRules& rules)
{
    std::optional<std::int64_t> oldestListed;
    // The keys are sorted, so the first is the oldest. It is used only for a whole list, because
    // another destination may hold older backups.
    if (const auto& listed = rules.given().listedKeys; listed && !listed->empty() && rules.isListWhole())
        oldestListed = *listed->begin();

    std::vector<Verdict> verdicts;
    for (std::size_t index = 0; index < sets.size(); ++index) {
        const ChangeSetRecord& set = sets[index];
        Verdict verdict{.set = set, .floor = floors[index], .isGivenUp = rules.isGivenUp(set)};
        verdict.kept = reasonToKeep(sets, index, rules, oldestListed);
        if (!verdict.kept) {
            // reasonToKeep gave nothing, so the set is final and both IDs are there. For a set
            // from 100 to 300 with a floor of 250, the part from 100 to 250 is free and the rest
            // is kept as a bracket. With a floor of 80 nothing is free, and only the bracket is
            // noted.
            const EventRange free{*set.lowerID, std::min(*set.upperID, verdict.floor)};
            if (!free.isEmpty())
                verdict.deletable = free;
            if (verdict.floor < *set.upperID)
                verdict.kept = Keep::bracket;
        }
        verdicts.push_back(std::move(verdict));
    }
    return verdicts;
}

/// Neighbouring sets that are given up, and the events between the backups around them.
struct GivenUpRun {
    EventRange range;
    std::vector<std::int64_t> sets; // IDs
};

// Joins given-up sets that follow each other without a gap. Only the backups at the two ends of a
// run need a usable boundary: for sets from backup 10 to 20 and from 20 to 30, the run can be
// pruned even if the position of 20 isn't known.
std::vector<GivenUpRun> findGivenUpRuns(const std::vector<Verdict>& verdicts, const SetRules& rules)
{
    std::vector<GivenUpRun> runs;
    for (auto first = verdicts.begin(); first != verdicts.end();) {
        if (!first->isGivenUp) {
            ++first;
            continue;
        }
        auto last = first;
        while (last + 1 != verdicts.end() && (last + 1)->isGivenUp && (last + 1)->set.olderKey == last->set.newerKey)
            ++last;
        const BackupPoint* older = rules.usable(first->set.olderKey);
        const BackupPoint* newer = rules.usable(last->set.newerKey);
        if (older && newer) {
            // Uncertain stretches at both ends stay out. If the older backup has the ID 100 with
            // an estimate from 90, and the newer one 200 with an estimate from 190, the range goes
            // from 100 to 190. The floor is that of the last set, as the floors of earlier members
            // would include the starts of sets in this same run.
            GivenUpRun run{{*older->lastEventID, std::min(startOf(*newer), last->floor)}, {}};
            for (auto member = first; member <= last; ++member) {
                // Sets without an ID widen the range but can't be reported.
                if (member->set.id)
                    run.sets.push_back(*member->set.id);
            }
            if (!run.range.isEmpty())
                runs.push_back(std::move(run));
        }
        first = last + 1;
    }
    return runs;
}

// MARK: Below the oldest backup

/// The lowest event that a listed backup or a set may need.
std::uint64_t lowestNeeded(const Sets& sets, const JournalRetention::Keys& listed, const SetRules& rules)
{
    // Stays open if no backup or set gives a limit; belowOldest makes sure beforehand that the
    // oldest listed backup gives one.
    std::uint64_t lowest = EventRange::open;
    for (const std::int64_t key : listed) {
        if (const BackupPoint* backup = rules.usable(key))
            lowest = std::min(lowest, startOf(*backup));
    }
    for (const ChangeSetRecord& set : sets) {
        const BackupPoint* older = rules.known(set.olderKey);
        // Event IDs of another store can't be compared with those of this journal, so the whole
        // set is passed over, its lowerID included.
        if (older && !rules.isOfStore(*older))
            continue;
        if (older)
            lowest = std::min(lowest, startOf(*older));
        // The set's own lowerID counts too, since its older backup may be unknown or have a
        // different boundary by now.
        lowest = std::min(lowest, set.lowerID.value_or(EventRange::open));
    }
    return lowest;
}

// The checks run in a fixed order, and the first that fails gives the reason and the note. Each
// note begins with the same words, by which RetentionRunner picks its log level.
BelowOldest belowOldest(const Sets& sets, const SetRules& rules)
{
    using Reason = BelowOldest::Reason;
    const std::optional<JournalRetention::Keys>& listed = rules.given().listedKeys;
    if (!listed || listed->empty())
        return {
            {}, "below the oldest listed backup: nothing (Time Machine's list can't be read)", {Reason::noList}, {}};

    const std::int64_t oldest = *listed->begin();
    const auto nothing = [oldest](Reason reason, std::string_view why) {
        return BelowOldest{
            {}, concat("below the oldest listed backup ", oldest, ": nothing (", why, ")"), {reason}, oldest};
    };
    // If only some destinations are in the list, a backup older than the oldest listed one may
    // return and need these events.
    if (!rules.isListWhole()) {
        const std::optional<std::int64_t> count = rules.given().destinations;
        const std::string holders =
            count ? concat(*count, " destinations hold backups") : "how many destinations hold backups isn't known";
        return {{},
            concat("below the oldest listed backup: nothing (", holders, ": another one's backups may come back)"),
            {Reason::destinations, count}, oldest};
    }
    if (!rules.usable(oldest))
        return nothing(Reason::boundaryUnknown, "its boundary isn't known in this journal");
    if (!rules.isOldEnough(oldest))
        return nothing(Reason::tooYoung, "younger than the minimum age");
    // The first listed interval ends at this backup. With a single backup there is no such
    // interval, and the check is skipped.
    if (listed->size() > 1 && !rules.usable(*std::next(listed->begin())))
        return nothing(Reason::nextBoundaryUnknown, "the next listed backup's boundary isn't known in this journal");
    // Such a set reads events from below the oldest listed backup, whatever scope it belongs to.
    if (std::ranges::any_of(sets, [oldest](const ChangeSetRecord& set) { return set.olderKey < oldest; }))
        return nothing(Reason::setStartsBefore, "a stored set still starts before it");
    // The oldest backup is usable and listed, so the upper end is at most where that backup
    // starts; sets and other backups can only lower it.
    const EventRange range{0, lowestNeeded(sets, *listed, rules)};
    if (range.isEmpty())
        return nothing(Reason::nothingBelow, "no event lies below what the sets read");
    return {
        range, concat("below the oldest listed backup ", oldest, ": ", range.description()), {Reason::applies}, oldest};
}

// MARK: All scopes

std::string scopeNote(const std::string& scope, const std::vector<Verdict>& verdicts, std::size_t runs,
    std::size_t ranges, const SetRules& rules)
{
    const auto isFinal = [&](const Verdict& verdict) { return rules.isFinal(verdict.set); };
    const auto isEstimated = [&](const Verdict& verdict) {
        return isFinal(verdict) && verdict.set.boundary == Boundary::estimated;
    };
    return concat(scope, ": ", verdicts.size(), " set(s), ", std::ranges::count_if(verdicts, isFinal), " final (",
        std::ranges::count_if(verdicts, isEstimated), " estimated), ",
        std::ranges::count_if(verdicts, &Verdict::isGivenUp), " given up (", runs, " prunable run(s)), ", ranges,
        " deletable range(s)");
}

bool overlapsAny(const EventRange& range, const std::vector<EventRange>& ranges)
{
    return std::ranges::any_of(ranges, [&range](const EventRange& other) { return range.overlaps(other); });
}

} // namespace

JournalRetention::Explanation JournalRetention::plan(const SetsByScope& sets, const std::vector<BackupPoint>& backups,
    const std::optional<std::string>& storeUUID, const Rules& given)
{
    Explanation explanation;
    Plan& plan = explanation.plan;
    for (const auto& [scope, ofScope] : sets)
        plan.scopes.push_back(scope);
    // Without the UUID no backup can be matched to the journal. The scopes are already filled in,
    // but there are no ranges.
    if (!storeUUID) {
        plan.notes = {"the journal has no FSEvents store UUID"};
        return explanation;
    }
    // Past this point the loop runs at least once, which the later dereference of allowed relies
    // on.
    if (sets.empty()) {
        plan.notes = {"no indexed scopes: nothing is known to be final"};
        return explanation;
    }

    const SetRules rules(backups, *storeUUID, given);
    Sets all;
    std::vector<GivenUpRun> allRuns;
    std::optional<std::vector<EventRange>> allowed; // by every scope so far
    for (const auto& [scope, ofScope] : sets) {
        Sets ordered = ofScope;
        // The judging compares sets with their neighbours by position, so they must be in the
        // order of their newer backups.
        std::ranges::stable_sort(ordered, {}, &ChangeSetRecord::newerKey);
        std::vector<Verdict> verdicts = judge(ordered, floors(ordered, rules), rules);
        const std::vector<GivenUpRun> runs = findGivenUpRuns(verdicts, rules);

        std::vector<EventRange> ranges;
        for (const Verdict& verdict : verdicts) {
            if (verdict.deletable)
                ranges.push_back(*verdict.deletable);
        }
        // Creates the scope's entry even when it has no runs.
        std::vector<EventRange>& runRanges = explanation.givenUpRuns[scope];
        for (const GivenUpRun& run : runs)
            runRanges.push_back(run.range);
        ranges = coalesceRanges(std::move(ranges), runRanges);
        // Must come before the next statement, which may move ranges away.
        plan.notes.push_back(scopeNote(scope, verdicts, runs.size(), ranges.size(), rules));
        // Later scopes can only narrow the result: if one allows 100 to 300 and another 200 to
        // 400, 200 to 300 remains. A scope that allows nothing empties it for all of them.
        allowed = allowed ? sharedRanges(*allowed, ranges) : std::move(ranges);

        explanation.verdicts.emplace(scope, std::move(verdicts));
        all.insert(all.end(), ordered.begin(), ordered.end());
        allRuns.insert(allRuns.end(), runs.begin(), runs.end());
    }
    // Looks at the sets of all scopes at once, so its range is added after the sharing and needs
    // no further consent from single scopes.
    explanation.below = belowOldest(all, rules);
    plan.notes.push_back(explanation.below->note);
    plan.ranges = std::move(*allowed);
    if (explanation.below->range)
        plan.ranges = coalesceRanges(std::move(plan.ranges), {*explanation.below->range});

    // These sets lose events that would be needed to make them again, so their estimated
    // boundaries become permanent. Sets without a positive ID or without both event IDs are left
    // out.
    for (const ChangeSetRecord& set : all) {
        if (set.boundary == Boundary::estimated && set.id.value_or(0) > 0 && set.lowerID && set.upperID &&
            overlapsAny({*set.lowerID, *set.upperID}, plan.ranges))
            plan.estimatedSets.push_back(*set.id);
    }
    // The set sorts the IDs and drops repeats. A run counts only if it overlaps the final ranges,
    // because other scopes may have held its events back.
    std::set<std::int64_t> givenUp;
    for (const GivenUpRun& run : allRuns) {
        if (overlapsAny(run.range, plan.ranges))
            givenUp.insert(run.sets.begin(), run.sets.end());
    }
    plan.givenUpSets.assign(givenUp.begin(), givenUp.end());
    return explanation;
}

JournalRetention::Plan JournalRetention::planFromIndex(
    ChangeIndexStore& index, const std::optional<std::string>& storeUUID, const Rules& rules)
{
    SetsByScope sets;
    std::vector<BackupPoint> backups;
    {
        // The reading ends with this block; the plan is then computed from the copies.
        const ChangeIndexStore::Reading reading = index.read();
        // The scope is looked up before push_back moves the record, so it is still intact as the
        // key.
        for (ChangeSetRecord& set : index.allChangeSets())
            sets[set.scope].push_back(std::move(set));
        backups = index.checkedBackups();
    }
    return plan(sets, backups, storeUUID, rules).plan;
}

} // namespace corvane
