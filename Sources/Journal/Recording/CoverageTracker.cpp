/*
 * Works out how far one delivery of events reached the journal without a hole. Stored batches
 * raise lastStored_, while breaks can only lower brokenAt_, so events stored after a break don't
 * extend the coverage. finish turns these positions into a covered range and a gap. The recording
 * calls, finish and kernelHoleFrom take lock_; recordDrop and markBroken expect it to be held and
 * must not lock it again.
 */
#include "Sources/Journal/Recording/CoverageTracker.h"

#include <algorithm>

namespace corvane {

namespace {

using Kind = FSEventRecorder::Notice::Kind;

void lower(std::optional<std::uint64_t>& lowest, std::uint64_t id) { lowest = std::min(lowest.value_or(id), id); }

} // namespace

void CoverageTracker::recordStored(const std::vector<ChangeEvent>& batch)
{
    if (batch.empty())
        return;
    const std::uint64_t newest = std::ranges::max_element(batch, {}, &ChangeEvent::eventID)->eventID;
    const std::lock_guard guard(lock_);
    lastStored_ = std::max(lastStored_, newest);
}

void CoverageTracker::recordFailedBatch(const std::vector<ChangeEvent>& batch)
{
    const auto oldest = std::ranges::min_element(batch, {}, &ChangeEvent::eventID);
    const std::lock_guard guard(lock_);
    ++counts_.failedBatches;
    markBroken(oldest == batch.end() ? std::nullopt : std::optional(oldest->eventID));
}

void CoverageTracker::recordNotice(const FSEventRecorder::Notice& notice)
{
    const std::lock_guard guard(lock_);
    switch (notice.kind) {
    case Kind::historyDone:
    case Kind::mount:
    case Kind::unmount: return;
    case Kind::eventIDsWrapped:
    case Kind::rootChanged:
        ++counts_.otherBreaks;
        // The notice's own ID is not used here. A replay falls back to its start, which leaves
        // nothing covered.
        lower(brokenAt_, delivery_ == Delivery::history ? start_ : lastStored_);
        return;
    case Kind::dropped: return recordDrop(notice);
    }
}

void CoverageTracker::recordDrop(const FSEventRecorder::Notice& notice)
{
    const std::uint64_t id = notice.eventID;
    ++counts_.drops;
    lower(counts_.lowestDrop, id);
    if (notice.isKernelDrop) {
        ++counts_.kernelDrops;
        lower(counts_.lowestKernelDrop, id);
        // The bound is 0 instead of start_, so this hole may begin before the tracked range.
        if (!kernelHoleFrom_)
            kernelHoleFrom_ = std::min(positionBefore(0, id), lastStored_);
    }
    if (delivery_ == Delivery::history && liveHead_ && id < *liveHead_)
        lower(counts_.lowestMarkerInHistory, id);
    markBroken(id);
}

/// A live stream may not have delivered all that lies before the break: only what is stored counts. A replay delivers
/// in order.
void CoverageTracker::markBroken(std::optional<std::uint64_t> id)
{
    // With start 100, events stored up to 140 and a drop at 151, a live stream breaks at 140, a
    // replay at 150.
    if (delivery_ == Delivery::live)
        lower(brokenAt_, id ? std::min(positionBefore(start_, *id), lastStored_) : lastStored_);
    else if (id)
        lower(brokenAt_, positionBefore(start_, *id));
}

CoverageTracker::Summary CoverageTracker::finish(std::optional<std::uint64_t> head)
{
    const std::lock_guard guard(lock_);
    if (summary_)
        return *summary_;
    summary_ = counts_;

    std::optional<std::uint64_t> last;
    // A live break sets the end even without a head; a replay without a head covers nothing.
    if (delivery_ == Delivery::live && brokenAt_)
        last = brokenAt_;
    else if (head)
        last = delivery_ == Delivery::live ? std::max(*head, lastStored_) : std::min(*head, brokenAt_.value_or(*head));
    if (last && start_ < *last)
        summary_->covered = EventRange{start_, *last};
    if (brokenAt_ && head && *brokenAt_ < *head)
        summary_->gap = EventRange{*brokenAt_, *head};
    return *summary_;
}

std::optional<std::uint64_t> CoverageTracker::kernelHoleFrom() const
{
    const std::lock_guard guard(lock_);
    return kernelHoleFrom_;
}

std::uint64_t CoverageTracker::positionBefore(std::uint64_t start, std::uint64_t id)
{
    // An id of 0 must not reach the subtraction, which would wrap around. With start 100, id 151
    // gives 150 and id 90 gives 100.
    return id == 0 ? start : std::max(id - 1, start);
}

} // namespace corvane
