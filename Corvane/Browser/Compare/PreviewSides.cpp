#include "Corvane/Browser/Compare/PreviewSides.h"

#include "Corvane/Browser/History/HistoryLookups.h"
#include "Corvane/Browser/History/HistoryTexts.h"
#include "Corvane/Browser/Text/BrowserText.h"
#include "Sources/Base/UILanguage.h"
#include "Sources/Versions/NewerSide.h"

namespace corvane {
namespace {

FileLookup onThisMac(const VersionPreview& preview)
{
    return preview.history ? preview.history->onThisMac : FileLookup::unknown();
}

ComparedFile macFileBesideChange(const std::string& path, const NewerSide& side, const std::string& newerName)
{
    if (side.kind == NewerSide::Kind::macSameAsBackup) {
        // tr: Caption of the newer side when this Mac's file is the same as that backup's. %@: the backup's name,
        // “Today, 14:10”.
        const std::string caption = UILanguage::localized({"%@ (same as this Mac)", newerName});
        return {path, caption, caption, true};
    }
    if (side.changedSince)
        return {path,
            // tr: Caption of this Mac's file, changed since the backup compared with.
            UILanguage::localized("This Mac, changed since"),
            // tr: “This Mac, changed since” inside a sentence: “… holds the same text as this Mac, changed since.”
            UILanguage::localized("this Mac, changed since")};
    return {path,
        // tr: Caption of this Mac's file as it is now.
        UILanguage::localized("This Mac now"),
        // tr: “This Mac now” inside a sentence: “… holds the same text as this Mac now.”
        UILanguage::localized("this Mac now")};
}

void decideNewerSide(
    PreviewSides& sides, const VersionPreview& preview, const VersionReads& reads, const BrowserText& text)
{
    const VersionKey& newer = sides.keys.back();
    const VersionInfo* const info = reads.info(newer);
    if (!info) {
        sides.awaited = newer;
        return;
    }
    const bool wasClicked = reads.wasClicked(newer);
    const NewerSide side = NewerSide::decide(
        newer.backup, info->source, info->exactSnapshotDate, wasClicked, onThisMac(preview), preview.history);
    const std::string name = text.backupName(newer.backup.date);
    if (side.kind != NewerSide::Kind::backup) {
        if (sides.hasMacFile)
            sides.right = macFileBesideChange(preview.path, side, name);
    } else if (const auto* const ready = reads.stateAs<VersionReady>(newer)) {
        sides.right = ComparedFile{ready->url, name};
    } else {
        sides.awaited = newer;
    }
    const bool macStandsIn = sides.right && sides.right->sameAsMac;
    if (info->isOnBackupDisk() && !wasClicked && reads.stateAs<VersionNeedsClick>(newer) && !macStandsIn)
        sides.newerClick = newer;
}

} // namespace

PreviewSides::PreviewSides(const VersionPreview& preview, const VersionReads& reads, const BrowserText& text)
{
    const std::optional<FileStat> stat = onThisMac(preview).stat();
    hasMacFile = stat && !stat->isDataless && stat->state != ItemState::absent;
    if (!preview.subject)
        return;

    const VersionPreview::Subject& subject = *preview.subject;
    keys.push_back({preview.pathInBackup.value_or(preview.path), subject.backup, preview.isFolder});
    leftName = text.backupName(subject.backup.date);
    if (const auto* const ready = reads.stateAs<VersionReady>(keys.front()))
        left = ComparedFile{ready->url, leftName};

    if (subject.newer) {
        keys.push_back({preview.path, *subject.newer, preview.isFolder});
        decideNewerSide(*this, preview, reads, text);
    } else if (hasMacFile && subject.kind != VersionPreview::Subject::Kind::lastCopy) {
        // tr: This Mac's file inside a sentence: “… holds the same text as this Mac.”
        right = ComparedFile{preview.path, HistoryTexts::thisMac(), UILanguage::localized("this Mac")};
    }
}

std::vector<QuickLookItem> PreviewSides::quickLookItems() const
{
    std::vector<QuickLookItem> items;
    if (left)
        items.push_back({left->url, left->caption});
    if (left && right)
        items.push_back({right->url, right->caption});
    return items;
}

VersionReads::Request readRequest(const VersionPreview& preview, const VersionKey& key)
{
    VersionReads::Request request{preview.readsBackupDiskAtOnce};
    const FileVersion* const version = preview.history ? versionInBackup(*preview.history, key.backup.id) : nullptr;
    if (version && version->signature && version->signature->kind == VersionSignature::Kind::file)
        request.size = version->signature->size;
    return request;
}

} // namespace corvane
