#pragma once

#include "Platform/Foundation/Files.h"

#include <cstdint>
#include <optional>
#include <string>
#include <sys/types.h>

namespace corvane {

/// A process that records into a store, until it is told to stop, or killed.
class RecorderProcess {
public:
    /// Events up to `startPoint` are of no interest.
    RecorderProcess(const std::string& store, std::uint64_t startPoint);
    ~RecorderProcess() { kill(); }
    RecorderProcess(const RecorderProcess&) = delete;
    RecorderProcess& operator=(const RecorderProcess&) = delete;

    /// Whether it records within so many seconds: another process may hold the store.
    bool waitUntilRecording(double seconds);
    /// Whether it has no gap left to fill.
    bool waitUntilIdle(double seconds);
    /// How many seconds its recorder took to stop; nothing where it did not answer.
    std::optional<double> stop();
    void kill();

private:
    std::optional<std::string> readLine(double seconds);

    pid_t process_ = 0;
    platform::Descriptor input_;
    platform::Descriptor output_;
    std::string read_;
};

} // namespace corvane
