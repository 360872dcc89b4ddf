#pragma once

#include <optional>
#include <string>

namespace corvane {

/// What the content column shows: the section's list, the search results, or a file's history.
struct BrowserMode {
    enum class Kind { list, search, file };
    /// From where a file's history was opened; `lookup` is Find in Backups.
    enum class Origin { list, search, lookup };

    Kind kind = Kind::list;
    std::string path = {};      // of `file`
    Origin from = Origin::list; // of `file`

    static BrowserMode list() { return {Kind::list}; }
    static BrowserMode search() { return {Kind::search}; }
    static BrowserMode file(std::string item, Origin origin) { return {Kind::file, std::move(item), origin}; }

    bool isList() const { return kind == Kind::list; }
    bool isSearch() const { return kind == Kind::search; }
    bool isFile() const { return kind == Kind::file; }

    /// Where Back leads with this search text; nothing where no history is shown.
    std::optional<BrowserMode> leavingFileHistory(const std::string& query) const
    {
        if (!isFile())
            return std::nullopt;
        return from != Origin::list && !query.empty() ? search() : list();
    }

    /// Whether the inspected item is the selected search result rather than the list's selection.
    bool inspectsSearchResult(const std::string& query) const
    {
        return isSearch() || from == Origin::search || (from == Origin::lookup && !query.empty());
    }

    friend bool operator==(const BrowserMode&, const BrowserMode&) = default;
};

} // namespace corvane
