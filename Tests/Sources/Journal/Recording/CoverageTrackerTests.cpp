/*
 * Feeds a CoverageTracker that starts at 10 with stored batches, notices and failed batches, then
 * closes it with finish() and compares the range it claims and the gap it leaves. The cases of the
 * first test stand in a table and run through one loop. The second test looks at the counts and
 * lowest IDs of drops, and at where a hole left by the kernel begins.
 */
#include "Sources/Journal/Recording/CoverageTracker.h"

#include "Tests/Sources/Journal/TestEvents.h"

#include <functional>
#include <gtest/gtest.h>

namespace corvane {
namespace {

using Delivery = CoverageTracker::Delivery;
using Kind = FSEventRecorder::Notice::Kind;
using Range = std::optional<EventRange>;

std::vector<ChangeEvent> batch(std::vector<std::uint64_t> ids)
{
    std::vector<ChangeEvent> events;
    for (const std::uint64_t id : ids)
        events.push_back(testEvent(id, "/a"));
    return events;
}

void drop(CoverageTracker& tracker, std::uint64_t id, bool isKernelDrop = false)
{
    tracker.recordNotice({Kind::dropped, id, "", isKernelDrop});
}

TEST(CoverageTracker, ClaimsWhatCameWithoutABreak)
{
    struct Case {
        const char* name;
        Delivery delivery;
        std::function<void(CoverageTracker&)> happens;
        // Without a head there is neither a claim nor a gap, even when events were stored.
        std::optional<std::uint64_t> head;
        Range covered, gap;
    };
    const auto nothing = [](CoverageTracker&) {};
    // Given newest first: an end of 15 shows that the highest ID counts, not the last of the
    // batch.
    const auto stored = [](CoverageTracker& tracker) { tracker.recordStored(batch({15, 12})); };
    const auto storedThen = [&](auto next) {
        return [=](CoverageTracker& tracker) {
            stored(tracker);
            next(tracker);
        };
    };
    // Live, a drop at 16 or at 18 ends the claim at 15, the highest ID stored, while one at 13
    // pulls it back to 12. In history a drop at 18 still allows a claim up to 17, though nothing
    // was stored. A live drop without a place (ID 0) leaves the whole of (10, 20] as a gap.
    const Case cases[] = {
        {"live, quiet", Delivery::live, nothing, 20, EventRange{10, 20}, {}},
        {"live, nothing happened", Delivery::live, nothing, 10, {}, {}},
        {"live, without a head", Delivery::live, stored, {}, {}, {}},
        {"live, stored past the head", Delivery::live, stored, 13, EventRange{10, 15}, {}},
        {"live, a drop right after what is stored", Delivery::live, storedThen([](auto& t) { drop(t, 16); }), 20,
            EventRange{10, 15}, EventRange{15, 20}},
        {"live, a drop further on: what lies between may be missing too", Delivery::live,
            storedThen([](auto& t) { drop(t, 18); }), 20, EventRange{10, 15}, EventRange{15, 20}},
        {"live, a drop below what is stored", Delivery::live, storedThen([](auto& t) { drop(t, 13); }), 20,
            EventRange{10, 12}, EventRange{12, 20}},
        {"live, a drop without a place", Delivery::live, storedThen([](auto& t) { drop(t, 0); }), 20, {},
            EventRange{10, 20}},
        {"live, later events don't mend a break", Delivery::live,
            [&](auto& t) {
                // With nothing stored yet, the drop at 11 leaves nothing to claim; 12 and 15
                // coming afterwards don't extend the claim past it.
                drop(t, 11);
                stored(t);
            },
            20, {}, EventRange{10, 20}},
        {"live, a failed batch", Delivery::live, storedThen([](auto& t) {
             // The lowest lost ID is 14, so the claim ends at 13 although 15 was stored before.
             t.recordFailedBatch(batch({17, 14}));
         }),
            20, EventRange{10, 13}, EventRange{13, 20}},
        {"live, a failed batch of nothing", Delivery::live, storedThen([](auto& t) { t.recordFailedBatch({}); }), 20,
            EventRange{10, 15}, EventRange{15, 20}},
        {"live, the root moved", Delivery::live, storedThen([](auto& t) {
             t.recordNotice({Kind::rootChanged, 19});
         }),
            20, EventRange{10, 15}, EventRange{15, 20}},
        {"live, a disk came", Delivery::live, storedThen([](auto& t) {
             t.recordNotice({Kind::mount, 19});
         }),
            20, EventRange{10, 20}, {}},
        {"history, quiet", Delivery::history, nothing, 20, EventRange{10, 20}, {}},
        {"history, a drop", Delivery::history, [](auto& t) { drop(t, 18); }, 20, EventRange{10, 17},
            EventRange{17, 20}},
        {"history, a drop after the gap", Delivery::history, [](auto& t) { drop(t, 30); }, 20, EventRange{10, 20}, {}},
        {"history, a failed batch of nothing", Delivery::history, [](auto& t) { t.recordFailedBatch({}); }, 20,
            EventRange{10, 20}, {}},
        {"history, IDs wrapped", Delivery::history, storedThen([](auto& t) {
             // Wrapped IDs void the claim as a whole; what was stored up to 15 doesn't count
             // either.
             t.recordNotice({Kind::eventIDsWrapped, 19});
         }),
            20, {}, EventRange{10, 20}},
    };
    for (const Case& one : cases) {
        CoverageTracker tracker(10, one.delivery, 25);
        one.happens(tracker);
        const CoverageTracker::Summary summary = tracker.finish(one.head);
        EXPECT_EQ(summary.covered, one.covered) << one.name;
        EXPECT_EQ(summary.gap, one.gap) << one.name;
        // After finish() neither a further drop nor another head may change the summary.
        drop(tracker, 11);
        EXPECT_EQ(tracker.finish(99), summary) << one.name << ": the account is closed";
    }
}

TEST(CoverageTracker, PlacesWhatIsLostForGood)
{
    CoverageTracker tracker(10, Delivery::history, 25);
    tracker.recordStored(batch({20}));
    drop(tracker, 30, true);
    drop(tracker, 24);
    drop(tracker, 22, true);
    EXPECT_EQ(tracker.kernelHoleFrom(), 20) << "the first one decides, and nothing is known after what is stored";
    const CoverageTracker::Summary summary = tracker.finish(40);
    EXPECT_EQ(summary.drops, 3);
    EXPECT_EQ(summary.kernelDrops, 2);
    EXPECT_EQ(summary.lowestDrop, 22);
    EXPECT_EQ(summary.lowestKernelDrop, 22);
    // 22 and 24 lie below the 25 given to the constructor, 30 doesn't; the lowest of the two is
    // expected.
    EXPECT_EQ(summary.lowestMarkerInHistory, 22);
    EXPECT_FALSE(summary.isClean());

    CoverageTracker placeless(10);
    drop(placeless, 0, true);
    // ID 0 gives no place, so the hole starts at 0 and not at the tracker's own start of 10.
    EXPECT_EQ(placeless.kernelHoleFrom(), 0);
}

} // namespace
} // namespace corvane
