#include "Corvane/Browser/History/Restores.h"

#include "Corvane/Browser/History/RestoreErrorText.h"
#include "Corvane/Browser/Text/BrowserText.h"
#include "Platform/Foundation/Files.h"
#include "Platform/Foundation/Log.h"
#include "Platform/Foundation/Paths.h"
#include "Platform/Interface/Desktop/Dialogs.h"
#include "Platform/Interface/Desktop/Window.h"
#include "Sources/Base/BlockingWork.h"
#include "Sources/Base/BoundedWork.h"
#include "Sources/Base/Locked.h"
#include "Sources/Base/UILanguage.h"
#include "Sources/Versions/RestoreNaming.h"
#include "Sources/Versions/VersionProviding.h"

#include <algorithm>
#include <utility>

namespace corvane {

using platform::Private;
using platform::Quality;
namespace paths = platform::paths;

namespace {

const platform::Log& restoreLog()
{
    static const platform::Log log("restore");
    return log;
}

/// The part of an error that the log may show: its description can name the user's files.
std::string_view restoreErrorCase(const std::exception& error)
{
    const auto* const known = dynamic_cast<const RestoreError*>(&error);
    return known ? caseName(known->kind()) : "unexpected";
}

bool isCancellation(const std::exception& error)
{
    const auto* const known = dynamic_cast<const RestoreError*>(&error);
    return known && known->kind() == RestoreError::Kind::cancelled;
}

struct RestorePlace {
    std::string folder;
    std::string name;
};

/// The item's own folder and a name that is free there. The Desktop takes the place of a folder that is gone or that
/// doesn't answer, as on a dead network mount. Blocks.
RestorePlace proposedPlace(const RestoreChoice& choice, const platform::Calendar& calendar)
{
    constexpr double timeLimit = 3; // seconds
    const auto placeIn = [name = paths::lastComponent(choice.path), date = choice.backup.date, calendar](
                             const std::string& folder) {
        return RestorePlace{folder, RestoreNaming::firstFreeName(name, folder, date, calendar)};
    };
    BoundedWork<std::string, std::optional<RestorePlace>> lookUp("Restore place", [placeIn](const std::string& folder) {
        return platform::files::isFolder(folder) ? std::optional(placeIn(folder)) : std::nullopt;
    });
    const std::optional<RestorePlace> own = lookUp.run(paths::parent(choice.path), timeLimit).value_or(std::nullopt);
    return own ? *own : placeIn(platform::folders::desktop());
}

platform::ui::SaveDialog restoreDialog(const RestoreChoice& choice, const RestorePlace& place, const BrowserText& text)
{
    return {
        // tr: Title of the save panel that asks where to restore. %@: the file's name.
        .title = UILanguage::localized({"Restore “%@”", paths::lastComponent(choice.path)}),
        // tr: Message of the restore save panel. %@: the backup's date in-sentence form (“today, 14:10”).
        .message = UILanguage::localized({"Restore the version from the backup from %@. Nothing is replaced: a name "
                                          "already in use gets “(restored …)”.",
            text.dateInSentence(choice.backup.date)}),
        // tr: Default button of the restore save panel.
        .prompt = UILanguage::localized("Restore"),
        // tr: Label of the name field in the restore save panel.
        .nameLabel = UILanguage::localized("Restore As:"),
        .folder = place.folder,
        .name = place.name,
    };
}

} // namespace

void Restores::loadRestoreSources(const std::vector<RestoreChoice>& choices)
{
    const std::shared_ptr<VersionProviding> versions = context_.versions();
    if (!versions)
        return;
    for (const RestoreChoice& choice : choices) {
        const VersionKey key = versionKey(choice);
        if (sourcesPending_.insert(key).second)
            tasks_.start([this, versions, key] { return loadSource(versions, key); });
    }
}

platform::Task<> Restores::loadSource(std::shared_ptr<VersionProviding> versions, VersionKey key)
{
    // Asked as for a file: a folder has no source for a preview, but it can be restored.
    const auto lookUp = [versions, backup = key.backup] { return versions->source(backup, false); };
    const VersionSource source = co_await BlockingWork::run("Restore source", Quality::userInitiated, lookUp);
    sourcesPending_.erase(key);
    if (const auto known = sources_->find(key); known == sources_->end() || known->second != source)
        sources_.edit([&](auto& sources) { sources.insert_or_assign(key, source); });
}

bool Restores::isThinned(const RestoreChoice& choice) const
{
    const auto found = sources_->find(versionKey(choice));
    return found != sources_->end() && found->second.whyNot == VersionSource::Unavailable::thinned;
}

bool Restores::readsBackupDisk(const VersionKey& key) const
{
    const auto found = sources_->find(key);
    return found != sources_->end() && found->second.kind == VersionSource::Kind::backup;
}

void Restores::askWhereToRestore(const RestoreChoice& choice)
{
    if (isThinned(choice) || isRestoring())
        return;
    question_.cancel(); // a second click before the dialog is up brings no second dialog
    question_ = tasks_.start([this, choice] { return showSaveDialog(choice); });
}

platform::Task<> Restores::showSaveDialog(RestoreChoice choice)
{
    const BrowserText text = context_.text();
    const auto lookUp = [choice, calendar = text.calendar] { return proposedPlace(choice, calendar); };
    const RestorePlace place = co_await BlockingWork::run("Restore place", Quality::userInitiated, lookUp);
    if (platform::isTaskCancelled() || !context_.isActive())
        co_return;
    platform::ui::showSaveDialog(restoreDialog(choice, place, text), platform::ui::Window::key(),
        [this, choice, send = reports_.sender()](const std::optional<std::string>& path) {
            if (path)
                send([this, choice, path] { startRestore(choice, paths::parent(*path), paths::lastComponent(*path)); });
        });
}

void Restores::startRestore(const RestoreChoice& choice, const std::string& folder, const std::string& name)
{
    const VersionKey key = versionKey(choice);
    const Job job{context_.versions(), choice, folder, name};
    if (!job.versions) {
        // tr: Restore error in the window's sample-data mode.
        setState(key, RestoreFailed{UILanguage::localized("Sample data can’t be restored.")});
        return;
    }
    // A save dialog that doesn't block the window can be answered after another restore has started.
    if (isRestoring()) {
        if (!flags_.contains(key))
            setState(key, RestoreFailed{anotherRestoreText()});
        return;
    }
    flags_.insert_or_assign(key, job.flag);
    setState(key, RestoreRunning{});
    restoreLog().info("restore ", Private{choice.path}, " from backup ", choice.backup.id, " to ", Private{folder});
    // Not one of `tasks_`: this task keeps their owner alive.
    platform::start([this, job, owner = context_.owner()] { return run(job); });
}

platform::Task<> Restores::run(Job job)
{
    const VersionKey key = versionKey(job.choice);
    const BrowserText text = context_.text();
    const auto copy = [job, progress = stageReporter(key)] {
        return job.versions->restore(
            job.choice.path, job.choice.backup, job.folder, job.name, [&] { return job.flag.isCancelled(); }, progress);
    };
    try {
        const Restorer::Result result = co_await BlockingWork::run("Restore", Quality::userInitiated, copy);
        restoreLog().info("restored ", result.bytes, " bytes", result.renamed ? " under another name" : "");
        finishRestore(key, RestoreDone{result.url, result.renamed, job.name, result.skippedOnlyInCloud});
    } catch (const std::exception& error) {
        if (isCancellation(error)) {
            restoreLog().info("restore cancelled");
            finishRestore(key, std::nullopt);
        } else {
            restoreLog().error("restore failed: ", restoreErrorCase(error), ": ", Private{error.what()});
            finishRestore(key, RestoreFailed{restoreErrorText(error, job.choice.backup, text)});
        }
    }
}

/// For the restore's thread. Reports that come faster than the main loop takes them are merged into the latest.
std::function<void(const Restorer::Stage&)> Restores::stageReporter(const VersionKey& key)
{
    using Stage = std::optional<Restorer::Stage>;
    const auto latest = std::make_shared<Locked<Stage>>();
    const auto exchange = [latest](const Stage& stage) {
        return latest->with([&](Stage& waiting) { return std::exchange(waiting, stage); });
    };
    const auto apply = [this, key, exchange] {
        const Stage stage = exchange(std::nullopt);
        if (flags_.contains(key))
            setState(key, RestoreRunning{stage});
    };
    return [exchange, apply, send = reports_.sender()](const Restorer::Stage& stage) {
        if (!exchange(stage))
            send(apply);
    };
}

void Restores::finishRestore(const VersionKey& key, std::optional<RestoreState> result)
{
    flags_.erase(key);
    if (context_.isActive())
        unseen_.erase(key);
    else
        unseen_.insert(key);
    const bool succeeded = result && std::holds_alternative<RestoreDone>(*result);
    setState(key, std::move(result));
    if (succeeded)
        context_.restored();
}

void Restores::cancelRestore(const VersionKey& key)
{
    if (const auto found = flags_.find(key); found != flags_.end())
        found->second.cancel();
}

bool Restores::isRestoring() const
{
    return std::ranges::any_of(
        *states_, [](const auto& entry) { return std::holds_alternative<RestoreRunning>(entry.second); });
}

void Restores::setState(const VersionKey& key, std::optional<RestoreState> state)
{
    states_.edit([&](RestoreStates& states) {
        if (state)
            states.insert_or_assign(key, std::move(*state));
        else
            states.erase(key);
    });
}

} // namespace corvane
