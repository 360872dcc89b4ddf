#pragma once

#include "Platform/Foundation/Time.h"
#include "WidgetModel/WidgetClock.h"
#include "WidgetModel/WidgetContent.h"
#include "WidgetModel/WidgetStrip.h"

#include <cstdint>
#include <optional>
#include <stdexcept>
#include <string>
#include <string_view>
#include <vector>

namespace corvane {

/// The file that the application writes for its widget, in a shared folder, replacing it atomically. The widget shows
/// the entry that is due, and uses the file's age to detect that the application no longer runs.
struct WidgetSnapshot {
    struct Entry {
        platform::Time date; // shown from then on
        WidgetContent content;
        friend bool operator==(const Entry&, const Entry&) = default;
    };
    struct StripEntry {
        platform::Time date; // in force from then on
        std::optional<WidgetStrip> strip;
        friend bool operator==(const StripEntry&, const StripEntry&) = default;
    };

    static constexpr std::int64_t currentVersion = 6;
    static constexpr double staleAfter = 1200; // seconds awake
    /// Every change is planned for this many seconds ahead; after that, only changes of the widget's look.
    static constexpr double liveWindow = 10800;

    std::int64_t version = currentVersion;
    platform::Time writtenAt;
    WidgetClock clock; // when it was written
    bool quit = false; // the application has ended
    // Each in the order of its dates:
    std::vector<Entry> entries;      // without strips
    std::vector<StripEntry> strips;  // for the status entries
    std::vector<Entry> staleEntries; // once the snapshot is stale
    WidgetContent notRunning;

    /// The bytes are not a valid snapshot, or a snapshot can't be encoded.
    struct CodingError : std::runtime_error {
        using std::runtime_error::runtime_error;
    };
    struct UnknownVersion : CodingError {
        explicit UnknownVersion(std::int64_t found);
        std::int64_t version;
    };
    /// Throw `CodingError`.
    std::string toJSON() const;
    static WidgetSnapshot fromJSON(std::string_view bytes);

    /// Nothing where there is no snapshot that can be read.
    static std::optional<WidgetSnapshot> load(const std::string& folder);
    /// Creates the folder. Throws `CodingError` or `SystemError`; the former file is then still there.
    void save(const std::string& folder) const;

    /// Seconds awake since it was written.
    double age(const WidgetClock& now) const { return now.awake(clock); }

    struct Plan {
        std::vector<Entry> entries;
        std::optional<platform::Time> reloadDate; // nothing: only at the application's request
        friend bool operator==(const Plan&, const Plan&) = default;
    };
    /// What the widget shows from now on, and when it is to ask again.
    Plan planTimeline(platform::Time now, const WidgetClock& clock) const;
    /// What is written for `date`, however old the snapshot is then.
    std::optional<WidgetContent> contentAt(platform::Time date) const;

    /// The given entries, with the current strip inserted into each status entry.
    std::vector<Entry> mergedEntries(const std::vector<Entry>& of) const;
    /// The entry in force at `date`, dated so, and all after it.
    static std::vector<Entry> entriesFrom(platform::Time date, std::vector<Entry> entries);

    friend bool operator==(const WidgetSnapshot&, const WidgetSnapshot&) = default;
};

} // namespace corvane
