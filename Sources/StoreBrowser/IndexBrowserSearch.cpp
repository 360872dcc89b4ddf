/*
 * Finds indexed paths by name and describes each chosen one with its history, its last change and
 * its live state. Names are read page by page into a selection that keeps a bounded number of
 * matches but counts all it is given. Histories are then read only for the chosen matches, at the
 * same index state as the names. Change times and live lookups follow after the consistent read,
 * and a live state overrides what the index says about folders.
 */
#include "Platform/Foundation/Paths.h"
#include "Platform/Foundation/Text.h"
#include "Sources/Base/BlockingWork.h"
#include "Sources/Base/FileExtension.h"
#include "Sources/Browse/BrowseSearch.h"
#include "Sources/StoreBrowser/IndexBrowser.h"
#include "Sources/StoreBrowser/IndexHistory.h"
#include "Sources/StoreBrowser/PathBackups.h"

#include <algorithm>

// The search by name.

namespace corvane {
namespace {

// A page with fewer rows than this is taken as the last one, so the size asked for and the size
// compared must stay the same.
constexpr std::int64_t searchPageSize = 2'000;
/// No further page is read after so many matches.
constexpr std::int64_t maxSearchMatches = 20'000;

// Keeps the placement beside the match, so that the classifier is not asked again when the result
// is built.
struct PlacedMatch {
    PathMatch match;
    Placement placement;
};

/// Sorts matches into the three parts of an answer: shown items, shown contents of packages, hidden items.
class SearchSelection {
public:
    SearchSelection(std::int64_t limit, std::optional<std::int64_t> hiddenLimit)
        : limit_(limit), hiddenLimit_(hiddenLimit)
    {}

    void add(PlacedMatch placed)
    {
        const Placement& placement = placed.placement;
        // A package's own path is not inside the package: it competes with the ordinary visible
        // items, and only its contents are put second.
        const bool isInsidePackage = placement.package && *placement.package != placed.match.path;
        Part& part = placement.hidden ? hidden_ : isInsidePackage ? inside_ : visible_;
        // The count rises even when the match is not kept, which lets `choose` tell how many were
        // left out. Without a hidden limit, up to `limit_` hidden matches are kept, since the room
        // left for them is known only at the end.
        if (++part.count <= (placement.hidden ? hiddenLimit_.value_or(limit_) : limit_))
            part.kept.push_back(std::move(placed));
    }

    /// Further matches would not change which ones are chosen, or there were too many.
    bool isDone() const
    {
        // With a limit of 100 and no hidden limit, this needs 101 visible and 100 hidden matches.
        // The one beyond the limit proves that the answer is truncated. Contents of packages do
        // not matter here, because visible items already fill the room.
        return (visible_.count > limit_ && hidden_.count >= hiddenLimit_.value_or(limit_)) ||
               visible_.count + inside_.count + hidden_.count >= maxSearchMatches;
    }

    /// The matches to answer with; the listing learns what was left out.
    std::vector<PlacedMatch> choose(SearchListing& listing) const
    {
        std::vector<PlacedMatch> chosen;
        const auto take = [&chosen](const Part& part, std::int64_t room) {
            // The clamp turns a negative or excessive room into a valid count, so the iterator
            // never passes the end of the kept matches.
            const std::int64_t count = std::clamp<std::int64_t>(room, 0, std::ssize(part.kept));
            chosen.insert(chosen.end(), part.kept.begin(), part.kept.begin() + count);
            return count;
        };
        // Visible items go first, and contents of packages fill what remains. With a limit of 10,
        // 7 visible and 5 inside, 7 + 3 are shown and the listing is truncated, as 10 < 12. Hidden
        // items then get no room unless they have a limit of their own.
        std::int64_t shown = take(visible_, limit_);
        shown += take(inside_, limit_ - shown);
        listing.isTruncated = shown < visible_.count + inside_.count;
        listing.moreHidden = hidden_.count - take(hidden_, hiddenLimit_.value_or(limit_ - shown));
        return chosen;
    }

private:
    struct Part {
        std::vector<PlacedMatch> kept; // the first ones
        std::int64_t count = 0;
    };

    const std::int64_t limit_;
    const std::optional<std::int64_t> hiddenLimit_;
    Part visible_;
    Part inside_;
    Part hidden_;
};

/// Reads pages of names until the selection is done. Answers whether names may be left.
bool selectMatches(const std::string& text, const IndexReader& reader, const IndexCoverage& coverage,
    const ChangeClassifier& classifier, SearchSelection& selection)
{
    const std::vector<std::string> terms = BrowseSearch::terms(text);
    std::optional<std::string> cursor;
    do {
        BlockingWork::checkCancellation();
        // Each page is its own read, tied to the state that the coverage describes, so that pages
        // of different index states are not mixed.
        const std::vector<PathMatch> page =
            reader.atStateOf(coverage, [&] { return reader.store().searchPaths(terms, cursor, searchPageSize); });
        for (const PathMatch& match : page) {
            // The store searches by terms; this second test against the whole text decides what
            // counts as a match.
            if (BrowseSearch::matches(match.path, text))
                selection.add({match, classifier.placement(match.path, match.isFolder)});
        }
        // A last page that is exactly full cannot be told from one with more behind it, so it
        // costs another read or leaves the answer marked as partial.
        if (std::ssize(page) < searchPageSize)
            return false;
        // The cursor is the last path read, even if that path was no match; otherwise rows would
        // be read twice. The page is full here, so it has a last element.
        cursor = page.back().path;
    } while (!selection.isDone());
    return true;
}

/// What the index knows of a match. Called inside a read transaction.
SearchResult searchResultFor(const PlacedMatch& placed, ChangeIndexStore& store, PathBackups& backups)
{
    const std::string& path = placed.match.path;
    // The extension is checked as well, so a package that the classifier does not report still
    // gets its inner changes read.
    const bool isPackage = placed.placement.package == path || isPackageExtension(platform::paths::lastComponent(path));
    const IndexHistory indexed = IndexHistory::read(store, backups, path, isPackage);

    SearchResult result;
    result.path = path;
    // For a package, the folder flag of the match fills in where the history does not know the
    // path as a folder.
    result.isFolder = indexed.history.isFolder || (isPackage && placed.match.isFolder);
    result.versionCount = std::ssize(indexed.history.versions);
    result.versionCountIsMinimum = !indexed.history.isComplete();
    result.hidden = placed.placement.hidden;
    result.package = placed.placement.package;
    if (indexed.lastChange) {
        BrowseChange& change = result.lastChange.emplace(indexed.lastChange->shown(backups));
        // The change must carry a backup that can be seen from this path, since both are used
        // without a test.
        change.span = backups.seenFrom(path).backup(*change.backupID)->span;
        change.hidden = result.hidden;
        change.package = result.package;
    }
    return result;
}

} // namespace

SearchListing IndexBrowser::search(const std::string& text, std::int64_t limit, const FolderOverrides& overrides,
    std::optional<std::int64_t> hiddenLimit)
{
    const std::string name = platform::trimmed(text);
    // A blank text or a limit below 1 ends here, before any backup list or index is read.
    if (name.empty() || limit < 1)
        return {};
    const BrowseBackupList list = inputs_.backupList();
    const Context context = cache_.context(overrides);

    // Declared outside the read because the change times below need the same coverage that the
    // results were built from.
    std::optional<IndexCoverage> coverage;
    SearchListing listing = reader_.consistently([&] {
        coverage = readCoverage(list);
        SearchListing found;
        SearchSelection selection(limit, hiddenLimit);
        found.isPartial = selectMatches(name, reader_, *coverage, context.classifier, selection);
        PathBackups backups(*coverage);
        reader_.atStateOf(*coverage, [&] {
            for (const PlacedMatch& placed : selection.choose(found)) {
                BlockingWork::checkCancellation();
                found.results.push_back(searchResultFor(placed, store(), backups));
            }
        });
        return found;
    });

    std::vector<BrowseChange> lastChanges;
    for (const SearchResult& result : listing.results) {
        if (result.lastChange)
            lastChanges.push_back(*result.lastChange);
    }
    // The times of all changes are worked out in one call and then applied to each result.
    const ChangeTimes times = changeTimes(lastChanges, *coverage);
    for (SearchResult& result : listing.results) {
        if (result.lastChange)
            times.apply(*result.lastChange);
        const FileLookup live = inputs_.fileSystem->lookup(result.path);
        result.existsOnMac = live.exists();
        // Where the lookup has no state, the folder flag from the index stays.
        if (live.stat())
            result.isFolder = live.stat()->state == ItemState::directory;
    }
    return listing;
}

} // namespace corvane
