#pragma once

#include "Sources/Browse/ChangeBrowsing.h"
#include "Sources/Browse/PendingSummary.h"
#include "Sources/Browse/Risk/RiskListing.h"
#include "Sources/Browse/Visibility/ChangeClassifier.h"
#include "Sources/StoreBrowser/BrowseProviders.h"

#include <cstddef>
#include <cstdint>
#include <functional>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <vector>

namespace corvane {

class IndexBrowser;
class JournalStore;
struct BrowserInputs;

/// The application's `ChangeBrowsing` over the store file, which it only reads.
///
/// Construction opens nothing. The first request that needs the change index opens it; if that fails, the request
/// throws (as a rule `ChangeIndexReadOnlyError`) and the next one tries again. A journal that can't be opened is no
/// error: changes then have no times, and nothing is listed as not backed up yet. A cancelled request throws
/// `platform::TaskCancelled`. Any number of requests may run at once.
class StoreBrowser final : public ChangeBrowsing {
public:
    /// `url`: the store file's path. `backupDates` is used only without a `backupList`.
    StoreBrowser(std::string url, std::shared_ptr<FileSystemProbe> fileSystem, std::string homeDirectory,
        BackupDatesProvider backupDates = {});
    /// Waits for a pending snapshot that a failed or cancelled request left running.
    ~StoreBrowser() override;

    const std::string& url() const { return url_; }

    // MARK: Settings; set them before the first request, which copies them

    BackupListProvider backupList;
    /// Whether a request waits for `boundaryStates`, instead of leaving it to a background queue.
    bool pendingFactsInline = false;
    std::size_t maxPendingPaths = 50'000;
    /// Tells the newest backup's position among the events until the index has it.
    BackupPointProvider mountedBackup = defaultMountedBackup;
    PlaceholderProvider placeholders = defaultPlaceholders;
    /// Used only without a `backupList`.
    std::function<std::int64_t()> destinationsWithBackups = defaultDestinationsWithBackups;
    platform::Clock clock = platform::Time::now;

    // MARK: Callbacks that may be set at any time, from any thread

    void setBoundaryStates(BoundaryStatesProvider provider);
    /// Called on a background queue when `boundaryStates` has answered: the next listing is more exact.
    void setFactsAnswered(std::function<void()> callback);
    void setBackfill(BackfillProvider provider);

    // MARK: Requests

    std::string homeDirectory() const override { return homeDirectory_; }
    std::vector<BrowseLocation> locations() override;
    std::vector<BrowseBackup> backups(const std::optional<std::string>& location) override;
    ChangeListing changes(const ChangeQuery& query) override;
    ChangeLevel hiddenLevel(const ChangeGroup::Header& header, const ChangeQuery& query,
        const std::optional<std::string>& folder, std::int64_t limit) override;
    ChangeLevel level(const ChangeGroup::Header& header, const ChangeQuery& query, const std::string& folder,
        std::int64_t limit) override;
    SearchListing search(const std::string& text, std::int64_t limit, const FolderOverrides& overrides = {},
        std::optional<std::int64_t> hiddenLimit = std::nullopt) override;
    FileHistory history(const std::string& path, const std::vector<BackupObservation>& observations = {}) override;
    Glance glance(const GlanceQuery& query) override;
    RiskListing lastCopyAtRisk(const RiskQuery& query) override;
    std::optional<OlderChangesTarget> olderChanges(platform::Time before, const FolderOverrides& overrides) override;
    ChangeClassifier classifier(const FolderOverrides& overrides) override;

    /// How many documents and projects are not backed up yet; nothing where that can't be told.
    std::optional<PendingSummary> pendingSummary(const FolderOverrides& overrides);

    /// What `backupList` answers now, also while the index can't be opened; nothing without a provider.
    std::optional<MergedBackupList> currentBackupList();

    /// How often the classified changes were dropped because the visibility of a folder changed.
    std::int64_t visibilityResets();

    // MARK: Standard providers

    /// The `backupList` provider over Time Machine's preferences file.
    static BackupListProvider urlBox(std::string preferencesPath);
    /// From the backup disk. Waits two seconds at most, since a server may not answer.
    static std::optional<BackupPoint> defaultMountedBackup(
        platform::Time date, const std::optional<std::string>& storeUUID);
    /// The cloud placeholders in the user's home folder, from a scan that the process shares for six hours.
    static std::optional<PlaceholderScan::Result> defaultPlaceholders();
    /// From Time Machine's preferences; 1 where they can't be read.
    static std::int64_t defaultDestinationsWithBackups();

    /// The backups that Time Machine lists: from the source's `backupList` where it is a `StoreBrowser` that has one,
    /// else from the preferences file. Nothing where they can't be read.
    static std::optional<MergedBackupList> listedBackups(ChangeBrowsing& source, const std::string& preferencesPath);

private:
    struct Callbacks;

    IndexBrowser& openedBrowser();
    BrowserInputs browserInputs(std::shared_ptr<ChangeIndexStore> store);
    std::shared_ptr<JournalStore> journalStore();

    const std::string url_;
    const std::shared_ptr<FileSystemProbe> fileSystem_;
    const std::string homeDirectory_;
    const BackupDatesProvider backupDates_;
    const std::shared_ptr<Callbacks> callbacks_; // background jobs hold them weakly

    std::mutex journalLock_; // guards `journal_` and its opening
    std::shared_ptr<JournalStore> journal_;

    std::mutex lock_;                      // guards `opened_` and its opening
    std::unique_ptr<IndexBrowser> opened_; // last: its threads use the members above
};

} // namespace corvane
