/*
 * Delivers file events to a handler, first those stored since a given ID and then live ones.
 * `create` checks the paths and gets the service's consent; `start` opens the history and starts a
 * thread, which alone then uses the connection and the reader. Replies from the service mostly
 * just raise `known_`; the thread reads the history up to there and posts the entries to the
 * caller's serial queue, where the handler runs. Callers, thread and queue meet in the fields
 * under `lock_`, and an eventfd wakes the thread for a flush or the end.
 */
#include "Platform/Events/EventStream.h"

#include "Platform/Events/EventLog.h"
#include "Platform/Events/HistoryReader.h"
#include "Platform/Events/ServiceConnection.h"
#include "Platform/Foundation/MachineRoot.h"
#include "Platform/Foundation/Paths.h"
#include "Platform/Foundation/Process.h"

#include <algorithm>
#include <atomic>
#include <condition_variable>
#include <map>
#include <mutex>
#include <poll.h>
#include <sys/eventfd.h>
#include <system_error>
#include <thread>
#include <unistd.h>

namespace platform::events {
namespace {

using Moment = std::chrono::steady_clock::time_point;
using std::chrono::steady_clock;

constexpr double subscriptionTimeout = 20; // seconds; a service that starts looks at every folder first
constexpr double retryTime = 1;            // seconds between tries to reach a service that has gone
constexpr std::size_t mostDeliveries = 4;  // waiting on the queue: who replays a long history must not hold all of it
constexpr auto slice = std::chrono::milliseconds(50); // a moved deadline is noticed this fast

Moment after(double seconds)
{
    return steady_clock::now() +
           std::chrono::duration_cast<steady_clock::duration>(std::chrono::duration<double>(seconds));
}

/// Watched paths as the history names them. Nothing where one of them can never have an event.
std::optional<std::vector<std::string>> rootsOf(const std::vector<std::string>& paths, const std::string& volume)
{
    std::vector<std::string> roots;
    for (const std::string& path : paths) {
        const std::string place = path == machine::dataVolume ? volume : paths::standardized(path);
        std::string root = paths::real(place).value_or(place);
        // Either way round will do: a root above the volume contains all of it. A single path that
        // fails this refuses the whole stream.
        if (!paths::isInside(root, volume) && !paths::isInside(volume, root))
            return std::nullopt;
        roots.push_back(std::move(root));
    }
    return roots;
}

} // namespace

MovingDeadline deadlineAfter(double seconds)
{
    return [deadline = Deadline::after(seconds)] { return deadline; };
}

// MARK: Worker

/// The thread behind a stream. The service only says how far the history reaches; the events themselves are read from
/// the history's file, so that a slow reader loses nothing and holds nobody up.
class EventStream::Worker : public std::enable_shared_from_this<Worker> {
public:
    Worker(ServiceAddress address, ServiceConnection connection, StreamOptions options, std::vector<std::string> roots,
        Handler handler)
        : address_(std::move(address)),
          connection_(std::move(connection)),
          options_(std::move(options)),
          roots_(std::move(roots)),
          handler_(std::move(handler)),
          wake_(::eventfd(0, EFD_CLOEXEC | EFD_NONBLOCK))
    {}

    bool start(SerialQueue& queue);
    bool flush(const MovingDeadline& deadline);
    void stop();

private:
    void run();
    void reconnect();
    void ask();
    void wait();
    void take(const Reply& reply);
    void takePosition(std::uint64_t id);
    void deliverUpTo(std::uint64_t last);
    std::vector<Entry> takeSpare();
    void deliverNotice(std::uint64_t id, std::uint32_t flags);
    void post(std::vector<Entry> entries);
    void wake() const { ::eventfd_write(wake_.get(), 1); }

    const ServiceAddress address_;
    ServiceConnection connection_; // the caller's until the thread starts, then the thread's
    const StreamOptions options_;
    const std::vector<std::string> roots_;
    const Handler handler_;
    const Descriptor wake_;
    std::thread thread_;
    // Not owned. It must live until `stop` has joined the thread, which posts to it.
    SerialQueue* queue_ = nullptr;

    // The thread's own.
    std::unique_ptr<HistoryReader> reader_;
    std::uint64_t known_ = 0; // how far the history reaches
    bool isHistoryDone_ = false;
    bool isAsking_ = false; // for the position: what happened before the question ends a history or a flush
    std::uint64_t flushesAsked_ = 0;
    // Starts at the clock's epoch, so the first live change isn't held back.
    Moment nextDelivery_;

    // Guards the fields below. `isStopped_` is atomic as well, because the loops and the queue
    // read it without the lock.
    std::mutex lock_;
    std::condition_variable changed_;
    std::atomic<bool> isStopped_ = false;
    std::size_t deliveries_ = 0;      // posted, not yet handled
    std::uint64_t flushesWanted_ = 0; // numbered from 1
    std::uint64_t flushesDone_ = 0;
    std::vector<std::vector<Entry>> spares_;
    bool wantsSpares_ = true; // while there is a history to read
};

// May succeed only once per stream, as assigning to a running `std::thread` ends the program. If
// the service answers 250 and `since` is 100, reading begins after 100; with `sinceNow` it begins
// after 250.
bool EventStream::Worker::start(SerialQueue& queue)
{
    const auto reply = connection_.ask(Question::startStream, subscriptionTimeout);
    if (!reply || reply->kind != Reply::Kind::accepted)
        return false;
    isHistoryDone_ = options_.since == sinceNow;
    known_ = reply->id;
    try {
        reader_ = std::make_unique<HistoryReader>(
            paths::append(address_.folder(), historyName), roots_, isHistoryDone_ ? known_ : options_.since);
    } catch (const DatabaseError& error) {
        log.error("the event history can't be opened: ", error.what());
        return false;
    }
    if (isHistoryDone_)
        reader_->becomeLive();
    wantsSpares_ = !isHistoryDone_;
    queue_ = &queue;
    try {
        queue.post([] {}); // starts the queue's thread now, so that ending the stream never has to
        thread_ = std::thread([this] { run(); });
    } catch (const std::system_error& error) {
        log.error("an event stream has no thread: ", error.what());
        return false;
    }
    return true;
}

// Numbers the request and waits until the queue has passed that number. Calling it on the stream's
// own queue can't succeed, because the step that raises `flushesDone_` would wait behind the
// caller. The deadline is asked for again in each slice, with the lock held, so it must not call
// back into the stream.
bool EventStream::Worker::flush(const MovingDeadline& deadline)
{
    std::unique_lock guard(lock_);
    const std::uint64_t number = ++flushesWanted_;
    wake();
    while (flushesDone_ < number) {
        const Moment end = deadline().moment(); // before the clock is read: a deadline may be "now"
        const Moment now = steady_clock::now();
        if (isStopped_ || end <= now)
            return false;
        changed_.wait_until(guard, std::min(end, now + slice));
    }
    return true;
}

void EventStream::Worker::stop()
{
    {
        // Set under the lock, or a waiter that has just checked the flag but doesn't sleep yet
        // would miss the notification. The deliveries still queued aren't waited for; they keep
        // the worker alive and skip the handler once they see the flag.
        const std::lock_guard guard(lock_);
        isStopped_ = true;
    }
    changed_.notify_all();
    wake();
    if (thread_.joinable())
        thread_.join();
}

void EventStream::Worker::run()
{
    bool isFailing = false;
    while (!isStopped_) {
        try {
            if (!connection_.isOpen())
                reconnect();
            ask();
            if (isHistoryDone_ && reader_->position() < known_ && steady_clock::now() >= nextDelivery_) {
                deliverUpTo(known_);
                nextDelivery_ = after(options_.latency);
            }
            wait();
            isFailing = false;
        } catch (const std::exception& error) {
            if (isToldToEnd.test()) { // the service doesn't come back: a flush need not wait for it
                // Nobody is notified here; a waiting flush sees the flag when its 50 ms slice
                // ends.
                isStopped_ = true;
                return;
            }
            if (!isFailing)
                log.error("an event stream can't go on, and tries again: ", Private{error.what()});
            isFailing = true;
            pollfd woken{wake_.get(), POLLIN, 0};
            ::poll(&woken, 1, static_cast<int>(retryTime * 1000));
        }
    }
}

/// The service has ended. Its successor finds out what changed meanwhile and adds it to the history.
void EventStream::Worker::reconnect()
{
    if (!files::isFolder(address_.machineRoot))
        throw std::runtime_error("the machine is gone");
    auto connection = ServiceConnection::open(address_, subscriptionTimeout);
    const auto reply = connection ? connection->ask(Question::startStream, subscriptionTimeout) : std::nullopt;
    if (!reply || reply->kind != Reply::Kind::accepted)
        throw std::runtime_error("the event service can't be reached");
    connection_ = std::move(*connection);
    known_ = std::max(known_, reply->id);
    isAsking_ = false;
    const std::lock_guard guard(lock_);
    // Questions sent to the old service get no answer, so their flushes count as not asked. With 3
    // wanted, 3 asked and 1 done, this goes back to 1, and the next question covers 2 and 3.
    flushesAsked_ = flushesDone_;
}

void EventStream::Worker::ask()
{
    const std::lock_guard guard(lock_);
    // Only one question is out at a time. A flush that arrives meanwhile needs another one, since
    // the first may have been answered before the changes it is meant to cover. Until the history
    // is done, a question is needed even without a flush.
    if (isAsking_ || (isHistoryDone_ && flushesAsked_ == flushesWanted_))
        return;
    isAsking_ = connection_.send(Question::position);
    flushesAsked_ = flushesWanted_;
}

void EventStream::Worker::wait()
{
    int milliseconds = -1;
    // Live changes are gathered for `latency` seconds. After a delivery at 0 with a latency of
    // 0.5, a change at 0.1 waits 400 ms. Rounding up keeps the loop from waking just too early and
    // spinning.
    if (isHistoryDone_ && reader_->position() < known_) {
        const auto left = nextDelivery_ - steady_clock::now();
        milliseconds =
            static_cast<int>(std::max<std::int64_t>(std::chrono::ceil<std::chrono::milliseconds>(left).count(), 0));
    }
    pollfd waiting[] = {{connection_.descriptor(), POLLIN, 0}, {wake_.get(), POLLIN, 0}};
    ::poll(waiting, 2, milliseconds);
    eventfd_t count = 0;
    ::eventfd_read(wake_.get(), &count);
    // Takes all replies that are ready, so a burst of changes becomes one delivery.
    while (!isStopped_) {
        const auto reply = connection_.receive(0);
        if (!reply)
            return;
        take(*reply);
    }
}

void EventStream::Worker::take(const Reply& reply)
{
    switch (reply.kind) {
    case Reply::Kind::accepted: return takePosition(reply.id);
    case Reply::Kind::changed: known_ = std::max(known_, reply.id); return;
    case Reply::Kind::dropped:
        // With the reader at 100, `known_` at 120 and a drop reported at 150, 101 to 120 are
        // delivered first, then the reader skips to 150 and the notice stands for the rest.
        // Skipping first would lose 101 to 120. During the history nothing is skipped, as the file
        // holds these events.
        if (isHistoryDone_) {
            deliverUpTo(known_);
            reader_->skipTo(std::max(reader_->position(), reply.id));
            deliverNotice(reply.id, mustScanSubfolders | userDropped);
        }
        known_ = std::max(known_, reply.id);
        return;
    case Reply::Kind::announced:
        if (isHistoryDone_) {
            deliverUpTo(known_);
            deliverNotice(reply.id, reply.flags);
        }
        known_ = std::max(known_, reply.id);
        return;
    case Reply::Kind::refused:
    case Reply::Kind::working:
    case Reply::Kind::leaving: return;
    }
}

void EventStream::Worker::takePosition(std::uint64_t id)
{
    isAsking_ = false;
    known_ = std::max(known_, id);
    deliverUpTo(known_);
    if (isStopped_)
        return;
    if (!isHistoryDone_) {
        isHistoryDone_ = true;
        reader_->becomeLive();
        // Sent once, behind the last stored event. `create` refuses a stream without roots, so
        // there is a first one.
        post({{known_, historyDone, roots_.front(), {}}});
        const std::lock_guard guard(lock_);
        wantsSpares_ = false;
        spares_.clear();
    }
    // Goes to the same serial queue behind the entries, so a flush returns only after the handler
    // has had them. The number is copied now, because `flushesAsked_` may rise before this runs.
    queue_->post([self = shared_from_this(), asked = flushesAsked_] {
        const std::lock_guard guard(self->lock_);
        self->flushesDone_ = std::max(self->flushesDone_, asked);
        self->changed_.notify_all();
    });
}

void EventStream::Worker::deliverUpTo(std::uint64_t last)
{
    std::vector<Entry> entries;
    while (reader_->position() < last && !isStopped_) {
        reader_->read(last, entries);
        if (entries.empty())
            continue;
        post(std::move(entries));
        entries = takeSpare();
    }
}

/// Entries that have been handled: reading a long history into them needs no new memory.
std::vector<Entry> EventStream::Worker::takeSpare()
{
    const std::lock_guard guard(lock_);
    if (spares_.empty())
        return {};
    std::vector<Entry> spare = std::move(spares_.back());
    spares_.pop_back();
    return spare;
}

void EventStream::Worker::deliverNotice(std::uint64_t id, std::uint32_t flags)
{
    std::vector<Entry> entries;
    for (const std::string& root : roots_)
        entries.push_back({id, flags, root, {}});
    post(std::move(entries));
}

void EventStream::Worker::post(std::vector<Entry> entries)
{
    {
        std::unique_lock guard(lock_);
        // Holds the reading back while four deliveries wait. A stop must release it too, or `stop`
        // would never get to join the thread.
        changed_.wait(guard, [this] { return deliveries_ < mostDeliveries || isStopped_; });
        if (isStopped_)
            return;
        ++deliveries_;
    }
    queue_->post([self = shared_from_this(), entries = std::make_shared<std::vector<Entry>>(std::move(entries))] {
        // Called without the lock, so a slow handler blocks no flush, and the handler itself may
        // stop the stream.
        if (!self->isStopped_)
            self->handler_(*entries);
        const std::lock_guard guard(self->lock_);
        if (self->wantsSpares_)
            self->spares_.push_back(std::move(*entries));
        --self->deliveries_;
        // Wakes all, since `post` and `flush` wait on the same condition.
        self->changed_.notify_all();
    });
}

// MARK: Stream

EventStream::EventStream(std::shared_ptr<Worker> worker) : worker_(std::move(worker)) {}

EventStream::~EventStream() { stop(); }

std::unique_ptr<EventStream> EventStream::create(StreamOptions options, Handler handler)
{
    const ServiceAddress address = ServiceAddress::current();
    auto roots = rootsOf(options.paths, address.volume);
    if (!roots || roots->empty())
        return nullptr;
    auto connection = ServiceConnection::open(address, subscriptionTimeout);
    const auto reply = connection ? connection->ask(Question::createStream, subscriptionTimeout) : std::nullopt;
    if (!reply || reply->kind != Reply::Kind::accepted)
        return nullptr;
    return std::unique_ptr<EventStream>(new EventStream(std::make_shared<Worker>(
        address, std::move(*connection), std::move(options), std::move(*roots), std::move(handler))));
}

bool EventStream::start(SerialQueue& queue) { return worker_->start(queue); }
// Before `start` no thread answers, so this waits out the deadline and returns false.
bool EventStream::flush(const MovingDeadline& deadline) { return worker_->flush(deadline); }
void EventStream::stop() { worker_->stop(); }

} // namespace platform::events
