/*
 * Turns the model's name search into a view: an error page, a spinner, a page for no matches, or a
 * table of results with notes under it. SearchAnswer picks among these from the model's error,
 * listing and query, and the table's cells take their words from the helper functions above it.
 * Rows are known by path throughout: the same string serves selection, context menu and opening
 * the history. The outer body reads the selection and uses it to choose the inspector, apart from
 * the table.
 */
#include "Corvane/Browser/History/SearchResultsView.h"

#include "Corvane/Browser/Changes/ChangeInspector.h"
#include "Corvane/Browser/Changes/FileIcon.h"
#include "Corvane/Browser/Changes/FileInspector.h"
#include "Corvane/Browser/Changes/FollowingInspector.h"
#include "Corvane/Browser/Changes/TreatmentMenu.h"
#include "Corvane/Browser/Find/FindInBackupsBanner.h"
#include "Corvane/Browser/History/HistoryTexts.h"
#include "Corvane/Browser/Model/BrowserModel.h"
#include "Corvane/Browser/Text/BrowserText.h"
#include "Corvane/Browser/Text/Footnote.h"
#include "Platform/Foundation/Paths.h"
#include "Platform/Foundation/Text.h"
#include "Platform/Interface/Views.h"
#include "Sources/Base/UILanguage.h"

#include <algorithm>

namespace corvane {

using namespace platform::ui;

namespace {

// True only for something within a package, not for the package itself. With package "/A/B.app",
// the path "/A/B.app/x" gives true and "/A/B.app" gives false; without a package the first test
// ends it before the dereference.
bool isInsidePackage(const SearchResult& result) { return result.package && *result.package != result.path; }

// Hidden takes precedence: a hidden match inside a package is marked only as hidden, and its
// package isn't named.
std::string folderCaption(const SearchResult& result, const BrowserText& text)
{
    const std::string folder = text.pathDisplay(platform::paths::parent(result.path));
    if (result.hidden)
        // tr: After a search result's folder: the match is hidden in Finder.
        return folder + " · " + UILanguage::localized("Hidden");
    return isInsidePackage(result) ? folder + " · " + BrowserText::packageSuffix(*result.package) : folder;
}

// Uses the most exact time there is: the change's own time, else the date of the backup that
// showed it, else the kind of change alone. Only the first form can carry the approximate mark.
std::string lastChangeText(const BrowseChange& change, const BrowserText& text)
{
    const std::string kind = BrowserText::changeKind(change);
    if (change.changedAt)
        // tr: Search results' Last Change column: a change and when. First %@: the change, “Changed”, “Deleted”,
        // “Added”; second: when, in-sentence form (“today, 14:10”, “Thu 1 Oct, 17:10”).
        return UILanguage::localized({"%@ %@", kind, text.dateInSentence(*change.changedAt)}) +
               (change.changedAtIsApproximate ? HistoryTexts::approximateMark : "");
    if (change.backupID)
        // tr: Search results' Last Change column (two lines at most), when only the backup is known. First %@: the
        // change, “Changed”, “Deleted”; second: the backup's date in-sentence form (“today, 14:10”, “Thu 1 Oct,
        // 17:10”).
        return UILanguage::localized(
            {"%@ by the backup from %@", kind, text.dateInSentence(BrowseBackup::forKey(*change.backupID).date)});
    return kind;
}

Element resultNameCell(const SearchResult& result, const BrowserText& text)
{
    // The name is cut in the middle, so its start and extension stay readable. The folder line is
    // cut at its head, which keeps the nearest folder and the suffix after it.
    const VStack lines({.alignment = Horizontal::leading, .spacing = 1},
        {
            Text(result.name()) | truncated(Truncation::middle),
            footnote(folderCaption(result, text)) | truncated(Truncation::head),
        });
    return HStack({FileIcon{result.path, result.isFolder, 22}, lines}) | padding({.vertical = 2});
}

// The column numbers follow the order of `columns` in resultsTable: 0 name, 1 last change, 2
// number of versions. Reordering them there means changing the tests here. A result without a last
// change gets an empty cell.
Element resultCell(const SearchResult& result, std::size_t column, const BrowserText& text)
{
    if (column == 0)
        return resultNameCell(result, text);
    const std::string words = column == 2 ? BrowserText::versionCount(result.versionCount, result.versionCountIsMinimum)
                              : result.lastChange ? lastChangeText(*result.lastChange, text)
                                                  : "";
    return Text(words) | foreground(Color::secondary) | lineLimit(2) | idealHeight();
}

// `package` and `isPackage` exclude each other: the first is set for an item within a package, the
// second for the package itself.
ChangeRows::Target menuTarget(const SearchResult& result)
{
    return {.path = result.path,
        .isFolder = result.isFolder,
        .isHidden = static_cast<bool>(result.hidden),
        .package = isInsidePackage(result) ? std::optional(*result.package) : std::nullopt,
        .isPackage = result.package && *result.package == result.path};
}

Element resultsTable(const std::shared_ptr<BrowserModel>& model, const std::shared_ptr<const SearchListing>& listing)
{
    // Points at the rows but shares ownership of the whole listing, so the closures below keep it
    // alive without copying it, even after the model moves on to another listing.
    const std::shared_ptr<const std::vector<SearchResult>> results(listing, &listing->results);
    const Binding<std::optional<std::string>> selection([model] { return *model->searchSelection; },
        [model](std::optional<std::string> path) { model->setSearchSelection(std::move(path)); });
    const auto menu = [model, results](const std::string& path) {
        // Finds the first row with this path, so paths have to be unique within a listing. A path
        // that is no longer there gets an empty menu.
        const auto found = std::ranges::find(*results, path, &SearchResult::path);
        return found == results->end() ? MenuItems() : treatmentMenu(model, menuTarget(*found));
    };
    const std::vector<Table::Column> columns{
        // tr: Search results: column title.
        {UILanguage::localized("Name"), 200, 290},
        // tr: Search results: column title.
        {UILanguage::localized("Last Change"), 140, 170},
        // tr: Search results: title of the column with the number of versions.
        {UILanguage::localized("In Backups"), 110, 120},
    };
    const Table::Rows rows{results->size(), [results](std::size_t row) { return ListRow{(*results)[row].path}; },
        [results, text = model->text()](
            std::size_t row, std::size_t column) { return resultCell((*results)[row], column, text); }};
    return Table(selection, {.open = [model](const std::string& path) { model->openHistory(path); }, .menu = menu},
               columns, rows) |
           quickLookKeys(model->quickLook);
}

Element noMatches(const std::string& query)
{
    // tr: Search without results. %@: the search text.
    return EmptyPage(UILanguage::localized({"No matches for “%@” in the index", query}), "magnifyingglass",
        // tr: Under No matches for “…” in the index.
        UILanguage::localized("No file by that name in the indexed changes."));
}

Element limitNotes(const std::shared_ptr<BrowserModel>& model, const SearchListing& listing)
{
    // Borrows `listing` and `model` by reference, so it has to run before this function returns.
    // The button's action holds its own copy of the model pointer.
    const auto hiddenLink = [&] {
        return Button(BrowserText::hiddenMatchesRow(listing.moreHidden, listing.isPartial),
                   [model] { model->showHiddenMatches(); }) |
               linkButtons() | font(12) | padding({.bottom = 8});
    };
    return group({
        when(BrowserText::searchLimitNote(listing.results, listing.isTruncated, listing.isPartial),
            [](const std::string& note) { return footnote(note) | padding(8); }),
        when(listing.moreHidden > 0, hiddenLink),
    });
}

/// It doesn't read the selection, so that moving that builds no rows anew.
struct SearchAnswer {
    std::shared_ptr<BrowserModel> model;

    Element body() const
    {
        if (const std::optional<std::string>& error = *model->searchError)
            // tr: Title over the error of a search.
            return EmptyPage(UILanguage::localized("Search failed"), "exclamationmark.triangle", *error);
        const std::shared_ptr<const SearchListing> listing = model->searchResults;
        const std::string query = platform::trimmed(*model->query);
        // A listing counts only for the query it was made for: with results for "repo" and
        // "report" in the field, the spinner shows. Spaces around the typed text don't matter,
        // provided that searchResultsQuery is stored trimmed.
        if (!listing || *model->searchResultsQuery != query)
            return Spinner() | fill();

        const std::optional<FindInBackupsHint>& hint = *model->searchHint;
        const bool hasResults = !listing->results.empty();
        // A prominent hint puts the banner above the answer, with or without results. Otherwise
        // the footnote offers the same action below, but only when there are results, so the two
        // never appear together.
        const bool hasBanner = hint && hint->emphasis == FindInBackupsHint::Emphasis::prominent;
        const Handler<> findInBackups = [this] { model->openFindInBackups(*model->query); };
        return VStack({.spacing = 0},
                   {
                       when(hasBanner,
                           [&] {
                               return FindInBackupsBanner{*hint, hasResults, model->text(), findInBackups};
                           }),
                       hasResults ? resultsTable(model, listing) : noMatches(query),
                       when(hasResults, [&] { return limitNotes(model, *listing); }),
                       when(hasResults && !hasBanner, [&] { return FindInBackupsFootnote{findInBackups}; }),
                   }) |
               fill(Alignment::top);
    }

    // Compares the model pointer, not what the model holds, so two answers over the same model are
    // equal whatever is selected.
    friend bool operator==(const SearchAnswer&, const SearchAnswer&) = default;
};

} // namespace

Element SearchResultsView::body() const
{
    const auto panel = [this]() -> Element {
        const SearchResult* const result = model->selectedSearchResult();
        if (!result)
            return {};
        // A result with a known last change is inspected as that change, any other as a plain
        // file.
        if (result->lastChange)
            return ChangeInspector{model, *result->lastChange, attention};
        return FileInspector{model, *result};
    };
    const SearchResult* const selected = model->selectedSearchResult();
    return SearchAnswer{model} | FollowingInspector{selected ? std::optional(selected->path) : std::nullopt, panel};
}

} // namespace corvane
