/*
 * Keeps two separate histories: that of the selected item or search result, and that of the page
 * opened for one file. The first follows the selection through loadSelectionHistory, while the
 * page is entered through showFileHistory, from either openHistory or recordBackupRead. Each has
 * its own generation counter, raised when a load starts, so a late answer for an earlier subject
 * is ignored. A change of mode cancels the full-history reader and checks the selection's history
 * again.
 */
#include "Corvane/Browser/Model/BrowserModel.h"

#include "Corvane/Browser/Model/BackgroundLoad.h"

namespace corvane {

void BrowserModel::setMode(BrowserMode shown)
{
    if (!mode.set(std::move(shown)))
        return;
    fullHistory.cancelFullHistory();
    loadSelectionHistory(false);
}

void BrowserModel::loadSelectionHistory(bool force)
{
    OptionalText subject;
    if (!mode->inspectsSearchResult(query)) {
        if (*resolvedSelection)
            subject = (*resolvedSelection)->change.path;
    } else if (const SearchResult* result = selectedSearchResult()) {
        subject = result->path;
    }
    // An unchanged subject is not read again, even if its last load failed; only force gets past
    // this.
    if (!force && subject == historyPath_)
        return;

    // Raised before the return for an empty subject, so a load in flight cannot bring back the
    // history of the old one.
    const std::int64_t generation = ++historyGeneration_;
    selectionHistoryError = std::nullopt;
    historyPath_ = subject;
    if (!subject)
        return setSelectionHistory(std::nullopt);
    const auto isOfSubject = [&](const std::optional<FileHistory>& history) {
        return history && history->path == subject;
    };
    // Going from file A to B and back shows A at once: storing B's history moved A's to
    // previousHistory_. The load below still runs and replaces it with a fresh answer.
    if (!isOfSubject(selectionHistory) && isOfSubject(previousHistory_))
        setSelectionHistory(previousHistory_);

    startLoad(
        tasks_, "Browser: history", [source = source, subject] { return source->history(*subject); },
        [this, generation](LoadAnswer<FileHistory> answer) {
            if (generation != historyGeneration_)
                return;
            if (!answer.value)
                selectionHistoryError = answer.failure.messageUnlessIndexMissing();
            // After a failure this stores no history, and setSelectionHistory keeps the one shown
            // until now as the previous one.
            setSelectionHistory(std::move(answer.value));
        });
}

void BrowserModel::setSelectionHistory(std::optional<FileHistory> history)
{
    // A new answer for the same path does not count as a change of file, so it leaves
    // previousHistory_ alone.
    if (const auto& current = *selectionHistory; current && (!history || history->path != current->path))
        previousHistory_ = current;
    selectionHistory = std::move(history);
}

void BrowserModel::openHistory(std::string path)
{
    // The inspector's history lacks the reads of backups that were made in this window.
    const bool isReusable =
        *selectionHistory && (*selectionHistory)->path == path && fullHistory.backupReads(path).empty();
    showFileHistory(path, mode->isSearch() ? BrowserMode::Origin::search : BrowserMode::Origin::list,
        isReusable ? *selectionHistory : std::nullopt);
}

void BrowserModel::recordBackupRead(std::string path, const std::optional<BackupObservation>& read)
{
    showsFindInBackups = false;
    if (read) {
        // The read must be added before showFileHistory, which copies the reads for its load.
        // Saving runs on its own thread, so the page does not wait for it.
        fullHistory.addBackupRead(path, *read);
        BlockingWork::startThread(
            "Save backup read", platform::Quality::utility, [save = saveBackupReads, read] { save({*read}); });
    }
    showFileHistory(path, BrowserMode::Origin::lookup, std::nullopt);
}

void BrowserModel::showFileHistory(
    const std::string& path, BrowserMode::Origin origin, std::optional<FileHistory> known)
{
    selectedVersion = std::nullopt;
    fileHistory = std::move(known);
    fileHistoryError = std::nullopt;
    // Comes before the load, because the callback captures the mode set here as its page and the
    // change of mode cancels the full-history reader.
    setMode(BrowserMode::file(path, origin));

    const bool isLookup = origin == BrowserMode::Origin::lookup;
    const auto work = [source = source, path, isLookup, reads = fullHistory.backupReads(path),
                          readable = readableBackupDates] {
        return isLookup ? historyWithReads(*source, path, reads, readable) : source->history(path, reads);
    };
    // The mode alone would not do: leaving and reopening a page puts two loads of it in flight.
    startLoad(tasks_, "Browser: file history", work,
        [this, isLookup, page = *mode, generation = ++fileHistoryGeneration_](LoadAnswer<FileHistory> answer) {
            if (generation != fileHistoryGeneration_ || page != *mode)
                return;
            if (!answer.value) {
                // fileHistory is left as it is, so a history handed in as known stays available
                // beside the error.
                fileHistoryError = answer.failure.message();
                return;
            }
            fileHistory = std::move(answer.value);
            fullHistory.readFullHistory(isLookup ? FullHistoryReader::Mode::full : FullHistoryReader::Mode::freeOnly);
        });
}

/// The page shows the newest version until the user picks one. A restore's result stands below its version, so that one
/// stays selected when a newer one joins.
void BrowserModel::replaceFileHistory(FileHistory history)
{
    const auto newest = [this] {
        const std::optional<FileHistory>& shown = *fileHistory;
        return shown && !shown->versions.empty() ? std::optional(shown->versions.back().id()) : std::nullopt;
    };
    // Taken before the history is replaced. If versions 4 and 7 become 4, 7 and 9 while restore
    // states exist and nothing is picked, 7 is selected instead of the page moving on to 9.
    const std::optional<std::int64_t> before = newest();
    fileHistory = std::move(history);
    if (!*selectedVersion && !restores.restoreStates().empty() && newest() != before)
        selectedVersion = before;
}

void BrowserModel::leaveFileHistory()
{
    // Read first, since setMode below replaces the mode that holds the origin.
    const bool wasLookup = mode->from == BrowserMode::Origin::lookup;
    if (auto next = mode->leavingFileHistory(query))
        setMode(std::move(*next));
    if (wasLookup && *findInBackups)
        showsFindInBackups = true;
}

} // namespace corvane
