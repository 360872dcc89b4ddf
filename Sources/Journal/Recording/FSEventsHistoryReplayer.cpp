/*
 * Copies the event service's history for one path into the journal and then claims the range as
 * covered. Events are stored while the replay runs, but coverage is added only if no append
 * failed, no loss was reported, the end was reached and the event store stayed the same. Trouble
 * carries problems from the handlers to the calling thread.
 */
#include "Sources/Journal/Recording/FSEventsHistoryReplayer.h"

#include "Platform/Foundation/MachineRoot.h"
#include "Sources/Journal/Recording/FSEventsSource.h"

#include <algorithm>
#include <exception>
#include <mutex>

namespace corvane {

namespace {

/// The first thing that went wrong during a replay.
class Trouble {
public:
    /// A failure of ours, for the caller.
    void note(const std::exception_ptr& error)
    {
        // Only the first problem counts. If a loss comes first, error_ stays null and a later
        // failure is not thrown.
        const std::lock_guard guard(lock_);
        if (!isAny_)
            error_ = error;
        isAny_ = true;
    }
    /// The history itself says that something is missing.
    void noteLoss() { note(nullptr); }

    /// Throws a failure; false after a loss.
    bool isNone() const
    {
        const std::lock_guard guard(lock_);
        if (error_)
            std::rethrow_exception(error_);
        return !isAny_;
    }

private:
    mutable std::mutex lock_;
    bool isAny_ = false;
    std::exception_ptr error_;
};

bool isLoss(const FSEventRecorder::Notice& notice)
{
    using Kind = FSEventRecorder::Notice::Kind;
    return notice.kind == Kind::eventIDsWrapped || notice.kind == Kind::rootChanged || notice.kind == Kind::dropped;
}

} // namespace

std::optional<std::uint64_t> FSEventsHistoryReplayer::replay(const std::string& path, std::uint64_t since)
{
    const auto source = source_ ? source_ : std::make_shared<const FSEventsSource>(path, qos_, qos_);
    // These three are read before the replay: the UUID to notice a changed store, the head as a
    // lower limit for the end of the range, and the generation so that the claim refers to the
    // journal as it was before the first append.
    const std::optional<std::string> storeUUID = source->storeUUID();
    const std::uint64_t head = source->currentEventID();
    const std::int64_t generation = store_->pruneGeneration();

    Trouble trouble;
    const std::optional<std::uint64_t> done = source->replay(
        {path}, since,
        [&](const std::vector<ChangeEvent>& events) {
            try {
                store_->append(events);
            } catch (...) {
                // The exception is kept for the caller rather than thrown through the stream's
                // queue. Later batches are still appended.
                trouble.note(std::current_exception());
            }
        },
        [&](const FSEventRecorder::Notice& notice) {
            if (isLoss(notice))
                trouble.noteLoss();
        },
        timeout_);
    // An append failure is thrown from here, while a loss or a time-out gives nothing. Events
    // already stored stay, without coverage.
    if (!trouble.isNone() || !done)
        return std::nullopt;
    const std::optional<std::uint64_t> oldest = source->oldestHistory().oldest;
    if (!oldest || source->storeUUID() != storeUUID)
        return std::nullopt;

    // The lower end is exclusive: with since 100 and oldest 151 it is 150, with oldest 80 it stays
    // 100. An oldest of 0 is kept out of the subtraction, which would wrap around.
    const std::uint64_t lower = *oldest == 0 ? since : std::max(*oldest - 1, since);
    const std::uint64_t upper = std::max(*done, head);
    // An empty range is not claimed, but its upper end is still returned.
    if (lower < upper)
        store_->extendCoverage({path, lower, upper, storeUUID}, generation);
    return upper;
}

std::optional<std::uint64_t> FSEventsHistoryReplayer::oldestAvailableEventID() const
{
    if (source_)
        return source_->oldestHistory().oldest;
    constexpr auto quality = platform::Quality::utility;
    return FSEventsSource(platform::machine::dataVolume, quality, quality).oldestHistory().oldest;
}

} // namespace corvane
