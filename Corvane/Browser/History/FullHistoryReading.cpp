/*
 * Runs a cancellable read of one item's backups and turns its reports into a progress state and a
 * reloaded history. A read's job goes through a process-wide serial queue, and what it reports is
 * sent back as actions that touch the members. Progress and outcome count only while their read is
 * current and its path is shown. Batches of reads are kept whichever read made them, by path and
 * backup key, and a coalesced reload folds them into the history with blocking work off the main
 * thread.
 */
#include "Corvane/Browser/History/FullHistoryReading.h"

#include "Platform/Language/Settings.h"
#include "Platform/Threads/SerialQueue.h"
#include "Platform/Threads/ThreadShortage.h"
#include "Sources/Backups/Disks/LiveFileSystem.h"
#include "Sources/Base/BlockingWork.h"
#include "Sources/Browse/ChangeBrowsing.h"
#include "Sources/Browse/Visibility/ContentKind.h"
#include "Sources/Index/Store/ChangeIndexErrors.h"

#include <chrono>
#include <thread>
#include <utility>

namespace corvane {

using platform::Quality;

namespace {

/// One for the process, so that a new read begins only when the cancelled one has let go of the backup disk.
platform::SerialQueue& fullHistoryQueue()
{
    // Allocated and never deleted, so a job still running while the process exits doesn't meet a
    // destroyed queue.
    static auto& queue = *new platform::SerialQueue(
        platform::Settings::shared().bundleIdentifier + ".full-history", Quality::userInitiated);
    return queue;
}

/// The next read waits behind a sleeping one, so the sleep ends early when its read is cancelled.
void sleepUnlessCancelled(double seconds, const CancelFlag& flag)
{
    using Clock = std::chrono::steady_clock;
    const auto end = Clock::now() + std::chrono::duration<double>(seconds);
    // Polls the flag every 50 ms, so a cancelled read holds up the next one by about that long. A
    // duration of zero or less returns at once.
    while (!flag.isCancelled() && Clock::now() < end)
        std::this_thread::sleep_for(std::chrono::milliseconds(50));
}

/// Nothing for a read that leaves nothing to say.
std::optional<FullHistoryState> stateAfter(const FullHistoryReader::Outcome& outcome)
{
    using Outcome = FullHistoryReader::Outcome::Kind;
    using State = FullHistoryState::Kind;
    const std::string text = outcome.text.value_or("");
    switch (outcome.kind) {
    case Outcome::finished:
    case Outcome::cancelled: break;
    case Outcome::paused: return FullHistoryState{.kind = State::paused, .count = outcome.count};
    case Outcome::unreadable: return FullHistoryState{.kind = State::unreadable, .count = outcome.count};
    case Outcome::failed: return FullHistoryState{.kind = State::failed, .text = text};
    case Outcome::otherDiskNotConnected:
        // Without a name there is no disk to point to, so the case falls through to the general
        // state.
        if (!text.empty())
            return FullHistoryState{.kind = State::otherDiskNotConnected, .text = text, .isNetwork = outcome.isNetwork};
        [[fallthrough]];
    case Outcome::diskNotConnected: return FullHistoryState{.kind = State::diskNotConnected};
    case Outcome::noFullDiskAccess: return FullHistoryState{.kind = State::noFullDiskAccess};
    case Outcome::notComparable: return FullHistoryState{.kind = State::notComparable};
    }
    return std::nullopt;
}

} // namespace

bool canLoadFullHistory(const FileHistory& history)
{
    // Only a folder whose content kind is also `folder` is ruled out; a folder of another kind can
    // still be read.
    const bool isPlainFolder = history.isFolder && contentKind(history.path, true) == ContentKind::folder;
    return !isPlainFolder && !history.hasUncomparableRead() && !history.unreadBackups().empty();
}

FileHistory historyWithReads(ChangeBrowsing& source, const std::string& path,
    const std::vector<BackupObservation>& reads,
    const std::function<std::vector<platform::Time>()>& readableBackupDates)
{
    try {
        return source.history(path, reads);
    } catch (const ChangeIndexReadOnlyError& error) {
        // Only a read-only index whose schema isn't newer leads to the fallback below. With a
        // newer schema the same exception goes on to the caller.
        if (!error.notNewerSchema())
            throw;
    }
    FileHistory history = FileHistory::fromBackupReads(path, readableBackupDates(), reads);
    history.onThisMac = LiveFileSystem().lookup(path);
    // Without a stat for the item on this Mac, `isFolder` stays as `fromBackupReads` left it.
    if (const std::optional<FileStat>& stat = history.onThisMac.stat())
        history.isFolder = stat->state == ItemState::directory;
    return history;
}

FullHistoryReading::~FullHistoryReading()
{
    // The queued job may outlive this object. It holds a copy of the flag, which is how it learns
    // to stop.
    if (current_)
        current_->flag.cancel();
}

void FullHistoryReading::readFullHistory(FullHistoryReader::Mode mode)
{
    const Services services = context_.services();
    const FileHistory* const history = context_.fileHistory();
    // All of this is checked before anything is cancelled, so a call that can't start a read
    // leaves the running one and its state alone. The loaded history can belong to another path
    // than the page, hence the comparison.
    if (!services.backupStats || !history || context_.shownPath() != history->path || !canLoadFullHistory(*history))
        return;

    // Has to come before `current_` is replaced: the old flag would be lost otherwise, and the new
    // job would wait on the serial queue behind a read that nobody stops.
    cancelFullHistory();
    const Read read{++readsStarted_, history->path, mode == FullHistoryReader::Mode::full};
    current_ = read;
    // Set before the job gets its turn on the queue, so the page shows progress at once: with 12
    // unread backups it starts at 0 of 12.
    if (read.isFull)
        state_ = PathState{read.path, {.total = std::ssize(history->unreadBackups())}};

    const FullHistoryReader reader({services.backupStats, services.isBackupRunning, platform::Time::now,
        [flag = read.flag](double seconds) { sleepUnlessCancelled(seconds, flag); }});
    // The history is copied, since the pointer is the context's and a reload may replace what it
    // points to while the job runs.
    const platform::Action job = [this, reader, read, mode, item = *history, reports = callbacks(read, services),
                                     send = reports_.sender()] {
        // The capture's initializer does the whole read, here on the queue. Only the call of
        // `finish` with the result is sent.
        send([this, read, outcome = reader.read(item, mode, reports)] { finish(read, outcome); });
    };
    platform::startWhenPossible([job] { fullHistoryQueue().post(job); });
}

/// They run on the queue, where `this` may be gone: only the actions that they send use it.
FullHistoryReader::Callbacks FullHistoryReading::callbacks(const Read& read, const Services& services)
{
    const platform::OwnedActions::Sender send = reports_.sender();
    return {
        .isCancelled = [flag = read.flag] { return flag.isCancelled(); },
        .progress =
            [this, send, read](const FullHistoryReader::Progress& progress) {
                if (read.isFull)
                    send([this, read, progress] { applyProgress(read, progress); });
            },
        .record =
            [this, send, path = read.path, save = services.saveBackupReads](
                const std::vector<BackupObservation>& batch) {
                // Saving ends before the batch is sent, so the reload that the batch sets off
                // starts after it.
                save(batch);
                send([this, path, batch] { applyReads(path, batch); });
            },
    };
}

void FullHistoryReading::cancelFullHistory()
{
    // Emptying `current_` makes `isCurrent` reject reports that are already on their way. The
    // state is cleared even when no read runs, which removes what a paused or failed one left.
    if (const std::optional<Read> read = std::exchange(current_, std::nullopt))
        read->flag.cancel();
    state_ = std::nullopt;
}

std::optional<FullHistoryState> FullHistoryReading::fullHistoryState() const
{
    const std::optional<PathState>& shown = state_;
    return shown && context_.shownPath() == shown->path ? std::optional(shown->state) : std::nullopt;
}

std::vector<BackupObservation> FullHistoryReading::backupReads(const std::string& path) const
{
    std::vector<BackupObservation> reads;
    // `find` adds no entry for a path without reads. The inner map is sorted, so the reads come
    // out in ascending order of backup key.
    if (const auto found = backupReads_.find(path); found != backupReads_.end()) {
        for (const auto& [key, read] : found->second)
            reads.push_back(read);
    }
    return reads;
}

void FullHistoryReading::addBackupRead(const std::string& path, const BackupObservation& read)
{
    backupReads_[path].insert_or_assign(read.backupKey, read);
}

bool FullHistoryReading::isCurrent(const Read& read) const
{
    // The path alone isn't enough: when read 3 of a file is replaced by read 4 of the same file, a
    // late report of read 3 matches the path but not the number.
    return current_ && current_->number == read.number && context_.shownPath() == read.path;
}

void FullHistoryReading::applyProgress(const Read& read, const FullHistoryReader::Progress& progress)
{
    if (!isCurrent(read))
        return;
    if (progress.isWaitingForBackup())
        state_ = PathState{read.path, {.kind = FullHistoryState::Kind::waitingForBackup}};
    else
        state_ =
            PathState{read.path, {.settled = progress.settled, .total = progress.total, .backup = progress.backup}};
}

/// What a backup holds stays true, so the reads of a cancelled or replaced read count too.
void FullHistoryReading::applyReads(const std::string& path, const std::vector<BackupObservation>& batch)
{
    // The whole batch is stored first, so it asks for one reload and not one for each backup.
    for (const BackupObservation& read : batch)
        addBackupRead(path, read);
    reloadHistory(path);
}

void FullHistoryReading::reloadHistory(const std::string& path)
{
    // The page is checked first, so that no load is requested for which no task would start. When
    // `request` returns false, the task that is already running takes the path up.
    if (context_.shownPath() == path && reloads_.request(path))
        tasks_.start([this, path] { return reloadHistoryWithReads(path); });
}

void FullHistoryReading::finish(const Read& read, const FullHistoryReader::Outcome& outcome)
{
    if (!isCurrent(read))
        return;
    // From here on, late progress of this read is stale and can't overwrite the final state.
    current_.reset();
    const std::optional<FullHistoryState> state = read.isFull ? stateAfter(outcome) : std::nullopt;
    state_ = state ? std::optional(PathState{read.path, *state}) : std::nullopt;
}

platform::Task<> FullHistoryReading::reloadHistoryWithReads(std::string first)
{
    // `first` is taken by value because the coroutine outlives the caller's string once it
    // suspends.
    for (std::optional<std::string> next = first; next; next = reloads_.finish()) {
        const std::string path = *next;
        // Built anew in each round, so reads that arrived during the previous load are included.
        // The job works on copies and never touches `this`.
        const auto load = [services = context_.services(), path, reads = backupReads(path)] {
            return historyWithReads(*services.source, path, reads, services.readableBackupDates);
        };
        try {
            FileHistory history = co_await BlockingWork::run("File history", Quality::userInitiated, load);
            // The page may have moved to another item during the wait.
            if (context_.shownPath() == path)
                context_.setFileHistory(std::move(history));
        } catch (const std::exception&) {
            // The history that is shown stays. The reads are kept for the next load.
        }
    }
}

} // namespace corvane
