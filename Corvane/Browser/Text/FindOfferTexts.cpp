#include "Corvane/Browser/Text/BrowserText.h"

#include "Corvane/Browser/Text/TextPieces.h"
#include "Sources/Browse/FindInBackupsHint.h"

namespace corvane {

using namespace wording;

namespace {

/// What the index lacks, as the banner's title says it.
struct BannerTitle {
    platform::TextKey withoutResults;
    platform::TextKey withResults;
};

BannerTitle titleForMissingBackups(const FindInBackupsHint& hint)
{
    using platform::TextKey;
    if (!hint.indexStart)
        // tr: Title of the banner above search results.
        return {TextKey("The index is still being built."),
            // tr: Title of the banner above search results, where the search has found something.
            TextKey("Not what you’re looking for? The index is still being built.")};
    if (hint.onlyRecentMissing && hint.recentAddedByItself)
        // tr: Title of the banner above search results.
        return {TextKey("The last few backups are still being scanned."),
            // tr: Title of the banner above search results, where the search has found something.
            TextKey("Not what you’re looking for? The last few backups are still being scanned.")};
    if (hint.onlyRecentMissing)
        // tr: Title of the banner above search results.
        return {TextKey("The last few backups aren’t scanned yet."),
            // tr: Title of the banner above search results, where the search has found something.
            TextKey("Not what you’re looking for? The last few backups aren’t scanned yet.")};
    if (hint.indexReachesOldest && hint.missingSince)
        // tr: Title of the banner above search results.
        return {TextKey("Some backups aren’t scanned yet."),
            // tr: Title of the banner above search results, where the search has found something.
            TextKey("Not what you’re looking for? Some backups aren’t scanned yet.")};
    // tr: Title of the banner above search results.
    return {TextKey("Older backups aren’t scanned yet."),
        // tr: Title of the banner above search results, where the search has found something.
        TextKey("Not what you’re looking for? Older backups aren’t scanned yet.")};
}

/// Only the newest backups are missing, from `missingSince` on.
std::string recentGapSentence(const BrowserText& text, const FindInBackupsHint& hint)
{
    const std::string since = text.dateInSentence(*hint.missingSince);
    if (!hint.indexStart || *hint.indexStart >= *hint.missingSince)
        // tr: Under “The last few backups aren’t scanned yet.” %@: “yesterday, 14:10”, “Thu 1 Oct, 14:10” (with its
        // article).
        return localized({"Since %@.", since});
    if (hint.olderPartly)
        // tr: Under “The last few backups aren’t scanned yet.” %@: as in “Since %@.”
        return localized({"Since %@; the older backups are in the index.", since});
    // tr: Under “The last few backups aren’t scanned yet.” %@: as in “Since %@.”
    return localized({"Since %@; the older backups are all in the index.", since});
}

/// The index begins with the oldest backup and lacks some from `missingSince` on.
std::string innerGapSentence(const BrowserText& text, const FindInBackupsHint& hint, const std::string& oldest)
{
    const std::string first = text.shortDay(*hint.missingSince);
    const std::string last = text.shortDay(hint.missingUntil.value_or(*hint.missingSince));
    if (first == last && hint.missingAfterGap)
        // tr: In the banner above search results. Each %@: a day, “18 Nov”.
        return localized(
            {"The index reaches back to your oldest backup (%@); backups from %@ and some newer ones aren’t in it yet.",
                oldest, first});
    if (first == last)
        // tr: In the banner above search results. Each %@: a day, “18 Nov”.
        return localized(
            {"The index reaches back to your oldest backup (%@); backups from %@ aren’t in it yet.", oldest, first});
    if (hint.missingAfterGap)
        // tr: In the banner above search results. Each %@: a day, “18 Nov”.
        return localized({"The index reaches back to your oldest backup (%@); backups from %@ to %@ and some newer "
                          "ones aren’t in it yet.",
            oldest, first, last});
    // tr: In the banner above search results. Each %@: a day, “18 Nov”.
    return localized({"The index reaches back to your oldest backup (%@); backups from %@ to %@ aren’t in it yet.",
        oldest, first, last});
}

std::string coverageSentence(const BrowserText& text, const FindInBackupsHint& hint)
{
    if (hint.onlyRecentMissing && hint.missingSince)
        return recentGapSentence(text, hint);
    const std::string oldest = text.shortDay(*hint.backupsStart);
    if (hint.indexReachesOldest && hint.missingSince)
        return innerGapSentence(text, hint, oldest);
    if (hint.indexStart)
        // tr: In the banner above search results. Each %@: a day, “18 Nov”.
        return localized(
            {"The index covers %@ – now; your backups go back to %@.", text.shortDay(*hint.indexStart), oldest});
    // tr: In the banner above search results. %@: a day, “18 Nov”.
    return localized({"Your backups go back to %@.", oldest});
}

} // namespace

std::string BrowserText::findBannerTitle(const FindInBackupsHint& hint, bool hasResults)
{
    if (!hint.indexIsPartial)
        // tr: Title of the banner above search results where the index covers every backup.
        return localized({"Not in the index?"});
    if (hint.indexStart && !hint.innerBackups.empty())
        return innerBackupsSummary(std::ssize(hint.innerBackups));
    const BannerTitle title = titleForMissingBackups(hint);
    return localized({hasResults ? title.withResults : title.withoutResults});
}

std::string BrowserText::findBannerDetail(const FindInBackupsHint& hint) const
{
    // tr: Last sentence of the banner above search results.
    const std::string offer = localized({"If you know which folder the file was in, look in the backups directly."});
    if (!hint.indexIsPartial || !hint.backupsStart)
        return offer;
    if (!hint.indexStart || hint.innerBackups.empty())
        return sentences({coverageSentence(*this, hint), offer});
    return sentences(
        {innerBackupsSentence(hint.innerBackups), hint.missingSince ? coverageSentence(*this, hint) : "", offer});
}

} // namespace corvane
