/*
 * Records live events as a chain of segments and hands what was missed to the gap filler. start
 * calls begin, which reads what the last run left, lists the gaps and opens a segment; timers call
 * rollOver, which closes the running segment, claims its range as coverage and opens the next
 * where it ended; stop closes the last one on a thread of its own. controlLock_ keeps these steps
 * apart: begin and the methods that open and close segments expect it to be held, and storeUUID_,
 * segment_ and stream_ are used under it. hasBegun_ tells whether the last run's state was read,
 * which has to happen before it is overwritten.
 */
#include "Sources/Journal/Recording/JournalRecorder.h"

#include "Platform/Foundation/Text.h"
#include "Platform/Threads/Thread.h"
#include "Sources/Base/JournalPath.h"
#include "Sources/Journal/Recording/GapFiller.h"
#include "Sources/Journal/Recording/LiveSegment.h"
#include "Sources/Journal/Recording/RecorderContext.h"
#include "Sources/Journal/Store/JournalMeta.h"

#include <algorithm>
#include <atomic>
#include <exception>
#include <system_error>
#include <utility>

namespace corvane {

using platform::concat;
using platform::Deadline;

namespace {

constexpr double segmentCloseTimeout = 15; // seconds
constexpr double shareForStream = 0.9;     // of the time for a stop; the rest is for what has to be written

/// 0 where it can't be read: then all that was ever pruned stays unclaimed.
std::int64_t pruneGeneration(JournalStore& store)
{
    try {
        return store.pruneGeneration();
    } catch (const JournalStore::StoreError&) {
        return 0;
    }
}

/// Runs `action` after a while, once for all that ask for it in between.
std::function<bool()> delayed(std::shared_ptr<SamplingScheduler> queue, double delay, platform::Action action)
{
    // The flag is shared, because the queued action has to clear the same one that the returned
    // function tests.
    return [queue = std::move(queue), delay, action = std::move(action),
               isScheduled = std::make_shared<std::atomic<bool>>(false)] {
        // Tests and sets in one step, so of several threads only one schedules. False tells the
        // caller that a run was already waiting.
        if (isScheduled->exchange(true))
            return false;
        // The flag is cleared before the action runs, so a request made by the action itself
        // counts. A roll-over that fails again needs this to arrange its next try.
        queue->schedule(delay, [action, isScheduled] {
            *isScheduled = false;
            action();
        });
        return true;
    };
}

} // namespace

// Without a store of its own, the filler shares the recorder's. context_ takes a copy of store and
// has to be initialised first, as gaps_ may move from it.
JournalRecorder::JournalRecorder(std::shared_ptr<JournalStore> store, std::shared_ptr<JournalStore> fillStore,
    std::shared_ptr<const EventSource> source, Configuration configuration, std::shared_ptr<SamplingScheduler> control,
    std::shared_ptr<SamplingScheduler> filler, platform::Clock now, EngineLog log)
    : context_(std::make_shared<RecorderContext>(
          store, std::move(source), std::move(configuration), std::move(now), std::move(log))),
      gaps_(std::make_shared<GapFiller>(
          context_, fillStore ? std::move(fillStore) : std::move(store), std::move(filler))),
      control_(std::move(control))
{}

JournalRecorder::~JournalRecorder()
{
    // The join below has no time limit, so the deadline for the closing thread's waits is set to
    // now first.
    context_->endBy(Deadline::after(0));
    if (closing_.joinable())
        closing_.join();
    context_->end();
}

// MARK: State

JournalRecorder::State JournalRecorder::status() const
{
    State state = context_->state();
    gaps_->describe(state);
    return state;
}

bool JournalRecorder::fillsPending() const { return gaps_->fillsPending(); }

std::optional<std::uint64_t> JournalRecorder::coverageHead(const std::vector<JournalCoverage>& rows,
    const std::vector<std::string>& paths, const std::optional<std::string>& storeUUID)
{
    // Takes the highest row for each path and the lowest of these heads: if one path is covered up
    // to 100 and 140 and another up to 120, the result is 120. Rows of other event stores don't
    // count. One path without a row, or no paths at all, gives nothing.
    std::optional<std::uint64_t> lowest;
    for (const std::string& path : paths) {
        std::optional<std::uint64_t> head;
        for (const JournalCoverage& row : rows) {
            if (row.storeUUID == storeUUID && JournalPath::isDescendant(path, row.scope))
                head = std::max(head, std::optional(row.toID));
        }
        if (!head)
            return std::nullopt;
        lowest = std::min(lowest.value_or(*head), *head);
    }
    return lowest;
}

// MARK: Start

void JournalRecorder::start(const std::function<std::optional<std::uint64_t>()>& startPoint)
{
    // Called before the lock is taken, so a slow callback doesn't hold up a stop.
    const std::optional<std::uint64_t> point = startPoint();
    {
        const std::lock_guard guard(controlLock_);
        if (isStarted_ || isStopped_)
            return;
        isStarted_ = true;
        startPoint_ = point;
        const auto rollOverSoon = [this](double delay) {
            return delayed(control_, delay, [weak = weak_from_this()] {
                if (const auto recorder = weak.lock())
                    recorder->rollOver();
            });
        };
        // Both have to be set before begin: a failure there calls restartSoon_, and the first
        // segment is given endSegmentSoon_.
        endSegmentSoon_ = rollOverSoon(context_->configuration.dropSettleDelay);
        restartSoon_ = rollOverSoon(context_->configuration.restartDelay);
        begin();
    }
    scheduleCheckpoint();
    gaps_->scheduleFill();
}

/// What the last run left in the journal's settings.
struct JournalRecorder::LastRun {
    std::optional<std::string> storeUUID;
    std::vector<EventRange> gaps;
    std::optional<std::uint64_t> openSegment; // where a segment began that it didn't close
};

void JournalRecorder::begin()
{
    const std::uint64_t head = context_->source->currentEventID();
    // hasBegun_ is still false here, so the roll-over that noteStreamFailure arranges calls begin
    // again from the top.
    if (head == 0)
        return noteStreamFailure("the event service can't be reached");
    storeUUID_ = context_->source->storeUUID();
    LastRun last;
    try {
        last = readLastRun();
    } catch (const JournalStore::StoreError& error) { // gaps that aren't known would be forgotten by the next save
        return noteStreamFailure(error.what());
    }
    // Set only once the last run's state is known. From here on, close may replace the marker.
    hasBegun_ = true;
    if (last.storeUUID && last.storeUUID != storeUUID_)
        context_->log(
            PipelineLogLevel::notice, {"FSEvents store changed (", *last.storeUUID, " -> ", storeUUID_.value_or("none"),
                                          "): earlier event IDs are not comparable"});
    registerStore(head);
    // Done before listGaps, where the filler cuts the recorded holes out of the gaps.
    if (closeOpenHoles(head) > 0)
        context_->log(PipelineLogLevel::notice,
            {"the last run didn't close a kernel-drop hole (crash?): it now ends at ", head, " and stays uncovered"});
    listGaps(head, std::move(last));
    openSegment(head);
}

JournalRecorder::LastRun JournalRecorder::readLastRun()
{
    // load locks the store itself, so it is called before the guard below is taken.
    LastRun last{.gaps = gaps_->load(storeUUID_)};
    const JournalStore::Guard journal = context_->store->lock();
    last.storeUUID = JournalStore::metaValue(journal, JournalMeta::storeUUIDKey);
    last.openSegment = JournalMeta::eventID(
        JournalMeta::payload(JournalStore::metaValue(journal, JournalMeta::openSegmentKey), storeUUID_.value_or("")));
    return last;
}

void JournalRecorder::registerStore(std::uint64_t head)
{
    if (!storeUUID_)
        return context_->log(
            PipelineLogLevel::error, "the volume has no FSEvents store UUID: coverage can't be used by the index");
    JournalStore::StoreSwitch change;
    // The lambda fills in change. If the write fails, there is no switch to report.
    if (!context_->write([&] { change = context_->store->switchStore(*storeUUID_, head); }, "store UUID: "))
        return;
    if (change.invalidHead)
        context_->log(PipelineLogLevel::error,
            {"FSEvents store ", *storeUUID_, ": ", *change.invalidHead, "; old stores are retired at a later launch"});
    for (const JournalStore::RetiredStore& store : change.retired) {
        const std::string leftovers =
            store.span ? concat("its leftovers ", store.span->description(), " are purged by the next retention check")
                       : concat("nothing of it lies above the current store's head ", head, ", nothing is purged");
        context_->log(PipelineLogLevel::notice, {"FSEvents store ", store.uuid, " is retired: ", leftovers});
    }
}

std::int64_t JournalRecorder::closeOpenHoles(std::uint64_t head)
{
    // Stays 0 if the write fails, so callers can't tell that from a journal without open holes.
    std::int64_t closed = 0;
    context_->write([&] { closed = context_->store->closeOpenHoles(head); }, "closing an open kernel-drop hole: ");
    return closed;
}

/// What happened since the last run and what that one left, as far as anybody needs it.
void JournalRecorder::listGaps(std::uint64_t head, LastRun last)
{
    // Nothing below the floor is asked of the history. With the head at 500, a start point of 300
    // is taken as it is; with 700, or without one, the floor is 500.
    const std::uint64_t floor = startPoint_ && *startPoint_ <= head ? *startPoint_ : head;
    std::vector<EventRange> missed = std::move(last.gaps);
    // A marker left at 400 with the head at 500 gives the gap 400-500: how much of that the last
    // run stored is not known.
    if (last.openSegment && *last.openSegment < head) {
        missed.push_back({*last.openSegment, head});
        context_->log(PipelineLogLevel::notice,
            {"the last run didn't close its recording (crash?): ", missed.back().description(), " is a gap"});
    }
    // Refreshed first, because the next line reads the head from the state.
    context_->updateCoverageHead(storeUUID_);
    const std::optional<std::uint64_t> covered = context_->state().coverageHead;
    missed.push_back({covered.value_or(floor), head});
    // Only for the status; the list gets its own range above.
    const EventRange launchGap{std::max(covered.value_or(floor), floor), head};
    context_->update(
        [&](State& state) { state.launchGap = launchGap.isEmpty() ? std::nullopt : std::optional(launchGap); });
    // With a floor of 300, a gap 100-400 becomes 300-400. One that lies wholly below, such as
    // 100-200, turns into 300-200, which holds no ID.
    for (EventRange& range : missed)
        range.lowerExclusive = std::max(range.lowerExclusive, floor);

    std::string filled;
    // start merges the ranges and leaves out the stuck ones, so the message can name fewer gaps
    // than went in.
    for (const EventRange& gap : gaps_->start(missed))
        filled += gap.description() + " ";
    context_->log(PipelineLogLevel::notice,
        {covered ? "launch" : "first launch", ": recording from event ", head,
            filled.empty() ? "; nothing to backfill"
                           : concat("; filling ", filled, "from FSEvents history in the background"),
            " (index needs nothing before ", floor, ")"});
}

// MARK: Segments

void JournalRecorder::openSegment(std::uint64_t start)
{
    if (context_->isEnding())
        return;
    const auto segment =
        std::make_shared<LiveSegment>(context_, start, storeUUID_, pruneGeneration(*context_->store), endSegmentSoon_);
    // Both handlers hold the segment itself rather than segment_, so events that arrive before or
    // after it is the current one still reach it.
    const std::shared_ptr<LiveEventStream> stream = context_->source->liveStream(
        context_->configuration.paths, start,
        [segment](const std::vector<ChangeEvent>& events) { segment->take(events); },
        [segment](const FSEventRecorder::Notice& notice) { segment->take(notice); });
    // Set before the stream starts: if that fails, beginNextSegment reads from here where the
    // missing events begin.
    context_->update([&](State& state) { state.segmentStart = start; });
    try {
        stream->start();
    } catch (const std::exception& error) {
        return noteStreamFailure(error.what());
    }
    // Set only after a successful start, so segment_ also says whether a stream is running.
    segment_ = segment;
    stream_ = stream;
    // As long as the list of gaps can't be saved, the next launch needs the last marker: it begins before them all.
    if (gaps_->isSaved())
        writeMarker(concat(storeUUID_.value_or(""), "|", start));
    context_->update([&](State& state) {
        state.recording = true;
        state.segmentStartedAt = context_->now();
        state.notRecordingSince.reset();
        state.streamError.reset();
    });
}

void JournalRecorder::writeMarker(const std::string& value)
{
    // The value is the store UUID, a "|" and the start while a segment is open, and empty text
    // after an orderly close. A start that is still there at the next launch becomes a gap in
    // listGaps.
    context_->write([&] { context_->store->setMetaValue(JournalMeta::openSegmentKey, value); }, "recording state: ");
}

void JournalRecorder::noteStreamFailure(const std::string& error)
{
    context_->update([&](State& state) {
        state.recording = false;
        // Keeps the time of the first failure, so repeated tries don't make the outage look
        // shorter.
        if (!state.notRecordingSince)
            state.notRecordingSince = context_->now();
        state.streamError = error;
    });
    std::string text = "cannot start the FSEvents stream: " + error;
    // The retry is mentioned only by the call that scheduled it.
    if (restartSoon_())
        text += concat("; retrying in ", static_cast<std::int64_t>(context_->configuration.restartDelay), " s");
    context_->fail(text);
}

/// Answers where the next segment starts.
std::uint64_t JournalRecorder::closeSegment(double timeout)
{
    // Needs a running segment. Both members are emptied at once, so the recorder counts as having
    // none until openSegment succeeds.
    const std::shared_ptr<LiveSegment> segment = std::exchange(segment_, nullptr);
    const std::shared_ptr<LiveEventStream> stream = std::exchange(stream_, nullptr);
    // Read before the stop: IDs given out while the stream is stopping are left to the next
    // segment, unless the summary covers them. The head may lie below the start, for instance in a
    // new event store, and the maximum keeps the range from turning round.
    const std::uint64_t end = std::max(context_->source->currentEventID(), segment->start);
    stream->stopUntil(context_->deadlineAfter(timeout));
    // Asked after the stop and before anything is claimed, so a change of store during the segment
    // is noticed in time.
    const std::optional<std::string> storeUUID = context_->source->storeUUID();
    const std::uint64_t next = storeUUID == storeUUID_ ? claim(*segment, end) : changeStore(storeUUID, *segment, end);
    context_->updateCoverageHead(storeUUID_);
    context_->update([&](State& state) { state.lastCheckpoint = context_->now(); });
    return next;
}

std::uint64_t JournalRecorder::claim(LiveSegment& segment, std::uint64_t end)
{
    const CoverageTracker::Summary summary = segment.tracker.finish(end);
    // Has to come before the gaps are added below, because the filler leaves out only holes that
    // it can already see.
    if (summary.lowestKernelDrop)
        recordHole(
            {segment.tracker.kernelHoleFrom().value_or(segment.start), std::max(end, *summary.lowestKernelDrop)});
    // Coverage can reach past end: with end at 200 and coverage up to 205, the next segment starts
    // at 205 and doesn't read those IDs twice.
    const std::uint64_t next = summary.covered ? std::max(end, summary.covered->upperInclusive) : end;
    const auto extendCoverage = [&] {
        for (const std::string& path : context_->configuration.paths)
            context_->store->extendCoverage(
                {path, summary.covered->lowerExclusive, summary.covered->upperInclusive, segment.storeUUID},
                segment.generation);
    };
    // Without its coverage the segment can't be relied on, so its whole range goes to the filler
    // in place of the summary's smaller gap.
    if (summary.covered && !context_->write(extendCoverage, "coverage: "))
        gaps_->add({segment.start, next});
    else if (summary.gap)
        gaps_->add(*summary.gap);
    return next;
}

/// The hole is open in the journal since the drop, if it could be written then.
void JournalRecorder::recordHole(const EventRange& hole)
{
    const auto record = [&] {
        // Ending the open hole is enough. A new one is recorded only if none was open, as when the
        // write at the time of the drop failed.
        if (context_->store->closeOpenHoles(hole.upperInclusive) == 0)
            context_->store->recordHole(hole.lowerExclusive, hole.upperInclusive, storeUUID_);
    };
    if (context_->write(record, concat("recording the kernel drop's hole ", hole.description(), ": "),
            "; this run won't fill it from history"))
        context_->log(PipelineLogLevel::notice,
            {hole.description(), " is a hole (FSEvents kernel drop): not filled from history, stays uncovered"});
    else
        gaps_->addUnrecordedHole(hole);
}

/// The segment's IDs belong to no one event store.
std::uint64_t JournalRecorder::changeStore(
    const std::optional<std::string>& storeUUID, const LiveSegment& segment, std::uint64_t end)
{
    context_->log(PipelineLogLevel::notice,
        {"FSEvents store changed while recording (", storeUUID_.value_or("none"), " -> ", storeUUID.value_or("none"),
            "): the segment since ", segment.start, " claims nothing, and the old store's gaps are dropped"});
    // Has to come first, because registerStore and the filler's reset below work with the new
    // UUID.
    storeUUID_ = storeUUID;
    closeOpenHoles(end);
    if (storeUUID_)
        registerStore(context_->source->currentEventID());
    gaps_->changeStore(storeUUID_);
    // end may be an ID of the old store, so the head is asked for again.
    return context_->source->currentEventID();
}

// MARK: Roll-over

void JournalRecorder::rollOver()
{
    {
        const std::lock_guard guard(controlLock_);
        // Tested under the lock, because a timer can still fire after stop.
        if (isStarted_ && !isStopped_)
            beginNextSegment();
    }
    // Closing a segment may have added gaps, and a timer that could not be set earlier gets
    // another chance.
    gaps_->scheduleFill();
}

void JournalRecorder::beginNextSegment()
{
    // Three cases: the last run's state was never read, a segment is running, or the stream could
    // not be started.
    if (!hasBegun_)
        return begin();
    if (segment_)
        return openSegment(closeSegment(segmentCloseTimeout));
    const std::uint64_t head = context_->source->currentEventID();
    // The failed start left its position in the state: with 400 there and the head at 450, the gap
    // is 400-450 and recording starts at 450. After repeated failures these gaps adjoin, and the
    // list can merge them.
    gaps_->add({context_->state().segmentStart.value_or(head), head});
    openSegment(head);
}

void JournalRecorder::scheduleCheckpoint()
{
    control_->schedule(context_->configuration.checkpointInterval, [weak = weak_from_this()] {
        const auto recorder = weak.lock();
        // An ending recorder breaks the chain, and so does one that is gone, since the timer holds
        // only a weak pointer. Otherwise each run arms the next one after its roll-over.
        if (!recorder || recorder->context_->isEnding())
            return;
        recorder->rollOver();
        recorder->scheduleCheckpoint();
    });
}

// MARK: Stop

void JournalRecorder::stop(double timeout)
{
    const Deadline end = Deadline::after(timeout);
    // With a timeout of 10 s the stream gets 9 s, and 1 s is left for the writes.
    context_->endBy(Deadline::after(timeout * shareForStream)); // also ends the wait of a roll-over that is running
    {
        const std::lock_guard guard(closingLock_);
        // Runs on its own thread, so that a stream that hangs blocks that thread and not the
        // caller, who waits only until end.
        const auto closeAndSignal = [this, timeout] {
            close(timeout);
            closed_.signal();
        };
        try {
            // A second stop finds the thread there and waits for the same signal instead of
            // closing twice.
            if (!closing_.joinable())
                closing_ =
                    platform::startThread("corvane.recorder.stop", platform::Quality::userInitiated, closeAndSignal);
        } catch (const std::system_error&) { // no thread: the stream's own deadlines have to do
            closeAndSignal();
        }
    }
    if (closed_.wait(end))
        closed_.signal(); // for others that wait
    else
        context_->log(PipelineLogLevel::error, "the event stream hangs: the next launch reads this segment again");
    context_->end();
}

void JournalRecorder::close(double timeout)
{
    const std::lock_guard guard(controlLock_);
    // Set under the lock that rollOver takes, so no new segment can follow this close.
    isStopped_ = true;
    if (segment_)
        closeSegment(timeout);
    // Waits before the list is checked below, because a running fill may still change it.
    gaps_->waitUntilIdle(context_->deadlineAfter(timeout));
    if (hasBegun_) { // else the marker is another process's
        // The marker may go only when the gaps are stored. Otherwise it stays, and the next launch
        // finds the missing range through it.
        if (gaps_->isSaved())
            writeMarker("");
        context_->write([&] { context_->store->flushResumePoint(); }, "resume point: ");
    }
    context_->update([](State& state) {
        state.recording = false;
        state.notRecordingSince.reset();
    });
}

} // namespace corvane
