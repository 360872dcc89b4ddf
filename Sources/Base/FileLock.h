#pragma once

#include "Platform/Foundation/Files.h"

#include <mutex>
#include <stdexcept>
#include <string>

namespace corvane {

/// An advisory inter-process lock on a lock file, which is never deleted. Two objects also exclude each other within
/// one process. Thread-safe.
class FileLock {
public:
    class Failed : public std::runtime_error {
    public:
        using std::runtime_error::runtime_error;
    };

    /// Neither creates nor opens the file.
    explicit FileLock(std::string url) : url_(std::move(url)) {}
    ~FileLock() { unlock(); }
    FileLock(const FileLock&) = delete;
    FileLock& operator=(const FileLock&) = delete;

    const std::string& url() const { return url_; }

    /// Returns whether this object now holds the lock: false if another holder has it and `waits` is false. Locking
    /// twice has no effect. Throws `Failed`, or `platform::SystemError` where the lock file's folder can't be created.
    bool lock(bool waits = false);
    /// Releases the lock, however often `lock` was called.
    void unlock();
    bool isHeld() const;

private:
    const std::string url_;
    mutable std::mutex lock_;
    platform::Descriptor file_; // open exactly while the lock is held
};

} // namespace corvane
