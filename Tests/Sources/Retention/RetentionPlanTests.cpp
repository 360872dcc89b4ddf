/*
 * Checks which event ranges the retention plan lets go, and the reason it names for what stays.
 * The fixture holds the plan's whole input in members; a test changes them and has the plan worked
 * out anew for each expectation. A range is deletable when the sets of every scope can spare it,
 * or when it lies below the oldest backup. Changes add up within a test, so its steps can't be
 * reordered freely.
 */
#include "Platform/Foundation/Text.h"
#include "Sources/Retention/JournalRetention.h"
#include "Tests/Sources/Indexer/FakeMac.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

namespace corvane {

// Stands outside the unnamed namespace because GoogleTest finds it by argument-dependent lookup,
// which searches the namespace of EventRange.
void PrintTo(const EventRange& range, std::ostream* out) { *out << range.description(); }

namespace {

using Keep = JournalRetention::Keep;
using Status = ChangeSetRecord::Status;
using testing::Contains;
using testing::ElementsAre;
using testing::IsEmpty;

constexpr std::int64_t day = 86'400;

/// Five backups at the ends of the days 1 to 5, at the events 100 to 500, and the sets between them, of which the
/// fourth is the newest. A hundred days have passed since.
struct RetentionPlanTest : testing::Test {
    std::vector<BackupPoint> backups;
    JournalRetention::SetsByScope sets;
    // Refers into the map, so sets must be declared first. It has to stay valid when a test adds
    // "/data".
    std::vector<ChangeSetRecord>& home = sets["/home"];
    JournalRetention::Rules rules;

    RetentionPlanTest()
    {
        for (std::int64_t number = 1; number <= 5; ++number)
            backups.push_back(testBackup(number * day, static_cast<std::uint64_t>(number) * 100));
        // The IDs start at 1: home[1] is the set with the ID 2, from day 2 to day 3, and
        // backups[2] is its newer end.
        for (std::size_t index = 1; index < backups.size(); ++index)
            home.push_back(set(backups[index - 1], backups[index], static_cast<std::int64_t>(index)));
        // The newest backup is a hundred days old by then, so age holds nothing back until a test
        // moves the clock.
        rules.now = {105.0 * day};
        rules.destinations = 1;
        list({1, 2, 3, 4, 5});
    }

    static ChangeSetRecord set(const BackupPoint& older, const BackupPoint& newer, std::int64_t id)
    {
        ChangeSetRecord record = ChangeSetRecord::between("/home", older, newer);
        record.id = id;
        record.lowerID = older.lastEventID;
        record.upperID = newer.lastEventID;
        record.boundary = ChangeSetRecord::Boundary::exact;
        record.status = Status::complete;
        return record;
    }
    void list(const std::vector<std::int64_t>& days)
    {
        // Empties the earlier list, so a call replaces the listed days instead of adding to them.
        rules.listedKeys.emplace();
        for (const std::int64_t number : days)
            rules.listedKeys->insert(number * day);
    }
    /// A backup that is known only to lie at one of 50 events.
    void estimate(std::size_t index)
    {
        // For backups[2] this is 250 to 300: the known ID stays as the upper end.
        backups[index].boundaryEstimate =
            ClosedEventRange{*backups[index].lastEventID - 50, *backups[index].lastEventID};
        // The sets on both sides must say that their boundary is estimated too. A set that still
        // calls it exact contradicts its backup and isn't final.
        for (ChangeSetRecord& each : home) {
            if (each.olderKey == backups[index].indexKey() || each.newerKey == backups[index].indexKey())
                each.boundary = ChangeSetRecord::Boundary::estimated;
        }
    }

    JournalRetention::Explanation explain() const { return JournalRetention::plan(sets, backups, "A", rules); }
    std::vector<EventRange> ranges() const { return explain().plan.ranges; }
    /// For each set of "/home" what of it may go, and why the rest stays.
    std::vector<std::string> verdicts() const
    {
        std::vector<std::string> lines;
        // Kept in a variable because the loop below refers into it; a temporary could be gone
        // before the first verdict is read.
        const JournalRetention::Explanation explanation = explain();
        for (const auto& verdict : explanation.verdicts.at("/home")) {
            // A line can hold both parts: "(200, 250] bracket" says that events up to 250 may go
            // and that the rest stays for the estimated boundary.
            std::string line = verdict.deletable ? verdict.deletable->description() : "";
            if (verdict.kept)
                line += (line.empty() ? "" : " ") + std::string(caseName(*verdict.kept));
            lines.push_back(verdict.isGivenUp ? line + " given up" : line);
        }
        return lines;
    }
};

TEST_F(RetentionPlanTest, SettledSetsGoAndTheNewestStays)
{
    EXPECT_THAT(verdicts(), ElementsAre("(100, 200]", "(200, 300]", "(300, 400]", "newest"));
    const JournalRetention::Plan plan = explain().plan;
    // The three settled sets join with (0, 100], which lies below the oldest backup, into one
    // range.
    EXPECT_THAT(plan.ranges, ElementsAre(EventRange{0, 400}));
    EXPECT_THAT(plan.notes,
        ElementsAre("/home: 4 set(s), 4 final (0 estimated), 0 given up (0 prunable run(s)), 1 deletable range(s)",
            "below the oldest listed backup 86400: (0, 100]"));
    EXPECT_THAT(plan.estimatedSets, IsEmpty());

    rules.now = {7.0 * day}; // backups of the last three days are left alone
    EXPECT_THAT(verdicts(), ElementsAre("(100, 200]", "(200, 300]", "(300, 400]", "notFinal"));
    // The third set ends on day 4, exactly three days before day 7. One second earlier it is too
    // young as well.
    rules.now = {7.0 * day - 1};
    EXPECT_THAT(verdicts(), ElementsAre("(100, 200]", "(200, 300]", "notFinal", "notFinal"));
}

TEST_F(RetentionPlanTest, ASetStaysWhileANeighbourIsUnsettled)
{
    // The unsettled set holds back both neighbours, each with its own reason. What remains is the
    // range below the oldest backup, which no set reads.
    for (const Status status : {Status::pending, Status::needsFallback, Status::failed}) {
        home[1].status = status;
        EXPECT_THAT(verdicts(), ElementsAre("nextUnsettled", "notFinal", "previousUnsettled", "newest"));
        EXPECT_THAT(ranges(), ElementsAre(EventRange{0, 100}));
    }
    // A hole between day 2 and day 3 has the same effect as an unsettled set there.
    home.erase(home.begin() + 1);
    EXPECT_THAT(verdicts(), ElementsAre("nextUnsettled", "previousUnsettled", "newest"));
}

TEST_F(RetentionPlanTest, ASetWhoseBackupsSayOtherwiseIsNotFinal)
{
    // Sets 2 and 3 meet at backups[2], so one contradiction there spoils both. The first set still
    // goes: its neighbour isn't final, but its status is complete, and that is what counts as
    // settled.
    const auto notFinal = ElementsAre("(100, 200]", "notFinal", "notFinal", "newest");
    const BackupPoint before = backups[2];
    // The sets were made with 300 as this boundary.
    backups[2].lastEventID = 301;
    EXPECT_THAT(verdicts(), notFinal);
    backups[2] = before;
    backups[2].fsEventStoreUUID = "B";
    EXPECT_THAT(verdicts(), notFinal);
    backups[2] = before;
    // Even an estimate of a single event contradicts sets that call the boundary exact.
    backups[2].boundaryEstimate = ClosedEventRange{300, 300};
    EXPECT_THAT(verdicts(), notFinal);
    backups.erase(backups.begin() + 2);
    EXPECT_THAT(verdicts(), notFinal);
}

TEST_F(RetentionPlanTest, EstimatedBoundariesReachIntoTheSetBefore)
{
    // The third backup may lie anywhere from 250 to 300, so the events 251 to 300 may belong to
    // the third set and must stay. The third set itself can go whole.
    estimate(2);
    EXPECT_THAT(verdicts(), ElementsAre("(100, 200]", "(200, 250] bracket", "(300, 400]", "newest"));
    EXPECT_THAT(ranges(), ElementsAre(EventRange{0, 250}, EventRange{300, 400}));
    // Names the sets on both sides of the estimated boundary.
    EXPECT_THAT(explain().plan.estimatedSets, ElementsAre(2, 3));

    // A later set may even reach behind the whole set.
    backups[2].boundaryEstimate->lower = 200;
    EXPECT_THAT(verdicts(), ElementsAre("(100, 200]", "bracket", "(300, 400]", "newest"));

    // Without estimates neither of the two sets is final, while the first, with exact boundaries,
    // still goes.
    rules.allowEstimated = false;
    EXPECT_THAT(verdicts(), ElementsAre("(100, 200]", "notFinal", "notFinal", "newest"));
}

TEST_F(RetentionPlanTest, TheFirstSetMustBeginAtTheOldestBackup)
{
    // The oldest listed backup is now that of day 2, but the first set still starts on day 1. This
    // blocks that set and the range below, not the later sets.
    list({2, 3, 4, 5});
    EXPECT_THAT(verdicts(), ElementsAre("firstNotFromOldest", "(200, 300]", "(300, 400]", "newest"));
    EXPECT_EQ(explain().below->why.reason, JournalRetention::BelowOldest::Reason::setStartsBefore);
    list({1, 2, 3, 4, 5});
    rules.destinations = 2; // another one's backups may come back
    EXPECT_THAT(verdicts().front(), "firstNotFromOldest");
    // With this set, a second destination no longer holds the first set back. Without a list it
    // doesn't help, as there is no oldest backup to begin at.
    rules.isMerged = true;
    EXPECT_THAT(verdicts().front(), "(100, 200]");
    rules.listedKeys.reset();
    EXPECT_THAT(verdicts().front(), "firstNotFromOldest");
}

TEST_F(RetentionPlanTest, AllScopesMustAgree)
{
    // In "/data" the first set starts on day 2, not at the oldest backup, and the other is the
    // newest. Neither can go, so what "/home" would release from 100 to 400 stays.
    sets["/data"] = {home[1], home[2]};
    EXPECT_THAT(ranges(), ElementsAre(EventRange{0, 100}));
    sets["/data"] = home;
    sets["/data"][1].status = Status::needsFallback;
    // A later set in "/data" means that the fourth isn't the newest there. It is in "/home", which
    // keeps the events from 401 on even when all else agrees.
    sets["/data"].push_back(home[3]);
    sets["/data"].back().olderKey = 5 * day;
    sets["/data"].back().newerKey = 6 * day;
    EXPECT_THAT(ranges(), ElementsAre(EventRange{0, 100}));
    sets["/data"][1].status = Status::complete;
    EXPECT_THAT(ranges(), ElementsAre(EventRange{0, 400}));
}

TEST_F(RetentionPlanTest, PendingSetsAreGivenUpOnceNothingCanComplete)
{
    const auto isGivenUp = [this] { return explain().verdicts["/home"][1].isGivenUp; };
    home[1].status = Status::pending;
    // Both boundaries are known, so the set can still be completed.
    EXPECT_FALSE(isGivenUp());

    // The backup between two sets was thinned away before its boundary could be read.
    backups[2].lastEventID.reset();
    home[2].status = Status::pending;
    EXPECT_FALSE(isGivenUp()); // it may yet be read
    // Day 3 leaves the list, so its missing boundary can't be read any more. Sets 2 and 3 meet
    // there and are given up together, as one run from 200 to 400. Unlike unsettled sets that may
    // still complete, they don't hold back the first set.
    list({1, 2, 4, 5});
    EXPECT_THAT(verdicts(), ElementsAre("(100, 200]", "notFinal given up", "notFinal given up", "newest"));
    const JournalRetention::Explanation explanation = explain();
    EXPECT_THAT(explanation.givenUpRuns.at("/home"), ElementsAre(EventRange{200, 400}));
    EXPECT_THAT(explanation.plan.ranges, ElementsAre(EventRange{0, 400}));
    EXPECT_THAT(explanation.plan.givenUpSets, ElementsAre(2, 3));

    // A run can go when each of its sets is given up. The second set still is, but without the
    // third no run is left.
    rules.now = {7.0 * day - 1}; // the third set is too young
    EXPECT_THAT(verdicts(), ElementsAre("(100, 200]", "notFinal given up", "notFinal", "notFinal"));
    EXPECT_THAT(explain().givenUpRuns.at("/home"), IsEmpty());

    // With a horizon a boundary that isn't known yet comes too late; without a list only the horizon and the event
    // store tell.
    rules.now = {105.0 * day};
    rules.listedKeys.reset();
    EXPECT_FALSE(isGivenUp());
    // Reaches back beyond the first backup, so age alone rules nothing out: the set is given up
    // for its unknown boundary, and no longer once 300 is known.
    rules.appHorizon = 365.0 * day;
    EXPECT_TRUE(isGivenUp());
    backups[2].lastEventID = 300;
    EXPECT_FALSE(isGivenUp());
    // Counted from day 105 this reaches back to day 3, where the set ends, and that is too late
    // for it despite its known boundary.
    rules.appHorizon = 102.0 * day;
    EXPECT_TRUE(isGivenUp());
    rules.appHorizon.reset();
    backups[2].fsEventStoreUUID = "B";
    EXPECT_TRUE(isGivenUp());
}

TEST_F(RetentionPlanTest, BelowTheOldestBackupNothingIsNeeded)
{
    using Reason = JournalRetention::BelowOldest::Reason;
    // The obstacles below pile up without being taken away, so each step also shows that its
    // reason is named before the earlier ones.
    const auto expect = [this](Reason reason, const std::string& note) {
        const auto below = explain().below.value();
        EXPECT_EQ(below.why.reason, reason);
        EXPECT_EQ(below.note, "below the oldest listed backup" + note);
        EXPECT_EQ(below.range.has_value(), reason == Reason::applies);
    };
    expect(Reason::applies, " 86400: (0, 100]");
    // The range ends at the lowest event that may still be needed: first 100, then 70, where the
    // next backup's boundary may lie, then 60, where the first set starts to read.
    backups[1].boundaryEstimate = ClosedEventRange{70, 200};
    expect(Reason::applies, " 86400: (0, 70]");
    home[0].lowerID = 60;
    expect(Reason::applies, " 86400: (0, 60]");
    home[0].lowerID = 0;
    expect(Reason::nothingBelow, " 86400: nothing (no event lies below what the sets read)");
    // Starts one second before the oldest listed backup, which is enough to need what lies below.
    home[0].olderKey = day - 1;
    expect(Reason::setStartsBefore, " 86400: nothing (a stored set still starts before it)");
    backups[1].fsEventStoreUUID = "B";
    expect(
        Reason::nextBoundaryUnknown, " 86400: nothing (the next listed backup's boundary isn't known in this journal)");
    // The oldest backup is 104 days old at day 105.
    rules.minimumAge = 105.0 * day;
    expect(Reason::tooYoung, " 86400: nothing (younger than the minimum age)");
    backups[0].lastEventID.reset();
    expect(Reason::boundaryUnknown, " 86400: nothing (its boundary isn't known in this journal)");
    rules.destinations = 2;
    expect(Reason::destinations, ": nothing (2 destinations hold backups: another one's backups may come back)");
    // An unknown number is treated like several destinations.
    rules.destinations.reset();
    expect(Reason::destinations,
        ": nothing (how many destinations hold backups isn't known: another one's backups may come back)");
    rules.listedKeys.reset();
    expect(Reason::noList, ": nothing (Time Machine's list can't be read)");
}

TEST_F(RetentionPlanTest, WithoutAnIndexNothingGoes)
{
    // Compares the whole plan, so ranges and given-up sets must be empty too; the note alone says
    // why.
    EXPECT_EQ(JournalRetention::plan(sets, backups, std::nullopt, rules).plan,
        (JournalRetention::Plan{.scopes = {"/home"}, .notes = {"the journal has no FSEvents store UUID"}}));
    EXPECT_EQ(JournalRetention::plan({}, backups, "A", rules).plan,
        (JournalRetention::Plan{.notes = {"no indexed scopes: nothing is known to be final"}}));
}

} // namespace
} // namespace corvane
