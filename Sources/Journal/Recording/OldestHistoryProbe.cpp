/*
 * Replays the volume's history from event ID 0 and takes the lowest ID of the first delivery that
 * holds events. The handlers feed a probe behind a lock; the note that decides it wakes the
 * waiting thread, which stops the source and reads the answer. A decided probe ignores what
 * follows, so an attempt signals at most once.
 */
#include "Sources/Journal/Recording/OldestHistoryProbe.h"

#include "Platform/Threads/Semaphore.h"

#include <algorithm>
#include <memory>
#include <mutex>

namespace corvane {
namespace {

using Notice = FSEventRecorder::Notice;

/// What a probe's handlers and the thread that waits for them share.
class Shared {
public:
    template <class Note>
    void tell(const Note& note)
    {
        bool decides = false;
        {
            const std::lock_guard guard(lock_);
            decides = note(probe_);
        }
        // Signalled after the lock is released, so that the woken thread needn't wait for it.
        if (decides)
            answered.signal();
    }
    OldestHistoryProbe::Answer answer()
    {
        const std::lock_guard guard(lock_);
        return probe_.answer.value_or(OldestHistoryProbe::noAnswer);
    }

    platform::Semaphore answered;

private:
    std::mutex lock_;
    OldestHistoryProbe probe_;
};

std::function<void()> startOnHistory(FSEventRecorder::EventsHandler onEvents, FSEventRecorder::NoticeHandler onNotice)
{
    auto recorder = std::make_shared<FSEventRecorder>(
        FSEventRecorder::Options{.paths = {"/"}, .sinceWhen = 0}, std::move(onEvents), std::move(onNotice));
    recorder->start();
    // The returned function shares ownership of the recorder and so keeps it alive until the
    // caller lets go of it.
    return [recorder] { recorder->stop(false); };
}

} // namespace

bool OldestHistoryProbe::noteEvents(const std::vector<ChangeEvent>& events)
{
    if (answer || events.empty())
        return false;
    const auto isDrop = [](const ChangeEvent& event) {
        return containsAny(
            static_cast<FSEventFlags>(event.rawFlags), FSEventFlags::userDropped | FSEventFlags::kernelDropped);
    };
    // One drop flag spoils the whole delivery: an event older than those that arrived may be among
    // the lost ones.
    if (std::any_of(events.begin(), events.end(), isDrop)) {
        answer = noAnswer;
        return true;
    }
    // The lowest ID counts, not the first: 120, 95, 130 gives 95.
    const auto oldest = std::min_element(
        events.begin(), events.end(), [](const ChangeEvent& a, const ChangeEvent& b) { return a.eventID < b.eventID; });
    answer = Answer{oldest->eventID};
    return true;
}

bool OldestHistoryProbe::noteNotice(const Notice& notice)
{
    if (answer)
        return false;
    switch (notice.kind) {
    // No events came before the end of the history, so the notice's own ID becomes the answer.
    case Notice::Kind::historyDone: answer = Answer{notice.eventID}; return true;
    case Notice::Kind::eventIDsWrapped:
    case Notice::Kind::rootChanged:
    case Notice::Kind::dropped: answer = noAnswer; return true;
    case Notice::Kind::mount:
    case Notice::Kind::unmount: return false;
    }
    return false;
}

OldestHistoryProbe::Answer OldestHistoryProbe::run(const MovingDeadline& deadline, int attempts)
{
    return run(deadline, attempts, startOnHistory);
}

OldestHistoryProbe::Answer OldestHistoryProbe::run(double timeout, int attempts)
{
    return run(platform::events::deadlineAfter(timeout), attempts);
}

OldestHistoryProbe::Answer OldestHistoryProbe::run(
    const MovingDeadline& deadline, int attempts, const FSEventRecorder::StartSource& start)
{
    // An attempt count of 0 or less still gives one attempt.
    for (int attempt = 0; attempt < std::max(attempts, 1); ++attempt) {
        if (deadline().hasPassed())
            continue;
        Shared shared;
        const std::function<void()> stop = start(
            [&](const std::vector<ChangeEvent>& events) {
                shared.tell([&](OldestHistoryProbe& probe) { return probe.noteEvents(events); });
            },
            [&](const Notice& notice) {
                shared.tell([&](OldestHistoryProbe& probe) { return probe.noteNotice(notice); });
            });
        const bool isAnswered = FSEventRecorder::waitForSignal(shared.answered, deadline);
        // The handlers refer to `shared`, which ends with this pass of the loop, so the source is
        // stopped first, answered or not.
        stop();
        // All attempts share one deadline, so a wait that ran out isn't repeated.
        if (!isAnswered)
            return noAnswer;
        // A decision without an ID, as after a drop, leads to the next attempt with a fresh probe.
        if (const Answer answer = shared.answer(); answer.oldest)
            return answer;
    }
    return noAnswer;
}

} // namespace corvane
