/*
 * Works out what the browser window shows about change tracking from the engine's live status and
 * from facts read in the store. `read` runs the blocking store read in the background through
 * `readStore`, which then calls `update` and, if needed, `checkMounts`; that updates again when
 * the set of mounted volumes has changed. Facts given in advance skip the background work. The
 * visibility setters decide how often the timers fire and whether a due read is put off.
 */
#include "Corvane/Shell/TrackingMonitor.h"

#include "Corvane/Browser/Text/BrowserText.h"
#include "CorvaneAppModel/GlanceScanMemory.h"
#include "Platform/Foundation/Files.h"
#include "Sources/Base/BlockingWork.h"
#include "Sources/Base/UILanguage.h"

namespace corvane {

using platform::Calendar;
using platform::Quality;
using platform::RepeatingTimer;
using platform::Task;
using platform::Time;

namespace {

/// Of the volumes that hold leftovers. Blocks.
std::set<std::string> mountedVolumesOf(
    const TrackingStore& store, const std::function<bool(const std::string&)>& isMounted)
{
    std::set<std::string> mounted;
    for (const BackupLeftovers::Result& result : store.leftovers) {
        // The folders are tested first, so volumes without leftovers cost no mount check.
        if (!result.folders.empty() && isMounted(result.volumeUUID))
            mounted.insert(result.volumeUUID);
    }
    return mounted;
}

/// Dates read as everywhere else in the browser window.
TrackingStatus::Phrases browserPhrases(Time now)
{
    const Calendar calendar = Calendar::current();
    const platform::Locale locale = UILanguage::currentLocale();
    const BrowserText wording{now, calendar, locale, platform::folders::home()};
    TrackingStatus::Phrases phrases = TrackingStatus::Phrases::standard(now, calendar, locale);
    // Each lambda holds its own copy of `wording`, since the phrases outlive this function.
    phrases.texts.dayAndTime = [wording](Time date) { return wording.dateInSentence(date); };
    phrases.texts.time = [wording](Time date) { return wording.time(date); };
    return phrases;
}

std::optional<BackupScannerStatus> scanOf(const std::optional<PipelineStatus>& engine)
{
    return engine ? engine->backupScan : std::nullopt;
}

} // namespace

// `scanMemory` is declared before `inputs_` and so is initialized first; in the other order it
// would be read from an object already moved from.
TrackingMonitor::TrackingMonitor(Inputs inputs)
    : scanMemory(inputs.scanMemory ? inputs.scanMemory : std::make_shared<GlanceScanMemory>()),
      inputs_(std::move(inputs))
{}

bool TrackingMonitor::isBackupVolumeMounted(const std::string& volumeUUID)
{
    return BackupLeftovers::mountedBackupVolume({volumeUUID}).has_value();
}

void TrackingMonitor::start()
{
    isRunning_ = true;
    read();
    readTimer_ = RepeatingTimer(isDetailVisible_ ? 3 : 60, 0, [this] {
        // While the window is hidden a due read is just noted; `setWindowVisible` makes up for it
        // with a single read, however many were missed.
        if (isWindowVisible_)
            read();
        else
            missedRead_ = true;
    });
    // Shows the engine's status at once, without waiting for the background read, and sets the
    // glance timer up again after a `stop`.
    if (isGlanceVisible_)
        update();
}

void TrackingMonitor::stop()
{
    isRunning_ = false;
    readTimer_ = {};
    glanceTimer_ = {};
    reader_.reset();
    mountedVolumes_.reset();
}

void TrackingMonitor::read()
{
    if (inputs_.fixedStore) {
        store_ = inputs_.fixedStore;
        mountedVolumes_ = mountedVolumesOf(*store_, inputs_.volumeMounted);
    }
    if (inputs_.fixedStore || !inputs_.storeURL)
        return update();
    // Cleared in `readStore` once the facts have arrived; until then further calls are dropped,
    // not queued.
    if (std::exchange(reading_, true))
        return;
    // Kept in `reader_` only while running. A read outside that time gets a reader that lives as
    // long as its task.
    const auto reader = reader_ ? reader_ : std::make_shared<TrackingStore::Reader>(*inputs_.storeURL);
    if (isRunning_)
        reader_ = reader;
    tasks_.start([this, reader] { return readStore(reader); });
}

Task<> TrackingMonitor::readStore(std::shared_ptr<TrackingStore::Reader> reader)
{
    const auto readFacts = [reader] { return reader->read(Time::now()); };
    store_ = co_await BlockingWork::run("Tracking status", Quality::utility, readFacts);
    reading_ = false;
    update();
    // `reading_` is already false here, so the next read may end while a slow mount check still
    // runs; the flag keeps a second check from starting beside it.
    if (store_ && !checkingMounts_)
        co_await checkMounts();
}

Task<> TrackingMonitor::checkMounts()
{
    checkingMounts_ = true;
    // Copies the facts and the function, so that the background thread doesn't touch members that
    // the main thread may change.
    const auto check = [store = *store_, isMounted = inputs_.volumeMounted] {
        return mountedVolumesOf(store, isMounted);
    };
    std::set<std::string> mounted = co_await BlockingWork::run("Backup volumes mounted", Quality::utility, check);
    checkingMounts_ = false;
    // An absent set differs from an empty one, so the first check publishes even if nothing is
    // mounted.
    if (mountedVolumes_ != mounted) {
        mountedVolumes_ = std::move(mounted);
        update();
    }
}

void TrackingMonitor::update()
{
    const TrackingStatus::Phrases phrases = browserPhrases(now());
    const std::optional<PipelineStatus> engine = inputs_.pipeline();
    const std::optional<BackupScannerStatus> scan = scanOf(engine);
    // Comes before `wasStarted` and `flags` below, so that both answer without scans that have
    // finished.
    scanMemory->forgetFinished(scan);
    const std::optional<TrackingStatus::StoreProblem> problem = inputs_.storeProblem();

    status = TrackingStatus::make(
        {engine, problem, store_ ? &*store_ : nullptr, inputs_.scopes, scanMemory->wasStarted(scan)}, phrases);
    glanceScan = GlanceScanOffer::make(scan, scanMemory->flags(), phrases.texts.dayAndTime, phrases.texts.locale);
    // Has to follow the assignment of `glanceScan`, which it reads.
    updateGlanceWatch();

    oldestMoves = store_ ? store_->oldestMoves : std::vector<BackupSpan::Move>();
    const auto isMounted = [this](const std::string& volumeUUID) { return mountedVolumes_->contains(volumeUUID); };
    // Until a mount check has ended there are no reports, rather than reports that take every
    // volume for unmounted. The same condition guards the dereference in `isMounted`.
    leftovers = store_ && mountedVolumes_ ? BackupLeftovers::reports(store_->leftovers, isMounted, phrases.calendar)
                                          : std::vector<BackupLeftovers::Report>();
}

void TrackingMonitor::updateGlanceWatch()
{
    const auto hasScanToFollow = [this] {
        const std::optional<BackupScannerStatus> scan = scanOf(inputs_.pipeline());
        return glanceScan.get() || (scan && scan->manual.state);
    };
    // The scan is asked about last, so the engine isn't queried while a flag already rules the
    // timer out.
    if (!isRunning_ || !isGlanceVisible_ || !isWindowVisible_ || !hasScanToFollow())
        glanceTimer_ = {};
    else if (!glanceTimer_)
        glanceTimer_ = RepeatingTimer(2, 0, [this] { update(); });
}

void TrackingMonitor::setWindowVisible(bool isVisible)
{
    const bool wasVisible = std::exchange(isWindowVisible_, isVisible);
    updateGlanceWatch();
    // `missedRead_` is cleared only while running; a stopped monitor leaves it set.
    if (isVisible && !wasVisible && isRunning_ && std::exchange(missedRead_, false))
        read();
}

void TrackingMonitor::setGlanceVisible(bool isVisible)
{
    if (std::exchange(isGlanceVisible_, isVisible) == isVisible)
        return;
    // `update` looks after the glance timer itself; on hiding, the timer alone needs attention.
    if (isVisible)
        update();
    else
        updateGlanceWatch();
}

void TrackingMonitor::setDetailVisible(bool isVisible)
{
    // Starting anew reads at once and changes the interval, from 60 s to 3 s or back.
    if (std::exchange(isDetailVisible_, isVisible) != isVisible && isRunning_)
        start();
}

void TrackingMonitor::perform(TrackingStatus::Action::Kind kind)
{
    // Noted before `update`, so that the new status already counts the scan as started. The engine
    // is asked again because its status may have changed with the action.
    if (inputs_.perform(kind))
        scanMemory->noteStarted(scanOf(inputs_.pipeline()));
    update();
}

std::optional<BackupSpan::Jump> TrackingMonitor::oldestJump(const std::optional<std::string>& destinationID) const
{
    return destinationID ? BackupSpan::latestJump(*oldestMoves, destinationID, now()) : std::nullopt;
}

std::optional<BackupSpan::Move> TrackingMonitor::oldestMove(const std::optional<std::string>& destinationID) const
{
    return destinationID ? BackupSpan::movedWhileAway(*oldestMoves, destinationID, now()) : std::nullopt;
}

} // namespace corvane
