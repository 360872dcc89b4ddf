/*
 * Fills the caches past their bounds and checks what is left. The summary and listing caches take
 * a number that stands for the overrides or the coverage; a result stored under an outdated number
 * must not turn up under the current one. The time cache is tested against an index in memory and
 * a clock that the test sets by hand, once for the samples it loads and once for the times it
 * remembers.
 */
#include "Sources/Index/Store/ChangeIndexStore.h"
#include "Sources/StoreBrowser/ListingCache.h"
#include "Sources/StoreBrowser/TimeCache.h"

#include <gmock/gmock.h>

namespace corvane {
namespace {

using platform::Time;
using platform::durations::day;
using testing::ElementsAre;

// Keys made here differ in the backup alone.
ClassificationCache::SummaryKey keyOf(std::int64_t backup) { return {backup, {}, {}}; }

TEST(ClassificationCache, EvictsTheLeastRecentlyUsedAndIgnoresOldGenerations)
{
    ClassificationCache cache(std::make_shared<FinderVisibility>("/h"));
    const auto summary = std::make_shared<const BackupSummary>();
    const std::int64_t first = cache.context({}).generation;
    for (std::int64_t backup = 0; backup < 400; ++backup)
        cache.store(summary, keyOf(backup), first);
    // This look makes 0 the most recently used, which leaves 1 as the oldest.
    EXPECT_TRUE(cache.cachedSummary(keyOf(0), cache.context({}).generation));
    // One more than 400 drops a batch from the old end: 100 is gone and 101 stays. Without the
    // look at 0, the batch would have begun there.
    cache.store(summary, keyOf(400), first);
    EXPECT_TRUE(cache.cachedSummary(keyOf(0), first));
    EXPECT_FALSE(cache.cachedSummary(keyOf(100), first));
    EXPECT_TRUE(cache.cachedSummary(keyOf(101), first));

    const std::int64_t second =
        cache.context({.folders = {{"/h/a", ChangeVisibility::hidden}}, .files = {}}).generation;
    // Work that began under the old overrides ends late. Its result must not be found under the
    // new ones.
    cache.store(summary, keyOf(0), first);
    EXPECT_FALSE(cache.cachedSummary(keyOf(0), second));
}

TEST(ListingCache, HoldsOneGroupASummaryForOneCoverage)
{
    ListingCache cache;
    const auto group = std::make_shared<const ChangeGroup>();
    const auto groupKey = [](std::int64_t backup, std::int64_t taken) {
        return ListingCache::GroupKey{keyOf(backup), 0, {}, taken};
    };
    const std::int64_t epoch = cache.coverageEpoch({{}, {1}, {}, {}});
    for (std::int64_t backup = 0; backup < 400; ++backup)
        cache.store(groupKey(backup, 1), group, epoch);
    // The same coverage gives the same epoch. The summary of backup 0 has a group already, so this
    // one takes its place instead of adding to the count.
    cache.store(groupKey(0, 2), group, cache.coverageEpoch({{}, {1}, {}, {}}));
    EXPECT_FALSE(cache.group(groupKey(0, 1), epoch));
    EXPECT_TRUE(cache.group(groupKey(0, 2), epoch));
    EXPECT_TRUE(cache.group(groupKey(1, 1), epoch));
    // Group 1 was read a moment ago, but that does not keep it when one more summary comes in.
    cache.store(groupKey(400, 1), group, epoch);
    EXPECT_FALSE(cache.group(groupKey(1, 1), epoch));

    // Another coverage starts a new epoch: the groups stored before are gone, and one that still
    // arrives with the old epoch is not found.
    const std::int64_t next = cache.coverageEpoch({{}, {1, 2}, {}, {}});
    cache.store(groupKey(1, 1), group, epoch);
    EXPECT_FALSE(cache.group(groupKey(400, 1), next));
    EXPECT_FALSE(cache.group(groupKey(1, 1), next));
}

struct TimeCacheTest : testing::Test {
    std::vector<double> sampleTimes(const std::string& eventStore = "a", std::uint64_t floor = 0)
    {
        // The samples are loaded by asking for a map, so this call must come before they are read.
        cache.timeMap(eventStore, floor);
        std::vector<double> times;
        for (const BoundarySample& sample : cache.samples())
            times.push_back(sample.at.seconds);
        return times;
    }

    // The cache reads this through its clock, so a test moves time by assigning to it.
    Time now{10 * day};
    const std::shared_ptr<ChangeIndexStore> store = ChangeIndexStore::inMemory();
    TimeCache cache{store, [this] { return now; }};
};

TEST_F(TimeCacheTest, KeepsOnlyTheSamplesThatDateSomething)
{
    for (const double at : {1, 2, 3})
        store->write({{at}, 10, "a"});
    store->write({{4}, 5, "b"});
    // Three samples share event 10. The first and the last mark how long the journal stood there;
    // the one at 2 adds nothing.
    EXPECT_THAT(sampleTimes(), ElementsAre(1, 3));
    const auto map = cache.timeMap("a", 0);
    EXPECT_EQ(cache.timeMap("a", 0), map);
    EXPECT_THAT(sampleTimes("b"), ElementsAre(4));

    store->write({{2 * day}, 20, "a"});
    store->write({{4 * day}, 30, "a"});
    EXPECT_THAT(sampleTimes(), ElementsAre(3, 2 * day, 4 * day));
    // The floor of 25 lies between the events 20 and 30. The sample of 20 is still needed as the
    // lower end, while the one at 3 seconds is not.
    EXPECT_THAT(sampleTimes("a", 25), ElementsAre(2 * day, 4 * day));
}

TEST_F(TimeCacheTest, FindsSamplesTakenAfterTheClockWasSetBack)
{
    store->write({{5'000}, 10, "a"});
    EXPECT_THAT(sampleTimes(), ElementsAre(5'000));
    now = {1'100};
    store->write({{1'000}, 20, "a"});
    store->write({{1'100}, 30, "a"});
    // Event 25 is halfway from 20 to 30, so its time is halfway from 1'000 to 1'100.
    EXPECT_EQ(cache.timeMap("a", 0)->time(25), (ChangeTime{{1'050}, true}));

    store->write({{4'900}, 40, "a"}); // before the clock has caught up, first asked for afterwards
    now = {6'000};
    // Sorted by time, although the event IDs then read 20, 30, 40 and 10.
    EXPECT_THAT(sampleTimes(), ElementsAre(1'000, 1'100, 4'900, 5'000));
}

TEST_F(TimeCacheTest, EmptiesItsTimesWhenFull)
{
    TimeCache::Times times;
    // An empty time is an answer too: it is remembered and counts as found.
    for (std::uint64_t id = 1; id <= TimeCache::capacity; ++id)
        times[{"/a", {0, id}}] = std::nullopt;
    cache.remember(times);
    EXPECT_EQ(cache.times({{"/a", {0, 1}}, {"/b", {0, 1}}}).size(), 1u);
    // The cache is full, so one more time clears the old ones and just the new one is left.
    cache.remember({{{"/b", {0, 1}}, ChangeTime()}});
    EXPECT_THAT(cache.times({{"/a", {0, 1}}, {"/b", {0, 1}}}), ElementsAre(testing::Pair(testing::_, ChangeTime())));
}

} // namespace
} // namespace corvane
