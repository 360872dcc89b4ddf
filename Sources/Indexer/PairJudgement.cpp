/*
 * Decides for a pair of neighbouring backups whether its stored set stays, is split, is built from
 * the journal or gives way to a record of the problem. `judge` picks the path and hands pairs that
 * no stored set settles to `judgeWithin` or `judgeOutside`. Pairs have to come from older to
 * newer, because `known_` carries the states at the end of one window into the next and is emptied
 * where they become uncertain. `timeline_` is shared as well: events read for one pair serve later
 * ones that they cover.
 */
#include "Sources/Indexer/IndexUpdate.h"

#include "Platform/Foundation/Text.h"
#include "Sources/Index/SetNotes.h"

#include <algorithm>

namespace corvane {

using Method = ChangeSetRecord::Method;
using Problem = JournalWindow::Problem;
using Status = ChangeSetRecord::Status;

namespace {

// Notes can be joined from several parts, so the text is searched and not compared.
bool wasGivenUp(const ChangeSetRecord& set)
{
    return set.note && set.note->find(SetNotes::givenUp) != std::string::npos;
}

void noteGivenUp(Problem& problem) { problem.note += platform::concat("; ", SetNotes::givenUpWhenPruned); }

bool isComplete(const ChangeSetRecord& set) { return set.status == Status::complete; }

} // namespace

void IndexUpdate::judge(const Pair& pair, bool isWithinHorizon, bool isLearnt)
{
    // Splitting comes before reuse, because the spanning set is complete itself and `reusableSet`
    // could return it as it is.
    if (isWithinHorizon && split(pair))
        return;
    if (const ChangeSetRecord* set = reusableSet(pair)) {
        if (isLearnt)
            learn(*set);
        return;
    }
    const ChangeSetRecord* stored = storedSet(pair);
    // This has to come before `judgeWithin`: `keepsCompleteSet` does not look at holes and could
    // keep a set whose window has lost events.
    if (stored && isComplete(*stored) && stored->method == Method::journal) {
        if (const std::optional<EventRange> hole = pair.firstHole(holesFor(pair))) {
            mark(pair, {Status::needsFallback, JournalWindow::kernelDropNote(*hole)});
            return;
        }
    }
    isWithinHorizon ? judgeWithin(pair) : judgeOutside(pair);
}

/// Pairs outside of the horizon are never built. They get a record where something shows that there were changes.
void IndexUpdate::judgeOutside(const Pair& pair)
{
    const std::int64_t newerKey = *pair.newer.indexKey();
    const auto longer = sets_.find(newerKey);
    // A set that ends at the same backup but starts at another one, such as 100 to 300 for the
    // pair 200 to 300. The record made below takes its place in `sets_`.
    const bool isLonger = longer != sets_.end() && longer->second.olderKey != *pair.older.indexKey();
    std::vector<ChangeSetRecord> covering;
    if (isLonger)
        covering.push_back(longer->second);
    else if (isTagged_ && longer == sets_.end())
        covering = coveringSets(pair);
    // A longer set is enough for a record. Without one, the update must be tagged, no set may be
    // stored for the pair, and a covering set or the journal must point to changes. Otherwise
    // nothing is written, and the next pair starts without known states.
    if (!isLonger && (!isTagged_ || longer != sets_.end() || (covering.empty() && !journalSawWindow(pair)))) {
        known_ = KnownStates();
        return;
    }

    std::optional<Problem> problem = pair.check(indexer_.currentStoreUUID);
    if (!problem) {
        // Holes are not looked at where a longer set exists; if the window has no other problem,
        // the record is then pending.
        const std::optional<EventRange> hole = isLonger ? std::nullopt : pair.firstHole(holes_);
        problem = hole ? Problem{Status::needsFallback, JournalWindow::kernelDropNote(*hole)}
                       : Problem{Status::pending, std::string(SetNotes::outsideHorizon)};
    }
    if (std::ranges::any_of(covering, wasGivenUp))
        noteGivenUp(*problem);
    sets_[newerKey] = mark(pair, *problem);
}

void IndexUpdate::judgeWithin(const Pair& pair)
{
    if (keepsCompleteSet(pair))
        return;
    if (std::optional<Problem> problem = pair.check(indexer_.currentStoreUUID)) {
        if (keepsFailedSet(pair))
            return;
        // The new record replaces the note, so the mark of the old one has to be carried over or
        // it would be lost.
        if (const ChangeSetRecord* stored = storedSet(pair); stored && wasGivenUp(*stored))
            noteGivenUp(*problem);
        mark(pair, *problem);
    } else if (const std::optional<EventRange> hole = pair.firstHole(holes_)) {
        if (!keepsFailedSet(pair))
            mark(pair, {Status::needsFallback, JournalWindow::kernelDropNote(*hole)});
    } else {
        build(pair);
    }
}

/// A complete set stays when its events are gone: nothing could take its place.
bool IndexUpdate::keepsCompleteSet(const Pair& pair)
{
    const ChangeSetRecord* stored = storedSet(pair);
    if (!stored || !isComplete(*stored) || !stored->id)
        return false;
    // False lets the set be judged anew, as its events can still be read. The timeline loaded for
    // this test then serves `build` as well.
    if (!pair.check(indexer_.currentStoreUUID) && timeline(pair.range()))
        return false;
    learn(*stored);
    return true;
}

/// A failure that was recorded once is not written again.
bool IndexUpdate::keepsFailedSet(const Pair& pair)
{
    const ChangeSetRecord* stored = storedSet(pair);
    if (!stored || stored->status != Status::failed)
        return false;
    results_.push_back(*stored);
    // The states after a failed window are unknown, so the next pair must not start from those
    // before it.
    known_ = KnownStates();
    return true;
}

void IndexUpdate::build(const Pair& pair)
{
    const EventTimeline* events = timeline(pair.range());
    if (!events) {
        mark(pair, {Status::needsFallback, std::string(SetNotes::historyTooShort)});
        return;
    }
    const ChangeSetBuilder::Result result = buildEntries(pair, *events, known_);
    // The journal is asked again once the events have been read, so that a hole which shows up
    // only now still spoils the set. The entries are then dropped and the record is written
    // without them.
    if (const auto hole = pair.firstHole(indexer_.journal->checkedHoles(indexer_.currentStoreUUID))) {
        ChangeSetRecord spoilt = recordFor(pair);
        spoilt.status = Status::needsFallback;
        spoilt.rescan = ChangeSetRecord::Rescan::current;
        spoilt.note = JournalWindow::kernelDropNote(*hole);
        write(spoilt, {});
        known_ = KnownStates();
        return;
    }
    write(builtRecord(pair, result), result.entries);
    known_.record(result.entries);
}

/// A set that spans listed backups gives way to one for each of them, all of them or none.
bool IndexUpdate::split(const Pair& pair)
{
    const auto inner = splits_.find(*pair.newer.indexKey());
    const ChangeSetRecord* spanning = storedSet(pair);
    // The first inner backup is the oldest, so testing it alone tells whether all parts end within
    // the horizon.
    if (inner == splits_.end() || !spanning || !isComplete(*spanning) ||
        *inner->second.front().indexKey() < horizonKey_)
        return false;

    std::vector<Pair> parts;
    // Each part starts where the one before it ended: for the pair 100 to 400 with 200 and 300
    // inside, they are 100 to 200, 200 to 300 and 300 to 400.
    const BackupPoint* older = &pair.older;
    for (const BackupPoint& backup : inner->second) {
        parts.push_back({*older, backup});
        older = &backup;
    }
    parts.push_back({*older, pair.newer});
    for (const Pair& part : parts) {
        if (part.check(indexer_.currentStoreUUID) || part.firstHole(holes_))
            return false;
    }

    // The states pass from part to part in a copy. If a part fails, `known_` and `results_` are as
    // before, and `judge` goes on with the spanning set.
    KnownStates known = known_;
    std::vector<ChangeIndexStore::SetWithEntries> sets;
    for (const Pair& part : parts) {
        const EventTimeline* events = timeline(part.range());
        if (!events)
            return false;
        ChangeSetBuilder::Result result = buildEntries(part, *events, known);
        if (part.firstHole(indexer_.journal->checkedHoles(indexer_.currentStoreUUID)))
            return false;
        known.record(result.entries);
        ChangeSetRecord record = builtRecord(part, result);
        sets.emplace_back(std::move(record), std::move(result.entries));
    }
    // Nothing is written until the last part is built, and all of them go to the store in one
    // call.
    const std::vector<ChangeSetRecord> stored = indexer_.store->writeSet(scope_, *pair.newer.indexKey(), sets);
    results_.insert(results_.end(), stored.begin(), stored.end());
    known_ = std::move(known);
    ++stats_.split;
    return true;
}

const ChangeSetRecord* IndexUpdate::storedSet(const Pair& pair) const
{
    const auto set = sets_.find(*pair.newer.indexKey());
    // Both ends must match; a set that merely ends at the same backup is not this pair's.
    return set != sets_.end() && set->second.olderKey == *pair.older.indexKey() ? &set->second : nullptr;
}

const ChangeSetRecord* IndexUpdate::reusableSet(const Pair& pair) const
{
    const ChangeSetRecord* set = storedSet(pair);
    if (!set || !isComplete(*set) || !set->id)
        return nullptr;
    // Sets made in another way are reused without a look at bounds or holes. A journal set must
    // still have the bounds that `recordFor` gives now: if the upper ID went from 500 to 510, it
    // is not reused.
    if (set->method != Method::journal)
        return set;
    const ChangeSetRecord now = recordFor(pair);
    const bool isSame = set->lowerID == now.lowerID && set->upperID == now.upperID && set->boundary == now.boundary;
    return isSame && !pair.firstHole(holesFor(pair)) ? set : nullptr;
}

std::vector<ChangeSetRecord> IndexUpdate::coveringSets(const Pair& pair) const
{
    const std::int64_t olderKey = *pair.older.indexKey();
    const std::int64_t newerKey = *pair.newer.indexKey();
    // A kept segment may share its ends with the pair, but an old set must reach beyond both. For
    // the pair 200 to 300, a segment 200 to 400 counts, while an old set needs to be something
    // like 100 to 400.
    const auto segment = std::ranges::find_if(
        keptSegments_, [&](const SetSegment& kept) { return kept.a <= olderKey && newerKey <= kept.b; });
    if (segment != keptSegments_.end())
        return segment->pieces;
    std::vector<ChangeSetRecord> covering;
    for (const auto& [key, set] : oldSets_) {
        if (set.olderKey < olderKey && newerKey < key)
            covering.push_back(set);
    }
    return covering;
}

// The window needs a known upper end, which the callers ensure with `check`. The result points
// into `timeline_`, so it must not be used after a later call has loaded another range.
const EventTimeline* IndexUpdate::timeline(const EventRange& window)
{
    if (timeline_ && timeline_->covers(window.lowerExclusive, window.upperInclusive))
        return &*timeline_;
    const std::uint64_t start = window.lowerExclusive;
    timeline_.emplace(std::vector<ChangeEvent>(), start, start);
    const std::optional<std::uint64_t> head =
        indexer_.journal->readCoveredEvents(scope_, start, indexer_.currentStoreUUID,
            [this](const std::vector<ChangeEvent>& batch) { timeline_->extend(batch, batch.back().eventID); });
    // A partly read timeline must not stay behind for other pairs. For a window up to 900, a head
    // of 880 gives null.
    if (!head || *head < window.upperInclusive) {
        timeline_.reset();
        return nullptr;
    }
    // Adds no events but moves the head, so that a quiet stretch after the last event counts as
    // covered.
    timeline_->extend({}, *head);
    return &*timeline_;
}

ChangeSetBuilder::Result IndexUpdate::buildEntries(
    const Pair& pair, const EventTimeline& events, const KnownStates& known)
{
    std::uint64_t reached = events.head();
    ChangeSetBuilder::CatchUpSource source;
    // Without a replayer the source stays empty. The lambda refers to locals, so it may be called
    // only while `build` runs.
    if (indexer_.replayer)
        source = [&] { return catchUp(events.head(), reached); };
    const bool isNewest = pair.newer.indexKey() == listed_.back().indexKey();
    ChangeSetBuilder::Result result =
        indexer_.builder.build(scope_, pair.older, pair.newer, events, known, isNewest, source);
    // `events` is `timeline_` itself in both callers, so what was caught up extends it in place
    // and is there for the next pair.
    if (reached > events.head())
        timeline_->extend(result.caughtUp, reached);
    return result;
}

/// What happened since `head`, by way of the journal; nothing where some of it may be missing.
std::optional<std::vector<ChangeEvent>> IndexUpdate::catchUp(std::uint64_t head, std::uint64_t& reached)
{
    const std::optional<std::uint64_t> end = indexer_.replayer->replay(scope_, head);
    if (!end)
        return std::nullopt;
    if (*end <= head)
        return std::vector<ChangeEvent>();
    auto covered = indexer_.journal->coveredEvents(scope_, head, indexer_.currentStoreUUID);
    if (!covered || covered->head < *end)
        return std::nullopt;
    // `reached` changes only on this path, after the journal is known to cover the replay. With a
    // replay up to 520 and a journal up to 530, events above 520 are dropped, so that the events
    // match the head reported.
    reached = *end;
    std::erase_if(covered->events, [&](const ChangeEvent& event) { return event.eventID > *end; });
    return std::move(covered->events);
}

ChangeSetRecord IndexUpdate::builtRecord(const Pair& pair, const ChangeSetBuilder::Result& result) const
{
    ChangeSetRecord record = recordFor(pair);
    record.method = Method::journal;
    record.status = Status::complete;
    record.rescan = result.rescan;
    record.note = result.summary();
    return record;
}

} // namespace corvane
