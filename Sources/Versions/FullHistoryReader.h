#pragma once

#include "Platform/Foundation/Time.h"
#include "Sources/Browse/FileHistory.h"
#include "Sources/Versions/BackupStatReading.h"

#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <vector>

namespace corvane {

/// Finds out what the index can't say about a file's history by looking into the backups: those that cost nothing
/// first, and of a run of backups only its ends where both hold the same. It waits while a backup runs and stops when
/// it has used the backup disk for long enough.
class FullHistoryReader {
public:
    enum class Mode {
        freeOnly, // only backups that are free to read
        full,
    };

    struct Progress {
        std::int64_t settled = 0;
        std::int64_t total = 0;
        std::optional<BrowseBackup> backup; // that is being read; nothing while a running backup is waited for

        bool isWaitingForBackup() const { return !backup; }
        friend bool operator==(const Progress&, const Progress&) = default;
    };

    struct Outcome {
        enum class Kind {
            finished,
            cancelled,
            paused, // the time is up
            diskNotConnected,
            otherDiskNotConnected,
            noFullDiskAccess,
            notComparable, // its versions can't be told apart
            unreadable,    // some backups could not be read
            failed,
        };

        Kind kind = Kind::finished;
        std::int64_t count = 0;          // `paused`, `unreadable`: backups that are not settled
        std::optional<std::string> text; // `otherDiskNotConnected`: the disk's name; `failed`
        bool isNetwork = false;          // `otherDiskNotConnected`

        friend bool operator==(const Outcome&, const Outcome&) = default;
    };

    struct Services {
        std::shared_ptr<BackupStatReading> reader;
        std::function<bool()> isBackupRunning;
        platform::Clock now;
        std::function<void(double seconds)> sleep;
    };

    explicit FullHistoryReader(Services services) : services_(std::move(services)) {}

    struct Callbacks {
        std::function<bool()> isCancelled;
        std::function<void(const Progress&)> progress;
        /// Gets everything as soon as it is known; it stays true whatever the outcome.
        std::function<void(const std::vector<BackupObservation>&)> record;
    };
    /// Blocks, calls back on this thread and never throws.
    Outcome read(const FileHistory& history, Mode mode, const Callbacks& callbacks) const;

    double timeLimit = 120;        // seconds of reading that were not free
    double backupPollInterval = 5; // seconds

private:
    class Run;
    const Services services_;
};

} // namespace corvane
