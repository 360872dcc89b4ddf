/*
 * Drives two state keepers by hand, without threads or a clock. BrowseReadiness turns the outcome
 * of each attempt into a state, a message and a delay until the next try, which the caller has to
 * wait out itself. CoalescedReload lets one request run and holds at most one more.
 */
#include "Sources/Browse/BrowseReadiness.h"
#include "Sources/Browse/CoalescedReload.h"
#include "Sources/Index/Store/ChangeIndexErrors.h"

#include <gtest/gtest.h>

using namespace corvane;
using State = BrowseReadiness::State;

TEST(BrowseReadiness, FailuresLookLikeABuildUntilThereAreTooMany)
{
    BrowseReadiness readiness;
    EXPECT_EQ(readiness.state(), State::checking);
    EXPECT_EQ(readiness.retryDelay(), std::nullopt);
    // The delay doubles from 1 to 16 and is then capped at 30. The fifth failure in a row turns
    // building into failing.
    const std::pair<State, double> expected[] = {{State::building, 1}, {State::building, 2}, {State::building, 4},
        {State::building, 8}, {State::failing, 16}, {State::failing, 30}, {State::failing, 30}};
    for (const auto& [state, delay] : expected) {
        readiness.recordFailure(std::runtime_error("disk on fire"));
        EXPECT_EQ(readiness.state(), state);
        EXPECT_EQ(readiness.retryDelay(), delay);
    }
    EXPECT_EQ(readiness.message(), "disk on fire");

    // A success that found nothing still means building, with a fixed delay.
    readiness.recordSuccess(0);
    EXPECT_EQ(readiness.state(), State::building);
    EXPECT_EQ(readiness.retryDelay(), 10);
    readiness.recordSuccess(3);
    EXPECT_EQ(readiness.state(), State::ready);

    // Once it was ready, a single failure shows at once and no retry is offered.
    readiness.recordFailure(std::runtime_error("gone"));
    EXPECT_EQ(readiness.state(), State::failing);
    EXPECT_EQ(readiness.retryDelay(), std::nullopt);
    readiness.noteLoaded();
    EXPECT_EQ(readiness.state(), State::ready);
    EXPECT_EQ(readiness.message(), "");
}

TEST(BrowseReadiness, AStoreOfANewerVersionIsRefusedAndOneWithoutIndexIsAwaited)
{
    using Reason = ChangeIndexReadOnlyError::Reason;
    for (const Reason reason : {Reason::olderSchema, Reason::missing, Reason::noIndex}) {
        BrowseReadiness readiness;
        // This failure comes first to show that the next delay is the fixed 10 and not the doubled
        // 2.
        readiness.recordFailure(std::runtime_error("first"));
        readiness.recordFailure(ChangeIndexReadOnlyError(reason, 3));
        EXPECT_EQ(readiness.state(), State::building);
        EXPECT_EQ(readiness.retryDelay(), 10);
    }
    BrowseReadiness readiness;
    const ChangeIndexReadOnlyError newer(Reason::newerSchema, 99);
    readiness.recordFailure(newer);
    EXPECT_EQ(readiness.state(), State::refused);
    EXPECT_EQ(readiness.message(), newer.what());
    EXPECT_EQ(readiness.retryDelay(), std::nullopt);

    readiness.recordSuccess(1);
    EXPECT_EQ(readiness.state(), State::ready);
    readiness.recordFailure(BrowseReadiness::Unavailable("no store here"));
    EXPECT_EQ(readiness.state(), State::refused);
    EXPECT_EQ(readiness.message(), "no store here");
}

TEST(CoalescedReload, RunsOneRequestAndKeepsTheNewest)
{
    CoalescedReload<std::string> reload;
    EXPECT_EQ(reload.finish(), std::nullopt);
    EXPECT_EQ(reload.request("/a"), "/a");
    EXPECT_EQ(reload.request("/b"), std::nullopt);
    // Replaces /b in the queue although /a is already running, so finish() hands out /a once more.
    EXPECT_EQ(reload.request("/a"), std::nullopt);
    EXPECT_EQ(reload.queued(), "/a");
    EXPECT_EQ(reload.finish(), "/a");
    EXPECT_EQ(reload.finish(), std::nullopt);
    EXPECT_EQ(reload.running(), std::nullopt);
}
