/*
 * Keeps the list of event ranges that the journal lacks and replays them one at a time from the
 * FSEvents history. scheduleFill arms a timer on the queue; fillNext then takes one gap from the
 * GapList, fill replays it and turns the report into a verdict, publish logs that and saves the
 * list, and scheduleFill is called again for what is left. lock_ guards the list, the progress and
 * the last result, and is given up before the journal or the event source is asked, so values are
 * copied out first. load has to run before start, because it sets the store UUID and the stuck
 * counts that start uses.
 */
#include "Sources/Journal/Recording/GapFiller.h"

#include "Platform/Foundation/Text.h"
#include "Sources/Base/LogSeconds.h"
#include "Sources/Journal/Store/JournalMeta.h"

#include <algorithm>
#include <exception>
#include <stdexcept>
#include <string_view>
#include <system_error>
#include <utility>

namespace corvane {

using platform::concat;
using platform::Time;

namespace {

constexpr double historyTimeout = 30; // seconds that the history has to tell its oldest event

std::string timeText(double seconds, const GapFillReport& report)
{
    const std::string time = logSeconds(seconds);
    if (report.drops == 0)
        return time;
    return concat(time, "; ", report.drops, " drop(s) during the replay, the lowest at ", report.lowestDrop.value_or(0),
        " (live head at its start: ", report.liveHead, ")");
}

} // namespace

GapFiller::GapFiller(std::shared_ptr<RecorderContext> context, std::shared_ptr<JournalStore> store,
    std::shared_ptr<SamplingScheduler> queue)
    : context_(std::move(context)),
      store_(std::move(store)),
      queue_(std::move(queue)),
      gaps_(context_->configuration.gapAttempts, context_->configuration.stuckLaunches)
{}

// MARK: The list

std::vector<EventRange> GapFiller::load(const std::optional<std::string>& storeUUID)
{
    // save writes each value as the store UUID, a "|" and the text, so payload is given the UUID
    // that the caller expects. A value without a payload is read as empty text.
    const auto saved = [&](std::string_view key) {
        const std::optional<std::string> value = JournalStore::metaValue(context_->store->lock(), key);
        return JournalMeta::payload(value, storeUUID.value_or("")).value_or("");
    };
    // Both values are read and parsed before a member changes: a read that throws leaves the
    // filler as it was.
    const std::vector<EventRange> gaps = JournalMeta::ranges(saved(JournalMeta::gapsKey));
    GapList::StuckCounts stuck = GapList::stuckCounts(saved(JournalMeta::stuckGapsKey));
    const std::lock_guard guard(lock_);
    storeUUID_ = storeUUID;
    gaps_.setStuckCounts(std::move(stuck));
    return gaps;
}

std::vector<EventRange> GapFiller::start(const std::vector<EventRange>& gaps)
{
    // holes takes lock_ itself and the mutex is not recursive, so it has to be called before the
    // guard below.
    const std::vector<EventRange> lost = holes();
    std::vector<EventRange> toFill;
    std::vector<std::string> stuck;
    {
        const std::lock_guard guard(lock_);
        for (const EventRange& gap : gaps)
            gaps_.add({gap}, lost);
        // Only now is the list complete. Pruned any earlier, the counts that load read would be
        // dropped for want of a listed gap.
        gaps_.pruneStuckCounts();
        for (const EventRange& gap : gaps_.ranges()) {
            // A stuck gap stays listed and is saved again, so that the next launch still knows of
            // it. It is only left out of the ranges that the caller gets back.
            if (gaps_.isStuck(gap.lowerExclusive))
                stuck.push_back(concat("gap ", gap.description(),
                    " is not retried: it broke at the same place in the FSEvents history in ",
                    gaps_.stuckCount(gap.lowerExclusive), " launches; it stays uncovered"));
            else
                toFill.push_back(gap);
        }
    }
    save();
    for (const std::string& line : stuck)
        context_->log(PipelineLogLevel::debug, line);
    return toFill;
}

void GapFiller::changeStore(const std::optional<std::string>& storeUUID)
{
    {
        // The UUID and the list change under one lock, so that no save can write the old store's
        // gaps with the new UUID. A fill that is running is not ended here: GapList::clear leaves
        // its mark, which fillNext takes away.
        const std::lock_guard guard(lock_);
        storeUUID_ = storeUUID;
        gaps_.clear();
        unrecordedHoles_.clear();
    }
    save();
}

void GapFiller::add(const EventRange& gap)
{
    if (gap.isEmpty())
        return;
    const std::vector<EventRange> lost = holes();
    {
        const std::lock_guard guard(lock_);
        gaps_.add({gap}, lost);
    }
    save();
}

// Kept in memory only. holes adds it to the stored ones, so it is cut out of gaps that are added
// from now on; gaps that are already listed stay as they are.
void GapFiller::addUnrecordedHole(const EventRange& hole)
{
    const std::lock_guard guard(lock_);
    unrecordedHoles_.push_back(hole);
}

std::vector<EventRange> GapFiller::holes() const
{
    std::unique_lock guard(lock_);
    const std::optional<std::string> storeUUID = storeUUID_;
    const std::vector<EventRange> unrecorded = unrecordedHoles_;
    // The copies are taken, so lock_ need not be held while the journal is read.
    guard.unlock();
    std::vector<EventRange> holes = context_->store->holes(storeUUID);
    holes.insert(holes.end(), unrecorded.begin(), unrecorded.end());
    return holes;
}

/// Reads the list only when it is its turn to write: an older state never replaces a newer one.
bool GapFiller::save()
{
    const auto write = [this] {
        std::unique_lock guard(lock_);
        // Cleared before the write and set only after the commit. If anything throws in between it
        // stays false, and isSaved tries again.
        isSaved_ = false;
        const std::string prefix = storeUUID_.value_or("") + "|";
        const std::string gaps = prefix + gaps_.gapsText();
        const std::string stuck = gaps_.stuckText();
        guard.unlock();
        {
            const JournalStore::Guard journal = context_->store->lock();
            // One transaction for both values: the gaps and the stuck counts in the journal are of
            // the same moment.
            platform::Transaction transaction(journal.database());
            JournalStore::setMetaValue(journal, JournalMeta::gapsKey, gaps);
            // Empty text has to replace counts that are stored, or they would come back at the
            // next launch. Where no value is stored, none is created.
            if (!stuck.empty() || JournalStore::metaValue(journal, JournalMeta::stuckGapsKey))
                JournalStore::setMetaValue(journal, JournalMeta::stuckGapsKey, prefix + stuck);
            transaction.commit();
        }
        guard.lock();
        isSaved_ = true;
    };
    return context_->write(write, "saving the gap list: ");
}

bool GapFiller::isSaved()
{
    {
        const std::lock_guard guard(lock_);
        if (isSaved_)
            return true;
    }
    // Outside the guard, because save takes lock_ again.
    return save();
}

bool GapFiller::fillsPending() const
{
    const std::lock_guard guard(lock_);
    return gaps_.hasFills();
}

void GapFiller::describe(RecorderState& state) const
{
    const std::lock_guard guard(lock_);
    state.pendingGaps = gaps_.ranges();
    state.fillingGap = gaps_.filling();
    state.fill = progress_;
    state.fillsPending = gaps_.hasFills();
    state.lastGapFill = lastFill_;
    state.lastGapFillAt = lastFillAt_;
}

// MARK: Filling

void GapFiller::scheduleFill(double delay)
{
    const Time now = context_->now();
    Time due;
    {
        const std::lock_guard guard(lock_);
        const std::optional<Time> next = gaps_.nextFill();
        // Nothing has to be armed while a fill runs, as fillNext calls this again at its end.
        if (!next || gaps_.filling() || context_->isEnding())
            return;
        // The later of the two counts: with a gap that may be tried at 130, a present time of 100
        // and no delay, due is 130 and the timer runs for 30 s.
        due = std::max(*next, now + delay);
        // A timer that fires no later than this is enough, since fillNext schedules whatever is
        // left. A later one stays in the queue, and an earlier one is added to it.
        if (scheduledFor_ && *scheduledFor_ <= due)
            return;
        scheduledFor_ = due;
    }
    try {
        // The weak pointer keeps a waiting timer from holding the filler alive.
        queue_->schedule(due - now, [weak = weak_from_this()] {
            if (const auto filler = weak.lock())
                filler->fillNext();
        });
    } catch (const std::system_error& error) { // no thread; the next roll-over tries again
        context_->fail(concat("cannot fill gaps now: ", error.what()));
        // Without the reset, the next call would take the timer that was never set for an armed
        // one and return early.
        const std::lock_guard guard(lock_);
        scheduledFor_.reset();
    }
}

void GapFiller::waitUntilIdle(const MovingDeadline& deadline)
{
    std::unique_lock guard(lock_);
    // progress_ is set from the moment a gap is taken until its verdict is published, so the wait
    // covers the saving too. At the deadline this returns with the fill still running.
    idle_.wait_until(guard, deadline().moment(), [this] { return !progress_; });
}

void GapFiller::fillNext()
{
    const Time start = context_->now();
    std::optional<GapList::Gap> next;
    {
        const std::lock_guard guard(lock_);
        // This timer is used up, even if no gap turns out to be due. Left set, it would keep
        // scheduleFill from arming another.
        scheduledFor_.reset();
        if (!context_->isEnding())
            next = gaps_.beginFill(start);
        if (next)
            progress_ = FillProgress{.gap = next->range,
                .startedAt = start,
                .attempt = next->attempts + 1,
                .maxAttempts = context_->configuration.gapAttempts};
    }
    if (next) {
        // Runs without lock_, as a replay can take long. The gap stays listed meanwhile, marked as
        // being filled, so gaps added during the replay are not merged into it.
        if (const std::optional<Verdict> verdict = fill(next->range, start))
            publish(*verdict);
        {
            const std::lock_guard guard(lock_);
            gaps_.endFill();
            progress_.reset();
        }
        idle_.notify_all();
    }
    scheduleFill(); // the next one, or one that waits for its next attempt
}

std::optional<GapFiller::Verdict> GapFiller::fill(const EventRange& gap, Time start)
{
    if (liesBeforeHistory(gap)) {
        remove(gap);
        return Verdict{concat("gap ", gap.description(), " can't be filled: the FSEvents history starts after it"),
            PipelineLogLevel::error};
    }
    const GapFillReport report = replay(gap);
    if (report.fill.outcome == GapFill::Outcome::failed && context_->isEnding())
        return std::nullopt; // cut short, which says nothing of the gap: the list stays as it was saved
    if (report.hole)
        context_->log(PipelineLogLevel::error,
            {"gap ", gap.description(), ": the FSEvents history has a kernel drop at ", report.hole->lowerExclusive + 1,
                ": ", report.hole->description(), " is a hole, not filled from history, and stays uncovered"});
    Verdict verdict = settle(gap, report.fill, timeText(context_->now() - start, report));
    // A fill can also fail for reasons that lie outside the history. Those must not count towards
    // a stuck gap, so publish gets no place to count.
    if (!report.brokeInHistory)
        verdict.brokeAt.reset();
    return verdict;
}

bool GapFiller::liesBeforeHistory(const EventRange& gap) const
{
    const std::optional<std::uint64_t> oldest = oldestHistory();
    // With 101 as the oldest event, the last lost ID is 100: a gap 50-100 lies before the history,
    // a gap 50-101 does not. The test for 0 also keeps the unsigned subtraction from wrapping. An
    // unknown oldest event lets the replay be tried.
    return oldest && *oldest != 0 && *oldest - 1 >= gap.upperInclusive;
}

/// A stop does not wait for the history: what is cut short now is done by the next launch.
MovingDeadline GapFiller::within(double seconds) const
{
    // The end is fixed when within is called, but the function is asked again and again: as soon
    // as the recorder is ending, it answers with a deadline that is already over.
    return [this, end = platform::Deadline::after(seconds)] {
        return context_->isEnding() ? platform::Deadline::after(0) : end;
    };
}

std::optional<std::uint64_t> GapFiller::oldestHistory() const
{
    try {
        return context_->source->oldestHistory(within(historyTimeout)).oldest;
    } catch (const std::exception&) { // the history can't be asked
        return std::nullopt;
    }
}

GapFillReport GapFiller::replay(const EventRange& gap)
{
    std::unique_lock guard(lock_);
    const std::optional<std::string> storeUUID = storeUUID_;
    guard.unlock();
    const RecorderConfiguration& configuration = context_->configuration;
    const EventSource& source = *context_->source;
    const auto replay = [&](std::uint64_t since, const FSEventRecorder::EventsHandler& onEvents,
                            const FSEventRecorder::NoticeHandler& onNotice) {
        const auto take = [&](std::vector<ChangeEvent> events) {
            // Has to come first, because the next line moves the events away.
            noteBatch(events, gap);
            onEvents(std::move(events));
        };
        const auto done =
            source.replay(configuration.paths, since, take, onNotice, within(configuration.gapReplayTimeout));
        // During a stop the deadline may have cut the replay short, so its result is withheld even
        // if it looks complete.
        return context_->isEnding() ? std::nullopt : done;
    };
    return fillGap(gap, *store_, configuration.paths, storeUUID,
        {.liveHead = [&] { return source.currentEventID(); },
            .storeUUID = [&] { return source.storeUUID(); },
            .oldest = [&] { return oldestHistory(); },
            .replay = replay,
            .write =
                [this](const std::function<void()>& change) {
                    // The callback returns nothing, so a failed write is told by an exception.
                    // Otherwise fillGap would go on as if the change were stored.
                    if (!context_->write(change))
                        throw std::runtime_error("the recorder has stopped");
                }});
}

void GapFiller::noteBatch(const std::vector<ChangeEvent>& events, const EventRange& gap)
{
    std::optional<std::uint64_t> highest;
    for (const ChangeEvent& event : events) {
        // Events above the gap count as replayed but don't move the highest ID. For a gap 10-20
        // and the IDs 15, 20 and 23, events grows by 3 and the highest ID is 20. An empty optional
        // compares lower than any value, so a batch without a fitting ID leaves the old highest
        // one.
        if (event.eventID <= gap.upperInclusive)
            highest = std::max(highest, std::optional(event.eventID));
    }
    const std::lock_guard guard(lock_);
    // Relies on fillNext, which sets progress_ before the replay starts.
    progress_->events += static_cast<std::int64_t>(events.size());
    progress_->highestID = std::max(progress_->highestID, highest);
}

// MARK: What becomes of a gap

GapFiller::Verdict GapFiller::settle(const EventRange& gap, const GapFill& fill, const std::string& time)
{
    const std::string name = "gap " + gap.description();
    switch (fill.outcome) {
    case GapFill::Outcome::covered:
        remove(gap);
        return {concat(name, " filled from history (", time, ")"), PipelineLogLevel::info};
    case GapFill::Outcome::partial:
        // The gap leaves the list although it is not covered in full: another try can't bring back
        // what the history no longer has.
        remove(gap);
        return {concat(name, ": history starts inside it, covered ", EventRange{fill.from, fill.last}.description(),
                    "; the rest is gone (", time, ")"),
            PipelineLogLevel::info};
    case GapFill::Outcome::upTo: return settleRest(gap, fill, time);
    case GapFill::Outcome::failed: break;
    }
    // Nothing was covered, so the whole gap is its own rest: the range stays and only its attempts
    // grow.
    const Retry retry = tryAgain(gap, gap);
    return {
        concat(name, " not filled: ", fill.why, " (", time, "); ", retry.text), PipelineLogLevel::error, retry.brokeAt};
}

GapFiller::Verdict GapFiller::settleRest(const EventRange& gap, const GapFill& fill, const std::string& time)
{
    // Lower ends are exclusive, so the last covered ID starts the rest: a gap 100-200 that was
    // covered up to 150 leaves 150-200, the IDs 151 to 200.
    const EventRange rest{fill.last, gap.upperInclusive};
    const Retry retry = tryAgain(gap, rest);
    const std::string covered = concat(
        "gap ", gap.description(), ": covered ", EventRange{fill.from, fill.last}.description(), ", ", fill.why, "; ");
    if (retry.isNothingLeft)
        return {concat(covered, "the rest is a hole, nothing is left to fill (", time, ")"), PipelineLogLevel::notice};
    return {concat(covered, rest.description(), " is left (", time, "); ", retry.text), PipelineLogLevel::notice,
        retry.brokeAt};
}

// Changes the list in memory only; publish saves it afterwards.
void GapFiller::remove(const EventRange& gap)
{
    const std::lock_guard guard(lock_);
    gaps_.remove(gap);
}

/// Lists `rest` in the gap's place. A gap that is not listed any more belonged to another event store.
GapFiller::Retry GapFiller::tryAgain(const EventRange& gap, const EventRange& rest)
{
    const RecorderConfiguration& configuration = context_->configuration;
    const std::vector<EventRange> lost = holes();
    const Time notBefore = context_->now() + configuration.gapRetryDelay;
    const std::lock_guard guard(lock_);
    // The gap has to go before its rest is added. It is still marked as being filled, so add would
    // not merge the two and would leave both in the list.
    const std::optional<GapList::Gap> listed = gaps_.remove(gap);
    if (!listed)
        return {.text = "kept for the next launch"};
    const std::int64_t attempts = listed->attempts + 1;
    gaps_.add({rest, attempts, notBefore}, lost);
    // Asked of the list after the add, because the holes may have taken all of the rest.
    Retry retry{.isNothingLeft = gaps_.overlapping(rest).empty()};
    // With 3 attempts allowed, the first two failures set a new time to try. The third leaves the
    // gap listed without attempts, and only then is the place reported at which it broke.
    if (attempts < configuration.gapAttempts) {
        retry.text = concat("trying again in ", static_cast<std::int64_t>(configuration.gapRetryDelay), " s");
    } else {
        retry.text = "kept for the next launch";
        retry.brokeAt = rest.lowerExclusive;
    }
    return retry;
}

void GapFiller::publish(const Verdict& verdict)
{
    context_->log(verdict.level, verdict.message);
    truncateLog();
    if (verdict.brokeAt)
        countStuck(*verdict.brokeAt);

    std::unique_lock guard(lock_);
    lastFill_ = verdict.message;
    lastFillAt_ = context_->now();
    // Comes after the count above: if the rest was merged into a gap with another lower end, its
    // count has nothing to belong to and goes.
    gaps_.pruneStuckCounts();
    const std::optional<std::string> storeUUID = storeUUID_;
    guard.unlock();
    context_->updateCoverageHead(storeUUID);
    save();
}

/// A long replay leaves a long log behind.
void GapFiller::truncateLog()
{
    {
        const std::lock_guard guard(lock_);
        // No event was replayed, so this fill has left no long log.
        if (progress_->events == 0)
            return;
    }
    if (!store_->lock().database().truncateLog())
        context_->log(
            PipelineLogLevel::debug, "gap fill: the WAL wasn't truncated (busy); its size limit shrinks it later");
}

void GapFiller::countStuck(std::uint64_t lower)
{
    std::unique_lock guard(lock_);
    const std::int64_t launches = gaps_.countStuck(lower);
    guard.unlock();
    // Equal, not at least: the notice appears once, in the launch that reaches the limit. Later
    // launches don't try the gap, and start logs it instead.
    if (launches == context_->configuration.stuckLaunches)
        context_->log(
            PipelineLogLevel::notice, {"the gap from ", lower, " broke at the same place in the FSEvents history in ",
                                          launches, " launches: it is not retried any more and stays uncovered"});
}

} // namespace corvane
