#include "Platform/Events/EventService.h"
#include "Platform/Foundation/MachineRoot.h"
#include "Platform/Foundation/Paths.h"
#include "Sources/Base/EventRangeSets.h"
#include "Sources/Journal/Recording/FSEventsSource.h"
#include "Sources/Journal/Store/JournalStore.h"
#include "Tests/Sources/Journal/Recording/BusyUser.h"
#include "Tests/Sources/Journal/Recording/RecorderProcess.h"
#include "Tests/Support/TestMachine.h"

#include <chrono>
#include <csignal>
#include <cstdlib>
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <map>
#include <random>
#include <thread>

namespace corvane {
namespace {

using testing::IsEmpty;

/// A stop is given 3 s. This leaves room for a busy machine, and is still below the 15 s that a stream waits by itself.
constexpr double longestStop = 12;

double setting(const char* name, double standard)
{
    double value = standard;
    if (const char* text = std::getenv(name))
        platform::parseNumber(text, value);
    return value;
}

bool contains(const std::vector<EventRange>& ranges, std::uint64_t id)
{
    return std::ranges::any_of(ranges, [id](const EventRange& range) { return range.contains(id); });
}

/// A journal of a machine's changes, and all that can be known of them otherwise.
class RecordingTest : public testing::Test {
protected:
    using Events = std::map<std::pair<std::uint64_t, std::string>, ChangeEvent::Kind>;

    void signalService(int signal) const
    {
        std::int64_t process = 0;
        const std::string noted = platform::files::read(platform::paths::append(machine_.serviceFolder(), "lock"));
        ASSERT_TRUE(platform::parseNumber(platform::trimmed(noted), process));
        ::kill(static_cast<pid_t>(process), signal);
    }

    Events recorded() const
    {
        return changesIn(JournalStore::openReadOnly(store_)->events("/", start_, EventRange::open));
    }

    Events history() const
    {
        const SelfExclusion own = SelfExclusion::forStore(store_);
        std::vector<ChangeEvent> events;
        EXPECT_TRUE(source_.replay(
            {machine_.data()}, start_,
            [&](const std::vector<ChangeEvent>& batch) {
                std::ranges::copy_if(batch, std::back_inserter(events),
                    [&](const ChangeEvent& event) { return !own.covers(event.path); });
            },
            [](const auto&) {}, 60));
        return changesIn(events);
    }

    /// Without what a stream says of its own losses.
    static Events changesIn(const std::vector<ChangeEvent>& events)
    {
        Events changes;
        for (const ChangeEvent& event : events) {
            if (!containsAny(event.kind, ChangeEvent::Kind::mustScan))
                changes.emplace(std::pair(event.eventID, event.path), event.kind);
        }
        return changes;
    }

    /// What the journal does not claim to hold up to `end`.
    std::vector<EventRange> missing(std::uint64_t end) const
    {
        std::vector<EventRange> left{{start_, end}};
        for (const JournalCoverage& row : JournalStore::openReadOnly(store_)->coverageRows())
            left = subtractRange(left, {row.fromID, row.toID});
        return left;
    }

    /// What is missing up to `end` and lies in no hole or gap either.
    std::vector<EventRange> unexplained(std::uint64_t end) const
    {
        const RecordingState state = JournalStore::openReadOnly(store_)->recordingState();
        return subtractRanges(missing(end), uniteRanges(state.holes, state.gaps));
    }

    /// Lets a last recorder fill what is left. Afterwards every change up to now is in the journal, just as the history
    /// has it, or in a hole or gap that the journal knows of. Answers those.
    std::vector<EventRange> finish() const
    {
        RecorderProcess last(store_, start_);
        EXPECT_TRUE(last.waitUntilRecording(60));
        EXPECT_TRUE(last.waitUntilIdle(60));
        const std::uint64_t end = source_.currentEventID();
        // A stop that meets a roll-over opens no new segment and leaves the newest events to the next launch, so the
        // recorder runs until it has accounted for them.
        for (const auto limit = platform::Deadline::after(60); !unexplained(end).empty() && !limit.hasPassed();)
            std::this_thread::sleep_for(std::chrono::milliseconds(20));
        EXPECT_TRUE(last.stop());
        EXPECT_THAT(unexplained(end), IsEmpty());

        const std::vector<EventRange> holes = missing(end);

        Events expected = history();
        Events found = recorded();
        const auto isLeftOut = [&](const auto& event) {
            return event.first.first > end || contains(holes, event.first.first);
        };
        std::erase_if(expected, isLeftOut);
        std::erase_if(found, isLeftOut);
        EXPECT_EQ(found.size(), expected.size());
        EXPECT_TRUE(found == expected);
        return holes;
    }

    const TestMachine machine_;
    const std::string store_ = machine_ / "Library/store.sqlite";
    const FSEventsSource source_{platform::machine::dataVolume, platform::Quality::utility, platform::Quality::utility};
    const std::uint64_t start_ = source_.currentEventID();
};

/// The journal agrees with the files, except for those that have to do with a hole.
void expectFiles(const std::vector<BusyUser::File>& files, const std::map<std::string, ChangeEvent::Kind>& changes,
    const std::vector<EventRange>& holes)
{
    for (const BusyUser::File& file : files) {
        if (std::ranges::any_of(holes, [&](const EventRange& hole) { return hole.overlaps(file.lifetime); }))
            continue;
        const auto found = changes.find(file.path);
        const ChangeEvent::Kind change = found == changes.end() ? ChangeEvent::Kind::none : found->second;
        if (platform::files::exists(file.path)) {
            EXPECT_NE(change, ChangeEvent::Kind::none) << file.path;
            EXPECT_FALSE(containsAny(change, ChangeEvent::Kind::removed)) << file.path;
        } else if (change != ChangeEvent::Kind::none) { // what comes and goes within a moment may leave no trace
            EXPECT_TRUE(containsAny(change, ChangeEvent::Kind::removed | ChangeEvent::Kind::renamed)) << file.path;
        }
    }
}

/// Recorders are killed, stopped and started while a user works; streams drop events, and the event service itself dies
/// now and then. CORVANE_TEST_SECONDS and CORVANE_TEST_SEED make it a longer or another one.
TEST_F(RecordingTest, KnowsEveryChangeOrThatItIsMissing)
{
    std::mt19937 random(static_cast<std::uint32_t>(setting("CORVANE_TEST_SEED", 1)));
    const auto chance = [&](int percent) { return static_cast<int>(random() % 100) < percent; };
    const auto wait = [&](unsigned most) { std::this_thread::sleep_for(std::chrono::milliseconds(random() % most)); };
    int kills = 0;
    int stops = 0;
    int losses = 0;
    BusyUser user(machine_.data(), static_cast<std::uint32_t>(random()));
    for (const auto end = platform::Deadline::after(setting("CORVANE_TEST_SECONDS", 10)); !end.hasPassed();) {
        RecorderProcess recorder(store_, start_);
        if (chance(80)) {
            ASSERT_TRUE(recorder.waitUntilRecording(60));
        }
        wait(chance(20) ? 2000 : 300);
        if (chance(20))
            platform::events::service::dropForStreams();
        if (chance(5)) {
            ++losses;
            if (chance(50))
                signalService(SIGKILL);
            else
                platform::events::service::dropForGood();
        }
        wait(100);
        if (chance(75)) {
            ++kills;
            recorder.kill();
        } else {
            ++stops;
            EXPECT_LT(recorder.stop().value_or(99), longestStop);
        }
    }
    user.stop();

    const std::vector<EventRange> holes = finish();
    if (losses == 0) {
        EXPECT_THAT(holes, IsEmpty());
    }
    const Events events = recorded();
    std::map<std::string, ChangeEvent::Kind> changes;
    for (const auto& [key, kind] : events)
        changes[key.second] = changes[key.second] | kind;
    expectFiles(user.files(), changes, holes);
    std::printf("%d kills, %d stops, %d losses for good: %zu events of %zu files, %zu holes\n", kills, stops, losses,
        events.size(), user.files().size(), holes.size());
}

TEST_F(RecordingTest, TakesTurnsWithAnotherProcess)
{
    RecorderProcess first(store_, start_);
    ASSERT_TRUE(first.waitUntilRecording(60));
    RecorderProcess second(store_, start_);
    platform::files::writeQuickly(machine_ / "a", "x");
    EXPECT_FALSE(second.waitUntilRecording(0.5));
    EXPECT_TRUE(first.stop());
    ASSERT_TRUE(second.waitUntilRecording(60));
    platform::files::writeQuickly(machine_ / "b", "x");
    RecorderProcess third(store_, start_);
    second.kill();
    EXPECT_TRUE(third.waitUntilRecording(60));
    EXPECT_TRUE(third.stop());
    EXPECT_THAT(finish(), IsEmpty());
}

TEST_F(RecordingTest, StopsInTimeWhenTheEventServiceHangs)
{
    RecorderProcess recorder(store_, start_);
    ASSERT_TRUE(recorder.waitUntilRecording(60));
    platform::files::writeQuickly(machine_ / "a", "x");
    signalService(SIGSTOP);
    const std::optional<double> seconds = recorder.stop();
    signalService(SIGCONT);
    EXPECT_LT(seconds.value_or(99), longestStop);
    EXPECT_THAT(finish(), IsEmpty());
}

} // namespace
} // namespace corvane
