#pragma once

#include "Platform/Foundation/Files.h"

#include <mutex>
#include <stdexcept>
#include <string>

namespace corvane {

/// An advisory lock between processes, held on a lock file that stays on disk afterwards. Two objects exclude each
/// other within one process, too. Safe to share between threads.
class FileLock {
public:
    class Failed : public std::runtime_error {
    public:
        using std::runtime_error::runtime_error;
    };

    /// Touches nothing yet.
    explicit FileLock(std::string url) : url_(std::move(url)) {}
    ~FileLock() { unlock(); }
    FileLock(const FileLock&) = delete;
    FileLock& operator=(const FileLock&) = delete;

    const std::string& url() const { return url_; }

    /// Whether this object holds the lock afterwards: false where another one has it and `waits` is false. Taking a
    /// lock that is held already changes nothing. Throws `Failed`, or `platform::SystemError` where the lock file's
    /// folder can't be created.
    bool lock(bool waits = false);
    /// However often it was taken, the lock is free then.
    void unlock();
    bool isHeld() const;

private:
    const std::string url_;
    mutable std::mutex lock_;
    platform::Descriptor file_; // open exactly while the lock is held
};

} // namespace corvane
