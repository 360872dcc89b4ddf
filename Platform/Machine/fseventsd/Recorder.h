#pragma once

#include "Platform/Machine/fseventsd/CatchUp.h"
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

/// Turns fanotify events ("reports") into the history's changes, and keeps a fanotify mark on every folder of the
/// volume. Other file systems mounted inside the volume are neither opened nor watched.
///
/// Two races shape it. A new folder can fill up before it is watched, so the folder is watched first, then listed, and
/// its contents are recorded as created; as moved, too, once a report says that they left another place. And reports
/// lag behind the file system, so a listing can be ahead of them: the place of each listed folder is checked again once
/// all earlier reports have been applied.
///
/// What changed before the start, or during a queue overflow, is found by a `CatchUp`. Changes that can't be found (a
/// folder that the kernel won't watch, an incomplete inventory) are recorded as a drop: a `kernelDropped` event for the
/// whole volume.
class Recorder {
public:
    struct Hooks {
        std::function<void()> whileScanning; // called now and then during long listings
        std::function<bool()> commit;        // commits the history; false if that fails
    };
    Recorder(
        FolderWatch& watch, History& history, const std::string& volume, const std::string& machineRoot, Hooks hooks);

    /// Watches the whole volume, and records what has changed since the history's last event.
    void start();
    /// While the whole volume is being listed, no event ID stands for the present.
    bool isCatchingUp() const { return isScanning_; }

    void apply(const Report& report);
    /// All reports from before `FolderWatch::mark` gave this number have been applied. False: some listed folder has
    /// moved again since, and its contents are known only after another mark.
    bool reached(std::uint64_t mark);

    /// Records a drop: changes somewhere in the volume have no event of their own.
    void addDrop();
    /// Gives up the uncommitted changes, and records that as a drop.
    void discard();
    /// A change that a client reports because the kernel doesn't. Paths outside the volume are ignored.
    void addReported(const std::string& path, std::uint32_t flags);

    /// Call before a commit: stats each changed file once, for its type and for writes through a memory mapping.
    void complete();
    bool hasWork() const { return history_.waiting() > 0 || !changedFiles_.empty(); }

    /// Call these before and after a client gets the current event ID. While some folder is unwatched, they record a
    /// drop between any two such IDs, ahead of all other events, so that no client takes that range for complete.
    void willTellPosition();
    void didTellPosition() { isDropPending_ = mayMissChanges(); }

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

    /// What a listing does with the items that it finds.
    enum class Listing {
        report,  // records them as created
        compare, // passes them to the catch-up
        enter,   // only enters them in the inventory: a drop stands for their changes
    };

    bool mayMissChanges() const { return needsScan_ || !unwatched_.empty(); }

    void scanVolume();
    void listVolume(Listing listing);
    void scan(Found found, Listing listing);
    void scanFolder(const Found& found, std::vector<Found>& deeper, Listing listing);
    void list(int descriptor, std::uint64_t id, std::vector<Found>& deeper, Listing listing);
    bool watch(int descriptor, std::uint64_t id, Folder& folder);
    void noteUnwatched(std::uint64_t id, int error);
    bool isWatchedAt(std::uint64_t id, const Place& place);
    void checkLater();
    bool checkPlaces(std::vector<Found> places, std::vector<Found>& later, bool isFinal);
    void retryUnwatched();

    Place destinationOf(const Report& report);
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
    void addAt(const std::string& folder, std::string_view name, std::uint64_t item, std::uint32_t flags);
    std::uint64_t row(Folder& folder);
    void addPendingDrop();

    FolderWatch& watch_;
    History& history_;
    Inventory& inventory_;
    const std::string volume_;
    const std::string volumeName_;
    const std::uint64_t machineRoot_;
    const Hooks hooks_;
    std::uint64_t device_ = 0;

    FolderTree tree_;
    Folder aboveVolume_;
    Folder addedAt_;                                      // the folder of the last `addAt`
    std::optional<CatchUp> catchUp_;                      // during a comparing listing
    std::vector<Found> unchecked_;                        // listed since the last mark was asked for
    std::vector<Found> waitingCheck_;                     // to be checked at `checkMark_`
    std::uint64_t checkMark_ = 0;                         // 0: none is on its way
    std::unordered_map<std::uint64_t, Found> foundAhead_; // by listings, maybe before the report of their arrival
    std::unordered_map<std::uint64_t, ChangedFile> changedFiles_; // by identity, since the last commit
    std::unordered_map<std::uint64_t, std::int64_t> written_;     // files: when they were last reported as written

    std::unordered_set<std::uint64_t> unwatched_; // folders that couldn't be opened or marked; tried again each minute
    std::chrono::steady_clock::time_point nextRetry_;
    std::vector<Found> tooDeep_; // folders that aren't watched, nor in the tree, unless one above them moves up
    bool needsScan_ = false;     // reports were lost: the tree can be wrong
    bool isScanning_ = false;
    bool hasDiscarded_ = false; // the inventory lacks updates
    bool isDropPending_ = false;
    bool hasEnded_ = false;
    std::size_t scannedItems_ = 0;
};

} // namespace platform::fseventsd
