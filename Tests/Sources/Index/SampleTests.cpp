/*
 * Checks how boundary samples are written, read back by time, counted and pruned. Pruning works in
 * two steps: pruneGaps turns the ranges to keep into the gaps between them, and samples inside the
 * gaps are deleted.
 */
#include "Tests/Sources/Index/IndexTest.h"

namespace corvane {

using platform::Time;
using testing::ElementsAre;
using Gap = ChangeIndexStore::TimeGap;

struct SampleTest : IndexTest {
    ChangeIndexStore store{file};

    std::vector<double> times()
    {
        std::vector<double> times;
        // The range reaches far below zero, so a sample at a negative time that pruning left
        // behind would show.
        for (const BoundarySample& sample : store.checkedSamples({-1e9}, {1e9}))
            times.push_back(sample.at.seconds);
        return times;
    }
};

TEST_F(SampleTest, SamplesComeBackInTheOrderOfTime)
{
    // All 64 bits are set, more than a signed SQLite integer can hold as a positive number, and
    // still the ID has to come back the same.
    const BoundarySample late{{20.5}, 0xFFFF'FFFF'FFFF'FFFF, "store", true};
    const BoundarySample early{{10}, 1, "store", false};
    BoundarySampleSink& sink = store;
    sink.write(late);
    sink.write(early);
    EXPECT_THAT(store.samples({10}, {20.5}), ElementsAre(early, late));
    EXPECT_THAT(store.samples({10.1}, {20.4}), ElementsAre());
    EXPECT_EQ(store.sampleCount(), 2);
    EXPECT_EQ(ChangeIndexStore::sampleCountInFile(file), 2);
    EXPECT_EQ(ChangeIndexStore::sampleCountInFile(folder / "none"), std::nullopt);

    raw().execute("DROP TABLE boundary_samples");
    EXPECT_EQ(store.sampleCount(), 0);
    EXPECT_THAT(store.samples({0}, {99}), ElementsAre());
    // Without the table the plain readers answer as if there were nothing; only the checked one
    // tells the difference.
    EXPECT_THROW(store.checkedSamples({0}, {99}), ChangeIndexStore::StoreError);
    EXPECT_EQ(ChangeIndexStore::sampleCountInFile(file), std::nullopt);
}

TEST_F(SampleTest, PruningKeepsWhatLiesInARangeOrAtItsEnds)
{
    const auto gaps = [](std::vector<ChangeIndexStore::TimeRange> keep) {
        return ChangeIndexStore::pruneGaps({55}, std::move(keep));
    };
    const Gap toTen{std::nullopt, {10}};
    EXPECT_THAT(gaps({}), ElementsAre(Gap{std::nullopt, {55}}));
    EXPECT_THAT(gaps({{{15}, {30}}, {{10}, {20}}}), ElementsAre(toTen, Gap{Time{30}, {55}}));
    // A range inside another must not pull the end back from 30 to 20.
    EXPECT_THAT(gaps({{{10}, {30}}, {{15}, {20}}}), ElementsAre(toTen, Gap{Time{30}, {55}}));
    // Ranges that touch leave no gap at 20, and the one across the limit ends the last gap at 50.
    EXPECT_THAT(gaps({{{10}, {20}}, {{20}, {30}}, {{50}, {60}}}), ElementsAre(toTen, Gap{Time{30}, {50}}));
    EXPECT_THAT(gaps({{{10}, {55}}, {{56}, {60}}}), ElementsAre(toTen));
    EXPECT_THAT(gaps({{{60}, {70}}}), ElementsAre(Gap{std::nullopt, {55}}));

    for (const double time : {-5., 10., 15., 30., 31., 55., 56.})
        store.write({{time}, 1, "store", false});
    EXPECT_EQ(store.deleteSamples({}), 0);
    // Deletes -5 and 31. 10 and 30 lie on the ends of the range and 55 on the limit itself, so
    // they stay.
    EXPECT_EQ(store.pruneSamples({55}, {{{10}, {30}}}), 2);
    EXPECT_THAT(times(), ElementsAre(10, 15, 30, 55, 56));
}

} // namespace corvane
