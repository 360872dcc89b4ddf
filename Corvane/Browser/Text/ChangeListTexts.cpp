#include "Corvane/Browser/Text/BrowserText.h"

#include "Corvane/Browser/Text/TextPieces.h"
#include "Platform/Foundation/Text.h"
#include "Sources/Browse/Visibility/FolderOverrides.h"
#include "Sources/Pending/PendingTracker.h"

#include <algorithm>

namespace corvane {

using namespace wording;

namespace {

std::optional<std::string> pendingGroupNote(const ChangeGroup& group)
{
    if (!group.tooManyToList) {
        // tr: After the header “Not backed up yet”: the recording has gaps since the last backup.
        return group.mayBeIncomplete ? std::optional(localized({"Some changes may be missing"})) : std::nullopt;
    }
    const std::int64_t count = *group.tooManyToList;
    if (!group.listsKeptPaths)
        // tr: After the header “Not backed up yet”. The number is in the tens of thousands.
        return localized({"At least %lld files and folders changed, too many to list", count});
    if (group.isEmpty())
        // tr: After the header “Not backed up yet”. The number is in the tens of thousands.
        return localized({"At least %lld files and folders changed, none in places Finder shows", count});
    // tr: After the header “Not backed up yet”. The number is in the tens of thousands.
    return localized({"At least %lld files and folders changed, only some listed", count});
}

/// Empty for a reason that has no short form.
std::string shortCause(UnknownReason reason)
{
    switch (reason) {
    case UnknownReason::notScannedYet:
        // tr: A cause after “Changes not known” in a group's header.
        return localized({"Not scanned yet"});
    case UnknownReason::severalDestinations:
        // tr: A cause after “Changes not known” in a group's header.
        return localized({"More than one backup disk"});
    case UnknownReason::givenUp:
    case UnknownReason::notRecorded:
        // tr: A cause after “Changes not known” in a group's header.
        return localized({"Not seen by Quillmere"});
    case UnknownReason::hole:
        // tr: A cause after “Changes not known” in a group's header.
        return localized({"macOS lost file events"});
    case UnknownReason::historyPurged:
        // tr: A cause after “Changes not known” in a group's header.
        return localized({"macOS no longer has that history"});
    case UnknownReason::pruned:
        // tr: A cause after “Changes not known” in a group's header.
        return localized({"Quillmere’s record was pruned"});
    case UnknownReason::notIndexedYet:
        // tr: A cause after “Changes not known” in a group's header.
        return localized({"Not indexed yet"});
    case UnknownReason::inLongerSet:
    case UnknownReason::other: break;
    }
    return {};
}

/// The reasons' texts in their order, each text once.
std::vector<std::string> distinctTexts(const std::vector<UnknownReason>& reasons, std::string (*textOf)(UnknownReason))
{
    std::vector<std::string> texts;
    for (const UnknownReason reason : reasons) {
        std::string text = textOf(reason);
        if (std::ranges::find(texts, text) == texts.end())
            texts.push_back(std::move(text));
    }
    return texts;
}

std::string folderRowScope(const FolderRow& row)
{
    if (row.isPackage)
        // tr: Tooltip of a package's row in the change list.
        return localized({"Changes in this package. Finder shows it as one item."});
    if (row.includesSubfolders)
        // tr: Tooltip of a folder's row in the change list.
        return localized({"Changes in this folder and its subfolders."});
    // tr: Tooltip of a folder's row in the change list.
    return localized({"Changes directly in this folder; its subfolders are listed on their own."});
}

platform::TextKey exactKindKey(BrowserText::Kind kind)
{
    switch (kind) {
    // tr: Part of a folder row's breakdown: so many items were added.
    case BrowserText::Kind::added: return counted("%lld added", "%lld added");
    // tr: Part of a folder row's breakdown: so many items were moved.
    case BrowserText::Kind::moved: return counted("%lld moved", "%lld moved");
    // tr: Part of a folder row's breakdown: so many items were changed.
    case BrowserText::Kind::changed: return counted("%lld changed", "%lld changed");
    case BrowserText::Kind::deleted: break;
    }
    // tr: Part of a folder row's breakdown and of a bar's tooltip in the week strip: so many items were deleted.
    return counted("%lld deleted", "%lld deleted");
}

platform::TextKey lowerBoundKindKey(BrowserText::Kind kind)
{
    switch (kind) {
    // tr: Part of a folder row's breakdown: at least so many items were added.
    case BrowserText::Kind::added: return platform::TextKey("%lld+ added");
    // tr: Part of a folder row's breakdown: at least so many items were moved.
    case BrowserText::Kind::moved: return platform::TextKey("%lld+ moved");
    // tr: Part of a folder row's breakdown: at least so many items were changed.
    case BrowserText::Kind::changed: return platform::TextKey("%lld+ changed");
    case BrowserText::Kind::deleted: break;
    }
    // tr: Part of a folder row's breakdown: at least so many items were deleted.
    return platform::TextKey("%lld+ deleted");
}

} // namespace

std::string BrowserText::groupTitle(const ChangeGroup::Header& header) const
{
    if (const auto* backup = std::get_if<BrowseBackup>(&header))
        return removedSince(backup->date, false, backup->isThinned);
    const auto* run = std::get_if<UnindexedBackups>(&header);
    if (!run)
        return notBackedUpYet();
    if (run->count == 1)
        return backupName(run->newest.date);

    const std::string dates =
        calendar.isSameDay(run->oldest.date, run->newest.date)
            ? dayName(run->newest.date)
            : platform::concat(formatted(run->oldest.date, "dMMM"), " – ", formatted(run->newest.date, "dMMM"));
    // tr: Header of two or more backups that are not indexed. %@: their day or days, “Today”, “3 Sep – 9 Sep”.
    return localized({"%@ · %lld backups", dates, run->count});
}

std::optional<std::string> BrowserText::groupNote(const ChangeGroup& group)
{
    if (std::holds_alternative<NotBackedUpYet>(group.header))
        return pendingGroupNote(group);
    if (group.trust == BackupTrust::partial)
        // tr: After a backup's header: its changes are known only for some locations.
        return localized({"Some locations not indexed"});
    if (group.trust == BackupTrust::unknown)
        return changesNotKnown();
    return std::nullopt;
}

std::string BrowserText::groupNoteHelp(BackupTrust trust)
{
    switch (trust) {
    case BackupTrust::estimated:
        // tr: Tooltip of the ≈ after a backup's header.
        return localized(
            {"Not exact: Quillmere estimated where this backup’s changes begin and end, or its check for files held "
             "open was cut short. A change made within a minute or two of a backup may belong to the one before or "
             "after (such changes are marked), and a file held open across the backup may be missing."});
    case BackupTrust::partial:
        // tr: Tooltip of “Some locations not indexed” after a backup's header.
        return localized({"Some locations aren't indexed for this backup yet, so their changes are missing here."});
    case BackupTrust::unknown:
        // tr: Tooltip of “Changes not known” after a group's header.
        return localized({"Quillmere hasn't indexed these backups, for example because they were made before it ran. "
                          "What changed in them isn't known."});
    case BackupTrust::exact: break;
    }
    return {};
}

std::optional<std::string> BrowserText::unknownCause(const std::vector<UnknownReason>& reasons)
{
    std::string causes = joined(distinctTexts(reasons, shortCause), ", ");
    return causes.empty() ? std::nullopt : std::optional(std::move(causes));
}

std::string BrowserText::unknownReasonHelp(UnknownReason reason)
{
    switch (reason) {
    case UnknownReason::inLongerSet:
        // tr: Tooltip of “Changes not known” after a group's header. “Their”: the backups'.
        return localized({"Their changes are known only together with a later backup."});
    case UnknownReason::notScannedYet:
        // tr: Tooltip of “Changes not known” after a group's header.
        return localized(
            {"Quillmere is scanning the backups it didn’t see being made, one at a time in the background, while the "
             "Mac is on power and no backup runs. Their changes appear here once it has."});
    case UnknownReason::severalDestinations:
        // tr: Tooltip of “Changes not known” after a group's header.
        return localized({"Scanning older backups waits while more than one backup disk is in use. Search, Find in "
                          "Backups and Version History still read them."});
    case UnknownReason::givenUp:
        // tr: Tooltip of “Changes not known” after a group's header.
        return localized(
            {"Quillmere didn’t see these backups being made (before it was installed, while it wasn’t running, or "
             "while the Mac was asleep). After 3 days it stopped waiting to learn where they begin and end and deleted "
             "what it had recorded of that time, so their changes stay unknown."});
    case UnknownReason::notRecorded:
        // tr: Tooltip of “Changes not known” after a group's header.
        return localized(
            {"Quillmere didn’t see these backups being made (before it was installed, while it wasn’t running, or "
             "while the Mac was asleep), so it doesn’t know where their changes begin and end."});
    case UnknownReason::hole:
        // tr: Tooltip of “Changes not known” after a group's header.
        return localized({"macOS dropped file events while these backups were made (this happens under heavy load), so "
                          "Quillmere’s record has a gap there."});
    case UnknownReason::historyPurged:
        // tr: Tooltip of “Changes not known” after a group's header.
        return localized({"Quillmere’s record doesn’t cover that time, and macOS no longer keeps the file system’s "
                          "history that far back, so it can’t be read again."});
    case UnknownReason::pruned:
        // tr: Tooltip of “Changes not known” after a group's header.
        return localized({"Quillmere deleted its record of that time to save space before it could index these "
                          "backups, so their changes can’t be worked out any more."});
    case UnknownReason::notIndexedYet:
        // tr: Tooltip of “Changes not known” after a group's header.
        return localized({"Quillmere hasn’t indexed these backups yet. It indexes after each backup; their changes "
                          "appear once it has."});
    case UnknownReason::other: break;
    }
    // tr: Tooltip of “Changes not known” after a group's header.
    return localized({"Quillmere couldn’t work out what changed in these backups."});
}

std::string BrowserText::notIndexedHelp(const std::vector<UnknownReason>& reasons)
{
    return reasons.empty() ? groupNoteHelp(BackupTrust::unknown) : sentences(distinctTexts(reasons, unknownReasonHelp));
}

std::string BrowserText::pendingNoteHelp(const ChangeGroup& group)
{
    if (!group.tooManyToList)
        // tr: Tooltip of “Some changes may be missing” after the header “Not backed up yet”.
        return localized(
            {"Quillmere didn’t record every moment since the last backup (it wasn’t running, is still catching up on a "
             "gap, or macOS dropped file events). Changes made then are missing here; they are still backed up."});
    if (!group.listsKeptPaths)
        // tr: Tooltip of “…, too many to list” after the header “Not backed up yet”.
        return localized({"So many files changed since the last backup that Quillmere doesn’t list them here, to keep "
                          "its memory use small. They are backed up with the next backup; its group lists them once "
                          "Quillmere has indexed it."});
    if (group.isEmpty())
        // tr: Tooltip of “…, none in places Finder shows” after the header “Not backed up yet”.
        return localized(
            {"So many files changed since the last backup that Quillmere lists only those in places Finder shows, to "
             "keep its memory use small, and none of them is (they are in hidden folders such as caches and build "
             "output). They are backed up with the next backup; its group lists them once Quillmere has indexed it."});
    return keptPathsHelp();
}

std::string BrowserText::keptPathsHelp()
{
    // tr: Tooltip of “…, only some listed” after the header “Not backed up yet”. %lld: 50,000.
    return localized({"So many files changed since the last backup that Quillmere lists only some of them here, to "
                      "keep its memory use small: the %lld changed most recently in places Finder shows. All of them "
                      "are backed up with the next backup; its group lists them once Quillmere has indexed it.",
        PendingTracker::defaultPathLimit});
}

std::string BrowserText::folderRowHelp(const FolderRow& row, bool groupIsCut)
{
    if (!groupIsCut)
        return folderRowScope(row);
    // tr: Second sentence of a folder row's tooltip where the list's limit cut its group short.
    const std::string cut = localized({"The list stops partway through this backup, so there may be more."});
    return sentences({folderRowScope(row), cut});
}

std::string BrowserText::changeCount(std::int64_t count, bool isLowerBound)
{
    if (isLowerBound)
        // tr: The count of a folder's row in a group that the list's limit cut short.
        return localized({counted("at least %lld change", "at least %lld changes"), count});
    // tr: The count of a folder's row and of the Hidden row.
    return localized({counted("%lld change", "%lld changes"), count});
}

std::string BrowserText::kindCount(Kind kind, std::int64_t count, bool isLowerBound)
{
    return localized({isLowerBound ? lowerBoundKindKey(kind) : exactKindKey(kind), count});
}

std::string BrowserText::breakdown(const ChangeCounts& counts, bool isLowerBound)
{
    const auto part = [&](Kind kind, std::int64_t count) {
        return count > 0 ? kindCount(kind, count, isLowerBound) : std::string();
    };
    return parts({part(Kind::added, counts.added), part(Kind::moved, counts.moved), part(Kind::changed, counts.changed),
        part(Kind::deleted, counts.deleted)});
}

std::string BrowserText::changeKind(const BrowseChange& change)
{
    if (change.isMove())
        // tr: What happened to an item, in its row and in the inspector.
        return localized({"Moved"});
    switch (change.kind) {
    // tr: What happened to an item, in its row and in the inspector.
    case BrowseChange::Kind::added: return localized({"Added"});
    // tr: What happened to an item, in its row and in the inspector.
    case BrowseChange::Kind::deleted: return localized({"Deleted"});
    // tr: What happened to an item, in its row and in the inspector.
    case BrowseChange::Kind::modified: return localized({"Changed"});
    case BrowseChange::Kind::metadata: break;
    }
    // tr: What happened to an item: only its permissions, dates or tags changed.
    return localized({"Info changed"});
}

std::string BrowserText::disclosureValue(bool isOpen)
{
    if (isOpen)
        // tr: What a screen reader says of a folder's or a section's row that is open.
        return localized({"expanded"});
    // tr: What a screen reader says of a folder's or a section's row that is closed.
    return localized({"collapsed"});
}

std::string BrowserText::disclosureAction(bool isOpen)
{
    if (isOpen)
        // tr: A screen reader's action that closes a folder's or a section's row.
        return localized({"Collapse"});
    // tr: A screen reader's action that opens a folder's or a section's row.
    return localized({"Expand"});
}

std::string BrowserText::treatmentMenuTitle(ChangeVisibility visibility, const std::string& name)
{
    if (visibility == ChangeVisibility::hidden)
        // tr: Menu item that lists a file or folder under the row “Hidden”. %@: its name.
        return localized({"Show “%@” Under Hidden", name});
    // tr: Menu item that lists a hidden file or folder with the others. %@: its name.
    return localized({"Show “%@” With Visible Files", name});
}

std::string BrowserText::treatmentName(ChangeVisibility visibility)
{
    if (visibility == ChangeVisibility::hidden)
        // tr: In the list of the user's choices: the item is listed under the row “Hidden”.
        return localized({"Under Hidden"});
    // tr: In the list of the user's choices: where the item is listed.
    return localized({"With Visible Files"});
}

} // namespace corvane
