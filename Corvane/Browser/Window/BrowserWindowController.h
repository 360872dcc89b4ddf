#pragma once

#include "CorvaneAppModel/BrowserKept.h"
#include "Platform/Threads/Task.h"
#include "Sources/Pipeline/PipelineStatus.h"
#include "Sources/WatchdogStatus/TrackingStatus.h"

#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <vector>

namespace platform::ui {
class Window;
}

namespace corvane {

class BackupDiskTurns;
class BrowserModel;
class ChangeBrowsing;
class FolderOverridesStore;
class GlanceScanMemory;
class LiveVersionProvider;
class PinnedFoldersMemory;
class RestoreLedger;
class StoreBrowser;
class VersionReader;
class WatchdogModel;
struct BackupObservation;

/// Opens, keeps and closes the one browser window, and remembers its state for the next one. Main thread only, apart
/// from the static functions that say otherwise.
class BrowserWindowController {
public:
    static BrowserWindowController& shared();

    BrowserWindowController();
    ~BrowserWindowController();
    BrowserWindowController(const BrowserWindowController&) = delete;
    BrowserWindowController& operator=(const BrowserWindowController&) = delete;

    // The shell connects these before the first `show`. They may be called on any thread.
    std::function<std::optional<PipelineStatus>()> pipelineStatus = [] { return std::nullopt; };
    std::function<std::optional<TrackingStatus::StoreProblem>()> storeProblem = [] { return std::nullopt; };
    std::function<void(const std::vector<BackupObservation>&)> saveBackupReads = [](const auto&) {};
    /// Starts or stops the scan of older backups; true when a scan was started.
    std::function<bool(TrackingStatus::Action::Kind)> trackingAction = [](auto) { return false; };

    const std::shared_ptr<GlanceScanMemory> scanMemory;

    /// Makes each new window's model. By default it reads the application's store and this Mac's backups.
    std::function<std::shared_ptr<BrowserModel>()> makeModel;

    /// Opens the window or brings it forward. Without a destination it shows what it showed last.
    void show(std::optional<BrowserDestination> destination, const std::shared_ptr<WatchdogModel>& watchdog);

    /// Null without a window. A closed window and its model live on until a running restore has ended.
    platform::ui::Window* window() const;
    std::shared_ptr<BrowserModel> model() const;
    bool isRestoring() const;

    // The process-wide objects that the browser shares with the shell (BrowserWindowServices.cpp). Each is created on
    // first use and never destroyed. Any thread may call these.

    /// Starts this run's version cache.
    static const std::shared_ptr<VersionReader>& sharedVersionReader();
    /// The same reader, noted as used: its copies are discarded when the window closes, and it must be closed at quit.
    static const std::shared_ptr<VersionReader>& useVersionReader();
    static bool versionReaderUsed();
    static const std::shared_ptr<RestoreLedger>& sharedRestoreLedger();
    static const std::shared_ptr<BackupDiskTurns>& sharedDiskTurns();

    /// A source over that store file, with the application's one backup list. The file is opened on first use.
    static std::shared_ptr<StoreBrowser> makeStoreBrowser(const std::string& store);
    /// The source over the application's store. If its location was refused, every request fails with the reason.
    static std::shared_ptr<ChangeBrowsing> makeSource();
    /// From now on the source looks into the newest backup, too, to tell what is not backed up yet.
    static std::shared_ptr<LiveVersionProvider> makeVersionProvider(const std::shared_ptr<ChangeBrowsing>& source);

    /// Removes the temporaries of interrupted restores and the version caches of ended runs. Blocks; the shell calls
    /// it once at start, on a thread of its own.
    static void cleanUpEarlierRuns();

private:
    struct OpenWindow;

    void forgetRemovedDestinations();
    std::shared_ptr<BrowserModel> makeLiveModel();
    void makeWindow(const std::shared_ptr<WatchdogModel>& watchdog);
    void windowDidBecomeKey();
    void windowVisibilityChanged();
    void windowWillClose();
    void setWindowOpen(bool isOpen);
    void tearDown();

    std::unique_ptr<OpenWindow> open_;
    BrowserKept kept_; // what the next window opens with
    std::shared_ptr<PinnedFoldersMemory> pinMemory_;
    platform::OwnedTasks tasks_;
};

/// The user's visibility choices; in memory only for a scratch store. Any thread may use it.
const FolderOverridesStore& sharedOverridesStore();

} // namespace corvane
