/*
 * Runs a browser window's model from construction through refreshes, hiding and showing to
 * closing. `refreshStatus` activates it, takes a snapshot of the pipeline and asks for the
 * locations; once they are answered, `scheduleRefreshes` sets timers that lead back to a refresh.
 * `pipelineSnapshot` is the baseline against which later polls look for news. What falls due while
 * the window is hidden is noted in two flags, which `setWindowVisible` settles. `isActive` gates
 * the periodic work, so an answer that arrives after `deactivate` starts no timer.
 */
#include "Corvane/Browser/Model/BrowserModel.h"

#include "Corvane/Browser/Model/FolderProbe.h"
#include "Platform/Foundation/Paths.h"
#include "Sources/Backups/Disks/LiveFileSystem.h"
#include "Sources/Base/JournalPath.h"
#include "Sources/Base/UILanguage.h"
#include "Sources/WatchdogStatus/WatchdogStatus.h"

namespace corvane {
namespace {

// A save time that is missing now is no news, but the first one after none is. From 10:00 to 10:05
// counts, the same time twice doesn't.
bool scanSavedNewPair(const std::optional<PipelineStatus>& status, const std::optional<PipelineStatus>& previous)
{
    const auto savedAt = [](const std::optional<PipelineStatus>& of) {
        return of && of->backupScan ? of->backupScan->lastSavedAt : std::nullopt;
    };
    return savedAt(status) && savedAt(status) != savedAt(previous);
}

} // namespace

// Members are initialized in the order of their declaration, not of this list. `home` needs
// `source`, and `pinned` needs `home`. `overridesStore_` and `pinMemory_` are declared last, so
// their parameters haven't been moved from when `overrides` and `pinned` read them. The callbacks
// fetch `versions` at each call because the owner connects it after construction.
BrowserModel::BrowserModel(std::shared_ptr<ChangeBrowsing> browsing, bool showsSamples,
    FolderOverridesStore overridesStore, std::shared_ptr<PinnedFoldersMemory> pinMemory)
    : source(std::move(browsing)),
      isSampleData(showsSamples),
      home(JournalPath::realPath(source->homeDirectory())),
      folderLookup([](const std::string& path) { return LiveFileSystem().lookup(path); }),
      pinned(pinMemory->folders().keepingInside(home)),
      overrides(overridesStore.load()),
      versionReads({.versions = [this] { return versions; }, .text = [this] { return text(); }}, quickLook),
      restores({.versions = [this] { return versions; },
          .text = [this] { return text(); },
          .isActive = [this] { return *isActive; },
          .owner = [this] { return shared_from_this(); },
          .restored = [this] { refreshAfterRestore(); }}),
      fullHistory(fullHistoryContext()),
      overridesStore_(std::move(overridesStore)),
      pinMemory_(std::move(pinMemory)),
      folderProbe_(std::make_unique<FolderProbe>())
{}

// Defined here because the header merely declares `FolderProbe`, and destroying a `unique_ptr`
// needs the complete type.
BrowserModel::~BrowserModel() = default;

FullHistoryReading::Context BrowserModel::fullHistoryContext()
{
    return {
        .shownPath = [this] { return mode->isFile() ? OptionalText(mode->path) : std::nullopt; },
        .fileHistory = [this] { return *fileHistory ? &**fileHistory : nullptr; },
        .setFileHistory = [this](FileHistory history) { replaceFileHistory(std::move(history)); },
        .services =
            [this] {
                // Collected anew at each call, so that services which the owner connects later are
                // included.
                return FullHistoryReading::Services{
                    source, backupStats, isBackupRunning, readableBackupDates, saveBackupReads};
            },
    };
}

BrowserText BrowserModel::text() const
{
    today_.get(); // registers the reader
    return {now(), platform::Calendar::current(), UILanguage::currentLocale(), source->homeDirectory()};
}

BuildProgress BrowserModel::buildProgress() const
{
    // One `BrowserText` serves the whole description, so its progress and its dates refer to the
    // same moment.
    const BrowserText wording = text();
    return BuildProgress::describe(pipelineSnapshot, wording.now,
        {.dayAndTime = [&](platform::Time date) { return wording.dateInSentence(date); },
            .time = [&](platform::Time date) { return wording.time(date); },
            .backupProgress = &WatchdogStatus::progressText,
            .locale = wording.locale});
}

std::string BrowserModel::windowTitle() const
{
    // An open file or a search covers the section, so the mode is asked first.
    if (mode->isFile())
        return platform::paths::lastComponent(mode->path);
    if (mode->isSearch()) {
        // tr: The window's title while searching.
        return UILanguage::localized("Search");
    }
    return sectionTitle(section);
}

std::string BrowserModel::sectionTitle(const BrowserSection& titled) const
{
    if (titled.isLocation())
        return locationTitle(titled.path);
    if (titled.isGlance()) {
        // tr: A view of the window (sidebar, title): the documents deleted and changed in the last days.
        return UILanguage::localized("At a Glance");
    }
    if (titled.isHealth()) {
        // tr: A view of the window (sidebar, title): backup and change-tracking status.
        return UILanguage::localized("Backup Health");
    }
    if (titled.isRisk()) {
        // tr: A view of the window (sidebar, title): items whose last copy Time Machine may soon thin away.
        return UILanguage::localized("Last Copy at Risk");
    }
    // From here on the filter alone decides; whatever isn't `deleted` gets the last title.
    if (titled.changeFilter == ChangeFilter::deleted) {
        // tr: A view of the window (sidebar, title): deleted items. English: “Deleted”. Its own key: a change’s kind
        // “Deleted” is singular (Spanish “Eliminado”), the view plural (“Eliminados”).
        return UILanguage::localized(platform::inContext("the view", "Deleted"));
    }
    // tr: A view of the window (sidebar, title): every change, by backup.
    return UILanguage::localized("All Changes");
}

// Rounded to the start of the day, the value stays equal until midnight, so the refresh each
// minute doesn't rebuild the views that read `text`.
void BrowserModel::updateToday() { today_ = platform::Calendar::current().startOfDay(now()); }

void BrowserModel::refreshStatus(bool quiet, bool reloads)
{
    // Must be set before the locations are answered, or `scheduleRefreshes` would return without
    // setting a timer.
    isActive = true;
    pipelineSnapshot = pipelineStatus();
    loadLocations();
    refreshPinStates();
    if (reloads)
        reload(quiet);
}

/// After each answer on the locations, which decides the readiness.
void BrowserModel::scheduleRefreshes()
{
    // Each answer decides anew whether to retry, so a retry that is still waiting is dropped.
    retryTimer_ = {};
    if (!isActive)
        return;
    if (const auto delay = readiness->retryDelay()) {
        // Fires once, as the callback clears the timer. While the window is hidden it leaves a
        // note instead of loading.
        retryTimer_ = platform::RepeatingTimer(*delay, 0, [this] {
            if (isWindowVisible_)
                refreshStatus(true, true);
            else
                missedReload_ = true;
            retryTimer_ = {};
        });
    }
    if (!statusTimer_ && readiness->state() == BrowseReadiness::State::building)
        statusTimer_ = platform::RepeatingTimer(intervals.statusPoll, 0, [this] { pollStatus(); });
    // An existing timer is left running. Replacing it at each answer would restart its 60 seconds,
    // and frequent answers could keep it from firing.
    if (!refreshTimer_)
        refreshTimer_ = platform::RepeatingTimer(intervals.refresh, 0, [this] { refreshPeriodically(); });
}

void BrowserModel::pollStatus()
{
    if (readiness->state() != BrowseReadiness::State::building) {
        statusTimer_ = {};
        return;
    }
    if (!isWindowVisible_)
        return;
    // A missing status counts as zero runs, so the first status with a finished run is news.
    const auto indexRuns = [](const std::optional<PipelineStatus>& of) { return of ? of->index.runs : 0; };
    const std::optional<PipelineStatus> status = pipelineStatus();
    const bool hasNews = indexRuns(status) > indexRuns(pipelineSnapshot) || scanSavedNewPair(status, pipelineSnapshot);
    // Stored even without news, since `buildProgress` describes this snapshot.
    pipelineSnapshot = status;
    if (hasNews)
        refreshStatus(true, true);
}

void BrowserModel::refreshPeriodically()
{
    // Comes before the visibility check, so the day also advances in a hidden window.
    updateToday();
    // The fresh status is compared but not stored. If the window is hidden, the new pair therefore
    // still counts as news at a later check.
    if (isWindowVisible_ && scanSavedNewPair(pipelineStatus(), pipelineSnapshot))
        refreshStatus(true, true);
    else
        refreshQuietly();
}

void BrowserModel::refreshQuietly()
{
    if (!isActive)
        return;
    // Just the hidden case is noted for later. A refresh skipped because of a running load, a
    // build or another mode is dropped, and the next period tries again.
    if (!isWindowVisible_)
        missedRefresh_ = true;
    else if (readiness->state() != BrowseReadiness::State::building && mode->isList() && !isLoading)
        reload(true);
}

/// An item that is back in its place is on this Mac, and no longer at risk. The other lists wait for their next
/// refresh: a reload could move the selection away from the restore's result.
void BrowserModel::refreshAfterRestore()
{
    if (!isActive)
        return;
    loadLocations(); // for `hasRiskItems`
    loadSelectionHistory(true);
    if (mode->isFile())
        fullHistory.reloadHistory(mode->path);
    if (section->isRisk())
        reloadRisk(true);
}

void BrowserModel::setWindowVisible(bool isVisible)
{
    const bool wasVisible = std::exchange(isWindowVisible_, isVisible);
    // Only the change from hidden to visible goes on; a repeated call with the same value does
    // nothing.
    if (wasVisible || !isVisible || !isActive)
        return;
    // Both flags are cleared whichever branch follows, because a full refresh also covers a missed
    // quiet one. `missedReload_` stands first in its condition, so it is reset even while the
    // index is being built.
    const bool missedRefresh = std::exchange(missedRefresh_, false);
    if (std::exchange(missedReload_, false) || readiness->state() == BrowseReadiness::State::building)
        refreshStatus(true, true);
    else if (missedRefresh)
        refreshQuietly();
}

void BrowserModel::deactivate()
{
    isActive = false;
    fullHistory.cancelFullHistory();
    retryTimer_ = {};
    statusTimer_ = {};
    refreshTimer_ = {};
}

void BrowserModel::close()
{
    deactivate();
    // Closed before `versions` is released, because its context reads that member.
    versionReads.close();
    versions = nullptr;
}

BrowserKept BrowserModel::kept() const
{
    RestoreStates unseen = restores.restoreStates();
    // Results that the user has already seen are left out of what is kept.
    std::erase_if(unseen, [&](const auto& entry) { return !restores.unseenRestores().contains(entry.first); });
    return {section, selection, expandedByUser(), backupLimit, std::move(unseen)};
}

void BrowserModel::restoreKept(const BrowserKept& kept)
{
    // Marks the setters' calls as part of restoring until the last one is done. The section goes
    // first, because the selection is a row id of that section's page.
    isRestoringKept_ = true;
    setSection(kept.section);
    expanded = kept.expanded;
    setBackupLimit(kept.backupLimit);
    restores.restoreKept(kept.restoreResults);
    setSelection(kept.selection);
    isRestoringKept_ = false;
}

void BrowserModel::open(BrowserDestination destination)
{
    const BrowserSection target = BrowserSection::of(destination);
    // Has to be read before `showSection` changes the section. If Not Backed Up Yet is opened
    // while already shown, the explicit, non-quiet reload below fetches its content anew.
    const bool wasShown = *section == target;
    if (destination == BrowserDestination::notBackedUpYet)
        setSelection(std::nullopt);
    showSection(target);
    if (wasShown && destination == BrowserDestination::notBackedUpYet)
        reload(false);
}

} // namespace corvane
