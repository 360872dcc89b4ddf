#pragma once

#include "Corvane/Browser/Compare/Comparisons.h"
#include "Corvane/Browser/Compare/VersionReads.h"
#include "Corvane/Browser/History/FullHistoryReading.h"
#include "Corvane/Browser/History/QuickLookController.h"
#include "Corvane/Browser/History/Restores.h"
#include "Corvane/Browser/Text/BrowserText.h"
#include "CorvaneAppModel/BrowserKept.h"
#include "CorvaneAppModel/BrowserMode.h"
#include "CorvaneAppModel/BrowserSelection.h"
#include "CorvaneAppModel/FolderOverridesStore.h"
#include "CorvaneAppModel/PinnedFoldersMemory.h"
#include "Platform/Interface/Observed.h"
#include "Platform/Threads/RepeatingTimer.h"
#include "Platform/Threads/Task.h"
#include "Sources/Browse/BrowseReadiness.h"
#include "Sources/Browse/ChangeBrowsing.h"
#include "Sources/Browse/FindInBackupsHint.h"
#include "Sources/Pipeline/PipelineStatus.h"
#include "Sources/WatchdogStatus/BuildProgress.h"

#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <set>
#include <string>
#include <vector>

namespace corvane {

class BackupFolderListing;
class FindInBackupsModel;
class FolderProbe;
struct GlanceStripData;
struct LoadFailure;
template <class Value>
struct LoadAnswer;

/// Everything that one browser window knows and does. Held by a shared pointer; main thread only.
///
/// Every request to the source runs on a thread of its own, and its answer is applied only if no newer request of its
/// kind has started. An answer without news tells no observer. Views write the properties that have a `set…` function
/// only through it. Large answers are shared and immutable: they are null until loaded, and the pointer changes exactly
/// when the value does.
///
/// Each section below has a source file of its own.
class BrowserModel : public std::enable_shared_from_this<BrowserModel> {
    template <class Value>
    using Observed = platform::Observed<Value>;
    using OptionalText = std::optional<std::string>;

public:
    // MARK: Life cycle and refreshes (BrowserModel.cpp)

    /// Starts nothing: the model is inactive until the first `refreshStatus`.
    explicit BrowserModel(std::shared_ptr<ChangeBrowsing> source, bool isSampleData = false,
        FolderOverridesStore overridesStore = FolderOverridesStore(),
        std::shared_ptr<PinnedFoldersMemory> pinMemory = std::make_shared<PinnedFoldersMemory>());
    ~BrowserModel();

    const std::shared_ptr<ChangeBrowsing> source;
    const bool isSampleData;
    const std::string home; // the source's home folder, with links resolved

    // The owner connects these before the first refresh. All but the first two may be called on any thread.
    platform::Clock now = platform::Time::now;
    std::function<std::optional<PipelineStatus>()> pipelineStatus = [] { return std::nullopt; };
    std::function<bool()> isBackupRunning = [] { return false; };
    std::function<std::vector<platform::Time>()> listedBackupDates = [] { return std::vector<platform::Time>(); };
    /// With the backups of other computers.
    std::function<std::vector<platform::Time>()> readableBackupDates = [] { return std::vector<platform::Time>(); };
    std::function<void(const std::vector<BackupObservation>&)> saveBackupReads = [](const auto&) {};
    std::function<FileLookup(const std::string& path)> folderLookup; // the live file system unless replaced
    std::shared_ptr<VersionProviding> versions;                      // null for sample data, as are the next two
    std::shared_ptr<BackupFolderListing> folderLister;
    std::shared_ptr<BackupStatReading> backupStats;

    /// In seconds. Tests shorten them.
    struct Intervals {
        double statusPoll = 1; // while the index is being built
        double refresh = 60;
        double searchDelay = 0.25;
    };
    Intervals intervals;

    Observed<BrowseReadiness> readiness;
    Observed<std::optional<PipelineStatus>> pipelineSnapshot;
    Observed<bool> isActive{false}; // it refreshes by itself

    /// The wording for this moment. A view that reads it is rebuilt when the day changes.
    BrowserText text() const;
    BuildProgress buildProgress() const;
    std::string windowTitle() const;
    std::string sectionTitle(const BrowserSection& titled) const;

    /// Activates the model and reloads the sidebar, and with `reloads` the section too. A quiet reload keeps the old
    /// content on screen without a loading state.
    void refreshStatus(bool quiet, bool reloads);
    /// Reloads the section, unless something else is shown, a load is running or the window is hidden.
    void refreshQuietly();
    /// Refreshes that fall due while the window is hidden are made up for when it shows again.
    void setWindowVisible(bool isVisible);
    /// Stops the periodic work. Running loads still finish.
    void deactivate();
    /// Also releases the version copies and Quick Look.
    void close();

    BrowserKept kept() const;
    /// Loads nothing: `refreshStatus` follows.
    void restoreKept(const BrowserKept& kept);
    void open(BrowserDestination destination);

    // MARK: Section, selection and change list (BrowserModelList.cpp)

    Observed<BrowserSection> section;
    void setSection(BrowserSection shown);
    Observed<OptionalText> selection; // a row id of the section's page
    void setSelection(OptionalText id);
    /// After a change of section it keeps the old item until the new content has arrived.
    Observed<std::optional<BrowserSelection::Selected>> resolvedSelection;

    Observed<bool> isLoading{false}; // the user waits for the section's content
    Observed<OptionalText> loadError;

    Observed<std::shared_ptr<const ChangeListing>> listing;
    Observed<std::optional<BrowserSection>> listingSection; // for which `listing` was loaded
    Observed<std::int64_t> listLimit{2000};
    void setListLimit(std::int64_t limit);
    Observed<std::int64_t> backupLimit{BrowserKept::defaultBackupLimit};
    void setBackupLimit(std::int64_t limit);
    Observed<std::optional<ChangeRows::ScrollTarget>> scrollTarget; // the list takes it and resets it

    void reload(bool quiet);
    /// Nothing for the sections that are no change list.
    std::optional<ChangeQuery> changeQuery() const;
    /// Lists the next backups too.
    void showMoreBackups();
    /// Selects the backup's group in the current list or, if that doesn't hold it, in All Changes.
    void revealBackup(std::int64_t backup);
    /// Selects the backup's group in All Changes.
    void showBackup(std::int64_t backup);
    /// The selected backup inside a stretch known only as a whole, or null. It points into `listing`.
    const ChangeGroup* selectedInnerGroup() const;
    /// The header of the group to which a change that an inspector shows belongs.
    std::optional<ChangeGroup::Header> inspectedHeader(const BrowseChange& change) const;

    // MARK: Open rows and their levels (BrowserModelLevels.cpp)

    static constexpr std::int64_t levelStep = 5000; // changes that a level loads at a time

    Observed<ChangeRows::OpenRows> expanded; // also the open folders of At a Glance
    void setExpanded(const std::string& id, bool isOpen);
    Observed<ChangeRows::LevelErrors> levelErrors;
    void showMoreInLevel(const std::string& key);

    // MARK: At a Glance (BrowserModelGlance.cpp)

    Observed<std::shared_ptr<const Glance>> glance;
    Observed<std::shared_ptr<const GlanceStripData>> glanceStrip; // follows `glance`
    Observed<std::optional<std::int64_t>> glanceStripSelection;   // the key of a slot
    void setGlanceStripSelection(std::optional<std::int64_t> key);
    /// The selected slot, if the strip still shows it.
    std::optional<std::int64_t> selectedStripBackup() const;
    /// Whether All Changes would show the backup; nothing until that is loaded, which selecting a slot starts.
    std::optional<bool> allChangesCovers(std::int64_t backup) const;

    using OlderChanges = BrowserSelection::OlderChanges;
    Observed<std::optional<OlderChanges>> olderChanges;
    void showOlderBackups();

    // MARK: Last Copy at Risk (BrowserModelRisk.cpp)

    Observed<std::shared_ptr<const RiskListing>> risk;
    Observed<bool> hasRiskItems{false};
    /// Null outside that section. It points into `risk`.
    const RiskItem* selectedRiskItem() const;

    // MARK: Search (BrowserModelSearch.cpp)

    Observed<std::string> query; // as typed
    void setQuery(std::string text);
    Observed<std::shared_ptr<const SearchListing>> searchResults; // the old ones stay until the next arrive
    Observed<OptionalText> searchResultsQuery;                    // the trimmed text that they answer
    Observed<OptionalText> searchError;
    Observed<std::optional<FindInBackupsHint>> searchHint;
    Observed<std::optional<std::int64_t>> searchHiddenLimit; // set once the user asks for hidden matches
    Observed<OptionalText> searchSelection;                  // a path
    void setSearchSelection(OptionalText path);

    void showHiddenMatches();
    /// Null where there is none. It points into `searchResults`.
    const SearchResult* selectedSearchResult() const;

    // MARK: File histories (BrowserModelHistory.cpp)

    Observed<BrowserMode> mode; // views change it through the query and the functions below
    /// Of the inspected item; while that loads it may still be another item's.
    Observed<std::optional<FileHistory>> selectionHistory;
    Observed<OptionalText> selectionHistoryError;
    Observed<std::optional<FileHistory>> fileHistory; // of the history page
    Observed<OptionalText> fileHistoryError;          // a history that was loaded before stays beside it
    Observed<std::optional<std::int64_t>> selectedVersion;

    void openHistory(std::string path);
    /// From Find in Backups: keeps and saves the read, closes the sheet and opens the history page.
    void recordBackupRead(std::string path, const std::optional<BackupObservation>& read);
    void leaveFileHistory();

    // MARK: Find in Backups (Corvane/Browser/Find)

    Observed<std::shared_ptr<FindInBackupsModel>> findInBackups;
    Observed<bool> showsFindInBackups{false};
    void openFindInBackups(const OptionalText& name = {}, const OptionalText& folder = {});

    // MARK: Locations, pinned folders and visibility (BrowserModelLocations.cpp)

    /// The pinned folders as they are on this Mac.
    struct PinStates {
        std::set<std::string> gone;
        std::map<std::string, HiddenReason> hidden;
        std::vector<std::string> suggestions; // folders to offer for pinning

        friend bool operator==(const PinStates&, const PinStates&) = default;
    };

    Observed<std::vector<BrowseLocation>> locations;
    Observed<OptionalText> sidebarError;
    Observed<PinnedFolders> pinned;
    Observed<PinStates> pinStates;
    bool showsAddButton = false; // also while the pointer is elsewhere

    std::string locationTitle(const std::string& path) const;
    /// The folder whose list is shown, if it is pinned and no location of the index.
    OptionalText selectedPinnedFolder() const;
    /// Pins the folder where that is needed and possible, and shows its changes.
    PinnedFolders::Pinning pinFolder(const std::string& path);
    void unpinFolder(std::string path);
    void unpinSelectedLocation();
    PinnedFolders::ShowChanges showChangesOffer(const std::string& path, bool isPackage) const;

    Observed<FolderOverrides> overrides;
    Observed<bool> showsOverrides{false};
    /// Without a choice the path follows Finder again.
    void setTreatment(std::optional<ChangeVisibility> choice, const std::string& path, bool isFile);
    void removeAllOverrides();

    // MARK: Versions and restores

    QuickLookController quickLook;
    VersionReads versionReads;
    Comparisons comparisons;
    Restores restores;
    FullHistoryReading fullHistory;

private:
    // Life cycle
    FullHistoryReading::Context fullHistoryContext();
    void updateToday();
    void scheduleRefreshes();
    void pollStatus();
    void refreshPeriodically();
    void refreshAfterRestore();

    Observed<platform::Time> today_{platform::Time::distantPast()};
    bool isWindowVisible_ = true;
    bool missedReload_ = false;
    bool missedRefresh_ = false;
    bool isRestoringKept_ = false;
    platform::RepeatingTimer retryTimer_;
    platform::RepeatingTimer statusTimer_;
    platform::RepeatingTimer refreshTimer_;

    // The section's content. Its three kinds of load share one generation.
    struct SectionLoad {
        std::int64_t generation = 0;
        BrowserSection section;
    };
    void showSection(const BrowserSection& shown);
    SectionLoad beginSectionLoad(bool quiet);
    /// Whether the load's answer is to be applied.
    bool endSectionLoad(const SectionLoad& load);
    void noteLoadSucceeded();
    void noteLoadFailed(const LoadFailure& failure);
    void finishSectionApply();
    void resolveSelection(bool withHistory);
    ChangeQuery listQuery(ChangeFilter filter, OptionalText location) const;
    void applyListing(LoadAnswer<ChangeListing> answer);
    void storeListing(std::shared_ptr<const ChangeListing> value);
    bool revealInListing(std::int64_t backup);

    std::int64_t listGeneration_ = 0;
    OptionalText keptAcrossSwitch_;              // the selection at the last change of section
    std::optional<std::int64_t> backupToReveal_; // by the next listing

    // Levels
    void loadExpandedLevels(bool refreshesPending = false);
    void loadLevel(const std::string& key);
    void applyLevel(const std::string& key, std::int64_t limit, LoadAnswer<ChangeLevel> answer);
    std::int64_t levelLimit(const std::string& key) const;
    void applyPinStates();
    ChangeRows::OpenRows expandedByUser() const;

    std::map<std::string, std::int64_t> levelLimits_;
    std::set<std::string> levelLoads_;
    std::set<std::string> hiddenOpenedByPin_; // Hidden rows opened for a hidden pinned folder
    std::set<std::string> hiddenSeenByPin_;   // those opened once since the last change of section

    // At a Glance and Last Copy at Risk
    void reloadGlance(bool quiet);
    void applyGlance(LoadAnswer<Glance> answer);
    void reloadAllChangesCoverage();
    void loadAllChangesCoverage();
    void loadOlderChanges();
    void applyOlderChanges();
    void reloadRisk(bool quiet);

    Observed<std::optional<std::vector<BrowserSelection::BackupRange>>> allChangesCoverage_;
    std::int64_t coverageGeneration_ = 0;
    std::optional<BrowserSelection::OlderChangesKey> olderChangesKey_; // of the last request
    std::optional<OlderChangesTarget> olderChangesTarget_;
    platform::TaskHandle olderChangesTask_;

    // Search
    struct SearchAnswer;
    void runSearch(bool afterDelay);
    void applySearch(const std::string& text, SearchAnswer answer);

    platform::TaskHandle searchTask_;

    // Histories
    void setMode(BrowserMode shown);
    void loadSelectionHistory(bool force);
    void setSelectionHistory(std::optional<FileHistory> history);
    void showFileHistory(const std::string& path, BrowserMode::Origin origin, std::optional<FileHistory> known);
    void replaceFileHistory(FileHistory history);

    OptionalText historyPath_; // of the last load for the selection
    std::int64_t historyGeneration_ = 0;
    std::optional<FileHistory> previousHistory_; // shown at once when its item is selected again
    std::int64_t fileHistoryGeneration_ = 0;

    // Locations
    void loadLocations();
    bool isListedLocation(const std::string& path) const;
    /// The path, or the location that is shown in place of one that is gone.
    std::string validLocation(const std::string& path) const;
    void changePins(const std::function<void(PinnedFolders&)>& change);
    void refreshPinStates();
    void checkFolder(const std::string& path);
    void updatePinStates();
    void overridesChanged();

    const FolderOverridesStore overridesStore_;
    const std::shared_ptr<PinnedFoldersMemory> pinMemory_;
    const std::unique_ptr<FolderProbe> folderProbe_;

    struct FolderState {
        FileLookup lookup;
        std::optional<HiddenReason> hidden;
    };
    std::map<std::string, FolderState> folderStates_; // of the pinned folders and the candidates for pinning
    std::set<std::string> folderChecks_;              // those that are being looked up

    platform::OwnedTasks tasks_;
};

} // namespace corvane
