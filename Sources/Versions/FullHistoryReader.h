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

/// Completes a file's history by reading the backups that the index doesn't cover. Backups that are free to read come
/// first, and a run of backups is skipped if both of its ends hold the same version. The reader waits while a backup
/// runs, and pauses when its time at the backup disk is used up.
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
        /// Receives observations as soon as they are made. They stay valid whatever the outcome.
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
