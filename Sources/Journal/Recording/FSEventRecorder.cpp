/*
 * Runs one event service stream from start to end and turns its raw entries into batches of
 * changes and into notices. Entries arrive in receive on the recorder's serial queue, which also
 * owns historyDone_ and delivered_; the thread that starts and stops the recorder owns stream_ and
 * startID_. Stopping ends the stream first and then waits for the queue to run empty. The catch-up
 * after that uses a second, temporary recorder through the static replay, and compares what it
 * finds with the IDs the first stream delivered.
 */
#include "Sources/Journal/Recording/FSEventRecorder.h"

#include "Sources/Base/JournalPath.h"
#include "Sources/Journal/Recording/OldestHistoryProbe.h"

#include <algorithm>
#include <mutex>
#include <utility>

namespace corvane {
namespace {

using platform::Deadline;
using platform::Semaphore;
using platform::events::Entry;
using Notice = FSEventRecorder::Notice;

constexpr double flushTime = 15; // seconds; a service that hangs must not hold up whoever stops a stream
constexpr int probeAttempts = 3;

/// The history-done ID, on its way from a replay's queue to the thread that waits for it.
class IDBox {
public:
    void set(std::uint64_t id)
    {
        const std::lock_guard guard(lock_);
        id_ = id;
    }
    std::optional<std::uint64_t> get()
    {
        const std::lock_guard guard(lock_);
        return id_;
    }

private:
    std::mutex lock_;
    std::optional<std::uint64_t> id_;
};

} // namespace

FSEventRecorder::RecorderError::RecorderError(Kind kind)
    : std::runtime_error(kind == Kind::createFailed ? "createFailed" : "startFailed"), kind_(kind)
{}

// A stream from sinceNow has no history to go through, so historyDone_ starts as true and its
// changes count as live from the first entry. From an ID such as 100 they count as history until
// the history-done mark comes.
FSEventRecorder::FSEventRecorder(Options options, EventsHandler onEvents, NoticeHandler onNotice)
    : options_(std::move(options)),
      onEvents_(std::move(onEvents)),
      onNotice_(std::move(onNotice)),
      historyDone_(options_.sinceWhen == sinceNow),
      queue_("corvane.fsevents", options_.quality)
{}

FSEventRecorder::~FSEventRecorder() { stop(true); }

void FSEventRecorder::start()
{
    // Read before the stream exists: a change that happens while the stream is being set up then
    // has an ID above startID_, so stopCatchingUp looks for it.
    startID_ = options_.sinceWhen == sinceNow ? platform::events::currentEventID() : options_.sinceWhen;
    stream_ = platform::events::EventStream::create(
        {.paths = options_.paths, .since = options_.sinceWhen, .latency = options_.latency},
        [this](const std::vector<Entry>& entries) { receive(entries); });
    if (!stream_)
        throw RecorderError(RecorderError::Kind::createFailed);
    if (!stream_->start(queue_)) {
        // A stream that never started must not stay here, or the destructor would flush and stop
        // it.
        stream_.reset();
        throw RecorderError(RecorderError::Kind::startFailed);
    }
}

void FSEventRecorder::stop(bool flush)
{
    const MovingDeadline deadline = platform::events::deadlineAfter(flushTime);
    endStream(flush ? &deadline : nullptr);
}

void FSEventRecorder::endStream(const MovingDeadline* flushUntil)
{
    // Also covers a failed start and a second stop, so the destructor can call this in any state.
    if (!stream_)
        return;
    if (flushUntil)
        stream_->flush(*flushUntil);
    stream_->stop();
    stream_.reset();
    // The stream's callback uses this object. Waiting on the queue is what lets callers release
    // the recorder, or the locals its handlers refer to, right afterwards.
    queue_.run([] {}); // a handler that was still running has finished
}

// MARK: What the stream delivers

void FSEventRecorder::receive(const std::vector<Entry>& entries)
{
    const platform::Time now = platform::Time::now();
    // Changes are collected and handed over together, while notices go out at once. A notice can
    // therefore reach its handler before the changes of earlier entries in the same delivery.
    std::vector<ChangeEvent> batch;
    batch.reserve(entries.size());
    const auto deliver = [&] {
        // The exchange leaves an empty batch behind, ready for the entries that follow; an empty
        // one is not handed over.
        if (!batch.empty())
            onEvents_(std::exchange(batch, {}));
    };
    for (const Entry& entry : entries) {
        const auto flags = static_cast<FSEventFlags>(entry.flags);
        std::string path = JournalPath::normalize(entry.path);
        if (containsAll(flags, FSEventFlags::historyDone)) {
            // What was collected so far is history. It has to go out before historyDone_ flips, so
            // that one batch never mixes history and live changes.
            deliver();
            historyDone_ = true;
            onNotice_({Notice::Kind::historyDone, entry.id, std::move(path), false});
            continue;
        }
        sendNotices(entry, path);
        const ChangeEvent::Kind kind = ChangeEvent::kindOf(flags);
        // An entry without a change kind or a path yields no change, but its notices have been
        // sent already.
        if (kind == ChangeEvent::Kind::none || path.empty())
            continue;
        batch.push_back({entry.id, std::move(path), kind, now, entry.flags, entry.fileID,
            historyDone_ ? ChangeEvent::Source::live : ChangeEvent::Source::history});
        // An entry with a drop flag is not remembered as delivered, so a later catch-up passes its
        // ID on again instead of taking it for known.
        if (options_.tracksDelivered && !containsAny(flags, FSEventFlags::userDropped | FSEventFlags::kernelDropped))
            delivered_.push_back(entry.id);
    }
    deliver();
}

void FSEventRecorder::sendNotices(const Entry& entry, const std::string& path) const
{
    const auto flags = static_cast<FSEventFlags>(entry.flags);
    const std::pair<FSEventFlags, Notice::Kind> notices[] = {
        {FSEventFlags::eventIdsWrapped, Notice::Kind::eventIDsWrapped},
        {FSEventFlags::rootChanged, Notice::Kind::rootChanged},
        {FSEventFlags::mount, Notice::Kind::mount},
        {FSEventFlags::unmount, Notice::Kind::unmount},
    };
    // One entry can carry several of these flags and then causes one notice for each.
    for (const auto& [flag, kind] : notices) {
        if (containsAll(flags, flag))
            onNotice_({kind, entry.id, path, false});
    }
    // Both drop flags together still make a single notice, and the kernel flag decides: user and
    // kernel drop give isKernelDrop true, a user drop alone gives false.
    if (containsAny(flags, FSEventFlags::userDropped | FSEventFlags::kernelDropped))
        onNotice_({Notice::Kind::dropped, entry.id, path, containsAll(flags, FSEventFlags::kernelDropped)});
}

// MARK: History

bool FSEventRecorder::waitForSignal(Semaphore& semaphore, const MovingDeadline& deadline)
{
    constexpr double slice = 0.05; // seconds; a moved deadline is noticed this fast
    while (true) {
        // Asked anew in each round because the deadline may move. With 2 seconds left the wait
        // lasts 0.05 seconds, with 0.03 left it lasts until the deadline.
        const Deadline end = deadline();
        if (end.hasPassed())
            return semaphore.wait(end);
        if (semaphore.wait(end.remaining() < slice ? end : Deadline::after(slice)))
            return true;
    }
}

std::optional<std::uint64_t> FSEventRecorder::replay(const std::vector<std::string>& paths, std::uint64_t since,
    platform::Quality quality, double latency, double timeout, EventsHandler onEvents, NoticeHandler onNotice)
{
    return replay(paths, since, quality, latency, platform::events::deadlineAfter(timeout), std::move(onEvents),
        std::move(onNotice));
}

std::optional<std::uint64_t> FSEventRecorder::replay(const std::vector<std::string>& paths, std::uint64_t since,
    platform::Quality quality, double latency, const MovingDeadline& deadline, EventsHandler onEvents,
    NoticeHandler onNotice)
{
    // Declared before the recorder and so destroyed after it; the notice handler refers to both.
    Semaphore done;
    IDBox doneID;
    FSEventRecorder recorder({.paths = paths, .sinceWhen = since, .latency = latency, .quality = quality},
        std::move(onEvents), [&](const Notice& notice) {
            onNotice(notice);
            if (notice.kind == Notice::Kind::historyDone) {
                // The ID must be in place before the signal, since the waiting thread may read it
                // as soon as it wakes.
                doneID.set(notice.eventID);
                done.signal();
            }
        });
    recorder.start();
    const bool isDone = waitForSignal(done, deadline);
    // Ends the stream within the caller's deadline; left to the destructor, the flush would get
    // flushTime instead. A history-done mark that arrives only during this flush no longer counts,
    // because isDone is settled.
    recorder.endStream(&deadline);
    return isDone ? doneID.get() : std::nullopt;
}

bool FSEventRecorder::stopCatchingUp(double timeout)
{
    return stopCatchingUp(platform::events::deadlineAfter(timeout));
}

bool FSEventRecorder::stopCatchingUp(const MovingDeadline& deadline, const Replay& replay, const StartSource& probe)
{
    if (!stream_)
        return true;
    // The upper end of the catch-up, read before the stream ends. With startID_ 100 and current
    // 250, live changes above 250 came after the stop was asked for and are left out.
    const std::uint64_t current = platform::events::currentEventID();
    endStream(&deadline);
    std::vector<std::uint64_t> delivered;
    // The list belongs to the queue, so it is taken there.
    queue_.run([&] { delivered = std::move(delivered_); });
    // No event has happened since the start, so there is nothing to replay.
    if (startID_ >= current)
        return true;

    const auto onEvents = [&](const std::vector<ChangeEvent>& events) {
        std::vector<ChangeEvent> missed;
        // The binary search needs delivered in rising order, which holds because IDs rise within a
        // stream.
        std::copy_if(events.begin(), events.end(), std::back_inserter(missed), [&](const ChangeEvent& event) {
            return event.eventID > startID_ &&
                   (event.eventID <= current || event.source == ChangeEvent::Source::history) &&
                   !std::binary_search(delivered.begin(), delivered.end(), event.eventID);
        });
        if (!missed.empty())
            onEvents_(std::move(missed));
    };
    // The replay's history-done mark, mounts and unmounts stay here; only signs of loss concern
    // the owner.
    const auto onNotice = [&](const Notice& notice) {
        if (notice.kind == Notice::Kind::eventIDsWrapped || notice.kind == Notice::Kind::rootChanged ||
            notice.kind == Notice::Kind::dropped)
            onNotice_(notice);
    };
    try {
        const auto doneID = replay ? replay(startID_, onEvents, onNotice)
                                   : FSEventRecorder::replay(
                                         options_.paths, startID_, options_.quality, 0, deadline, onEvents, onNotice);
        if (doneID) {
            // Asked after the replay, since an earlier answer could not show that the history was
            // still there while it was read. With startID_ 100, an oldest event of 101 or lower
            // proves the range whole; 102 leaves 101 in doubt.
            const OldestHistoryProbe::Answer answer = probe ? OldestHistoryProbe::run(deadline, probeAttempts, probe)
                                                            : OldestHistoryProbe::run(deadline, probeAttempts);
            if (answer.oldest && *answer.oldest <= startID_ + 1)
                return true;
        }
    } catch (const std::exception&) {
        // What can't be replayed is a gap like any other.
    }
    onNotice_({Notice::Kind::dropped, startID_ + 1, "", false});
    return false;
}

} // namespace corvane
