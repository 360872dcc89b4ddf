/*
 * Fills one gap in the journal by replaying the history over it and claiming only what can be
 * proved. The replay stores events and feeds a CoverageTracker, whose summary decides how far the
 * coverage may reach; the start of the history decides where it begins. Any step can give up by
 * throwing Unfilled, which run turns into a failed result. Findings already in report_, such as
 * drops or a hole, survive that.
 */
#include "Sources/Journal/Recording/GapFill.h"

#include "Platform/Foundation/Text.h"
#include "Sources/Journal/Recording/CoverageTracker.h"

#include <algorithm>
#include <exception>

namespace corvane {

using platform::concat;

namespace {

/// Why a gap stays as it is.
struct Unfilled {
    // Not a std::exception, so the handlers for those inside the steps would let it pass with its
    // text unchanged.
    std::string why;
};

class GapFilling {
public:
    GapFilling(const EventRange& gap, JournalStore& journal, const std::vector<std::string>& scopes,
        const std::optional<std::string>& storeUUID, const GapHistory& history)
        : gap_(gap), journal_(journal), scopes_(scopes), storeUUID_(storeUUID), history_(history)
    {}

    GapFillReport run()
    {
        // Read before the replay, because the tracker and the text about drop markers need the
        // head at its start. It stands outside the try block, so this callback must not throw.
        report_.liveHead = history_.liveHead();
        try {
            report_.fill = fill();
        } catch (const Unfilled& reason) {
            report_.fill = {.outcome = GapFill::Outcome::failed, .why = reason.why};
        } catch (const std::exception& error) {
            report_.fill = {.outcome = GapFill::Outcome::failed, .why = error.what()};
        }
        return report_;
    }

private:
    GapFill fill()
    {
        // Taken before the first append, so that the later claim refers to the journal as it was
        // then.
        const std::int64_t generation = journal_.pruneGeneration();
        const CoverageTracker::Summary summary = replay();
        if (summary.otherBreaks != 0)
            throw Unfilled{breaks_};
        // Set before the checks that may give up, so a failed fill reports it too.
        report_.brokeInHistory =
            summary.lowestMarkerInHistory || (summary.lowestDrop && *summary.lowestDrop <= gap_.upperInclusive);
        // A kernel drop can't be made good by another replay, so all from it to the gap's end
        // becomes a hole. In a gap above 100 up to 200, a drop at 150 gives the hole above 149 up
        // to 200.
        if (summary.lowestKernelDrop && gap_.contains(*summary.lowestKernelDrop))
            recordHole({*summary.lowestKernelDrop - 1, gap_.upperInclusive});
        if (!summary.covered)
            throw Unfilled{breaks_};
        const std::uint64_t last = summary.covered->upperInclusive;
        // The tracker covers the whole gap although a drop marker was seen, so the loss has no
        // known place and nothing may be claimed. If the range already ends below the gap's end,
        // the part up to there is still used.
        if (summary.lowestMarkerInHistory && last == gap_.upperInclusive)
            throw Unfilled{concat(breaks_, "; drop marker ", *summary.lowestMarkerInHistory,
                " is below the live head at the replay's start (", report_.liveHead,
                "): it carries a history position, so its losses can't be placed")};
        const std::uint64_t from = historyStart();
        // Nothing is left between the start of the history and the end of the covered part.
        if (from >= last)
            throw Unfilled{last < gap_.upperInclusive
                               ? concat(breaks_, "; the FSEvents history starts after the part before them")
                               : "the FSEvents history starts after the gap"};
        // Comes before the result is built: if the claim fails, the outcome must be failed.
        claim({from, last}, generation);
        // For a gap above 100 up to 200: from 100 to 200 is covered, from 130 to 200 is partial,
        // and an end at 170 is upTo wherever it begins.
        if (last < gap_.upperInclusive)
            return {.outcome = GapFill::Outcome::upTo, .from = from, .last = last, .why = breaks_};
        return {.outcome = from == gap_.lowerExclusive ? GapFill::Outcome::covered : GapFill::Outcome::partial,
            .from = from,
            .last = last};
    }

    CoverageTracker::Summary replay()
    {
        CoverageTracker tracker(gap_.lowerExclusive, CoverageTracker::Delivery::history, report_.liveHead);
        const auto onEvents = [&](const std::vector<ChangeEvent>& events) {
            try {
                write([&] { journal_.append(events); });
            } catch (const std::exception&) { // the rest is worth having; the account says what is missing
                return tracker.recordFailedBatch(events);
            }
            // Reached only after a successful append, so the tracker never counts events that the
            // journal lacks.
            tracker.recordStored(events);
        };
        std::optional<std::uint64_t> done;
        try {
            done = history_.replay(gap_.lowerExclusive, onEvents,
                [&](const FSEventRecorder::Notice& notice) { tracker.recordNotice(notice); });
        } catch (const std::exception& error) {
            throw Unfilled{concat("replay: ", error.what())};
        }
        // Without the end of the history the account is incomplete, so the tracker is not asked
        // for a summary and the drop fields of the report keep their initial values.
        if (!done)
            throw Unfilled{"replay did not reach HistoryDone"};
        if (history_.storeUUID && history_.storeUUID() != storeUUID_)
            throw Unfilled{"the FSEvents store changed during the replay"};

        const CoverageTracker::Summary summary = tracker.finish(gap_.upperInclusive);
        report_.drops = summary.drops;
        report_.lowestDrop = summary.lowestDrop;
        // Kernel drops are named only if there are some: "replay had 2 drop(s) (1 kernel), 0
        // failed batch(es), 0 other break(s)".
        breaks_ = concat("replay had ", summary.drops, " drop(s)",
            summary.kernelDrops == 0 ? "" : concat(" (", summary.kernelDrops, " kernel)"), ", ", summary.failedBatches,
            " failed batch(es), ", summary.otherBreaks, " other break(s)");
        return summary;
    }

    void recordHole(const EventRange& hole)
    {
        try {
            write([&] { journal_.recordHole(hole.lowerExclusive, hole.upperInclusive, storeUUID_); });
        } catch (const std::exception& error) {
            throw Unfilled{
                concat(breaks_, "; recording the kernel drop's hole ", hole.description(), ": ", error.what())};
        }
        // Set only once the hole is in the journal; a failed write ends the fill before any
        // coverage is claimed.
        report_.hole = hole;
    }

    /// The history holds all events of the gap above this one.
    std::uint64_t historyStart()
    {
        std::optional<std::uint64_t> oldest;
        try {
            oldest = history_.oldest();
        } catch (const std::exception&) {
            // A failed question counts like one without an answer: the start is unknown and the
            // fill gives up.
            oldest.reset();
        }
        if (!oldest)
            throw Unfilled{"can't tell where the FSEvents history starts"};
        return CoverageTracker::positionBefore(gap_.lowerExclusive, *oldest);
    }

    void claim(const EventRange& range, std::int64_t generation)
    {
        try {
            // Each scope is a write of its own, so permission to write is asked for again each
            // time.
            for (const std::string& scope : scopes_)
                write([&] {
                    journal_.extendCoverage(
                        {scope, range.lowerExclusive, range.upperInclusive, storeUUID_}, generation);
                });
        } catch (const std::exception& error) {
            throw Unfilled{concat("coverage: ", error.what())};
        }
    }

    // Appends, holes and coverage all pass through here, which lets the caller's callback refuse
    // any of them by throwing.
    void write(const std::function<void()>& change)
    {
        if (history_.write)
            history_.write(change);
        else
            change();
    }

    // The gap is a copy, but the members after it up to history_ are references, so the object
    // must not outlive the call of fillGap.
    const EventRange gap_;
    JournalStore& journal_;
    const std::vector<std::string>& scopes_;
    const std::optional<std::string>& storeUUID_;
    const GapHistory& history_;
    GapFillReport report_;
    std::string breaks_; // what went wrong during the replay, in words
};

} // namespace

GapFillReport fillGap(const EventRange& gap, JournalStore& journal, const std::vector<std::string>& scopes,
    const std::optional<std::string>& storeUUID, const GapHistory& history)
{
    return GapFilling(gap, journal, scopes, storeUUID, history).run();
}

} // namespace corvane
