/*
 * Collects log messages as text for tests to compare. The logger from log() appends lines, take()
 * hands them over and empties the list, and a mutex lets both be used from different threads.
 */
#pragma once

#include "Sources/Base/EngineLog.h"

#include <algorithm>
#include <array>
#include <mutex>
#include <string>
#include <vector>

namespace corvane {

/// What engine components said: "notice: store opened".
class LogLines {
public:
    EngineLog log()
    {
        // The logger keeps a pointer to this object, which must outlive whatever logs through it.
        return [this](PipelineLogLevel level, const LogText& text) {
            // The level's number is the index, so the names must follow the order of
            // PipelineLogLevel.
            constexpr std::array names{"debug", "info", "notice", "error"};
            const std::lock_guard guard(lock_);
            lines_.push_back(std::string(names[static_cast<std::size_t>(level)]) + ": " + text.text());
        };
    }
    /// Since the last call; without those of lower levels.
    std::vector<std::string> take(PipelineLogLevel level = PipelineLogLevel::debug)
    {
        const std::lock_guard guard(lock_);
        std::vector<std::string> lines = std::exchange(lines_, {});
        // Lines left out here are gone too, since the list was emptied before. Errors pass at any
        // level.
        std::erase_if(lines, [level](const std::string& line) {
            return (line.starts_with("debug") && level > PipelineLogLevel::debug) ||
                   (line.starts_with("info") && level > PipelineLogLevel::info) ||
                   (line.starts_with("notice") && level > PipelineLogLevel::notice);
        });
        return lines;
    }

private:
    std::mutex lock_;
    std::vector<std::string> lines_;
};

} // namespace corvane
