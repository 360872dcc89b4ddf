#include "Corvane/Browser/Text/BrowserText.h"

#include "Corvane/Browser/Text/TextPieces.h"
#include "Platform/Language/Numbers.h"
#include "Sources/Browse/ChangeListing.h"
#include "Sources/Browse/SearchListing.h"

#include <algorithm>

namespace corvane {

using namespace wording;

namespace {

constexpr std::int64_t visibleItemLimit = 2000;
constexpr std::int64_t changesPerPage = 5000;

} // namespace

std::string BrowserText::listLimitNote(const ChangeListing& listing) const
{
    // tr: Under a change list that its limit cut short. The number is in the thousands.
    const std::string shown =
        localized({"Showing the first %lld visible items, newest backups first (a package counts as one).",
            listing.entryCount()});
    const auto cut = std::ranges::find_if(listing.groups, &ChangeGroup::isCut);
    if (cut == listing.groups.end())
        return shown;

    const BrowseBackup* backup = newestBackup(cut->header);
    if (!backup)
        // tr: Follows “Showing the first … visible items …”. “It”: the list.
        return sentences(
            {shown, localized({"It stops partway through the changes not backed up yet: counts of visible changes "
                               "there include only the ones shown. Package and hidden counts are exact."})});
    const std::string date = dateInSentence(backup->date);
    // tr: Follows “Showing the first … visible items …”. “It”: the list. %@: “today, 14:10”, “Thu 1 Oct, 14:10” (with
    // its article).
    return sentences({shown, localized({"It stops partway through the backup of %@: counts of visible changes there "
                                        "include only the ones shown. Package and hidden counts are exact.",
                                 date})});
}

std::string BrowserText::moreThanShownHelp()
{
    const std::string limit = platform::numberText(visibleItemLimit, UILanguage::currentLocale());
    // tr: Tooltip of “More changes than shown” after a group's header. %@: “2,000”.
    return localized(
        {"The list holds at most %@ visible items, newest backups first (a package counts as one item), and stops "
         "partway through this backup. Counts of its folders are lower bounds; package and hidden counts are exact.",
            limit});
}

std::string BrowserText::showNextLink(std::int64_t changesLeft)
{
    // tr: Link that loads more changes of a folder: how many it loads, and how many are left in all.
    return localized({"Show next %lld (%lld more)", std::min(changesLeft, changesPerPage), changesLeft});
}

std::string BrowserText::showOlderBackupsLink(std::int64_t backupsLeft)
{
    // tr: Link after the listed backups. %lld: how many older ones are left out.
    return localized({counted("Show Older Backups (%lld more)", "Show Older Backups (%lld more)"), backupsLeft});
}

std::optional<std::string> BrowserText::searchLimitNote(
    const std::vector<SearchResult>& results, bool isTruncated, bool isPartial)
{
    if (isPartial)
        // tr: Under search results.
        return localized({"So many names match that Quillmere looked at only part of them. Type more of the name to "
                          "narrow it down."});
    if (!isTruncated)
        return std::nullopt;
    const auto visible = std::ranges::count_if(results, [](const SearchResult& result) { return !result.hidden; });
    // tr: Under search results that were cut short. The number is in the hundreds.
    return localized({"Showing the first %lld visible matches. Type more of the name to narrow it down.", visible});
}

std::string BrowserText::hiddenMatchesRow(std::int64_t count, bool isLowerBound)
{
    if (isLowerBound)
        // tr: Row of the search results that loads the matches that Finder hides: at least so many.
        return localized({"Hidden · %lld+ more matches", count});
    // tr: Row of the search results that loads the matches that Finder hides.
    return localized({counted("Hidden · %lld more match", "Hidden · %lld more matches"), count});
}

std::string BrowserText::packageSuffix(const std::string& package)
{
    // tr: After the folder of a search result that lies in a package. %@: the package's name.
    return localized({"Inside “%@”", nameWithoutExtension(package)});
}

std::string BrowserText::itemCount(std::int64_t count)
{
    // tr: Find in Backups: the size of a folder, and the count above a listing.
    return localized({counted("%lld item", "%lld items"), count});
}

} // namespace corvane
