/*
 * Checks the small value types of the index: how dates become whole-second keys, how an entry
 * settles what it knows of its two states, and how a set's trust and rescan grade follow from its
 * fields. The values are built in memory and need no store. Where many inputs share one rule, a
 * table of cases holds them with their results.
 */
#include "Sources/Base/EpochKey.h"
#include "Sources/Index/ChangeEntry.h"
#include "Sources/Index/ChangeSetRecord.h"

#include <gtest/gtest.h>

#include <cstdint>
#include <limits>
#include <optional>
#include <unordered_set>
#include <utility>
#include <vector>

using namespace corvane;

namespace {

// The older state is fixed as a file, so tests vary the newer state and the two bases. Without a
// value for certain, the entry works it out from the bases.
ChangeEntry entryWith(std::optional<ItemState> newerState, std::optional<StateBasis> olderBasis,
    std::optional<StateBasis> newerBasis, std::optional<bool> certain = std::nullopt)
{
    return {"/a", ChangeEntry::Change::modified, false, false, ItemState::file, newerState, olderBasis, newerBasis,
        certain};
}

TEST(EpochKey, IsTheWholeSecondBefore)
{
    using Limits = std::numeric_limits<std::int64_t>;
    // The key is rounded down, not towards zero: -0.001 gives -1. Seconds beyond the range of
    // int64 end at its limits, since a plain cast of such a double is undefined.
    const std::pair<double, std::int64_t> cases[] = {
        {59.999, 59}, {-0.001, -1}, {12, 12}, {1e300, Limits::max()}, {-1e300, Limits::min()}};
    for (const auto& [seconds, key] : cases)
        EXPECT_EQ(epochKey({seconds}), key) << seconds;
}

TEST(ChangeEntry, IsCertainWhenBothStatesWereSeen)
{
    EXPECT_TRUE(entryWith(ItemState::file, StateBasis::backup, StateBasis::compare).certain);
    EXPECT_FALSE(entryWith(ItemState::file, StateBasis::live, StateBasis::flags).certain);
    EXPECT_TRUE(entryWith(ItemState::file, StateBasis::live, StateBasis::flags, true).certain);

    const ChangeEntry stateless = entryWith(std::nullopt, StateBasis::live, StateBasis::live);
    // No newer state means no basis for one: the live basis passed in is dropped, and certainty
    // goes with it.
    EXPECT_EQ(stateless.newerBasis, std::nullopt);
    EXPECT_FALSE(stateless.certain);

    EXPECT_EQ(entryWith(ItemState::absent, StateBasis::live, StateBasis::memory).knownNewerState(), ItemState::absent);
    EXPECT_EQ(entryWith(ItemState::file, StateBasis::live, StateBasis::placeholder).knownNewerState(), std::nullopt);

    ChangeEntry moved = entryWith(ItemState::file, StateBasis::live, StateBasis::live);
    moved.movedFrom = "/b";
    const std::unordered_set<ChangeEntry> entries{
        moved, moved, entryWith(ItemState::file, StateBasis::live, StateBasis::live)};
    // movedFrom is part of equality: the two equal moves fall together and the entry without it
    // stays apart.
    EXPECT_EQ(entries.size(), 2);
}

TEST(ChangeSetRecord, LiesBetweenTwoBackups)
{
    BackupPoint older;
    older.name = "older";
    BackupPoint newer;
    newer.name = "newer";
    newer.date = platform::Time{99.5};
    EXPECT_EQ(older.indexKey(), std::nullopt);
    ChangeSetRecord set = ChangeSetRecord::between("/", older, newer);
    // The undated older backup gives key 0, and 99.5 is cut to 99 while newerDate keeps the
    // fraction.
    EXPECT_EQ(std::make_pair(set.olderKey, set.newerKey), std::make_pair(std::int64_t{0}, std::int64_t{99}));
    EXPECT_EQ(set.newerDate, newer.date);

    set.boundary = ChangeSetRecord::Boundary::exact;
    set.status = ChangeSetRecord::Status::pending;
    EXPECT_EQ(set.trust(), ChangeSetRecord::Trust::incomplete);
    set.status = ChangeSetRecord::Status::complete;
    EXPECT_EQ(set.trust(), ChangeSetRecord::Trust::exact);
    set.boundary = ChangeSetRecord::Boundary::estimated;
    EXPECT_EQ(set.trust(), ChangeSetRecord::Trust::estimatedBoundary);
}

TEST(ChangeSetRecord, MergedSetsRescannedAsBadlyAsTheWorst)
{
    using Rescan = ChangeSetRecord::Rescan;
    using Method = ChangeSetRecord::Method;
    struct Case {
        std::vector<std::pair<std::optional<Method>, Rescan>> sets;
        Rescan merged;
    };
    // A journal set with none outweighs a truncated one, whereas the none of a scan set gives way
    // to current.
    const Case cases[] = {
        {{}, Rescan::none},
        {{{Method::compare, Rescan::none}, {Method::scan, Rescan::none}}, Rescan::none},
        {{{Method::journal, Rescan::current}, {Method::journal, Rescan::historical}}, Rescan::historical},
        {{{Method::journal, Rescan::truncated}, {Method::journal, Rescan::none}}, Rescan::none},
        {{{Method::journal, Rescan::current}, {Method::scan, Rescan::none}}, Rescan::current},
        {{{std::nullopt, Rescan::truncated}, {Method::journal, Rescan::current}}, Rescan::truncated},
    };
    for (const Case& testCase : cases) {
        std::vector<ChangeSetRecord> sets;
        for (const auto& [method, rescan] : testCase.sets) {
            sets.emplace_back().method = method;
            sets.back().rescan = rescan;
        }
        EXPECT_EQ(mergedRescan(sets), testCase.merged) << &testCase - cases;
    }
}

} // namespace
