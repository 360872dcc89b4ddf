/*
 * Tests the recorder at three levels: batches handed straight to receive, streams and replays of a
 * real FSEventsSource on a test machine, and made-up replays that decide what a stopping recorder
 * reports as missed. What comes out is gathered by Received and compared as lines, events or
 * notices. The later tests cover OldestHistoryProbe, which finds the first ID that the history
 * still holds, first alone and then through the source.
 */
#include "Sources/Journal/Recording/FSEventRecorder.h"

#include "Platform/Events/EventService.h"
#include "Sources/Journal/Recording/FSEventsSource.h"
#include "Tests/Sources/Journal/Events/Received.h"
#include "Tests/Support/TestMachine.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

namespace corvane {
namespace {

using platform::events::Entry;
using platform::events::service::StreamFault;
using testing::ElementsAre;
using testing::IsEmpty;
using Notice = FSEventRecorder::Notice;

void touch(const std::string& path) { platform::files::writeAtomically(path, ""); }

TEST(FSEventRecorder, TellsChangesFromNotices)
{
    // An entry is an ID, raw flags, a path and an optional file ID. The expected lines are those
    // Received writes, such as "history 1:1 2:4" for a batch of two events with their kinds.
    struct Case {
        const char* what;
        std::vector<Entry> entries;
        std::vector<std::string> lines;
    };
    // The flags 0x100, 0x200, 0x800 and 0x1000 come out as the kinds 1, 4, 8 and 2. A drop gives a
    // notice and also an event of kind 32, while the other notices give no event. The end of the
    // history splits a batch, since the events before it are history and those behind it live; a
    // drop doesn't split it, so its notice overtakes event 1.
    const std::vector<Case> cases = {
        {"a type alone", {{7, 0x20000, "/a", {}}}, {}},
        {"history done, whatever else is set", {{7, 0x110, "/a", {}}}, {"historyDone 7 /a"}},
        {"history, then live",
            {{1, 0x100, "/a", 5}, {2, 0x200, "/b", 5}, {3, 0x800, "/c", 5}, {4, 0x10, "/", {}}, {5, 0x100, "/d", 5},
                {6, 0x1000, "/d", 5}},
            {"history 1:1 2:4 3:8", "historyDone 4 /", "live 5:1 6:2"}},
        {"both drops", {{7, 0x6, "/Users", {}}}, {"dropped 7 /Users kernel", "history 7:32"}},
        {"two notices", {{7, 0x28, "/a", {}}}, {"eventIDsWrapped 7 /a", "rootChanged 7 /a"}},
        {"disks", {{7, 0xC0, "/a", {}}}, {"mount 7 /a", "unmount 7 /a"}},
        {"no path", {{7, 0x102, "", {}}}, {"dropped 7 "}},
        {"notices don't wait for the batch", {{1, 0x100, "/a", {}}, {2, 0x3, "/a", {}}},
            {"dropped 2 /a", "history 1:1 2:32"}},
    };
    for (const Case& one : cases) {
        SCOPED_TRACE(one.what);
        Received received;
        // With a sinceWhen the recorder begins in the history, so events count as history until an
        // entry says that it is done. No stream is started: receive is called directly.
        FSEventRecorder recorder({.paths = {"/"}, .sinceWhen = 1}, received.onEvents(), received.onNotice());
        recorder.receive(one.entries);
        EXPECT_EQ(received.lines(), one.lines);
    }
}

TEST(FSEventRecorder, HandsOverWhatTheStreamSays)
{
    Received received;
    FSEventRecorder recorder({.paths = {"/"}}, received.onEvents(), received.onNotice());
    // The prefix of the data volume and the trailing slash must go from the path, while the raw
    // flags are kept whole, including the bit that adds nothing to the kind.
    recorder.receive({{9, 0x10900, "/System/Volumes/Data/Users/ann/", 77}, {10, 0x100, "/b", {}}});
    const std::vector<ChangeEvent> events = received.events();
    ASSERT_EQ(events.size(), 2);
    // Both events came in one batch and share its time, so the second one supplies the observedAt
    // that the test can't know.
    EXPECT_EQ(events[0], (ChangeEvent{9, "/Users/ann", ChangeEvent::Kind::created | ChangeEvent::Kind::renamed,
                             events[1].observedAt, 0x10900, 77, ChangeEvent::Source::live}));
    EXPECT_EQ(events[1].fileID, std::nullopt);
}

TEST(FSEventRecorder, CatchesUpWhenItStops)
{
    const TestMachine machine;
    const FSEventsSource source("/System/Volumes/Data", platform::Quality::utility, platform::Quality::utility);
    Received received;
    const auto stream =
        source.liveStream({machine.data()}, source.currentEventID(), received.onEvents(), received.onNotice());
    stream->start();
    touch(machine / "first");
    // stop comes before the stream would have delivered this by itself, so stop has to fetch it.
    touch(machine / "second"); // within the stream's latency
    stream->stop();
    // A multiset keeps repeated paths, so an event delivered both by the stream and by the
    // catching up would show as 2.
    std::multiset<std::string> paths;
    for (const ChangeEvent& event : received.events())
        paths.insert(event.path);
    EXPECT_EQ(paths.count(machine / "first"), 1) << "once, whoever delivered it";
    EXPECT_EQ(paths.count(machine / "second"), 1);
    // A clean stop reports no drop; the end of the history is the one notice that may come.
    for (const Notice& notice : received.notices())
        EXPECT_EQ(notice.kind, Notice::Kind::historyDone);
}

/// Streams of the history that a test makes up.
FSEventRecorder::StartSource oldest(std::uint64_t id)
{
    // The notice is given during the start itself, so a probe has its answer of id at once, and
    // there is nothing to stop.
    return [id](const FSEventRecorder::EventsHandler&, const FSEventRecorder::NoticeHandler& onNotice) {
        onNotice({Notice::Kind::historyDone, id, "/", false});
        return [] {};
    };
}

TEST(FSEventRecorder, SaysWhatItMayHaveMissed)
{
    const TestMachine machine;
    const auto soon = platform::events::deadlineAfter(10);
    struct Case {
        const char* what;
        FSEventRecorder::Replay replay;
        std::uint64_t oldestAfterStart;
        bool isComplete;
    };
    // The replays hold this by reference: the table is built once, and each round sets the start
    // of its own recorder before a replay runs.
    std::uint64_t start = 0;
    const auto replaying = [&](std::optional<std::uint64_t> doneID) {
        // doneID is copied because the returned function outlives the call that made it; start is
        // shared on purpose.
        return [&, doneID](std::uint64_t since, const FSEventRecorder::EventsHandler& onEvents,
                   const FSEventRecorder::NoticeHandler& onNotice) {
            EXPECT_EQ(since, start);
            const auto event = [](std::uint64_t id, ChangeEvent::Source source) {
                return ChangeEvent{
                    .eventID = id, .path = "/missed", .kind = ChangeEvent::Kind::created, .source = source};
            };
            onEvents({event(since, ChangeEvent::Source::history)});     // before the stream
            onEvents({event(since + 1, ChangeEvent::Source::history)}); // delivered
            // Far above anything the stream can have delivered, so this is the one event that was
            // missed and must be passed on.
            onEvents({event(since + 1'000'000, ChangeEvent::Source::history),
                event(since + 1'000'001, ChangeEvent::Source::live)}); // the second after the stop
            // Notices of a replay are not passed on: the complete case expects none at all, the
            // others just the drop.
            onNotice({Notice::Kind::mount, since, "", false});
            return doneID;
        };
    };
    const std::vector<Case> cases = {
        {"all is there", replaying(9), 1, true},
        {"the history begins later", replaying(9), 2, false},
        {"the replay didn't end", replaying(std::nullopt), 1, false},
        {"the replay failed",
            [](auto...) -> std::optional<std::uint64_t> {
                throw FSEventRecorder::RecorderError(FSEventRecorder::RecorderError::Kind::startFailed);
            },
            1, false},
    };
    for (const Case& one : cases) {
        SCOPED_TRACE(one.what);
        Received received;
        FSEventRecorder recorder(
            {.paths = {machine.data()}, .tracksDelivered = true}, received.onEvents(), received.onNotice());
        recorder.start();
        start = recorder.startID();
        // Gives the stream events of its own, the first of them with the ID start + 1, which the
        // replay then offers a second time.
        touch(machine / "a");
        platform::files::remove(machine / "a");
        // Complete means that the replay ended and the history reaches back to the first ID after
        // the start. With an oldest ID of start + 1 nothing is lacking; with start + 2 the event
        // start + 1 may be lost.
        EXPECT_EQ(recorder.stopCatchingUp(soon, one.replay, oldest(start + one.oldestAfterStart)), one.isComplete);
        std::vector<std::uint64_t> missed;
        for (const ChangeEvent& event : received.events()) {
            if (event.path == "/missed")
                missed.push_back(event.eventID - start);
        }
        // Compares pointers, which works because both come from the same table. The last replay
        // throws before it delivers anything, so it has no missed event to check.
        if (one.what != cases.back().what) {
            EXPECT_THAT(missed, ElementsAre(1'000'000));
        }
        if (one.isComplete)
            EXPECT_THAT(received.notices(), IsEmpty());
        else
            EXPECT_THAT(received.notices(), ElementsAre(Notice{Notice::Kind::dropped, start + 1, "", false}));
        // The first call has ended the recording, so a second one has nothing to wait for and
        // succeeds even with no time.
        EXPECT_TRUE(recorder.stopCatchingUp(0)) << "nothing runs any more";
    }
}

TEST(FSEventRecorder, FailsAsTheServiceDoes)
{
    const TestMachine machine;
    const FSEventsSource source("/System/Volumes/Data", platform::Quality::utility, platform::Quality::utility);
    const std::uint64_t start = source.currentEventID();
    // Yields the ID at which the history ended, or nothing if the time ran out first. Events and
    // notices are ignored here.
    const auto replay = [&](double timeout) {
        return source.replay(
            {machine.data()}, start, [](auto) {}, [](const auto&) {}, timeout);
    };
    touch(machine / "a");
    EXPECT_EQ(replay(10), source.currentEventID());

    platform::events::service::setStreamFault(StreamFault::hangs);
    // A stream that hangs uses up the whole timeout, hence the short one.
    EXPECT_EQ(replay(0.1), std::nullopt);
    const std::pair<StreamFault, std::string> failures[] = {
        {StreamFault::notCreated, "createFailed"}, {StreamFault::notStarted, "startFailed"}};
    for (const auto& [fault, text] : failures) {
        platform::events::service::setStreamFault(fault);
        try {
            replay(10);
            // Reached only if the replay didn't throw.
            ADD_FAILURE() << text;
        } catch (const FSEventRecorder::RecorderError& error) {
            EXPECT_EQ(error.what(), text);
        }
    }
}

TEST(OldestHistoryProbe, DecidesByWhatComesFirst)
{
    const auto event = [](std::uint64_t id, std::uint32_t flags) {
        return ChangeEvent{.eventID = id, .path = "/a", .kind = ChangeEvent::Kind::created, .rawFlags = flags};
    };
    OldestHistoryProbe probe;
    // False means still undecided: a mount says nothing about the history.
    EXPECT_FALSE(probe.noteNotice({Notice::Kind::mount, 1, "", false}));
    // The answer is the lowest ID of the first batch, 7, although 9 stands in front.
    EXPECT_TRUE(probe.noteEvents({event(9, 0x100), event(7, 0x100), event(8, 0x100)}));
    EXPECT_FALSE(probe.noteNotice({Notice::Kind::dropped, 1, "", false})) << "decided is decided";
    EXPECT_EQ(probe.answer, OldestHistoryProbe::Answer{7});

    OldestHistoryProbe dropped;
    // One dropped entry spoils the whole batch, since events older than 7 may be among those lost.
    EXPECT_TRUE(dropped.noteEvents({event(7, 0x100), event(8, 0x3)}));
    EXPECT_EQ(dropped.answer, OldestHistoryProbe::noAnswer);
}

TEST(OldestHistoryProbe, TriesAgainWhileThereIsTime)
{
    int starts = 0;
    int stops = 0;
    // The first stream after starts is 0 reports a drop and gives no answer; later ones end their
    // history at 42.
    const FSEventRecorder::StartSource unclearOnce = [&](const auto&, const FSEventRecorder::NoticeHandler& onNotice) {
        onNotice({++starts == 1 ? Notice::Kind::dropped : Notice::Kind::historyDone, 42, "", false});
        return [&] { ++stops; };
    };
    const auto soon = platform::events::deadlineAfter(10);
    EXPECT_EQ(OldestHistoryProbe::run(soon, 3, unclearOnce), OldestHistoryProbe::Answer{42});
    // The stream without an answer was stopped too, before or after the second one gave its own.
    EXPECT_EQ(stops, 2);
    // Makes the next stream the unclear one again, so the single attempt that 0 still allows ends
    // without an answer.
    starts = 0;
    EXPECT_EQ(OldestHistoryProbe::run(soon, 0, unclearOnce), OldestHistoryProbe::noAnswer) << "one attempt at least";
    EXPECT_EQ(starts, 1);
    EXPECT_EQ(
        OldestHistoryProbe::run(platform::events::deadlineAfter(-1), 3, unclearOnce), OldestHistoryProbe::noAnswer);
    EXPECT_EQ(starts, 1) << "no time, no stream";
}

TEST(FSEventsSource, SpeaksForOneVolume)
{
    const TestMachine machine;
    const FSEventsSource source("/System/Volumes/Data", platform::Quality::utility, platform::Quality::utility);
    // Any folder on the volume will do to name it: both sources must find the same store, while a
    // path that doesn't exist finds none.
    const FSEventsSource sameDevice(machine.data(), platform::Quality::utility, platform::Quality::utility);
    const FSEventsSource missing(machine / "missing", platform::Quality::utility, platform::Quality::utility);
    EXPECT_EQ(source.storeUUID().value().size(), 36);
    EXPECT_EQ(source.storeUUID(), sameDevice.storeUUID());
    EXPECT_EQ(missing.storeUUID(), std::nullopt);

    const std::uint64_t start = source.currentEventID();
    // Without events the probe gets the end of the history, which is the current ID; after one
    // touch it gets the ID of that first event, start + 1.
    EXPECT_EQ(source.oldestHistory(), OldestHistoryProbe::Answer{start}) << "an empty history";
    touch(machine / "a");
    EXPECT_EQ(source.oldestHistory(), OldestHistoryProbe::Answer{start + 1});
}

} // namespace
} // namespace corvane
