#include "Corvane/Browser/Text/BrowserText.h"

#include "Corvane/Browser/Text/TextPieces.h"
#include "CorvaneAppModel/StripDayNames.h"
#include "Platform/Foundation/Paths.h"
#include "Sources/Browse/Glance/GlanceTally.h"

namespace corvane {

using namespace wording;

namespace {

constexpr std::size_t foldersInTooltip = 3;

std::string atLeast(const std::string& count)
{
    // tr: A lower bound. %@: a count with its noun, “3 documents and 1 project”, “2 folders changed”.
    return localized({"at least %@", count});
}

std::string backupsOfDays(std::int64_t backups, const std::string& days)
{
    // tr: Tooltip of a bar that stands for two or more backups. %@: their day or days, “Today”, “Thu–Tue”.
    return localized({"%lld backups, %@", backups, days});
}

std::string changedPart(const GlanceBackupTally& tally)
{
    const std::int64_t documents = tally.unlistedCount();
    const std::int64_t folderRows = tally.changed - documents;
    const bool isLowerBound = tally.isPartial || tally.hasFolderChange;
    if (folderRows == 0 && isLowerBound)
        // tr: Part of a bar's tooltip in the week strip, for a backup that is known in part.
        return localized({counted("at least %lld document changed", "at least %lld documents changed"), documents});
    if (folderRows == 0)
        // tr: Part of a bar's tooltip in the week strip.
        return localized({counted("%lld document changed", "%lld documents changed"), documents});

    // tr: Inside “%@ changed” in a bar's tooltip.
    const std::string folders = localized({counted("%lld folder", "%lld folders"), folderRows});
    std::string part;
    if (documents < 1)
        // tr: Part of a bar's tooltip in the week strip. %@: “1 folder”, “2 folders”.
        part = localized({"%@ changed", folders});
    else
        // tr: Part of a bar's tooltip in the week strip: “47 documents · 2 folders changed”.
        part = localized({"%@ · %@ changed", BrowserText::glanceFolderLine(documents), folders});
    return isLowerBound ? atLeast(part) : part;
}

std::string deletedPart(const GlanceBackupTally& tally)
{
    const std::string part = BrowserText::kindCount(BrowserText::Kind::deleted, tally.deleted, false);
    return tally.hasFolderChange ? atLeast(part) : part;
}

std::string folderEntries(const BrowserText& text, const std::vector<GlanceFolderTally>& folders)
{
    std::vector<std::string> entries;
    for (const GlanceFolderTally& folder : folders) {
        if (entries.size() == foldersInTooltip) {
            entries.emplace_back("…");
            break;
        }
        entries.push_back(text.stripFolderEntry(folder));
    }
    return joined(entries, ", ");
}

std::string knownChanges(const BrowserText& text, const GlanceBackupTally& tally)
{
    if (tally.total() == 0 && tally.hasFolderChange)
        return foldersAddedOrDeleted();
    if (tally.total() == 0)
        // tr: Part of a bar's tooltip in the week strip.
        return localized({"No documents changed"});
    return parts({
        tally.changed > 0 ? changedPart(tally) : "",
        tally.deleted > 0 ? deletedPart(tally) : "",
        folderEntries(text, tally.folders),
    });
}

} // namespace

std::string BrowserText::stripBarTooltip(
    const GlanceBackupTally& tally, std::optional<platform::Time> since, const std::optional<std::string>& note) const
{
    std::vector<std::string> told;
    if (tally.backups >= 2) {
        told.push_back(
            backupsOfDays(tally.backups, StripDayNames{now, calendar, locale, today()}.dayText(tally.date())));
    } else {
        told.push_back(dateAndTime(tally.date(), DateForm::standalone));
        told.push_back(tally.backups == 1 ? tally.backup.disk.value_or("") : "");
    }
    if (since && tally.isKnown) {
        // tr: Part of a bar's tooltip in the week strip. %@: “yesterday, 23:10”, “Thu 1 Oct, 17:10” (with its article).
        told.push_back(localized({"Changes since %@", dateInSentence(*since)}));
        told.push_back(note.value_or(""));
    }
    told.push_back(tally.isKnown ? knownChanges(*this, tally) : changesNotKnown());
    if (tally.backup.isThinned)
        // tr: Part of a bar's tooltip in the week strip, after “ · ”: Time Machine has removed this backup.
        told.push_back(localized({"no longer in Time Machine"}));
    if (tally.isKnown && tally.isPartial)
        // tr: Part of a bar's tooltip in the week strip, after “ · ”.
        told.push_back(localized({"some locations not known"}));
    return parts(told);
}

std::string BrowserText::stripRunTooltip(std::int64_t backups, const std::string& days)
{
    return parts({backupsOfDays(backups, days), changesNotKnown()});
}

std::string BrowserText::stripFolderEntry(const GlanceFolderTally& folder) const
{
    // tr: Inside a folder's entry in a bar's tooltip: “Photos (12 files deleted)”.
    const std::string files =
        UILanguage::localized({counted("%lld file", "%lld files"), folder.documents}, platform::Bundle::main(), locale);
    if (folder.deleted)
        // tr: A folder's entry in a bar's tooltip: its name, and “1 file” or “12 files”.
        return localized({"%@ (%@ deleted)", stripFolderName(folder.path), files});
    // tr: A folder's entry in a bar's tooltip: its name, and “1 file” or “12 files”.
    return localized({"%@ (%@ changed)", stripFolderName(folder.path), files});
}

std::string BrowserText::stripFolderName(const std::string& path) const
{
    const std::string parent = platform::paths::parent(path);
    const bool namesParent = parent != homeDirectory && parent != "/";
    return joined({namesParent ? platform::paths::lastComponent(parent) : "", platform::paths::lastComponent(path)},
        crumbSeparator);
}

std::optional<std::string> BrowserText::pendingCount(std::int64_t documents, std::int64_t projects, bool isLowerBound)
{
    if (documents < 1 && projects < 1)
        return std::nullopt;
    // tr: Folders of software projects that are not backed up yet, inside counts: “3 documents and 1 project”.
    std::string count = localized({counted("%lld project", "%lld projects"), projects});
    if (projects < 1)
        count = glanceFolderLine(documents);
    else if (documents >= 1)
        // tr: Two counts: “3 documents and 1 project”.
        count = localized({"%@ and %@", glanceFolderLine(documents), count});
    return isLowerBound ? atLeast(count) : count;
}

} // namespace corvane
