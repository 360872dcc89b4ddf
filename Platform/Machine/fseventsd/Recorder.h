#pragma once

#include "Platform/Machine/fseventsd/FolderTree.h"
#include "Platform/Machine/fseventsd/FolderWatch.h"
#include "Platform/Machine/fseventsd/History.h"

#include <chrono>
#include <cstdint>
#include <functional>
#include <optional>
#include <string>
#include <string_view>
#include <unordered_map>
#include <unordered_set>
#include <vector>

namespace platform::fseventsd {

/// Turns the kernel's reports into the history's changes and sees to it that every folder of the volume is watched.
///
/// A new folder can fill up before it is watched: it is watched first and listed then, and what is in it is reported as
/// new. Reports come later than what they tell of, so that a listing can be ahead of them: where each listed folder is
/// gets checked again when all reports from before have been seen. What can't be seen at all is reported as lost.
class Recorder {
public:
    /// `whileLooking` is called now and then during long listings.
    Recorder(FolderWatch& watch, History& history, const std::string& volume, const std::string& machineRoot,
        std::function<void()> whileLooking);

    /// Watches the whole volume. A history that continues gets to know that changes were lost.
    void start();

    void apply(const Report& report);
    /// All reports from before `FolderWatch::mark` gave this number have been applied. False: they tell of folders that
    /// have moved on since, and what is in those is only known after another mark.
    bool reached(std::uint64_t mark);

    /// Changes were lost, somewhere in the volume.
    void addLoss();

    /// To be called before the waiting changes are written: looks at the files among them, once at each.
    void complete();
    bool hasWork() const { return history_.waiting() > 0 || !changedFiles_.empty(); }

    /// Before and after an ID is told. While not everything is watched, a loss comes between any two IDs that are told,
    /// and before anything else: nobody can take the time between them for complete.
    void settle();
    void told() { owesLoss_ = isBlind(); }

    /// The volume's folder is not there any more.
    bool hasEnded() const { return hasEnded_; }
    std::uint64_t device() const { return device_; }

private:
    struct Found {
        std::uint64_t id;
        std::uint64_t parent;
        std::string name;
    };
    /// A file that has to be looked at, where it was last.
    struct ChangedFile {
        std::uint64_t folder;
        std::string name;
        bool isClosed; // after it was open for writing
    };
    using Folder = FolderTree::Folder;

    bool isBlind() const { return isLooking_ || needsLook_ || !unwatched_.empty(); }

    void lookAtVolume();
    void look(Found found, bool reports);
    void lookAt(const Found& found, std::vector<Found>& deeper, bool reports);
    void list(int descriptor, std::uint64_t id, std::vector<Found>& deeper, bool reports);
    bool watch(int descriptor, std::uint64_t id, Folder& folder);
    bool isWatchedAt(std::uint64_t id, const Place& place);
    void checkLater();
    bool checkPlaces(std::vector<Found> places, std::vector<Found>& later, bool isFinal);
    void retryUnwatched();

    void applyRename(const Report& report);
    void applyToFolder(const Report& report, Folder& folder);
    void applyToItem(const Report& report, Folder& folder);
    void noteFile(std::uint64_t item, const Place& place, bool isClosed);
    bool isGone(const Report& report);
    void noteWriting(std::uint64_t item);
    bool wasWritten(std::uint64_t item, const FileInfo& info) const;

    void add(Folder& folder, std::string_view name, std::uint64_t item, std::uint32_t flags);
    void addAlone(Folder& folder, std::string_view name, std::uint64_t item, std::uint32_t flags);
    /// As `add`, for a folder itself.
    void addFolder(Folder& folder, std::uint64_t id, std::uint32_t flags);
    std::uint64_t row(Folder& folder);
    void payLoss();

    FolderWatch& watch_;
    History& history_;
    const std::string volume_;
    const std::string volumeName_;
    const std::uint64_t machineRoot_;
    const std::function<void()> whileLooking_;
    std::uint64_t device_ = 0;

    FolderTree tree_;
    Folder aboveVolume_;
    std::vector<Found> unchecked_;                                // listed since the last mark was asked for
    std::vector<Found> waitingCheck_;                             // to be checked at `checkMark_`
    std::uint64_t checkMark_ = 0;                                 // 0: none is on its way
    std::unordered_map<std::uint64_t, ChangedFile> changedFiles_; // by identity, since the last commit
    std::unordered_map<std::uint64_t, std::int64_t> written_;     // files: when they were last reported as written

    std::unordered_set<std::uint64_t> unwatched_; // the kernel watches no more folders
    std::chrono::steady_clock::time_point nextRetry_;
    bool needsLook_ = false; // reports were lost: the tree can be wrong
    bool isLooking_ = false;
    bool owesLoss_ = false;
    bool hasEnded_ = false;
    std::size_t looked_ = 0;
};

} // namespace platform::fseventsd
