#include "Sources/Index/Store/PathSearch.h"

#include "Platform/Foundation/Text.h"
#include "Sources/Base/BlockingWork.h"
#include "Sources/Base/FileExtension.h"
#include "Sources/Index/Store/PathNames.h"
#include "Sources/Index/SubtreeChanges.h"

#include <algorithm>
#include <unordered_set>

namespace corvane {

using platform::Query;

namespace {

constexpr std::int64_t noLimit = INT64_MAX;

char lowered(char letter) { return letter >= 'A' && letter <= 'Z' ? static_cast<char>(letter - 'A' + 'a') : letter; }

/// Whether the name contains one of the forms, without regard to the case of A to Z.
bool matchesAny(std::string_view name, const std::vector<std::string>& forms)
{
    const auto same = [](char a, char b) { return lowered(a) == lowered(b); };
    return std::ranges::any_of(
        forms, [&](const std::string& form) { return !std::ranges::search(name, form, same).empty(); });
}

/// Where the characters of a valid text begin, and its end.
std::vector<std::size_t> characterStarts(std::string_view text)
{
    std::vector<std::size_t> starts;
    for (std::size_t index = 0; index < text.size(); ++index) {
        if ((static_cast<unsigned char>(text[index]) & 0xC0) != 0x80)
            starts.push_back(index);
    }
    starts.push_back(text.size());
    return starts;
}

/// The full-text index holds every run of three characters; texts that are shorter, or aren't text, can't use it.
bool hasTrigrams(const std::string& form) { return platform::isValidUTF8(form) && characterStarts(form).size() > 3; }

std::string trigramQuery(std::string_view form)
{
    const std::vector<std::size_t> starts = characterStarts(form);
    std::vector<std::string> terms;
    for (std::size_t index = 0; index + 3 < starts.size(); ++index) {
        std::string term = "\"";
        for (const char letter : form.substr(starts[index], starts[index + 3] - starts[index]))
            term += letter == '"' ? "\"\"" : std::string(1, letter);
        term += '"';
        if (std::ranges::find(terms, term) == terms.end())
            terms.push_back(std::move(term));
    }
    return platform::join(terms, " AND ");
}

std::string likePattern(std::string_view form)
{
    std::string pattern = "%";
    for (const char letter : form) {
        if (letter == '\\' || letter == '%' || letter == '_')
            pattern += '\\';
        pattern += letter;
    }
    return pattern + '%';
}

} // namespace

std::vector<PathMatch> PathSearch::find(
    std::vector<std::string> forms, const std::optional<std::string>& after, std::int64_t limit, const Limits& limits)
{
    std::erase(forms, "");
    if (forms.empty() || limit <= 0)
        return {};
    const Version now = version();
    if (last_ && last_->forms == forms && last_->version == now)
        return page(after, limit);

    const bool usesNames = std::ranges::all_of(forms, hasTrigrams) && PathNames::exist(database_);
    std::optional<std::vector<Candidate>> matches;
    if (usesNames)
        matches = candidates(forms, Matching::fullText, limits.candidates);
    if (!matches) {
        if (auto found = walk(forms, after, limit, limits.walkBudget))
            return *std::move(found);
        matches = candidates(forms, usesNames ? Matching::fullText : Matching::everyName, noLimit);
    }
    sortByPath(*matches, &Candidate::path);
    last_ = Answer{std::move(forms), now, *std::move(matches)};
    return page(after, limit);
}

/// At most `limit` changed paths of the kept answer, behind `after`.
std::vector<PathMatch> PathSearch::page(const std::optional<std::string>& after, std::int64_t limit)
{
    const std::vector<Candidate>& all = last_->candidates;
    std::vector<PathMatch> matches;
    auto next = after ? std::ranges::upper_bound(all, *after, utf8Precedes, &Candidate::path) : all.begin();
    for (; next != all.end() && std::ssize(matches) < limit; ++next) {
        BlockingWork::checkCancellation();
        const std::string_view name = std::string_view(next->path).substr(next->path.rfind('/') + 1);
        if (const std::optional<bool> isFolder = changedAsFolder(next->id, name))
            matches.push_back({next->path, *isFolder});
    }
    return matches;
}

PathSearch::Version PathSearch::version()
{
    return {database_.integer("PRAGMA data_version").value_or(0), database_.totalChanges()};
}

/// Whether the path is a folder, if a complete set changed it, or something in it where it is a package.
std::optional<bool> PathSearch::changedAsFolder(PathTree::ID id, std::string_view name)
{
    {
        Query row = database_.query("SELECT MAX(e.is_dir) FROM change_entries e JOIN change_sets s ON s.id = e.set_id "
                                    "WHERE e.path_id = ?1 AND s.status = 'complete'");
        if (row.with(id).step() && !row.isNull(0))
            return row.integer(0) != 0;
    }
    if (isPackageExtension(name) && subtreeHasChanges(database_, id))
        return true;
    return std::nullopt;
}

/// All paths with a matching name, unsorted; nothing when there are more than `limit` rows to look at.
std::optional<std::vector<PathSearch::Candidate>> PathSearch::candidates(
    const std::vector<std::string>& forms, Matching matching, std::int64_t limit)
{
    const bool isFullText = matching == Matching::fullText;
    // The scan also returns every 1,024th row, so that it can be cancelled where no name matches.
    Query rows =
        database_.query(isFullText ? "SELECT p.id, p.parent, p.name FROM path_names f JOIN paths p ON p.id = f.rowid "
                                     "WHERE path_names MATCH ?1"
                                   : "SELECT p.id, p.parent, p.name FROM paths p "
                                     "WHERE (p.id & 1023) = 0 OR p.name LIKE ?1 ESCAPE '\\'");
    PathTree::Texts texts(tree_);
    std::unordered_set<PathTree::ID> taken;
    std::vector<Candidate> matches;
    std::int64_t count = 0;
    for (const std::string& form : forms) {
        rows.again().bind(1, isFullText ? trigramQuery(form) : likePattern(form));
        while (rows.step()) {
            BlockingWork::checkCancellation();
            if (++count > limit)
                return std::nullopt;
            const PathTree::ID id = rows.integer(0);
            const std::string_view name = rows.text(2);
            if (!matchesAny(name, forms) || !taken.insert(id).second)
                continue;
            const PathTree::ID parent = rows.integer(1);
            if (parent == 0)
                matches.push_back({std::string(name), id});
            else if (const auto& folder = texts.directory(parent))
                matches.push_back({PathTree::Texts::childPath(*folder, name), id});
        }
    }
    return matches;
}

// MARK: Walk

/// One step of the walk: a path itself, or all that lies below it. Sorted by their keys, a folder's items come where
/// the full paths belong: "a", "a-b", what is below "a/", "ab".
struct PathSearch::Item {
    PathTree::ID id;
    std::string key; // the name, with a slash for what is below
    bool isBelow;

    std::string_view name() const { return std::string_view(key).substr(0, key.size() - (isBelow ? 1 : 0)); }
};

struct PathSearch::Frame {
    std::optional<std::string> folder; // none above the top paths
    std::vector<Item> items;
    std::size_t next = 0;
};

std::vector<PathSearch::Item> PathSearch::items(PathTree::ID folder)
{
    std::vector<Item> items;
    Query rows = database_.query("SELECT id, name FROM paths WHERE parent = ?1");
    for (rows.with(folder); rows.step();) {
        items.push_back({rows.integer(0), rows.string(1), false});
        items.push_back({rows.integer(0), rows.string(1) + '/', true});
    }
    std::ranges::sort(items, {}, &Item::key);
    return items;
}

/// The page itself; nothing when it takes more than `budget` paths to find it.
std::optional<std::vector<PathMatch>> PathSearch::walk(const std::vector<std::string>& forms,
    const std::optional<std::string>& after, std::int64_t limit, std::int64_t budget)
{
    std::vector<PathMatch> matches;
    std::vector<Frame> frames;
    frames.push_back({std::nullopt, items(0)});
    std::int64_t visited = 0;
    while (!frames.empty()) {
        Frame& frame = frames.back();
        if (frame.next == frame.items.size()) {
            frames.pop_back();
            continue;
        }
        const Item& item = frame.items[frame.next++];
        std::string path =
            frame.folder ? PathTree::Texts::childPath(*frame.folder, item.name()) : std::string(item.name());
        if (item.isBelow) {
            const std::string below = path + '/';
            if (!after || after->starts_with(below) || *after < below)
                frames.push_back({std::move(path), items(item.id)});
            continue;
        }
        BlockingWork::checkCancellation();
        if (++visited > budget)
            return std::nullopt;
        if ((after && path <= *after) || !matchesAny(item.name(), forms))
            continue;
        if (const std::optional<bool> isFolder = changedAsFolder(item.id, item.name())) {
            matches.push_back({std::move(path), *isFolder});
            if (static_cast<std::int64_t>(matches.size()) == limit)
                return matches;
        }
    }
    return matches;
}

} // namespace corvane
