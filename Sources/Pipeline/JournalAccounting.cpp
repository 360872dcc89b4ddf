/*
 * Explains the journal's events by subtraction. The retention plan gives verdicts on the sets;
 * scope by scope these become windows of event IDs, and the windows, the gaps between them and the
 * stretches below and above enter accounted_ with a reason. What remains of the span up to the
 * newest event, after the spans of retired stores are taken out too, is orphaned if it holds
 * events. The helpers read storeUUID_ and explanation_, so run() sets both before any accounting.
 */
#include "Sources/Pipeline/JournalAccounting.h"

#include "Platform/Foundation/Text.h"
#include "Sources/Base/EpochKey.h"
#include "Sources/Index/SetNotes.h"
#include "Sources/Journal/Store/JournalMeta.h"
#include "Sources/Journal/Store/JournalStore.h"

#include <algorithm>
#include <limits>

namespace corvane {

using platform::concat;
using Below = JournalRetention::BelowOldest::Reason;
using Keep = JournalRetention::Keep;
using Reason = IndexInvariants::Reason;

namespace {

// Giving up takes precedence over the kept value, and the set's note tells an unknown boundary
// from a plain bracket. A verdict without a kept value counts as not final.
Reason reasonOf(const JournalRetention::Verdict& verdict)
{
    if (verdict.isGivenUp) {
        const bool isEndUnknown =
            verdict.set.note && verdict.set.note->find(SetNotes::boundaryUnknown) != std::string::npos;
        return isEndUnknown ? Reason::givenUpUnknownEnd : Reason::bracket;
    }
    switch (verdict.kept.value_or(Keep::notFinal)) {
    case Keep::notFinal: return Reason::windowNotFinal;
    case Keep::newest: return Reason::windowNewest;
    case Keep::previousUnsettled:
    case Keep::nextUnsettled: return Reason::windowNextToUnsettled;
    case Keep::firstNotFromOldest: return Reason::windowFirstSet;
    case Keep::bracket: return Reason::bracket;
    }
    return Reason::windowNotFinal;
}

} // namespace

JournalAccounting::JournalAccounting(
    const IndexInvariants::Inputs& inputs, const IndexSnapshot& snapshot, IndexInvariants::Report& report)
    : inputs_(inputs), snapshot_(snapshot), report_(report)
{
    for (const BackupPoint& backup : snapshot.backups) {
        // A backup without a date has no key to be found by. The map points into the snapshot,
        // which must outlive this object; on a duplicate key the first backup stays.
        if (backup.date)
            backups_.emplace(*backup.indexKey(), &backup);
    }
}

void JournalAccounting::run()
{
    storeUUID_ = JournalStore::metaValue(inputs_.journal.lock(), JournalMeta::storeUUIDKey);
    const std::optional<std::uint64_t> newest = inputs_.journal.newestEventID();
    // Without a store UUID or a newest event there is nothing to account for, and the report stays
    // as it was.
    if (!storeUUID_ || !newest)
        return;
    explain();
    for (const EventRange& range : explanation_.plan.ranges)
        account(range, Reason::dueForPrune);
    if (snapshot_.sets.empty())
        account({0, *newest}, Reason::noIndexYet);
    for (const auto& [scope, verdicts] : explanation_.verdicts)
        accountScope(scope, verdicts);

    // Begin with the whole journal as one orphan and cut out what has a reason. With a newest
    // event of 1000 and (0, 400] and (300, 900] accounted for, (900, 1000] is left.
    std::vector<EventRange> orphans{{0, *newest}};
    for (const EventRange& range : accounted_)
        orphans = subtractRange(orphans, range);
    countRetired(orphans);
    countOrphans(orphans);
}

/// As the journal is pruned.
void JournalAccounting::explain()
{
    JournalRetention::Rules rules{.now = inputs_.now, .minimumAge = inputs_.minimumAge, .appHorizon = inputs_.horizon};
    rules.listedKeys = JournalRetention::backupKeys(MergedBackupList::dates(inputs_.list.points));
    rules.destinations = inputs_.list.destinationCount;
    rules.isMerged = inputs_.list.isMerged;
    explanation_ = JournalRetention::plan(snapshot_.sets, snapshot_.backups, storeUUID_, rules);
}

// MARK: Reasons

void JournalAccounting::account(const EventRange& range, Reason reason)
{
    if (range.isEmpty())
        return;
    accounted_.push_back(range);
    // Counts ranges, not events.
    ++report_.kept[reason];
}

void JournalAccounting::accountScope(const std::string& scope, const std::vector<Verdict>& verdicts)
{
    // Sets whose IDs give no usable window are put aside, since the keys of their backups may
    // still explain a gap. The pointers refer to explanation_, which mustn't change meanwhile.
    std::vector<Window> windows;
    Verdicts windowless;
    for (const Verdict& verdict : verdicts) {
        if (const std::optional<EventRange> range = window(verdict))
            windows.push_back({*range, &verdict});
        else
            windowless.push_back(&verdict);
    }
    const auto runs = explanation_.givenUpRuns.find(scope);
    for (const Window& each : windows)
        accountWindow(each, runs == explanation_.givenUpRuns.end() ? std::vector<EventRange>() : runs->second);

    // Gaps show only in the order of the lower bounds. The highest upper bound so far counts, not
    // the previous window's: after (10, 50] and (20, 30], a window from 60 leaves the gap (50,
    // 60], not (30, 60].
    std::ranges::stable_sort(windows, {}, [](const Window& each) { return each.range.lowerExclusive; });
    std::uint64_t highest = 0;
    for (std::size_t index = 0; index < windows.size(); ++index) {
        const Window& each = windows[index];
        if (index == 0)
            accountBelow(each, windowless);
        else
            accountGap({highest, each.range.lowerExclusive}, windows[index - 1].verdict->set.newerKey,
                each.verdict->set.olderKey, windowless);
        highest = std::max(highest, each.range.upperInclusive);
    }
    accountTail(windows, windowless, highest);
}

std::optional<EventRange> JournalAccounting::window(const Verdict& verdict) const
{
    const ChangeSetRecord& set = verdict.set;
    if (!set.lowerID || !set.upperID || *set.lowerID >= *set.upperID)
        return std::nullopt;
    EventRange range{*set.lowerID, *set.upperID};
    if (const BackupPoint* older = backup(set.olderKey)) {
        // The window may only grow downwards: with a lowerID of 100, a boundary of 90 gives 90,
        // while 120 leaves 100. backup() has made sure that lastEventID is there.
        const std::uint64_t boundary = older->boundaryEstimate ? older->boundaryEstimate->lower : *older->lastEventID;
        range.lowerExclusive = std::min(range.lowerExclusive, boundary);
    }
    return range;
}

const BackupPoint* JournalAccounting::backup(std::int64_t key) const
{
    const auto found = backups_.find(key);
    // Event IDs can be compared only within one event store, so a backup from another store counts
    // as not found.
    if (found == backups_.end() || !found->second->lastEventID || found->second->fsEventStoreUUID != storeUUID_)
        return nullptr;
    return found->second;
}

void JournalAccounting::accountWindow(const Window& window, const std::vector<EventRange>& givenUpRuns)
{
    const Verdict& verdict = *window.verdict;
    // A set kept as firstNotFromOldest gets a reason only if the plan has a finding on what lies
    // below, other than destinations or noList. Otherwise nothing is entered here, and its events
    // can end up as orphans.
    const bool firstSetCounts = explanation_.below && !belowIs({Below::destinations, Below::noList});
    if (verdict.kept == Keep::firstNotFromOldest && !firstSetCounts)
        return;
    // Only the edges around the deletable part are brackets: for the window (100, 200] with (120,
    // 180] deletable these are (100, 120] and (180, 200]. The middle needs its reason from the
    // plan's ranges.
    if (verdict.deletable) {
        account({window.range.lowerExclusive, verdict.deletable->lowerExclusive}, Reason::bracket);
        account({verdict.deletable->upperInclusive, window.range.upperInclusive}, Reason::bracket);
        return;
    }
    std::vector<EventRange> pieces{window.range};
    if (verdict.isGivenUp) {
        for (const EventRange& run : givenUpRuns)
            pieces = subtractRange(pieces, run);
    }
    for (const EventRange& piece : pieces)
        account(piece, reasonOf(verdict));
}

/// What lies below the scope's first window.
void JournalAccounting::accountBelow(const Window& first, const Verdicts& windowless)
{
    const EventRange gap{0, first.range.lowerExclusive};
    const std::int64_t olderKey = first.verdict->set.olderKey;
    const bool hasEarlierSet = std::ranges::any_of(
        windowless, [olderKey](const Verdict* verdict) { return verdict->set.newerKey <= olderKey; });
    // accountGap() applies the same test to the same key, so it is sure to find such a set.
    if (hasEarlierSet)
        accountGap(gap, std::nullopt, olderKey, windowless);
    else if (belowIs({Below::boundaryUnknown, Below::tooYoung, Below::nextBoundaryUnknown}))
        account(gap, Reason::beforeFirstKnownBoundary);
    else if (belowIs({Below::applies, Below::nothingBelow}) && explanation_.below->key)
        accountGap(gap, explanation_.below->key, olderKey, windowless);
}

/// What lies above the scope's last window.
void JournalAccounting::accountTail(
    const std::vector<Window>& windows, const Verdicts& windowless, std::uint64_t highest)
{
    // Splits the top at the last event of the newest listed backup: with windows up to 500 and
    // that backup at 650, (500, 650] is a gap between backups, and what follows isn't backed up
    // yet.
    const std::uint64_t end = std::max(highest, newestBound().value_or(0));
    if (!windows.empty())
        accountGap({highest, end}, windows.back().verdict->set.newerKey, lastListedKey(), windowless);
    else if (!windowless.empty())
        account({0, end}, reasonOf(*windowless.front()));
    else
        accountGap({0, end}, std::numeric_limits<std::int64_t>::min(), lastListedKey(), windowless);
    account({end, EventRange::open}, Reason::notBackedUpYet);
}

/// A stretch between two backups: a set that doesn't know its place there explains it, or a set that is still to come.
void JournalAccounting::accountGap(const EventRange& gap, Key low, Key high, const Verdicts& windowless)
{
    const auto lies = [&](const Verdict* verdict) {
        const std::int64_t key = verdict->set.newerKey;
        return (!low || key > *low) && (!high || key <= *high);
    };
    if (const auto verdict = std::ranges::find_if(windowless, lies); verdict != windowless.end())
        return account(gap, reasonOf(**verdict));
    // Only a newer backup later than the horizon makes a pair that is still to come: with a
    // horizon key of 1000, a high of 1500 gets a reason and 1000 gets none.
    const Key horizonKey = inputs_.horizon ? Key(epochKey(inputs_.now - *inputs_.horizon)) : std::nullopt;
    if (low && high && (!horizonKey || *horizonKey < *high))
        account(gap, Reason::unbuiltPair);
}

JournalAccounting::Key JournalAccounting::lastListedKey() const
{
    // Takes the last point for the newest, so the list has to be in ascending order.
    return inputs_.list.points.empty() ? std::nullopt : Key(inputs_.list.points.back().key());
}

std::optional<std::uint64_t> JournalAccounting::newestBound() const
{
    const Key key = lastListedKey();
    const BackupPoint* newest = key ? backup(*key) : nullptr;
    return newest ? newest->lastEventID : std::nullopt;
}

bool JournalAccounting::belowIs(std::initializer_list<Below> reasons) const
{
    return explanation_.below && std::ranges::find(reasons, explanation_.below->why.reason) != reasons.end();
}

// MARK: Counting

void JournalAccounting::countRetired(std::vector<EventRange>& orphans)
{
    std::int64_t counted = 0;
    for (const JournalStore::RetiredStore& store : inputs_.journal.retiredStores()) {
        if (!store.span)
            continue;
        // Taken out whether or not it is counted: the cap limits the work and the reported figure,
        // but can't turn retired events into orphans.
        orphans = subtractRange(orphans, *store.span);
        if (counted++ < inputs_.caps.ranges)
            report_.retiredStoreEvents += inputs_.journal.countEvents(*store.span, inputs_.caps.eventsPerRange).count;
    }
}

void JournalAccounting::countOrphans(const std::vector<EventRange>& orphans)
{
    for (const EventRange& range : orphans) {
        // Ranges without events take up no place under the cap. Once it is reached, the rest isn't
        // looked at, and the total becomes a lower bound.
        if (static_cast<std::int64_t>(report_.orphanRanges.size()) == inputs_.caps.ranges) {
            report_.orphanEventsCapped = true;
            break;
        }
        const JournalStore::Count events = inputs_.journal.countEvents(range, inputs_.caps.eventsPerRange);
        if (events.count == 0)
            continue;
        report_.orphanRanges.push_back(range);
        report_.orphanEvents += events.count;
        report_.orphanEventsCapped |= events.reachedLimit;
    }
    if (report_.orphanRanges.empty())
        return;
    std::vector<std::string> ranges;
    for (const EventRange& range : report_.orphanRanges)
        ranges.push_back(range.description());
    report_.details.push_back(
        concat("J1: ", report_.orphanEventsCapped ? "≥ " : "", report_.orphanEvents, " orphan event(s) in ",
            platform::join(ranges, " "), explanation_.below ? "; " + explanation_.below->note : ""));
}

} // namespace corvane
