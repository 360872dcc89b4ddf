#pragma once

#include "Platform/Foundation/Files.h"

#include <condition_variable>
#include <cstdint>
#include <deque>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>
#include <thread>

namespace platform::fseventsd {

/// Where something happened: a folder's identity and a name in it. Folder 0: outside the watched folders.
struct Place {
    std::uint64_t folder = 0;
    std::string_view name;
};

/// One fanotify event. The kernel can merge several changes of an item into one event.
struct Report {
    std::uint64_t changes = 0; // FAN_CREATE, …; FAN_Q_OVERFLOW: reports were lost, and nothing else is said
    Place place;               // "." or no name: the folder itself
    Place destination;         // FAN_RENAME: the new place
    std::uint64_t item = 0;    // the identity of what changed
    bool isFolder() const;
};

/// A fanotify group with a mark on each added folder. A dedicated thread only moves the events into memory, in order,
/// because the kernel's queue is short and drops what doesn't fit. The constructor throws if fanotify is not available.
class FolderWatch {
public:
    FolderWatch();
    ~FolderWatch();
    FolderWatch(const FolderWatch&) = delete;
    FolderWatch& operator=(const FolderWatch&) = delete;

    /// Marks an open folder, which covers its direct children only. False with `errno` set if the kernel refuses;
    /// ENOSPC is the limit of marks.
    bool add(int folder);
    /// Watches an open folder only for its own move or removal, and for the removal of its children.
    void addRemoval(int folder);

    /// Queues a barrier (not a fanotify mark) and returns its number: `next` delivers it after all events so far.
    std::uint64_t mark();

    struct Batch {
        std::string reports; // for `forEach`
        std::uint64_t mark = 0;
    };
    /// Waits up to `seconds`; below 0 for as long as it takes.
    std::optional<Batch> next(double seconds);

    template <class Function>
    static void forEach(const Batch& batch, Function&& function)
    {
        std::string_view rest = batch.reports;
        while (!rest.empty())
            function(parse(rest));
    }

private:
    static Report parse(std::string_view& rest);
    void read();
    bool takeOver(std::size_t& taken);
    void push(Batch batch);

    Descriptor group_;
    Descriptor wake_;
    std::string buffer_; // used only by the thread
    std::mutex lock_;
    std::condition_variable arrived_;
    std::deque<Batch> batches_;
    std::size_t waitingBytes_ = 0;
    std::uint64_t marksWanted_ = 0;
    bool isOverfull_ = false;
    bool ends_ = false;
    std::thread thread_;
};

} // namespace platform::fseventsd
