/*
 * Takes each requested version from a check through a read to a copy or an error, with one state
 * per key. The check looks up the source on a worker thread; a cached copy is ready at once, and
 * otherwise a decision starts a read, waits for a click or reports the version unavailable.
 * Coroutines bring the results back, and because the state may have changed during a wait, the
 * lookup and the copy test look at it again. State changes go through `setState`, which also
 * recomputes the copies in use from the keys on screen and the Quick Look items.
 */
#include "Corvane/Browser/Compare/VersionReads.h"

#include "Corvane/Browser/Compare/VersionReadErrorText.h"
#include "Corvane/Browser/History/QuickLookController.h"
#include "Corvane/Browser/Text/BrowserText.h"
#include "Platform/Foundation/Files.h"
#include "Sources/Base/BlockingWork.h"
#include "Sources/Versions/AutomaticPreview.h"
#include "Sources/Versions/VersionProviding.h"

#include <algorithm>
#include <utility>

namespace corvane {

using platform::Quality;

namespace {

// False where the cause lies in the file or the backup itself, so that another try would end the
// same way.
bool canRetry(ReadError::Kind kind)
{
    using Kind = ReadError::Kind;
    return kind != Kind::tooLarge && kind != Kind::backupNotOnDestination && kind != Kind::fileNotInBackup &&
           kind != Kind::isFolder && kind != Kind::onlyInCloud;
}

struct FoundVersion {
    VersionInfo info;
    std::optional<std::string> cachedCopy;
};

/// Blocks.
FoundVersion findVersion(VersionProviding& versions, const VersionKey& key)
{
    FoundVersion found;
    found.info.source = versions.source(key.backup, key.isFolder);
    // A snapshot date that is only approximate is left out.
    if (const std::optional<SnapshotDate> snapshot = versions.snapshotDate(key.backup); snapshot && snapshot->isExact)
        found.info.exactSnapshotDate = snapshot->date;
    found.cachedCopy = versions.cachedCopy(key.path, key.backup.id);
    return found;
}

} // namespace

VersionReads::VersionReads(Context context, QuickLookController& quickLook)
    : context_(std::move(context)), quickLook_(quickLook)
{
    quickLook_.itemsChanged = [this] { reportCopiesInUse(); };
}

VersionReads::~VersionReads()
{
    // The controller outlives this object, and its callback holds a bare `this`.
    quickLook_.itemsChanged = nullptr;
    for (const auto& [key, run] : automaticReads_)
        run.flag.cancel();
}

const VersionState* VersionReads::state(const VersionKey& key) const
{
    const auto found = states_->find(key);
    return found == states_->end() ? nullptr : &found->second;
}

const VersionInfo* VersionReads::info(const VersionKey& key) const
{
    const auto found = info_->find(key);
    return found == info_->end() ? nullptr : &found->second;
}

// MARK: Checking

void VersionReads::checkVersion(const VersionKey& key, const Request& request)
{
    // Comes first, since the lookup takes its request from here later, and a repeated check has to
    // update it even where the state stays.
    remember(key, request);
    if (const auto* const ready = stateAs<VersionReady>(key))
        tasks_.start([this, key, url = ready->url] { return verifyCopy(key, url); });
    // A wait without a size ends once the request allows the backup disk. One with a size stays,
    // as that permission makes the file no smaller.
    const auto* const waiting = stateAs<VersionNeedsClick>(key);
    if (waiting && !waiting->size && request.readsBackupDiskAtOnce)
        setState(key, std::nullopt);

    const std::shared_ptr<VersionProviding> versions = context_.versions();
    if (!versions || state(key))
        return;
    // Set before the task starts, so that a second view asking for the key finds a state and
    // starts nothing.
    setState(key, VersionChecking{});
    tasks_.start([this, versions, key] { return lookUp(versions, key); });
}

void VersionReads::retryRead(const VersionKey& key, const Request& request)
{
    if (!stateAs<VersionFailed>(key))
        return;
    // Without this the failed state would make `checkVersion` return early.
    forget(key);
    checkVersion(key, request);
}

/// The cache may have removed a copy while no view showed it.
platform::Task<> VersionReads::verifyCopy(VersionKey key, std::string url)
{
    const auto exists = [url] { return platform::files::exists(url); };
    const bool isThere = co_await BlockingWork::run("Version source", Quality::userInitiated, exists);
    // During the wait the key may have been forgotten or given another copy; only the state with
    // the tested URL is dropped.
    if (const auto* const ready = stateAs<VersionReady>(key); !isThere && ready && ready->url == url) {
        forget(key);
        checkVersion(key, lastRequest(key));
    }
}

platform::Task<> VersionReads::lookUp(std::shared_ptr<VersionProviding> versions, VersionKey key)
{
    const auto find = [versions, key] { return findVersion(*versions, key); };
    const FoundVersion found = co_await BlockingWork::run("Version source", Quality::userInitiated, find);
    // Stored before the state changes, because `readOnClick` refuses a key without info.
    info_.edit([&](auto& known) { known.insert_or_assign(key, found.info); });
    // A key forgotten during the lookup must not come back with its result.
    if (!stateAs<VersionChecking>(key))
        co_return;
    if (found.cachedCopy)
        setState(key, VersionReady{*found.cachedCopy});
    else
        readOrWaitForClick(key, found.info.source);
}

void VersionReads::readOrWaitForClick(const VersionKey& key, const VersionSource& source)
{
    // The latest request counts, which may have come from another view during the lookup.
    const Request request = lastRequest(key);
    const AutomaticPreview preview = AutomaticPreview::decide(
        source, request.readsBackupDiskAtOnce, request.size, VersionReader::largestAutomaticSize);
    switch (preview.kind) {
    case AutomaticPreview::Kind::read: startRead(key, source, &preview); break;
    case AutomaticPreview::Kind::waitForClick: setState(key, VersionNeedsClick{preview.size}); break;
    case AutomaticPreview::Kind::unavailable: setState(key, VersionUnavailable{preview.whyNot.value()}); break;
    }
}

void VersionReads::remember(const VersionKey& key, const Request& request)
{
    // Removing and appending keeps one entry per key, with the longest unchecked at the front.
    std::erase_if(checks_, [&](const Check& check) { return check.key == key; });
    checks_.push_back({key, request});
    auto oldest = checks_.begin();
    // Each round passes one entry, dropped or skipped, so the loop ends even if all are being
    // read. With 302 entries and the oldest being read, the first round skips it and the second
    // drops the next, leaving 301.
    for (std::size_t count = checks_.size(); count > versionsRemembered; --count) {
        if (stateAs<VersionBeingRead>(oldest->key)) {
            ++oldest;
            continue;
        }
        // The key is a reference into the entry, which may therefore be erased only at the end.
        forget(oldest->key);
        clicked_.edit([&](auto& clicked) { clicked.erase(oldest->key); });
        oldest = checks_.erase(oldest);
    }
}

VersionReads::Request VersionReads::lastRequest(const VersionKey& key) const
{
    const auto found = std::ranges::find(checks_, key, &Check::key);
    // A key no longer remembered gets the cautious default: no unasked read from the backup disk,
    // size unknown.
    return found == checks_.end() ? Request{} : found->request;
}

void VersionReads::forget(const VersionKey& key)
{
    // The click mark and the note of a lost snapshot stay, so a retry doesn't reset them.
    info_.edit([&](auto& known) { known.erase(key); });
    setState(key, std::nullopt);
}

void VersionReads::setState(const VersionKey& key, std::optional<VersionState> state)
{
    states_.edit([&](auto& states) {
        if (state)
            states.insert_or_assign(key, std::move(*state));
        else
            states.erase(key);
    });
    reportCopiesInUse();
}

// MARK: Reading

void VersionReads::readOnClick(const VersionKey& key)
{
    // A version that is being checked or read, is ready or is unavailable ignores the click.
    const bool mayStart = !state(key) || stateAs<VersionNeedsClick>(key) || stateAs<VersionFailed>(key);
    if (!mayStart || !info(key) || !context_.versions())
        return;
    clicked_.edit([&](auto& clicked) { clicked.insert(key); });
    startRead(key, info(key)->source, nullptr);
}

void VersionReads::startRead(const VersionKey& key, const VersionSource& source, const AutomaticPreview* automatic)
{
    const std::shared_ptr<VersionProviding> versions = context_.versions();
    if (!versions) { // the window closed during the check
        setState(key, std::nullopt);
        return;
    }
    const bool fromBackupDisk = source.kind == VersionSource::Kind::backup;
    VersionReader::Request request;
    request.path = key.path;
    request.backupKey = key.backup.id;
    request.source = source;
    // A click has no decision behind it, so it sets no size limit here; an automatic read takes
    // both values from its decision.
    request.userClicked = !automatic || automatic->userClicked;
    if (automatic)
        request.sizeLimit = automatic->sizeLimit;

    const Run run{++readsStarted_, {}};
    // Only automatic reads are registered for cancelling, which is why a clicked one survives its
    // view.
    if (automatic)
        automaticReads_.insert_or_assign(key, run);
    setState(key, VersionBeingRead{std::nullopt, fromBackupDisk});
    tasks_.start([this, versions, key, request, run] { return read(versions, key, request, run); });
}

platform::Task<> VersionReads::read(
    std::shared_ptr<VersionProviding> versions, VersionKey key, VersionReader::Request request, Run run)
{
    const auto report = [this, key, send = reports_.sender()](VersionReader::Stage stage) {
        send([this, key, stage] {
            // A stage that arrives after the read has ended is dropped, or it would overwrite the
            // result.
            if (const auto* const reading = stateAs<VersionBeingRead>(key))
                setState(key, VersionBeingRead{stage, reading->fromBackupDisk});
        });
    };
    const auto copy = [versions, request, report, flag = run.flag] {
        const auto isCancelled = [&] { return flag.isCancelled(); };
        return versions->read(request, isCancelled, report);
    };

    std::string url;
    std::optional<ReadError> failure;
    try {
        url = co_await BlockingWork::run("Version read", Quality::userInitiated, copy);
    } catch (const ReadError& error) {
        failure = error;
    } catch (const std::exception& error) {
        failure = ReadError::failed(error.what());
    }
    // The number keeps a finishing run from removing the entry of a later run for the same key.
    if (const auto own = automaticReads_.find(key); own != automaticReads_.end() && own->second.number == run.number)
        automaticReads_.erase(own);
    if (failure)
        applyFailure(key, *failure, run.flag.isCancelled());
    else
        setState(key, VersionReady{url});
}

void VersionReads::applyFailure(const VersionKey& key, const ReadError& error, bool wasCancelled)
{
    using Kind = ReadError::Kind;
    const bool isShown = onScreen_.contains(key);
    // The order of the tests matters: `insert` runs only for a lost snapshot and succeeds once per
    // key. A second loss falls through to the failed state instead of checking forever.
    if (error.kind() == Kind::needsClick) {
        setState(key, VersionNeedsClick{error.size()});
    } else if (error.kind() == Kind::snapshotGone && snapshotGone_.insert(key).second) {
        // Also drops the info that names the lost snapshot as source, so the new check looks for
        // another.
        forget(key);
        checkVersion(key, {}); // what now has to come from the backup disk waits for a click
    } else if (error.kind() == Kind::cancelled && (wasCancelled || !isShown)) {
        setState(key, std::nullopt);
        // A view that appeared between the cancellation and now found the key being read, and started nothing.
        if (isShown)
            checkVersion(key, lastRequest(key));
    } else {
        // This includes a shown version that the reader gave up by itself: checking it again would never end.
        setState(key, VersionFailed{versionReadErrorText(error, key.backup, context_.text()), canRetry(error.kind())});
    }
}

// MARK: Copies in use

void VersionReads::setOnScreen(const std::vector<VersionKey>& keys, bool isOnScreen)
{
    for (const VersionKey& key : keys) {
        // A new key starts at 0. Two views make it 2; the first to leave brings 1 and changes
        // nothing more, the second brings 0 and cancels. A release after `close` gives -1 and is
        // erased as well.
        if ((onScreen_[key] += isOnScreen ? 1 : -1) > 0)
            continue;
        onScreen_.erase(key);
        // Only raises the flag; the state stays "being read" until the reader stops and
        // `applyFailure` clears it.
        if (const auto automatic = automaticReads_.extract(key))
            automatic.mapped().flag.cancel();
    }
    reportCopiesInUse();
}

void VersionReads::reportCopiesInUse()
{
    std::set<std::string> inUse;
    for (const auto& [key, views] : onScreen_) {
        if (const auto* const ready = stateAs<VersionReady>(key))
            inUse.insert(ready->url);
    }
    for (const QuickLookItem& item : quickLook_.items())
        inUse.insert(item.url);
    // This runs on every state change, so the provider hears only of sets that differ.
    if (inUse == copiesReported_)
        return;
    copiesReported_ = std::move(inUse);
    if (const std::shared_ptr<VersionProviding> versions = context_.versions())
        versions->releaseCopies(copiesReported_);
}

void VersionReads::close()
{
    for (const auto& [key, run] : std::exchange(automaticReads_, {}))
        run.flag.cancel();
    // Views and Quick Look items go before the report, so that it finds no copy in use; the
    // provider must still be there to receive it.
    onScreen_.clear();
    quickLook_.detach();
    reportCopiesInUse();
}

} // namespace corvane
