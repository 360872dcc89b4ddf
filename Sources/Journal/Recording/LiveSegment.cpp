/*
 * Stores each delivered batch through the context's write gate and only then tells the tracker
 * that it was stored, so coverage can't claim events that the journal lacks. Notices go to the
 * tracker too. A break raises a counter and requests the segment's end, but events that still
 * arrive are stored as before.
 */
#include "Sources/Journal/Recording/LiveSegment.h"

#include "Platform/Foundation/Text.h"

#include <utility>

namespace corvane {

using platform::concat;
using Kind = FSEventRecorder::Notice::Kind;

LiveSegment::LiveSegment(std::shared_ptr<RecorderContext> context, std::uint64_t start_,
    std::optional<std::string> storeUUID_, std::int64_t generation_, EndSoon endSoon)
    : start(start_),
      storeUUID(std::move(storeUUID_)),
      generation(generation_),
      tracker(start_),
      context_(std::move(context)),
      endSoon_(std::move(endSoon))
{}

void LiveSegment::take(const std::vector<ChangeEvent>& events)
{
    // False without an error once the recorder has ended; the batch then counts as failed too,
    // since it isn't in the journal.
    if (context_->write([&] { context_->store->append(events); },
            "store: ", concat(" (batch of ", events.size(), " lost; coverage breaks here)"))) {
        tracker.recordStored(events);
        context_->update([&](RecorderState& state) { state.events += static_cast<std::int64_t>(events.size()); });
        return;
    }
    tracker.recordFailedBatch(events);
    context_->update([](RecorderState& state) { ++state.failedBatches; });
    endSoon_();
}

void LiveSegment::take(const FSEventRecorder::Notice& notice)
{
    // Comes first, so that takeKernelDrop asks a tracker that already knows of this notice.
    tracker.recordNotice(notice);
    switch (notice.kind) {
    case Kind::historyDone:
    case Kind::mount:
    case Kind::unmount: return;
    case Kind::eventIDsWrapped:
    case Kind::rootChanged:
        context_->update([](RecorderState& state) { ++state.otherBreaks; });
        context_->log(PipelineLogLevel::notice,
            {"FSEvents ", notice.kind == Kind::rootChanged ? "rootChanged" : "eventIDsWrapped", " at ", notice.eventID,
                ": live coverage ends here"});
        endSoon_();
        return;
    case Kind::dropped: return notice.isKernelDrop ? takeKernelDrop(notice.eventID) : takeDrop(notice.eventID);
    }
}

void LiveSegment::takeDrop(std::uint64_t id)
{
    context_->update([](RecorderState& state) { ++state.drops; });
    // Each drop is counted, but only one that schedules the segment's end is logged: three drops
    // in a row add 3 and give at most one message.
    if (endSoon_())
        context_->log(PipelineLogLevel::notice,
            {"FSEvents dropped events at ", id, ": live coverage ends here until the gap is filled"});
}

/// The hole stays open until the segment ends: after a crash the next start finds it and closes it.
void LiveSegment::takeKernelDrop(std::uint64_t id)
{
    context_->update([](RecorderState& state) {
        ++state.drops;
        ++state.kernelDrops;
    });
    const std::optional<std::uint64_t> from = tracker.kernelHoleFrom();
    // The flag is set only when the tracker gives a start, so a drop without one doesn't use up
    // the segment's single open hole. It stays set if the write fails, so later drops don't try
    // again.
    if (from && !hasOpenHole_.exchange(true)) {
        context_->write([&] { context_->store->recordHole(*from, std::nullopt, storeUUID); },
            "recording the kernel drop's hole: ", " (it is recorded again when the segment closes)");
        context_->log(PipelineLogLevel::error,
            {"FSEvents kernel drop at ", id, ": changes were lost before fseventsd logged them. From ", *from,
                " to the end of this segment can't be recovered from history and stays uncovered"});
    }
    endSoon_();
}

} // namespace corvane
