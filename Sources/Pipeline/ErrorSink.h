/*
 * Passes log lines on to another log and remembers the latest error with its time, in a locked
 * value so that one thread can log while another asks.
 */
#pragma once

#include "Platform/Foundation/Time.h"
#include "Sources/Base/EngineLog.h"
#include "Sources/Base/Locked.h"

#include <optional>
#include <string>

namespace corvane {

/// A log filter that forwards every line and keeps the last error.
class ErrorSink {
public:
    ErrorSink(EngineLog forward, platform::Clock now) : forward_(std::move(forward)), now_(std::move(now)) {}

    void log(PipelineLogLevel level, const LogText& text)
    {
        // Only errors read the clock, and a later one replaces the one before.
        if (level == PipelineLogLevel::error)
            last_.setValue(Entry{text.text(), now_()});
        forward_(level, text);
    }

    struct Entry {
        std::string text;
        platform::Time at;
    };
    std::optional<Entry> last() const { return last_.value(); }

private:
    const EngineLog forward_;
    const platform::Clock now_;
    Locked<std::optional<Entry>> last_;
};

} // namespace corvane
