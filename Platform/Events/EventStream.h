#pragma once

#include "Platform/Foundation/Time.h"
#include "Platform/Threads/Semaphore.h"
#include "Platform/Threads/SerialQueue.h"

#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <vector>

/// The changes of the data volume. The event service (fseventsd) starts on demand and records them continuously, with
/// or without clients: it gives every change an ID and keeps a history on disk. A client names an event ID and gets
/// every later event.
namespace platform::events {

/// An entry's flags. Several can be set at once, since an item's changes in quick succession are coalesced into one
/// entry.
enum Flag : std::uint32_t {
    mustScanSubfolders = 0x1,
    userDropped = 0x2,   // entries were not delivered; the history still holds them
    kernelDropped = 0x4, // changes were lost before they could be recorded
    idsWrapped = 0x8,
    historyDone = 0x10,
    rootChanged = 0x20,
    itemCreated = 0x100,
    itemRemoved = 0x200,
    itemMetadataChanged = 0x400,
    itemRenamed = 0x800, // two entries with neighbouring IDs: the old path, then the new one
    itemModified = 0x1000,
    itemIsFile = 0x10000,
    itemIsFolder = 0x20000,
    itemIsLink = 0x40000,
    itemIsHardLink = 0x100000,
};

struct Entry {
    std::uint64_t id = 0;
    std::uint32_t flags = 0;
    std::string path;                    // absolute, links resolved, without a trailing slash
    std::optional<std::uint64_t> fileID; // files::identity of the item

    friend bool operator==(const Entry&, const Entry&) = default;
};

inline constexpr std::uint64_t sinceNow = UINT64_MAX;

/// A deadline that may change during the wait; it is polled.
using MovingDeadline = std::function<Deadline()>;
/// A fixed deadline, `seconds` from now.
MovingDeadline deadlineAfter(double seconds);

struct StreamOptions {
    std::vector<std::string> paths; // "/" is the whole data volume
    std::uint64_t since = sinceNow;
    double latency = 0; // seconds in which live entries are gathered; the first after a quiet time comes at once
};

/// A stream of all changes below some folders after an event ID: the stored events, then one `historyDone` entry with
/// the last ID of the history, then live events. With `sinceNow`, only live events. IDs ascend. Every loss is reported
/// by a drop entry, except for events older than the history's oldest entry.
class EventStream {
public:
    using Handler = std::function<void(const std::vector<Entry>&)>;

    /// Null where the service can't be reached or the paths are outside the data volume.
    static std::unique_ptr<EventStream> create(StreamOptions options, Handler handler);
    ~EventStream();
    EventStream(const EventStream&) = delete;
    EventStream& operator=(const EventStream&) = delete;

    /// The handler is called on `queue` from now on. False where the service refuses. Called once.
    bool start(SerialQueue& queue);

    /// Blocks until the handler has seen all that happened in the watched folders before the call; false where the
    /// deadline passed first. Never called from the stream's queue.
    bool flush(const MovingDeadline& deadline);

    /// No further call of the handler begins. To wait for a running call, run an empty action on the queue.
    void stop();

private:
    class Worker;
    explicit EventStream(std::shared_ptr<Worker> worker);
    std::shared_ptr<Worker> worker_;
};

/// The ID of the newest change of the whole machine: each change that was made before the call has this ID or a lower
/// one, each later change a higher one. The last known answer while the service can't be reached, 0 if there never was
/// one.
std::uint64_t currentEventID();

/// The history that a device's IDs belong to: 36 characters, upper case. IDs of two histories can't be compared.
/// The last known answer while the service can't be reached; nothing for a device without a history.
std::optional<std::string> storeUUID(std::uint64_t device);

/// The ID of the device's last change before a point in time, as far as the history reaches; else 0.
std::uint64_t lastEventID(std::uint64_t device, Time before);

} // namespace platform::events
