#pragma once

#include "Corvane/Browser/History/FullHistoryState.h"
#include "Platform/Interface/Observed.h"
#include "Platform/Threads/OwnedActions.h"
#include "Platform/Threads/Task.h"
#include "Sources/Base/CancelFlag.h"
#include "Sources/Browse/CoalescedReload.h"
#include "Sources/Browse/FileHistory.h"
#include "Sources/Versions/FullHistoryReader.h"

#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <vector>

namespace corvane {

class ChangeBrowsing;

/// Whether backups are left to read for this item. Plain folders and packages too large to compare are never read.
bool canLoadFullHistory(const FileHistory& history);

/// The source's history with `reads` folded in. While there is no index to read, it is built from the reads alone;
/// every other error of the source is thrown. Blocks.
FileHistory historyWithReads(ChangeBrowsing& source, const std::string& path,
    const std::vector<BackupObservation>& reads,
    const std::function<std::vector<platform::Time>()>& readableBackupDates);

/// Reads the item of the history page from the backups that the index doesn't know, and reloads the page's history as
/// the reads arrive. It keeps every read made in the window. Main thread only.
class FullHistoryReading {
public:
    /// Copied for each read and each reload, and used off the main thread.
    struct Services {
        std::shared_ptr<ChangeBrowsing> source;
        std::shared_ptr<BackupStatReading> backupStats; // without it nothing is read
        std::function<bool()> isBackupRunning;
        std::function<std::vector<platform::Time>()> readableBackupDates;
        std::function<void(const std::vector<BackupObservation>&)> saveBackupReads;
    };
    /// What it needs of its owner. Called on the main thread, and only while this object lives.
    struct Context {
        std::function<std::optional<std::string>()> shownPath; // of the history page, while that is shown
        std::function<const FileHistory*()> fileHistory;       // null while none is loaded
        std::function<void(FileHistory)> setFileHistory;
        std::function<Services()> services;
    };

    explicit FullHistoryReading(Context context) : context_(std::move(context)) {}
    ~FullHistoryReading();

    /// Replaces the running read, if the shown history has backups to read. A `freeOnly` read has no state.
    void readFullHistory(FullHistoryReader::Mode mode);
    /// Stops the read and clears its state. What it has read is kept.
    void cancelFullHistory();
    /// Of the shown item's full read. Observed.
    std::optional<FullHistoryState> fullHistoryState() const;

    /// Loads the history again if the page shows it, with the reads that were made. It reads no backup.
    void reloadHistory(const std::string& path);

    /// The latest read of the path in each backup.
    std::vector<BackupObservation> backupReads(const std::string& path) const;
    /// Keeps a read that was made elsewhere. It neither saves the read nor reloads the history.
    void addBackupRead(const std::string& path, const BackupObservation& read);

private:
    struct Read {
        std::uint64_t number = 0;
        std::string path;
        bool isFull = false;
        CancelFlag flag = {};
    };
    struct PathState {
        std::string path;
        FullHistoryState state;

        friend bool operator==(const PathState&, const PathState&) = default;
    };

    FullHistoryReader::Callbacks callbacks(const Read& read, const Services& services);
    bool isCurrent(const Read& read) const;
    void applyProgress(const Read& read, const FullHistoryReader::Progress& progress);
    void applyReads(const std::string& path, const std::vector<BackupObservation>& batch);
    void finish(const Read& read, const FullHistoryReader::Outcome& outcome);
    platform::Task<> reloadHistoryWithReads(std::string first);

    const Context context_;
    platform::Observed<std::optional<PathState>> state_;
    std::optional<Read> current_; // the progress and outcome of any other read are stale
    std::uint64_t readsStarted_ = 0;
    std::map<std::string, std::map<std::int64_t, BackupObservation>> backupReads_;
    CoalescedReload<std::string> reloads_;
    platform::OwnedActions reports_;
    platform::OwnedTasks tasks_;
};

} // namespace corvane
