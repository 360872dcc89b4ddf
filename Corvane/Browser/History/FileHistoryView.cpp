#include "Corvane/Browser/History/FileHistoryView.h"

#include "Corvane/Browser/Changes/InspectorParts.h"
#include "Corvane/Browser/Compare/VersionPreview.h"
#include "Corvane/Browser/History/FullHistoryBar.h"
#include "Corvane/Browser/History/HistoryLookups.h"
#include "Corvane/Browser/History/HistoryTexts.h"
#include "Corvane/Browser/History/RestoreFooter.h"
#include "Corvane/Browser/History/VersionFacts.h"
#include "Corvane/Browser/History/VersionStrip.h"
#include "Corvane/Browser/Model/BrowserModel.h"
#include "Corvane/Browser/Text/BrowserText.h"
#include "Corvane/Browser/Text/Footnote.h"
#include "Platform/Foundation/Paths.h"
#include "Platform/Interface/Views.h"
#include "Sources/Base/UILanguage.h"
#include "Sources/Browse/Risk/LastCopyLoss.h"

namespace corvane {

using namespace platform::ui;

namespace {

std::string historyErrorTitle()
{
    // tr: File history: title over the error of loading it.
    return UILanguage::localized("History can’t be read");
}

NoteBox noVersionNote(const FileHistory& history, bool isFromFindInBackups)
{
    if (const std::optional<NoteBox> note = noCopyNote(&history))
        return *note;
    // tr: File history: title of a note when no version is known.
    const std::string title = UILanguage::localized("No version found");
    if (!history.isComplete())
        // tr: File history: under No version found.
        return {title, UILanguage::localized("Some backups’ state of it isn’t known; they may hold one.")};
    if (isFromFindInBackups)
        // tr: File history opened from Find in Backups, under No version found: every backup was read (or known) and
        // none holds the item.
        return {title, UILanguage::localized("None of the backups Time Machine has holds it under this name.")};
    // tr: File history: under No version found.
    return {title, UILanguage::localized("The indexed backups hold no version of it.")};
}

/// The strip, or the note in its place. It is a view of its own, so that the progress of a full read doesn't make the
/// whole page work out its values again.
struct VersionsOrNote {
    std::shared_ptr<BrowserModel> model;
    VersionStrip strip;
    bool isFromFindInBackups = false;

    Element body() const
    {
        const std::optional<FullHistoryState> read = model->fullHistory.fullHistoryState();
        VersionStrip shown = strip;
        shown.reading = isFromFindInBackups && read && read->isRunning();
        if (!strip.history->versions.empty())
            return shown;
        if (shown.reading)
            return Spacer(14) | idealHeight();
        return noVersionNote(*strip.history, isFromFindInBackups) | padding(20);
    }
};

/// The page for a history that has been loaded.
struct HistoryPage {
    std::shared_ptr<BrowserModel> model;
    std::shared_ptr<const FileHistory> history;
    BrowserText text;
    std::map<std::int64_t, platform::Time> lastCopy;
    bool isFromFindInBackups = false;
    bool attention = false;
    Handler<void(std::int64_t)> pick;

    Element body() const
    {
        const std::optional<std::int64_t> picked = *model->selectedVersion;
        const FileVersion* const version = FileHistoryView::selectedVersion(*history, picked);
        const VersionStrip strip{
            history, version ? std::optional(version->id()) : std::nullopt, text, attention, lastCopy, false, pick};

        const auto hasKeys = state(false);
        const auto takeKeys = [hasKeys](std::optional<std::int64_t>) { hasKeys = true; };
        return VStack({.spacing = 0},
                   {
                       header(),
                       when(*model->fileHistoryError, reloadError),
                       VersionsOrNote{model, strip, isFromFindInBackups},
                       FullHistoryBar{model, history, isFromFindInBackups},
                       Divider(),
                       version ? versionParts(*version) : Spacer(0),
                   }) |
               quickLookKeys(model->quickLook) | focused(hasKeys) | onChange(picked, takeKeys, First::included);
    }

private:
    Element header() const
    {
        std::string line = text.pathDisplay(platform::paths::parent(history->path));
        if (isFromFindInBackups && history->onThisMac.kind() == FileLookup::Kind::missing)
            line = HistoryTexts::notOnThisMac() + " · " + line;
        return footnote(line) | truncated(Truncation::middle) | fillWidth(Horizontal::leading) |
               padding({.horizontal = 20, .top = 14});
    }

    /// The history below it is then the inspector's, and may be out of date.
    static Element reloadError(const std::string& error)
    {
        return NoteBox{historyErrorTitle(), error, true} | padding({.horizontal = 20, .top = 10});
    }

    Element versionParts(const FileVersion& version) const
    {
        const RestoreOffer offer = RestorePlanning::offerForHistory(version, history->path, history->isFolder);
        const auto loss = lastCopy.find(version.id());
        const FactGrid facts{versionFacts(
            *history, version, text, loss == lastCopy.end() ? std::nullopt : std::optional(loss->second), attention)};
        const VStack details({.alignment = Horizontal::leading, .spacing = 20},
            {preview(version, offer) | frame({.maxWidth = 640, .alignment = Alignment::leading}), facts});
        return group({
            ScrollView({.takesFocus = true}, details | fillWidth(Horizontal::leading) | padding(20)),
            Divider(),
            RestoreFooter{model, offer} | frame({.maxWidth = 360}),
        });
    }

    /// It shows the very copy that Restore would restore, also where the backup holds that under an earlier name.
    Element preview(const FileVersion& version, const RestoreOffer& offer) const
    {
        const RestoreChoice copy = offer.primary.value_or(RestoreChoice{history->path, version.firstBackup});
        return VersionPreview{.model = model,
            .subject = history->isFolder ? std::nullopt : std::optional(VersionPreview::Subject::version(copy.backup)),
            .path = history->path,
            .isFolder = history->isFolder,
            .history = *history,
            .layout = VersionPreview::Layout::history,
            .readsBackupDiskAtOnce = isFromFindInBackups,
            .pathInBackup = copy.path};
    }
};

} // namespace

Element FileHistoryView::body() const
{
    const std::optional<FileHistory>& loaded = *model->fileHistory;
    if (!loaded || loaded->path != path) {
        if (const std::optional<std::string>& error = *model->fileHistoryError)
            return EmptyPage(historyErrorTitle(), "exclamationmark.triangle", *error);
        return Spinner() | fill();
    }
    const BrowserText text = model->text();
    return HistoryPage{.model = model,
               .history = std::make_shared<const FileHistory>(*loaded),
               .text = text,
               .lastCopy = lastCopyLossDates(*loaded, thinningRules(*loaded, text.now, text.calendar)),
               .isFromFindInBackups = model->mode->from == BrowserMode::Origin::lookup,
               .attention = attention,
               .pick = [this](std::int64_t version) { model->selectedVersion = version; }} |
           identity(path);
}

const FileVersion* FileHistoryView::selectedVersion(const FileHistory& history, std::optional<std::int64_t> picked)
{
    if (const FileVersion* const version = picked ? versionInBackup(history, *picked) : nullptr)
        return version;
    return history.versions.empty() ? nullptr : &history.versions.back();
}

} // namespace corvane
