#pragma once

#include "Platform/Foundation/Time.h"
#include "Platform/Language/Locale.h"

#include <cstdint>
#include <functional>
#include <optional>
#include <string>

namespace corvane {

struct PipelineStatus;
struct TMStatus;

/// What the engine does while there is nothing to browse yet, in words for people.
struct BuildProgress {
    enum class Phase {
        indexing,
        catchingUp,
        failed,
        needsAccess,
        waitingForBackup,
        waitingForCatchUp,
        waitingForLock,
        waiting,
        idle,
    };

    struct Bar {
        std::optional<double> fraction; // from 0 to 1; absent if indeterminate

        friend bool operator==(const Bar&, const Bar&) = default;
    };

    /// The caller's formatters for the values inside the sentences.
    struct Phrases {
        std::function<std::string(platform::Time)> dayAndTime;      // "today, 14:10"
        std::function<std::string(platform::Time)> time;            // "14:10"
        std::function<std::string(const TMStatus&)> backupProgress; // "Copying 42%"
        platform::Locale locale = platform::Locale::current();      // of numbers
    };

    /// A Time Machine status older than this many seconds is ignored.
    static constexpr double statusFreshness = 150;

    Phase phase = Phase::idle;
    std::string text;
    std::optional<std::string> detail; // a second line
    std::optional<Bar> bar;

    /// `status`: absent before the engine has started.
    static BuildProgress describe(
        const std::optional<PipelineStatus>& status, platform::Time now, const Phrases& phrases);
    /// "12,400 events", "2.1 M events"
    static std::string eventCountText(std::int64_t events, const platform::Locale& locale);

    friend bool operator==(const BuildProgress&, const BuildProgress&) = default;
};

} // namespace corvane
