#pragma once

#include "Platform/Foundation/Time.h"
#include "Platform/Language/Calendar.h"
#include "Platform/Language/Locale.h"
#include "Sources/WatchdogStatus/BuildProgress.h"

#include <cstdint>
#include <functional>
#include <optional>
#include <string>
#include <vector>

namespace corvane {

struct BackupScannerStatus;
struct PipelineStatus;
struct TrackingStore;

/// When a fact is worth a warning. Times in seconds.
struct TrackingThresholds {
    double stoppedGrace = 600;
    std::int64_t indexFailures = 3; // in a row
    double indexBehind = 7200;
    double recentHole = 2 * 86400;
    double holeListAge = 30 * 86400;
    std::int64_t maxHoles = 3; // that are listed one by one
    double errorAge = 86400;
    friend bool operator==(const TrackingThresholds&, const TrackingThresholds&) = default;
};

/// The status of recording and indexing: the section "Change Tracking" of Backup Health, with its lines for the sidebar
/// and the popover. Any thread may build it.
struct TrackingStatus {
    using Thresholds = TrackingThresholds;

    /// Ordered by severity.
    enum class Tone { normal, note, attention };

    /// A button.
    struct Action {
        enum class Kind { startOlderBackupsScan, stopOlderBackupsScan };

        Kind kind = Kind::startOlderBackupsScan;
        std::string title;
        std::optional<std::string> help = {};
        friend bool operator==(const Action&, const Action&) = default;
    };
    struct Row {
        std::string label;
        std::string text;
        Tone tone = Tone::normal;
        std::optional<Action> action = {};
        std::optional<std::string> detail = {}; // a smaller line below
        std::int64_t id = 0;                    // the row's place in its section
        friend bool operator==(const Row&, const Row&) = default;
    };
    struct SidebarLine {
        std::string headline;
        std::optional<std::string> subtitle;
        Tone tone = Tone::normal;
        friend bool operator==(const SidebarLine&, const SidebarLine&) = default;
    };
    struct PopoverLine {
        std::string text;
        std::optional<std::string> detail;
        Tone tone = Tone::normal;
        friend bool operator==(const PopoverLine&, const PopoverLine&) = default;
    };

    /// The store file can't be opened.
    struct StoreProblem {
        std::string message; // in English
        platform::Time since;
        bool isFinal = false; // there is no retry
        friend bool operator==(const StoreProblem&, const StoreProblem&) = default;
    };

    /// The section's inputs, held by reference. Without `store`, losses are not reported.
    struct Facts {
        const std::optional<PipelineStatus>& status; // absent while no pipeline runs
        const std::optional<StoreProblem>& problem;
        const TrackingStore* store = nullptr;
        std::vector<std::string> scopes = {}; // those covered; none: all
        bool olderScanStarted = false;        // the user has started the scan of this destination's older backups
    };
    /// The caller's formatters for the values inside the sentences.
    struct Phrases {
        platform::Time now;
        platform::Calendar calendar;
        BuildProgress::Phrases texts;

        /// As the popover and the widget write them.
        static Phrases standard(platform::Time now, const platform::Calendar& calendar, const platform::Locale& locale);
    };

    std::string headline;
    Tone tone = Tone::normal; // that of its worst problem
    std::vector<Row> rows;
    std::optional<SidebarLine> sidebar;
    friend bool operator==(const TrackingStatus&, const TrackingStatus&) = default;

    static TrackingStatus make(const Facts& facts, const Phrases& phrases, const Thresholds& thresholds = {});

    /// Nothing while there is nothing to tell.
    static std::optional<PopoverLine> popoverLine(const std::optional<PipelineStatus>& status,
        const std::optional<StoreProblem>& problem, const Phrases& phrases, const Thresholds& thresholds = {});

    /// How the scan of older backups stands. `scanStarted`: see `Facts::olderScanStarted`.
    static std::optional<Row> olderBackupsRow(const BackupScannerStatus& scan, bool scanStarted,
        const std::function<std::string(platform::Time)>& dayAndTime, const platform::Locale& locale);
    /// In its place while there is no scan.
    static Row olderBackupsProblem(const std::string& message);
    /// What to expect of a scan that the user starts; `name` is the disk's.
    static std::string connectsUntilDoneLine(const std::optional<std::string>& name);
};

} // namespace corvane
