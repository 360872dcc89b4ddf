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

/// One report of the kernel. Several changes of one item can come as one.
struct Report {
    std::uint64_t changes = 0; // FAN_CREATE, …; FAN_Q_OVERFLOW: reports were lost, and nothing else is said
    Place place;               // "." or no name: the folder itself
    Place destination;         // FAN_RENAME: the new place
    std::uint64_t item = 0;    // the identity of what changed
    bool isFolder() const;
};

/// The kernel's reports for single folders, in their order. A thread of its own does nothing but take them over, since
/// the kernel's queue is short and what does not fit in is lost.
class FolderWatch {
public:
    FolderWatch();
    ~FolderWatch();
    FolderWatch(const FolderWatch&) = delete;
    FolderWatch& operator=(const FolderWatch&) = delete;

    enum class Outcome { watched, limitReached, refused };
    /// Begins to watch an open folder: what is in it, not what lies deeper.
    Outcome add(int folder);
    /// Only whether an open folder itself, or something in it, is moved or removed.
    void addRemoval(int folder);

    /// The number of a mark that comes up in `next` after all that has happened so far.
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
    std::string buffer_; // the thread's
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
