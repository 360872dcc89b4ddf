/*
 * Takes fanotify events from the kernel on one thread and hands them on in batches to whoever
 * calls `next`. The thread stores raw bytes in `batches_`, and `parse` decodes them later on the
 * receiver's side, so that decoding doesn't hold up the emptying of the kernel's queue. `lock_`
 * guards the batches, the counters and the end flag that both sides share, and the eventfd wakes
 * the thread for a mark or for the end. Marks go through the same queue as the events, which is
 * what puts them in order.
 */
#include "Platform/Machine/fseventsd/FolderWatch.h"

#include "Platform/Foundation/SystemError.h"

#include <algorithm>
#include <cerrno>
#include <chrono>
#include <cstring>
#include <fcntl.h>
#include <poll.h>
#include <sys/eventfd.h>
#include <sys/fanotify.h>
#include <sys/ioctl.h>
#include <unistd.h>

namespace platform::fseventsd {

namespace {

constexpr std::size_t bufferSize = 256 << 10;
constexpr int gatherMilliseconds = 2; // the kernel's queue takes 16,384 reports
constexpr std::size_t mostWaitingBytes = 1 << 30;

constexpr std::uint64_t contentChanges =
    FAN_CREATE | FAN_DELETE | FAN_RENAME | FAN_MODIFY | FAN_ATTRIB | FAN_CLOSE_WRITE | FAN_EVENT_ON_CHILD | FAN_ONDIR;
constexpr std::uint64_t removals = FAN_DELETE | FAN_DELETE_SELF | FAN_MOVE_SELF | FAN_ONDIR;

template <class Value>
Value load(const char* bytes)
{
    Value value;
    std::memcpy(&value, bytes, sizeof value);
    return value;
}

/// An item's handle with, for some kinds of record, a name behind it.
struct HandleRecord {
    std::uint64_t identity;
    std::string_view name;
};

// The name follows the handle, whose length varies: with a handle of 8 bytes the fixed parts take
// 4 + 8 + 8 and the name starts at byte 28. It is cut at the first NUL, since padding can follow,
// and it points into the record.
HandleRecord readHandle(std::string_view record)
{
    constexpr std::size_t start = sizeof(fanotify_event_info_header) + sizeof(__kernel_fsid_t);
    const auto head = load<file_handle>(record.data() + start);
    const std::string_view handle = record.substr(start + sizeof head, head.handle_bytes);
    std::string_view name = record.substr(start + sizeof head + head.handle_bytes);
    name = name.substr(0, name.find('\0'));
    return {files::identityOfHandle(head.handle_type, handle), name};
}

} // namespace

bool Report::isFolder() const { return changes & FAN_ONDIR; }

FolderWatch::FolderWatch()
    : group_(::fanotify_init(FAN_CLASS_NOTIF | FAN_CLOEXEC | FAN_NONBLOCK | FAN_REPORT_DFID_NAME_TARGET, O_RDONLY)),
      wake_(::eventfd(0, EFD_CLOEXEC | EFD_NONBLOCK)),
      buffer_(bufferSize, '\0')
{
    if (!group_)
        throw SystemError(errno, "cannot watch folders");
    thread_ = std::thread([this] { read(); });
}

// The thread may sit in a `poll` without a time limit, so the flag is set first and the eventfd
// then wakes it. It must have ended before the members it uses are destroyed.
FolderWatch::~FolderWatch()
{
    {
        const std::lock_guard guard(lock_);
        ends_ = true;
    }
    ::eventfd_write(wake_.get(), 1);
    thread_.join();
}

bool FolderWatch::add(int folder)
{
    return ::fanotify_mark(group_.get(), FAN_MARK_ADD, contentChanges, folder, nullptr) == 0;
}

void FolderWatch::addRemoval(int folder) { ::fanotify_mark(group_.get(), FAN_MARK_ADD, removals, folder, nullptr); }

// The lock is held across both steps, so a thread that wakes at once still waits for the new
// number before it reads `marksWanted_`.
std::uint64_t FolderWatch::mark()
{
    const std::lock_guard guard(lock_);
    ::eventfd_write(wake_.get(), 1);
    return ++marksWanted_;
}

std::optional<FolderWatch::Batch> FolderWatch::next(double seconds)
{
    std::unique_lock guard(lock_);
    const auto isReady = [this] { return !batches_.empty(); };
    if (seconds < 0)
        arrived_.wait(guard, isReady);
    else if (!arrived_.wait_for(guard, std::chrono::duration<double>(seconds), isReady))
        return std::nullopt;
    Batch batch = std::move(batches_.front());
    batches_.pop_front();
    waitingBytes_ -= batch.reports.size();
    return batch;
}

void FolderWatch::read()
{
    std::uint64_t marksDone = 0;
    pollfd waiting[] = {{group_.get(), POLLIN, 0}, {wake_.get(), POLLIN, 0}};
    while (true) {
        ::poll(waiting, 2, -1);
        // A moment later more has come, and the kernel has joined what belongs together; whoever asks need not wait.
        ::poll(&waiting[1], 1, gatherMilliseconds);
        eventfd_t count = 0;
        ::eventfd_read(wake_.get(), &count);
        std::uint64_t marksWanted = 0;
        {
            const std::lock_guard guard(lock_);
            if (ends_)
                return;
            marksWanted = marksWanted_;
        }
        // Only what is queued now has to come before the barrier; reading until the queue is empty
        // might not end under a steady load. With 600,000 bytes queued, the buffer of 262,144
        // needs at least three reads.
        int queued = 0;
        if (marksWanted > marksDone)
            ::ioctl(group_.get(), FIONREAD, &queued);
        std::size_t taken = 0;
        while (takeOver(taken) && taken < static_cast<std::size_t>(queued)) {
        }
        // Marks asked for in the meantime share one barrier with the highest number, so whoever
        // waits for 1 has to accept 2.
        if (marksWanted > marksDone)
            push({{}, marksDone = marksWanted});
    }
}

bool FolderWatch::takeOver(std::size_t& taken)
{
    const ssize_t got = ::read(group_.get(), buffer_.data(), buffer_.size());
    // An interrupted read lets the caller's loop go on; an empty queue or another error ends it.
    if (got <= 0)
        return got < 0 && errno == EINTR;
    taken += static_cast<std::size_t>(got);
    push({buffer_.substr(0, static_cast<std::size_t>(got)), 0});
    return true;
}

void FolderWatch::push(Batch batch)
{
    const std::lock_guard guard(lock_);
    // Two thresholds keep the state from flipping back and forth: dropping starts above 1 GiB and
    // goes on until no more than 512 MiB wait. Marks are queued even then, since someone may be
    // waiting for them.
    isOverfull_ = waitingBytes_ > (isOverfull_ ? mostWaitingBytes / 2 : mostWaitingBytes);
    if (isOverfull_ && !batch.mark) {
        // As the kernel says it itself, once for all that is lost in a row.
        fanotify_event_metadata overflow{};
        overflow.event_len = overflow.metadata_len = sizeof overflow;
        overflow.mask = FAN_Q_OVERFLOW;
        overflow.fd = FAN_NOFD;
        batch.reports.assign(reinterpret_cast<const char*>(&overflow), sizeof overflow);
        if (!batches_.empty() && batches_.back().reports == batch.reports)
            return;
    }
    waitingBytes_ += batch.reports.size();
    batches_.push_back(std::move(batch));
    arrived_.notify_one();
}

// Takes one event off the front of `rest`. The names in the result are views into the batch, so
// they must not outlive it.
Report FolderWatch::parse(std::string_view& rest)
{
    const auto head = load<fanotify_event_metadata>(rest.data());
    std::string_view records = rest.substr(head.metadata_len, head.event_len - head.metadata_len);
    rest.remove_prefix(head.event_len);

    Report report{.changes = head.mask};
    while (!records.empty()) {
        const auto record = load<fanotify_event_info_header>(records.data());
        const HandleRecord handle = readHandle(records.substr(0, record.len));
        switch (record.info_type) {
        case FAN_EVENT_INFO_TYPE_DFID:
        case FAN_EVENT_INFO_TYPE_DFID_NAME:
        case FAN_EVENT_INFO_TYPE_OLD_DFID_NAME: report.place = {handle.identity, handle.name}; break;
        case FAN_EVENT_INFO_TYPE_NEW_DFID_NAME: report.destination = {handle.identity, handle.name}; break;
        case FAN_EVENT_INFO_TYPE_FID: report.item = handle.identity; break;
        default: break;
        }
        records.remove_prefix(record.len);
    }
    return report;
}

} // namespace platform::fseventsd
