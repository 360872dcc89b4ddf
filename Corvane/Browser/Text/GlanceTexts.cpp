#include "Corvane/Browser/Text/BrowserText.h"

#include "Corvane/Browser/Text/TextPieces.h"
#include "Platform/Language/Wording.h"
#include "Sources/Browse/Glance/Glance.h"
#include "Sources/Browse/Glance/GlanceQuery.h"

#include <algorithm>

namespace corvane {

using namespace wording;

namespace {

constexpr std::int64_t usualGlanceDays = 7;

std::string unknownShare(std::size_t unknown, const Glance& glance)
{
    if (glance.backups.size() == 1)
        // tr: Under the week strip of At a Glance, whose days hold a single backup: “… for 1 of 1 backup in these 7
        // days”.
        return localized({"Changes not known for %lld of %lld backup in these %lld days", unknown, 1, glance.days});
    // tr: Under the week strip of At a Glance: “… for 1 of 9 backups in these 7 days”.
    return localized(
        {"Changes not known for %lld of %lld backups in these %lld days", unknown, glance.backups.size(), glance.days});
}

/// The footer has two counts. The visible one chooses the plural form, the hidden one the key.
platform::TextKey footerKey(const Glance& glance)
{
    if (glance.isEmpty() && glance.hidden == 1)
        // tr: Footer of At a Glance where it lists no document. The second number is 1.
        return counted("%lld visible change and %lld hidden change in these backups.",
            "%lld visible changes and %lld hidden change in these backups.");
    if (glance.isEmpty())
        // tr: Footer of At a Glance where it lists no document. The second number is never 1.
        return counted("%lld visible change and %lld hidden changes in these backups.",
            "%lld visible changes and %lld hidden changes in these backups.");
    if (glance.hidden == 1)
        // tr: Footer of At a Glance: what its lists leave out. The second number is 1.
        return counted("Also %lld other visible change and %lld hidden change in these backups.",
            "Also %lld other visible changes and %lld hidden change in these backups.");
    // tr: Footer of At a Glance: what its lists leave out. The second number is never 1.
    return counted("Also %lld other visible change and %lld hidden changes in these backups.",
        "Also %lld other visible changes and %lld hidden changes in these backups.");
}

} // namespace

std::string BrowserText::glanceNote(const GlanceItem& item) const
{
    const bool isDeleted = item.change.kind == BrowseChange::Kind::deleted;
    if (isDeleted && item.movedTo && isInTrash(*item.movedTo))
        // tr: What happened to a document, in its row of At a Glance.
        return localized({"Moved to the Trash"});
    if (isDeleted && item.movedTo)
        // tr: What happened to a document, in its row of At a Glance: it was moved where Finder doesn't show it.
        return localized({"Moved out of sight"});
    if (isDeleted || item.backupCount < 2)
        return changeKind(item.change);
    // tr: What happened to a document, in its row of At a Glance. %lld: 2 or more.
    return localized({"Changed in %lld backups", item.backupCount});
}

std::optional<std::string> BrowserText::glanceRowNote(const GlanceItem& item)
{
    const bool isDeleted = item.change.kind == BrowseChange::Kind::deleted;
    if (isDeleted && !item.existsOnMac)
        // tr: Tooltip of a deleted document's row in At a Glance.
        return localized({"Quillmere can’t check whether it is back on this Mac. Full Disk Access may be missing."});
    if (isDeleted && item.movedTo)
        // tr: Tooltip of a deleted document's row in At a Glance.
        return localized(
            {"Moved where Finder doesn’t show it, which is how Finder deletes. It is no longer where it was."});
    if (item.backupCount < 2)
        return std::nullopt;
    // tr: Tooltip of a document's row in At a Glance. %lld: 2 or more.
    return localized(
        {"Changed in %lld backups of these days, as far as Quillmere has indexed them.", item.backupCount});
}

std::string BrowserText::scanSpanHelp(platform::Time start, platform::Time end) const
{
    // tr: Tooltip of a document's row in At a Glance. Both %@: “today, 14:10”, “Thu 1 Oct, 14:10” (with its article).
    return localized({"Found by comparing the backups of %@ and %@, so it changed some time between them.",
        dateInSentence(start), dateInSentence(end)});
}

std::optional<std::string> BrowserText::glanceRowHelp(const GlanceItem& item) const
{
    const std::optional<std::string> note = glanceRowNote(item);
    const std::optional<GlanceItem::Interval> interval = item.interval();
    if (!interval)
        return note;
    return sentences({note.value_or(""), scanSpanHelp(interval->from, interval->until)});
}

std::string BrowserText::glanceFolderLine(std::int64_t documents)
{
    // tr: Under the title of a folder's row in At a Glance, and inside counts: “3 documents and 1 project”.
    return localized({counted("%lld document", "%lld documents"), documents});
}

std::string BrowserText::moreDocuments(std::int64_t count)
{
    // tr: Under an open folder of At a Glance that lists only its newest documents. “All Changes”: the page.
    return localized(
        {counted("%lld more document here; All Changes lists it.", "%lld more documents here; All Changes lists them."),
            count});
}

std::string BrowserText::moreNotShown(std::int64_t count)
{
    // tr: Under a list that its limit cut short, in At a Glance and in Last Copy at Risk.
    return localized({counted("%lld more not shown here", "%lld more not shown here"), count});
}

std::string BrowserText::glanceStripCaption(const Glance& glance) const
{
    if (glance.isExtended)
        // tr: Above the week strip where it reaches further back than usual. %@: its first day, “Mon 16 Nov”.
        return platform::nonBreaking(localized({"%@ – Today", dayDate(glance.since)}));
    // tr: Above the week strip. %lld: 7.
    return localized({"Last %lld days", glance.days});
}

std::string BrowserText::glanceStripCaptionHelp()
{
    // tr: Tooltip of the caption above the week strip. The numbers: 7, 5 and 30.
    return localized({"At a Glance shows the last %lld days, or goes back further until %lld days with backups are in "
                      "it, at most %lld days.",
        usualGlanceDays, GlanceQuery::defaultMinimumBackupDays, GlanceQuery::defaultMaximumDays});
}

std::optional<std::string> BrowserText::glanceCoverageLine(const Glance& glance)
{
    const std::size_t unknown = glance.unknownBackups().size();
    const std::size_t partial = glance.partialBackups().size();
    if (partial == 0)
        return unknown == 0 ? std::nullopt : std::optional(unknownShare(unknown, glance));
    if (unknown == 0)
        // tr: Under the week strip of At a Glance.
        return localized(
            {counted("Some locations not indexed in %lld backup", "Some locations not indexed in %lld backups"),
                partial});
    return parts({unknownShare(unknown, glance),
        // tr: Under the week strip of At a Glance, after “Changes not known for … · ”.
        localized({counted("some locations not indexed in %lld backup", "some locations not indexed in %lld backups"),
            partial})});
}

std::string BrowserText::glanceCoverageHelp(const Glance& glance)
{
    const auto inner = std::ranges::count_if(
        glance.unknownBackups(), [](const BrowseBackup& backup) { return backup.listedWith.has_value(); });
    return sentences({
        // tr: Tooltip of “Changes not known for … backups” in At a Glance.
        localized(
            {"Quillmere hasn’t indexed these backups (for example because they were made before it ran, or since its "
             "last index run), or only some locations of them. At a Glance shows only what the index knows."}),
        inner > 0 ? coverageInnerNote(inner) : "",
        glance.unknownWithSeveralDestinations.empty() ? "" : scanWaitsForOneDisk(),
    });
}

std::string BrowserText::glanceFooter(const Glance& glance)
{
    return localized({footerKey(glance), glance.otherVisible, glance.hidden});
}

} // namespace corvane
