/*
 * Asks the machine's event service for its position and gives it orders, over a new connection for
 * each request, but reads past events straight from the history's database. Requests for the
 * latest ID or the store's UUID go through `position`, which falls back on the last good answer;
 * the backup's go through `askPosition`, which has no such memory. A service that doesn't answer
 * yields 0, an empty result or false, not an exception.
 */
#include "Platform/Events/EventService.h"

#include "Platform/Database/Database.h"
#include "Platform/Events/EventHistory.h"
#include "Platform/Events/EventLog.h"
#include "Platform/Events/EventStream.h"
#include "Platform/Events/HistoryReader.h"
#include "Platform/Events/ServiceConnection.h"
#include "Platform/Foundation/Paths.h"

#include <map>
#include <mutex>
#include <utility>

namespace platform::events {
namespace {

constexpr double answerTime = 10; // seconds; a service that starts may look at many folders first

/// The last good answer of each machine's service, so that a service that ends and starts again changes nothing for
/// those who ask.
class Answers {
public:
    void keep(const ServiceAddress& address, const Reply& reply)
    {
        const std::lock_guard guard(lock_);
        answers_[address] = reply;
    }

    std::optional<Reply> last(const ServiceAddress& address)
    {
        const std::lock_guard guard(lock_);
        const auto known = answers_.find(address);
        return known == answers_.end() ? std::nullopt : std::optional(known->second);
    }

private:
    std::mutex lock_;
    std::map<ServiceAddress, Reply> answers_;
};

std::optional<Reply> askPosition(const ServiceAddress& address)
{
    auto connection = ServiceConnection::open(address, answerTime);
    const auto reply = connection ? connection->ask(Question::position, answerTime) : std::nullopt;
    return reply && reply->kind == Reply::Kind::accepted ? reply : std::nullopt;
}

std::optional<Reply> position()
{
    // Never destroyed, so a thread that still asks while the program ends finds it alive.
    static Answers& answers = *new Answers;
    const ServiceAddress address = ServiceAddress::current();
    const auto reply = askPosition(address);
    if (!reply)
        return answers.last(address);
    answers.keep(address, *reply);
    return reply;
}

// Waits for the answer, but a missing one is only logged: the caller isn't told.
void order(Question question, std::uint64_t argument = 0)
{
    auto connection = ServiceConnection::open(ServiceAddress::current(), answerTime);
    if (!connection || !connection->ask(question, answerTime, argument))
        log.error("the event service doesn't answer");
}

} // namespace

std::uint64_t currentEventID()
{
    const auto reply = position();
    return reply ? reply->id : 0;
}

std::optional<std::string> storeUUID(std::uint64_t device)
{
    const auto reply = position();
    if (!reply || reply->device != device)
        return std::nullopt;
    return std::string(reply->storeUUID, sizeof reply->storeUUID);
}

std::uint64_t lastEventID(std::uint64_t device, Time before)
{
    if (!storeUUID(device))
        return 0;
    try {
        Database history(
            paths::append(ServiceAddress::current().folder(), historyName), Database::Access::readOnly, 5000);
        // Leaves out the whole second that `before` falls in, since its row may cover later events
        // too. With rows for 98, 99 and 100 and `before` at 100.7, the bound is 100 and the row of
        // 99 gives the ID.
        const auto id = history.integer(
            "SELECT last_id FROM moments WHERE second < ?1 ORDER BY second DESC LIMIT 1", before.floorSeconds());
        return static_cast<std::uint64_t>(id.value_or(0));
    } catch (const DatabaseError& error) {
        log.error("the event history can't be read: ", error.what());
        return 0;
    }
}

Position currentPosition()
{
    const auto reply = askPosition(ServiceAddress::current());
    return reply ? Position{reply->id, std::string(reply->storeUUID, sizeof reply->storeUUID)} : Position();
}

// False can come after some calls of `visit`: what was read before the failure has been handed
// over already.
bool readHistory(std::uint64_t after, std::uint64_t last, const std::function<void(const Entry&)>& visit)
{
    try {
        const ServiceAddress address = ServiceAddress::current();
        HistoryReader reader(paths::append(address.folder(), historyName), {address.volume}, after);
        std::vector<Entry> entries;
        // Goes by the reader's position, not by the entries: a round may bring none and still get
        // further.
        while (reader.position() < last) {
            reader.read(last, entries);
            for (const Entry& entry : entries)
                visit(entry);
        }
        return true;
    } catch (const DatabaseError& error) {
        log.error("the event history can't be read: ", error.what());
        return false;
    }
}

bool recordChanges(const std::vector<Entry>& changes)
{
    if (changes.empty())
        return true;
    auto connection = ServiceConnection::open(ServiceAddress::current(), answerTime);
    std::string payload;
    // Waits for the answer to each batch before the next is gathered, and leaves `payload` empty
    // for it. Batches confirmed before a failure stay sent.
    const auto flush = [&] {
        const bool isSent = connection && connection->send(Question::record, 0, std::exchange(payload, {}));
        const auto reply = isSent ? connection->receive(answerTime) : std::nullopt;
        return reply && reply->kind == Reply::Kind::accepted;
    };
    for (const Entry& change : changes) {
        const std::string line = concat(change.flags, " ", change.path) + '\0';
        if (line.size() > longestPayload)
            continue;
        // With a limit of 100, 60 bytes gathered and a line of 50, the 60 go first and the 50
        // begin the next batch.
        if (payload.size() + line.size() > longestPayload && !flush())
            return false;
        payload += line;
    }
    return flush();
}

namespace service {

void stop()
{
    auto connection = ServiceConnection::open(ServiceAddress::current(), answerTime, false);
    if (!connection || !connection->send(Question::stop))
        return;
    // Replies still under way are thrown away. The wait ends when the connection closes or when
    // ten seconds bring nothing.
    while (connection->isOpen() && connection->receive(answerTime)) {
    }
}

void dropForStreams() { order(Question::dropForStreams); }
void dropForGood() { order(Question::dropForGood); }
void announce(std::uint32_t flag) { order(Question::announce, flag); }
void renewStore() { order(Question::renewStore); }
void setStreamFault(StreamFault fault) { order(Question::setStreamFault, static_cast<std::uint64_t>(fault)); }

} // namespace service
} // namespace platform::events
