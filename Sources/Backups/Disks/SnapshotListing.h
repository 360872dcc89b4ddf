#pragma once

#include "Platform/Foundation/Time.h"
#include "Platform/Language/Calendar.h"
#include "Sources/Backups/Disks/LocalSnapshot.h"

#include <optional>
#include <stdexcept>
#include <string>
#include <vector>

namespace corvane {

/// The snapshots of a volume as the file system lists them.
struct SnapshotListing {
    static constexpr const char* prefix = "com.apple.TimeMachine.";
    static constexpr const char* localEnding = ".local";

    struct Entry {
        std::string name;
        platform::Time created;

        /// From the name, whatever the time zone was then. Nothing where it doesn't agree with `created`.
        std::optional<platform::Time> date(const platform::Calendar& calendar = platform::Calendar::current()) const;

        friend bool operator==(const Entry&, const Entry&) = default;
    };

    struct Failed : std::runtime_error {
        explicit Failed(int errorNumber);
        int number;
        friend bool operator==(const Failed& a, const Failed& b) { return a.number == b.number; }
    };

    /// All snapshots, Time Machine's or not, unordered. Throws `Failed`.
    static std::vector<Entry> list(const std::string& volume);

    /// Time Machine's local snapshots that have a date, ascending.
    static std::vector<LocalSnapshot> timeMachineSnapshots(
        const std::vector<Entry>& entries, const platform::Calendar& calendar = platform::Calendar::current());
};

} // namespace corvane
