#include "Platform/Foundation/Text.h"
#include "Sources/Base/EventRangeLists.h"
#include "Sources/Index/SetNotes.h"
#include "Sources/Pipeline/IndexInvariants.h"
#include "Tests/Sources/Retention/SimulatedMac.h"
#include "Tests/Support/TestFolder.h"

#include <algorithm>
#include <future>
#include <gmock/gmock.h>
#include <gtest/gtest.h>

namespace corvane {
namespace {

/// One Mac, followed by two stores: one that keeps every event, and one whose journal is pruned each day.
struct RetentionHistoryTest : testing::TestWithParam<std::uint32_t> {
    const TestFolder folder;
    SimulatedMac mac{GetParam()};
    SimulatedStore whole{mac, folder / "whole.sqlite"};
    SimulatedStore pruned{mac, folder / "pruned.sqlite"};
    std::int64_t eventStoreSince = 0;
    std::vector<EventRange> deleted;                            // of the current event store
    std::vector<std::pair<std::int64_t, std::int64_t>> givenUp; // the backups around sets that can't be made any more

    /// The second store's process is often killed, and starts again.
    std::minstd_rand random{GetParam()};
    int deaths = 0;
    void index()
    {
        whole.index();
        deaths += pruned.dieWhile([this] { pruned.index(); }, random() % 20);
        pruned.index();
    }
    void prune();
    void checkInvariants() const;
    std::string sets(const SimulatedStore& store) const;
    void rebuildWhatThereAreEventsFor() const;
};

void RetentionHistoryTest::prune()
{
    if (random() % 2 == 0)
        deaths += pruned.dieWhile([this] { pruned.prune(false); }, random() % 20);
    const JournalRetention::Report rehearsal = pruned.prune(true);
    const JournalRetention::Report report = pruned.prune(false);
    EXPECT_EQ(report.events, rehearsal.events);
    EXPECT_EQ(report.nodes, rehearsal.nodes);
    EXPECT_EQ(report.coverageRows, rehearsal.coverageRows);
    EXPECT_EQ(
        JournalRetention::purgeSummary(*report.storePurge), JournalRetention::purgeSummary(*rehearsal.storePurge));

    deleted = coalesceRanges(deleted, report.plan.ranges);
    for (const ChangeSetRecord& set : pruned.sets()) {
        if (std::ranges::count(report.plan.givenUpSets, *set.id) > 0)
            givenUp.emplace_back(set.olderKey, set.newerKey);
    }
    checkInvariants();
}

/// The engine finds no fault with its own work.
void RetentionHistoryTest::checkInvariants() const
{
    const MergedBackupList list = mac.list(pruned.store().loadDestinationTags());
    IndexInvariants::Inputs inputs{
        .store = pruned.store(), .journal = pruned.journal(), .list = list, .now = mac.now()};
    inputs.horizon = 60 * 86'400;
    inputs.indexRunner.lastAcceptedRun = mac.now();
    inputs.indexRunner.lastAcceptedList = list;
    const auto report = std::async(std::launch::async, [&inputs] { return IndexInvariants::check(inputs); }).get();
    EXPECT_TRUE(report.isClean()) << testing::PrintToString(report.details);
}

/// What the store tells of all backups but those around sets that were given up. Where a boundary was only estimated
/// when the journal was pruned, changes near it stay uncertain: those are left out.
std::string RetentionHistoryTest::sets(const SimulatedStore& store) const
{
    std::map<std::int64_t, std::set<std::string>> uncertain;
    for (const ChangeSetRecord& set : pruned.sets()) {
        if (set.note.value_or("").find(SetNotes::keptEstimated) == std::string::npos)
            continue;
        for (const ChangeEntry& entry : pruned.entries(set)) {
            if (!entry.certain)
                uncertain[set.newerKey].insert(entry.path);
        }
    }
    std::string text;
    for (const ChangeSetRecord& set : store.sets()) {
        if (std::ranges::any_of(
                givenUp, [&](const auto& span) { return set.olderKey < span.second && span.first < set.newerKey; }))
            continue;
        text += platform::concat("\n", set.olderKey, " to ", set.newerKey, " ", caseName(set.status), ":");
        for (const ChangeEntry& entry : store.entries(set)) {
            if (!uncertain[set.newerKey].contains(entry.path))
                text += " " + testing::PrintToString(entry);
        }
    }
    return text;
}

void RetentionHistoryTest::rebuildWhatThereAreEventsFor() const
{
    std::set<std::int64_t> kept;
    std::size_t count = 0;
    for (const ChangeSetRecord& set : pruned.sets()) {
        const EventRange window{set.lowerID.value_or(0), set.upperID.value_or(EventRange::open)};
        const bool isWhole =
            set.olderKey >= eventStoreSince &&
            std::ranges::none_of(deleted, [&window](const EventRange& range) { return range.overlaps(window); });
        if (isWhole)
            ++count;
        else
            kept.insert(set.newerKey);
    }
    EXPECT_GE(count, 8u); // two days
    pruned.store().deleteSets(SimulatedMac::scope, kept);
}

TEST_P(RetentionHistoryTest, APrunedJournalTellsTheSame)
{
    constexpr int quartersOfADay = 4;
    constexpr int days = 35;
    for (int quarter = 1; quarter <= days * quartersOfADay; ++quarter) {
        mac.liveOn();
        whole.record();
        pruned.record();
        index();
        if (quarter % quartersOfADay != 0)
            continue;
        if (quarter == 20 * quartersOfADay) {
            mac.replaceEventStore();
            whole.switchEventStore();
            pruned.switchEventStore();
            whole.journal().purge(mac.storeUUID(), [this] { return mac.liveHead(); }, {1000});
            deleted.clear();
            eventStoreSince = mac.now().floorSeconds();
        }
        prune();
        index();
        ASSERT_EQ(sets(pruned), sets(whole)) << "on day " << quarter / quartersOfADay;
    }
    EXPECT_LT(pruned.journal().totalEvents(), whole.journal().totalEvents() / 3);
    EXPECT_GT(deaths, days);

    rebuildWhatThereAreEventsFor();
    index();
    // Two sets that were merged may be surer of a change than one that is made of all their events.
    std::string rebuilt = sets(pruned);
    std::string expected = sets(whole);
    std::erase(rebuilt, '?');
    std::erase(expected, '?');
    EXPECT_EQ(rebuilt, expected);
}

INSTANTIATE_TEST_SUITE_P(Seeds, RetentionHistoryTest, testing::Values(1u, 4u, 9u));

} // namespace
} // namespace corvane
