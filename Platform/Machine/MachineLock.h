#pragma once

#include "Platform/Foundation/Files.h"

#include <string>

namespace platform::timemachine {

/// A named lock that all programs of the machine share: a file lock, which the kernel releases when its holder dies.
class MachineLock {
public:
    /// Waits until the lock is free.
    explicit MachineLock(const std::string& name);
    /// Doesn't wait; the result is false if the lock is taken.
    static MachineLock tryTake(const std::string& name);
    /// Whether somebody holds it now.
    static bool isTaken(const std::string& name);

    /// False once the lock's file is gone or replaced, so that somebody else may hold the lock as well.
    bool isCurrent() const;

    explicit operator bool() const { return static_cast<bool>(file_); }

private:
    MachineLock(std::string path, Descriptor file) : path_(std::move(path)), file_(std::move(file)) {}

    std::string path_;
    Descriptor file_;
};

} // namespace platform::timemachine
