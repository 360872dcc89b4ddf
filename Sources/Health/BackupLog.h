#pragma once

#include "Platform/Foundation/Time.h"
#include "Platform/Language/Calendar.h"
#include "Sources/Backups/TMDestination.h"
#include "Sources/Backups/TimeMachine/TMStatus.h"
#include "Sources/Health/BackupStall.h"

#include <functional>
#include <map>
#include <optional>
#include <string>
#include <vector>

namespace corvane {

/// What was seen of the backups over the last fourteen days. Times are compared to the millisecond.
struct BackupLog {
    /// Both lists ascending.
    struct Destination {
        std::vector<platform::Time> backups;
        std::vector<platform::Time> attempts; // made while the application was running
        friend bool operator==(const Destination&, const Destination&) = default;
    };
    /// Names a stall for as long as no backup completes, however long it takes.
    struct StallKey {
        std::optional<std::string> destinationID;
        platform::Time after; // the last backup before it, else its own start
        friend bool operator==(const StallKey&, const StallKey&) = default;
    };
    struct Stall {
        StallKey key;
        platform::Time seen; // when it was first seen
        friend bool operator==(const Stall&, const Stall&) = default;
    };
    struct Span {
        platform::Time from;
        platform::Time to;
        friend bool operator==(const Span&, const Span&) = default;
    };

    std::map<std::string, Destination> destinations; // by ID
    std::vector<Stall> stalls;                       // in the order in which they were seen
    std::vector<Span> covered;                       // when the application was watching; ascending

    friend bool operator==(const BackupLog&, const BackupLog&) = default;

    /// Records one check of the backups and drops expired entries. Returns whether the log changed, which it never does
    /// if the destinations could not be read.
    bool record(const std::optional<std::vector<TMDestination>>& checked, const std::optional<TMStatus>& status,
        const std::optional<BackupStall>& stall, platform::Time now, const platform::Calendar& calendar);

    static StallKey stallDestination(const BackupStall& stall, const std::vector<TMDestination>& destinations,
        const std::optional<TMStatus>& status);
    bool hasStall(const StallKey& key) const;

    struct Day {
        enum class Kind { watched, keptOnly, notKnown }; // `keptOnly`: only what Time Machine itself keeps is known

        platform::Time start;
        bool known = false; // watched from its start to its end, or for as long as it has lasted
        std::int64_t completed = 0;
        std::int64_t unfinished = 0;
        std::int64_t stalls = 0;

        Kind kind() const;
        friend bool operator==(const Day&, const Day&) = default;
    };
    /// The last `count` days, today last. `neverBackedUp`: no destination has a single backup. `mayBeRunning` tells of
    /// a destination's ID whether its last attempt may be a backup that runs now.
    std::vector<Day> days(platform::Time now, int count, const platform::Calendar& calendar, bool neverBackedUp,
        const std::function<bool(const std::string&)>& mayBeRunning) const;

    struct Stored;

    /// The log's file beside a store.
    static std::string fileURL(const std::string& store);
    /// Never fails: see `Stored::Access`.
    static Stored read(const std::string& path);
    /// Replaces the file, in folders that are created on demand. Throws `platform::SystemError`.
    static void write(const std::string& path, const BackupLog& log);
};

/// A log as it was read. It is empty where the file is missing, damaged, or can't be used.
struct BackupLog::Stored {
    enum class Access {
        writable,
        newerFormat, // written by a newer build: never overwrite it
        unreadable,  // perhaps temporarily: read it again before writing
    };

    BackupLog log;
    Access access = Access::writable;
};

} // namespace corvane
