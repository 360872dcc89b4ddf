#pragma once

#include "Platform/Foundation/Files.h"

#include <string>

namespace platform::timemachine {

/// A file in Time Machine's own folder of the machine.
std::string stateFile(const std::string& name);

/// A lock that all programs of the machine share; it ends with its holder.
class MachineLock {
public:
    /// Waits until the lock is free.
    explicit MachineLock(const std::string& name);
    /// Not held where somebody else has it.
    static MachineLock tryTake(const std::string& name);
    /// Whether somebody holds it now.
    static bool isTaken(const std::string& name);

    explicit operator bool() const { return static_cast<bool>(file_); }

private:
    explicit MachineLock(Descriptor file) : file_(std::move(file)) {}
    Descriptor file_;
};

} // namespace platform::timemachine
