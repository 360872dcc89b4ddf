#include "Corvane/Browser/Text/BrowserText.h"

#include "Corvane/Browser/Text/BackupLink.h"
#include "Corvane/Browser/Text/TextPieces.h"
#include "Platform/Interface/Text.h"
#include "Platform/Language/Wording.h"
#include "Sources/Browse/Glance/GlanceTally.h"

#include <set>

namespace corvane {

using namespace wording;
using platform::nonBreaking;
using platform::ui::StyledText;

namespace {

/// The disk that all items with a known disk have in common.
template <class Item, class DiskOf>
std::optional<std::string> commonDisk(const std::vector<Item>& items, const DiskOf& diskOf)
{
    std::set<std::string> disks;
    for (const Item& item : items) {
        if (const std::optional<std::string> disk = std::invoke(diskOf, item))
            disks.insert(*disk);
    }
    return disks.size() == 1 ? std::optional(*disks.begin()) : std::nullopt;
}

std::optional<std::string> diskOfLaterBackup(const BrowseBackup& backup)
{
    return backup.listedWith ? backup.listedWith->until.disk : std::nullopt;
}

std::string listedWithWords(const BrowserText& text, platform::Time date)
{
    const std::string clock = nonBreaking(text.formatted(date, "jmm"));
    const BrowserText::DayOffset offset = text.dayOffset(date);
    if (offset == BrowserText::DayOffset::today)
        // tr: Where a backup's changes are listed. %@: “14:10”. Word the date as “today, %@” does: it becomes a link.
        return localized({"Listed with the backup of today, %@", clock});
    if (offset == BrowserText::DayOffset::yesterday)
        // tr: Where a backup's changes are listed. %@: “14:10”. Word the date as “yesterday, %@” does: it becomes a
        // link.
        return localized({"Listed with the backup of yesterday, %@", clock});
    // tr: Where a backup's changes are listed. %@: “Thu 1 Oct, 17:10”, shown as a link.
    return localized({"Listed with the backup of %@", text.dateAndTime(date, BrowserText::DateForm::standalone)});
}

/// `line` with the first occurrence of `part` as a link. Spaces and no-break spaces match each other.
std::optional<StyledText> linkingPart(const std::string& line, const std::string& part, const std::string& url)
{
    const std::string wanted = nonBreaking(part);
    const std::size_t found = nonBreaking(line).find(wanted);
    if (found == std::string::npos)
        return std::nullopt;

    // In no-break form every plain space is one byte longer.
    const auto offsetInLine = [&](std::size_t offsetInNoBreakForm) {
        std::size_t offset = 0;
        for (std::size_t passed = 0; passed < offsetInNoBreakForm; ++offset)
            passed += line[offset] == ' ' ? 2U : 1U;
        return offset;
    };
    return StyledText(line.substr(0, offsetInLine(found))) + platform::ui::linked(wanted, url) +
           StyledText(line.substr(offsetInLine(found + wanted.size())));
}

} // namespace

std::string BrowserText::wholeStretchSince(const SpanningSet& stretch) const
{
    // tr: After a backup's header and “ · ”: its changes are those since. %@: “yesterday, 23:10”, “Thu 1 Oct, 17:10”
    // (with its article).
    return localized({"since %@", dateInSentence(stretch.since.date)});
}

std::string BrowserText::wholeStretchHelp(const SpanningSet& stretch) const
{
    return sentences({
        // tr: Tooltip of the ≈ after a backup's header. %@: “yesterday, 23:10”, “Thu 1 Oct, 17:10” (with its article).
        localized({"Approximate: these are the changes since %@.", dateInSentence(stretch.since.date)}),
        stretchInBetween(stretch),
        // tr: Last sentence of the tooltip of the ≈ after a backup's header.
        localized({"Quillmere knows this time only as a whole: it can’t tell which changes came before or after a "
                   "backup in between, and files that existed only in between aren’t listed."}),
    });
}

std::string BrowserText::wholeStretchSource(const SpanningSet& stretch) const
{
    // tr: The inspector's Source. %@: “yesterday, 23:10”, “Thu 1 Oct, 17:10” (with its article).
    return localized({"Since %@, as a whole", dateInSentence(stretch.since.date)});
}

std::string BrowserText::wholeStretchSourceHelp(const SpanningSet& stretch) const
{
    return sentences({
        // tr: Tooltip of the inspector's Source. %@: “yesterday, 23:10”, “Thu 1 Oct, 17:10” (with its article).
        localized({"Quillmere knows the changes since %@ only as a whole.", dateInSentence(stretch.since.date)}),
        stretchInBetween(stretch),
        // tr: Last sentence of the tooltip of the inspector's Source.
        localized({"This change may already be in a backup in between, and a file that existed only around one isn’t "
                   "listed; Find in Backups finds it."}),
    });
}

std::string BrowserText::lastCopyMaybeLater(const SpanningSet& stretch) const
{
    // tr: The inspector's Last copy in. %@: a backup, “Today, 14:10”; “a later one”: a later backup.
    return localized({"%@, maybe a later one", backupName(stretch.since.date)});
}

std::string BrowserText::lastCopyMaybeLaterHelp(const SpanningSet& stretch) const
{
    return sentences({
        // tr: Tooltip of the inspector's Last copy in. %@: “today, 14:10”, “Thu 1 Oct, 14:10” (with its article).
        localized({"It was deleted some time before %@.", dateInSentence(stretch.until.date)}),
        stretchInBetween(stretch),
        // tr: Last sentence of the tooltip of the inspector's Last copy in.
        localized({"A backup in between may hold a newer copy."}),
    });
}

std::string BrowserText::stretchInBetween(const SpanningSet& stretch) const
{
    if (stretch.inner.empty())
        return {};
    const BackupMention& first = stretch.inner.front();
    const std::string date = dateInSentence(first.date);
    if (stretch.inner.size() > 1)
        // tr: Inside tooltips. %lld: 2 or more. Both %@: “today, 14:10”, “Thu 1 Oct, 14:10” (with its article).
        return localized({"%lld backups lie in between, from %@ to %@.", stretch.inner.size(), date,
            dateInSentence(stretch.inner.back().date)});
    if (first.disk)
        // tr: Inside tooltips. %1$@: “today, 14:10”, “Thu 1 Oct, 14:10” (with its article); %2$@: a disk's name.
        return localized({"The backup of %@ on %@ lies in between.", date, *first.disk});
    // tr: Inside tooltips. %@: “today, 14:10”, “Thu 1 Oct, 14:10” (with its article).
    return localized({"The backup of %@ lies in between.", date});
}

std::string BrowserText::stretchIncludesNote(const SpanningSet& stretch)
{
    const std::size_t count = stretch.inner.size();
    const std::optional<std::string> disk = commonDisk(stretch.inner, &BackupMention::disk);
    if (disk)
        // tr: Part of a bar's tooltip, after “Changes since … · ”. %@: a disk's name.
        return localized({counted("includes %lld backup on %@", "includes %lld backups on %@"), count, *disk});
    // tr: Part of a bar's tooltip, after “Changes since … · ”.
    return localized({counted("includes %lld other backup", "includes %lld other backups"), count});
}

std::string BrowserText::innerBackupHelp(const SpanningSet& stretch) const
{
    // tr: Tooltip and inspector of a backup whose changes are listed with a later one. Both %@: “today, 14:10”,
    // “Thu 1 Oct, 14:10” (with its article).
    return localized({"This backup lies inside a stretch Quillmere knows only as a whole: the changes from %@ to %@, "
                      "listed under the later backup. Which of them were already in this backup isn’t known, and a "
                      "file that existed only around it isn’t in any list. Find in Backups looks in the backup itself.",
        dateInSentence(stretch.since.date), dateInSentence(stretch.until.date)});
}

std::string BrowserText::innerGroupTitle(const ChangeGroup::Header& header) const
{
    const auto* run = std::get_if<UnindexedBackups>(&header);
    return parts({groupTitle(header), run ? run->newest.disk.value_or("") : ""});
}

StyledText BrowserText::listedWithLine(const BackupMention& later, bool isLinked) const
{
    const std::string line = listedWithWords(*this, later.date);
    if (!isLinked)
        return line;
    const std::string url = backupLinkURL(later.id);
    for (const std::string& part : {dateAndTime(later.date, DateForm::inSentence), formatted(later.date, "jmm")}) {
        if (std::optional<StyledText> text = linkingPart(line, part, url))
            return std::move(*text);
    }
    return platform::ui::linked(line, url);
}

std::string BrowserText::innerBackupTooltip(const GlanceBackupTally& tally) const
{
    const BrowseBackup& backup = tally.backup;
    if (!backup.listedWith)
        return stripBarTooltip(tally);
    return parts({dateAndTime(backup.date, DateForm::standalone), backup.disk.value_or(""),
        listedWithWords(*this, backup.listedWith->until.date)});
}

std::string BrowserText::coverageInnerNote(std::int64_t count)
{
    // tr: Inside the tooltip of “Changes not known for … backups” in At a Glance. “them”: these backups.
    return localized(
        {counted("%lld of them is known only together with a later backup: its changes are in that backup’s bar.",
             "%lld of them are known only together with a later backup: their changes are in that backup’s bar."),
            count});
}

std::string BrowserText::innerBackupsSummary(std::int64_t count)
{
    if (count == 1)
        // tr: Title of the banner above search results.
        return localized({"One backup is only known together with the next one."});
    // tr: Title of the banner above search results.
    return localized({"Some backups are only known together with the next one."});
}

std::string BrowserText::innerBackupsSentence(const std::vector<BrowseBackup>& backups) const
{
    if (backups.empty())
        return {};
    const std::optional<std::string> disk = commonDisk(backups, &BrowseBackup::disk);
    const std::optional<std::string> laterDisk = commonDisk(backups, diskOfLaterBackup);

    if (backups.size() == 1) {
        const std::string date = dateInSentence(backups.front().date);
        if (disk && laterDisk)
            // tr: In the banner above search results. %1$@: “today, 14:10”, “Thu 1 Oct, 14:10” (with its article); then
            // two disks' names.
            return localized({"The backup of %@ on %@ is known only as part of the next backup on %@: a file that "
                              "existed only around it isn’t listed.",
                date, *disk, *laterDisk});
        // tr: In the banner above search results. %@: “today, 14:10”, “Thu 1 Oct, 14:10” (with its article).
        return localized({"The backup of %@ is known only as part of a later backup: a file that existed only around "
                          "it isn’t listed.",
            date});
    }
    const std::string first = shortDay(backups.front().date);
    const std::string last = shortDay(backups.back().date);
    if (disk && laterDisk)
        // tr: In the banner above search results: 2 or more, a disk's name, two days (“18 Nov”), another disk's name.
        return localized({"%lld backups on %@ from %@ to %@ are known only as part of the next backup on %@: a file "
                          "that existed only around one of them isn’t listed.",
            backups.size(), *disk, first, last, *laterDisk});
    // tr: In the banner above search results: 2 or more, and two days (“18 Nov”).
    return localized({"%lld backups from %@ to %@ are known only as part of a later backup: a file that existed only "
                      "around one of them isn’t listed.",
        backups.size(), first, last});
}

} // namespace corvane
