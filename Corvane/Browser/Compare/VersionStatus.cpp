#include "Corvane/Browser/Compare/VersionStatus.h"

#include "Corvane/Browser/Changes/InspectorParts.h"
#include "Corvane/Browser/Compare/VersionReadErrorText.h"
#include "Corvane/Browser/History/HistoryTexts.h"
#include "Corvane/Browser/Model/BrowserModel.h"
#include "Corvane/Browser/Text/BrowserText.h"
#include "Corvane/Browser/Text/Footnote.h"
#include "Platform/Foundation/Paths.h"
#include "Platform/Interface/Views.h"
#include "Sources/Base/ByteSize.h"
#include "Sources/Base/UILanguage.h"

namespace corvane {

using namespace platform::ui;

namespace {

std::string compareTitle()
{
    // tr: Button that reads a version from the backup disk to compare it.
    return UILanguage::localized("Compare with Backup");
}

std::string progressText(const VersionBeingRead& read, const VersionKey& key, const BrowserText& text)
{
    if (read.stage == VersionReader::Stage::connecting)
        // tr: Progress while a version is read.
        return UILanguage::localized("Connecting to the backup disk…");
    if (read.stage == VersionReader::Stage::opening)
        return HistoryTexts::opening(key.backup, read.fromBackupDisk, text);
    if (read.stage == VersionReader::Stage::copying)
        // tr: Progress while a version is read. %@: the file's name.
        return UILanguage::localized({"Copying %@…", platform::paths::lastComponent(key.path)});
    const std::string date = text.dateInSentence(key.backup.date);
    if (read.fromBackupDisk)
        // tr: Progress while a version is read. %@: the backup's date in-sentence form (“today, 14:10”).
        return UILanguage::localized({"Looking for the backup from %@…", date});
    // tr: Progress while a version is read. %@: the backup's date in-sentence form (“today, 14:10”).
    return UILanguage::localized({"Reading the version from the backup from %@…", date});
}

std::string compareCaption(const VersionInfo* info, std::optional<std::int64_t> size, const std::string& date)
{
    if (!info || info->source.kind != VersionSource::Kind::localSnapshot)
        // tr: Under Compare with Backup. %@: the backup's date in-sentence form (“today, 14:10”).
        return UILanguage::localized({"Reads this file from the backup from %@, on the backup disk.", date});
    if (!size)
        // tr: Under Compare with Backup, when the size isn't known. %@: the backup's date in-sentence form (“today,
        // 14:10”).
        return UILanguage::localized({"Reads this file (large) from the local snapshot of the backup from %@.", date});
    // tr: Under Compare with Backup. First %@: the file's size, “1.2 GB”; second: the backup's date in-sentence form
    // (“today, 14:10”).
    return UILanguage::localized({"Reads this file (%@) from the local snapshot of the backup from %@.",
        ByteSize::string(*size, UILanguage::currentLocale()), date});
}

Element explainedButton(const Element& button, const std::string& explanation)
{
    return VStack({.alignment = Horizontal::leading, .spacing = 4}, {button, footnote(explanation)});
}

Element readOffer(const VersionStatus& view, const VersionNeedsClick& waiting, const BrowserText& text)
{
    // tr: Button that reads a deleted item's last copy from the backup disk.
    const std::string title = view.isLastCopy ? UILanguage::localized("Show Backup Copy") : compareTitle();
    const auto read = [&view] {
        view.model->versionReads.readOnClick(view.key);
        if (view.alsoRead)
            view.model->versionReads.readOnClick(*view.alsoRead);
    };
    return explainedButton(Button(title, read) | controlSize(view.buttonSize),
        compareCaption(
            view.model->versionReads.info(view.key), waiting.size, text.dateInSentence(view.key.backup.date)));
}

Element retryButton(const VersionStatus& view)
{
    const VersionInfo* const info = view.model->versionReads.info(view.key);
    if (info && info->isOnBackupDisk())
        return Button(compareTitle(), [&view] { view.model->versionReads.readOnClick(view.key); });
    return Button(HistoryTexts::tryAgain(), [&view] { view.model->versionReads.retryRead(view.key, view.request); });
}

Element failureNote(const VersionStatus& view, const VersionFailed& failure, const BrowserText& text)
{
    // tr: Title over an error reading a version. %@: the backup's name, “Today, 14:10”.
    const std::string title = UILanguage::localized({"%@ can’t be shown", text.backupName(view.key.backup.date)});
    return VStack({.alignment = Horizontal::leading, .spacing = 10},
        {
            NoteBox{title, failure.text, true},
            when(failure.canRetry, [&] { return retryButton(view) | controlSize(ControlSize::small); }),
        });
}

} // namespace

Element VersionStatus::body() const
{
    const VersionReads& reads = model->versionReads;
    const BrowserText text = model->text();
    if (const auto* const waiting = reads.stateAs<VersionNeedsClick>(key))
        return readOffer(*this, *waiting, text);
    if (const auto* const read = reads.stateAs<VersionBeingRead>(key))
        return ReadingLine{progressText(*read, key, text)};
    if (const auto* const failure = reads.stateAs<VersionFailed>(key))
        return failureNote(*this, *failure, text);
    const auto* const unavailable = reads.stateAs<VersionUnavailable>(key);
    if (unavailable && unavailable->reason == VersionSource::Unavailable::thinned)
        // tr: Title of a note where a version's backup was removed.
        return NoteBox{UILanguage::localized("No backup copy to show"), thinnedBackupText(key.backup, text)};
    return {};
}

Element NewerVersionOffer::body() const
{
    const Button read(compareTitle(), [this] { model->versionReads.readOnClick(key); });
    return explainedButton(read | controlSize(ControlSize::small),
        // tr: Under Compare with Backup, while this Mac's file stands in for the newer backup's. %@: the backup's date
        // in-sentence form (“today, 14:10”).
        UILanguage::localized({"Shows this change alone, without later edits on this Mac: reads the file from the "
                               "backup from %@, on the backup disk.",
            model->text().dateInSentence(key.backup.date)}));
}

Element ReadingLine::body() const
{
    return HStack({
               Spinner() | controlSize(ControlSize::small) | unspoken(),
               Text(text) | font(12) | foreground(Color::secondary) | idealHeight(),
           }) |
           speech({.children = Speech::Children::combined});
}

} // namespace corvane
