/*
 * Runs the search for the typed text and applies its answer to the model. A new query cancels the
 * running task, and after a short delay the source is searched in the background. applySearch then
 * stores the results, hint and error, and selects the first result if the selected one is gone. A
 * blank query clears the results and leaves search mode. Each change of the selection loads the
 * history that belongs to it.
 */
#include "Corvane/Browser/Model/BrowserModel.h"

#include "Corvane/Browser/Model/BackgroundLoad.h"
#include "Platform/Foundation/Text.h"
#include "Platform/Threads/Callback.h"

#include <algorithm>

namespace corvane {
namespace {

constexpr std::int64_t searchLimit = 200;

/// Whether the scanner fills in older backups without the user's help.
bool olderBackupsPending(const std::optional<PipelineStatus>& status)
{
    const auto note = status && status->backupScan ? status->backupScan->olderBackupsNote() : std::nullopt;
    return note && note->localDisk;
}

// The arguments are taken by value because the coroutine outlives the call that starts it.
// Cancellation is checked after the wait, so a search replaced during the delay never reaches the
// source.
template <class Work, class Apply>
platform::Task<> searchAfter(double delay, Work work, Apply apply)
{
    if (delay > 0)
        co_await platform::sleepFor(delay);
    if (!platform::isTaskCancelled())
        co_await loadInBackground("Browser: search", work, apply);
}

} // namespace

// The results carry their own failure, so a failed search can still bring a hint.
struct BrowserModel::SearchAnswer {
    LoadAnswer<SearchListing> results;
    std::optional<FindInBackupsHint> hint;
};

void BrowserModel::setQuery(std::string text)
{
    if (!query.set(std::move(text)))
        return;
    searchTask_.cancel();
    searchError = std::nullopt;
    // Text made only of spaces counts as empty.
    if (!platform::trimmed(*query).empty()) {
        setMode(BrowserMode::search());
        // A limit raised by showHiddenMatches belongs to the earlier query and must not carry
        // over.
        searchHiddenLimit = std::nullopt;
        return runSearch(true);
    }
    searchResults = nullptr;
    searchResultsQuery = std::nullopt;
    setSearchSelection(std::nullopt);
    if (mode->isSearch())
        setMode(BrowserMode::list());
}

void BrowserModel::runSearch(bool afterDelay)
{
    const std::string name = platform::trimmed(*query);
    if (name.empty())
        return;
    // Everything the search depends on is copied now, on the model's side, so later changes do not
    // mix into a running search.
    const auto work = [source = source, name, choices = *overrides, hiddenLimit = *searchHiddenLimit,
                          listedDates = listedBackupDates, time = now(),
                          fillsIn = olderBackupsPending(pipelineStatus())] {
        auto results =
            LoadAnswer<SearchListing>::of([&] { return source->search(name, searchLimit, choices, hiddenLimit); });
        // Gives a cancelled search the chance to end before it also asks for the backups.
        BlockingWork::checkCancellation();
        const FindInBackupsHint hint = FindInBackupsHint::make({
            .backups = LoadAnswer<std::vector<BrowseBackup>>::of([&] { return source->backups(std::nullopt); }).value,
            .listed = listedDates(),
            .results = results.value ? results.value->results.size() : 0,
            .now = time,
            .fillsInByItself = fillsIn,
        });
        return SearchAnswer{std::move(results), hint};
    };
    const auto apply = [this, name](LoadAnswer<SearchAnswer> answer) {
        // If the work as a whole failed, an answer is made up from that failure, with no results
        // and no hint.
        applySearch(name, std::move(answer.value).value_or(SearchAnswer{{std::nullopt, answer.failure}}));
    };
    // Needed here as well, because showHiddenMatches and overridesChanged start a search without
    // going through setQuery.
    searchTask_.cancel();
    searchTask_ = tasks_.start(
        [work, apply, delay = afterDelay ? intervals.searchDelay : 0] { return searchAfter(delay, work, apply); });
}

void BrowserModel::applySearch(const std::string& text, SearchAnswer answer)
{
    searchResultsQuery = text;
    searchHint = std::move(answer.hint);
    searchError = answer.results.value ? std::nullopt : answer.results.failure.messageUnlessIndexMissing();
    SearchListing found = std::move(answer.results.value).value_or(SearchListing());
    // Equal results keep the old object, and with it the pointers into it. A failed search stores
    // an empty listing.
    if (!*searchResults || found != **searchResults)
        searchResults = std::make_shared<const SearchListing>(std::move(found));
    // Looks in the listing stored just above, so the order matters. A selection that is still
    // found is left alone.
    if (!selectedSearchResult()) {
        const std::vector<SearchResult>& results = (*searchResults)->results;
        setSearchSelection(results.empty() ? std::nullopt : OptionalText(results.front().path));
    }
}

void BrowserModel::setSearchSelection(OptionalText path)
{
    if (searchSelection.set(std::move(path)))
        loadSelectionHistory(mode->isSearch());
}

void BrowserModel::showHiddenMatches()
{
    const auto isHidden = [](const SearchResult& result) { return result.hidden.has_value(); };
    // The limit grows from the hidden matches already present: with 30 of them the next search
    // gets 200 + 30 = 230, with none it gets 200.
    searchHiddenLimit = searchLimit + (*searchResults ? std::ranges::count_if((*searchResults)->results, isHidden) : 0);
    runSearch(false);
}

const SearchResult* BrowserModel::selectedSearchResult() const
{
    if (!*searchSelection || !*searchResults)
        return nullptr;
    const std::vector<SearchResult>& results = (*searchResults)->results;
    const auto found = std::ranges::find(results, **searchSelection, &SearchResult::path);
    return found == results.end() ? nullptr : &*found;
}

} // namespace corvane
