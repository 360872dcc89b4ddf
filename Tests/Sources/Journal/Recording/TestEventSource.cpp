/*
 * Plays an event service in memory, so that a test decides when events come, come late or get
 * lost. Changes enter a history under rising IDs; the running stream gets them directly, while
 * replays read them back from the history, and both hand them on through deliver(). A stream
 * remembers the last ID it dealt with and fetches what lies above it when it starts and stops.
 * lock_ isn't recursive, so handlers and hooks are called after it is released and may call back
 * into the source.
 */
#include "Tests/Sources/Journal/Recording/TestEventSource.h"

#include <algorithm>

namespace corvane {

using Error = FSEventRecorder::RecorderError;

// Has to be owned by a shared_ptr: without one, weak_from_this() in start() gives an empty pointer
// and the source would see no running stream.
class TestEventSource::Stream final : public LiveEventStream,
                                      public std::enable_shared_from_this<TestEventSource::Stream> {
public:
    Stream(const TestEventSource& source, std::uint64_t since, FSEventRecorder::EventsHandler onEvents,
        FSEventRecorder::NoticeHandler onNotice)
        : source_(source), position_(since), onEvents_(std::move(onEvents)), onNotice_(std::move(onNotice))
    {}

    void start() override
    {
        if (source_.refusesStreams)
            throw Error(Error::Kind::startFailed);
        catchUp();
        const std::lock_guard guard(source_.lock_);
        // Held weakly, so the source doesn't keep a stream alive. A second stream that starts
        // takes the place of the first for live changes.
        source_.stream_ = weak_from_this();
        ++source_.streams_;
    }

    void stop() override { stopUntil(platform::events::deadlineAfter(15)); }
    void stopUntil(const MovingDeadline&) override
    {
        {
            const std::lock_guard guard(source_.lock_);
            // Signs off before the hook runs: a change() made in whileStopping then only enters
            // the history, and the catchUp() below delivers it.
            source_.stream_.reset();
        }
        if (source_.whileStopping)
            source_.whileStopping();
        catchUp();
    }

    void catchUp()
    {
        // Loops over a copy, so the handlers run without the lock and the history may grow
        // meanwhile.
        for (const Entry& entry : source_.entriesAbove(position_))
            take(entry);
    }
    void take(const Entry& entry)
    {
        deliver(entry, ChangeEvent::Source::live, onEvents_, onNotice_);
        // Keeps the next catchUp() from delivering this entry a second time.
        position_ = entry.id;
    }
    void notify(const Notice& notice) { onNotice_(notice); }
    void skipTo(std::uint64_t id) { position_ = id; }

private:
    // The source has to outlive its streams.
    const TestEventSource& source_;
    std::uint64_t position_;
    const FSEventRecorder::EventsHandler onEvents_;
    const FSEventRecorder::NoticeHandler onNotice_;
};

void TestEventSource::deliver(const Entry& entry, ChangeEvent::Source origin,
    const FSEventRecorder::EventsHandler& onEvents, const FSEventRecorder::NoticeHandler& onNotice)
{
    // The final true sets this notice apart from the other ones sent here, which pass false.
    if (entry.path.empty())
        return onNotice({Notice::Kind::dropped, entry.id, "/", true});
    onEvents({{.eventID = entry.id,
        .path = entry.path,
        .kind = ChangeEvent::Kind::modified,
        .observedAt = {1'700'000'000},
        .rawFlags = 0x11000,
        .source = origin}});
}

// MARK: What happens

std::uint64_t TestEventSource::add(const std::string& path)
{
    const std::lock_guard guard(lock_);
    // Increments first: with the default head of 100, the first change gets ID 101.
    history_.push_back({++head_, path});
    return head_;
}

std::uint64_t TestEventSource::change(const std::string& path)
{
    const std::uint64_t id = add(path);
    // add() has released the lock by now, which stream() takes again. The shared_ptr keeps the
    // stream alive until the delivery is over.
    if (const auto running = stream())
        running->take({id, path});
    return id;
}

std::uint64_t TestEventSource::changeLate(const std::string& path) { return add(path); }

std::uint64_t TestEventSource::changeDropped(const std::string& path)
{
    const std::uint64_t id = add(path);
    if (const auto running = stream()) {
        // Moves past the ID so that the catch-up at stop leaves it out too; a replay still finds
        // it in the history.
        running->skipTo(id);
        running->notify({Notice::Kind::dropped, id, "/", false});
    }
    return id;
}

// The empty path goes through the history as well, so replays repeat the loss.
std::uint64_t TestEventSource::loseForGood() { return change(""); }

void TestEventSource::announce(Notice::Kind kind)
{
    if (const auto running = stream())
        running->notify({kind, currentEventID(), "/", false});
}

void TestEventSource::renewStore(std::optional<std::string> uuid)
{
    const std::lock_guard guard(lock_);
    uuid_ = std::move(uuid);
    // Only the entries go. head_ stays, so IDs in the new store go on rising from where the old
    // one was.
    history_.clear();
}

// MARK: What is asked

std::vector<std::uint64_t> TestEventSource::replays() const
{
    const std::lock_guard guard(lock_);
    return replays_;
}

int TestEventSource::streams() const
{
    const std::lock_guard guard(lock_);
    return streams_;
}

std::vector<TestEventSource::Entry> TestEventSource::entriesAbove(std::uint64_t id) const
{
    const std::lock_guard guard(lock_);
    std::vector<Entry> entries;
    std::ranges::copy_if(
        history_, std::back_inserter(entries), [&](const Entry& entry) { return entry.id > id && entry.id >= oldest; });
    return entries;
}

std::shared_ptr<TestEventSource::Stream> TestEventSource::stream() const
{
    const std::lock_guard guard(lock_);
    // Null before a first start, after a stop and once the stream is destroyed.
    return stream_.lock();
}

std::uint64_t TestEventSource::currentEventID() const
{
    const std::lock_guard guard(lock_);
    return isReachable ? head_ : 0;
}

std::optional<std::string> TestEventSource::storeUUID() const
{
    const std::lock_guard guard(lock_);
    return isReachable ? uuid_ : std::nullopt;
}

std::shared_ptr<LiveEventStream> TestEventSource::liveStream(const std::vector<std::string>&, std::uint64_t since,
    FSEventRecorder::EventsHandler onEvents, FSEventRecorder::NoticeHandler onNotice) const
{
    return std::make_shared<Stream>(*this, since, std::move(onEvents), std::move(onNotice));
}

std::optional<std::uint64_t> TestEventSource::replay(const std::vector<std::string>&, std::uint64_t since,
    FSEventRecorder::EventsHandler onEvents, FSEventRecorder::NoticeHandler onNotice,
    const MovingDeadline& deadline) const
{
    {
        const std::lock_guard guard(lock_);
        replays_.push_back(since);
    }
    for (const Entry& entry : entriesAbove(since)) {
        // With brokenFrom at 103 and entries 101 to 104, 101 and 102 are delivered, 103 becomes
        // the notice and 104 is left out silently. The notice needs an entry with exactly that ID.
        if (entry.id == brokenFrom)
            onNotice({Notice::Kind::dropped, entry.id, "/", false});
        if (!brokenFrom || entry.id < *brokenFrom)
            deliver(entry, ChangeEvent::Source::history, onEvents, onNotice);
    }
    if (whileReplaying)
        whileReplaying(deadline);
    // Checked after the hook, which can thus let the deadline pass and make the replay end without
    // an answer.
    if (!replaysEnd || deadline().hasPassed())
        return std::nullopt;
    const std::uint64_t done = currentEventID();
    onNotice({Notice::Kind::historyDone, done, "/", false});
    return done;
}

OldestHistoryProbe::Answer TestEventSource::oldestHistory(const MovingDeadline&) const
{
    if (whileLookingBack)
        whileLookingBack();
    return {oldest};
}

} // namespace corvane
