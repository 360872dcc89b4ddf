#pragma once

#include "Platform/Database/Database.h"
#include "Platform/Events/EventStream.h"

#include <cstdint>
#include <string>
#include <unordered_map>
#include <utility>
#include <vector>

namespace platform::events {

/// The history's file. One row of `store`; an event names the folder that it happened in and the item there, "" and ""
/// for the root. A folder's row has the ID of the first event that needed it; a folder that moves gets another row, and
/// so does one whose row is `folderSpan` IDs old: what is purged is a range of IDs in both tables. All events above
/// `complete_after` are there.
inline constexpr const char* historySchema = R"(
CREATE TABLE IF NOT EXISTS store(uuid TEXT NOT NULL, volume TEXT NOT NULL, boot TEXT NOT NULL,
    last_id INTEGER NOT NULL, complete_after INTEGER NOT NULL, events INTEGER NOT NULL);
CREATE TABLE IF NOT EXISTS folders(id INTEGER PRIMARY KEY, path TEXT NOT NULL);
CREATE TABLE IF NOT EXISTS events(id INTEGER PRIMARY KEY, folder INTEGER NOT NULL, name TEXT NOT NULL,
    flags INTEGER NOT NULL, item INTEGER);
CREATE TABLE IF NOT EXISTS moments(second INTEGER PRIMARY KEY, last_id INTEGER NOT NULL);
)";
inline constexpr std::uint64_t folderSpan = 1 << 20;

/// Reads the events of some folders in the order of their IDs.
class HistoryReader {
public:
    /// `position`: the ID after which it begins. `roots` have their links resolved.
    HistoryReader(const std::string& file, std::vector<std::string> roots, std::uint64_t position);

    std::uint64_t position() const { return position_; }
    /// Skips to `id`, for a caller that got the events up to it in another way.
    void skipTo(std::uint64_t id) { position_ = id; }

    /// From now on, what was purged before it could be read counts as lost, and a change of a root's own path is
    /// reported.
    void becomeLive() { isLive_ = true; }

    /// Reads the next entries up to the ID `last` into `entries`, reusing its memory, and advances the position. Drop
    /// entries come in a batch of their own, so that a history always starts with events. A batch can be empty before
    /// the position has reached `last`.
    void read(std::uint64_t last, std::vector<Entry>& entries);

private:
    enum class Place { inside, above, outside };
    struct Folder {
        std::string path; // with a slash at its end
        Place place;
    };

    std::size_t readRows(std::uint64_t last, std::vector<Entry>& entries);
    const Folder& folder(std::int64_t id);
    Place place(const std::string& folder) const;
    /// The entries that a change in an ancestor of a root causes for the roots.
    std::vector<Entry> entriesAbove(const Entry& item) const;

    Database database_;
    const std::vector<std::string> roots_;
    std::uint64_t position_;
    std::size_t rows_ = 256; // small at first: some clients only want the history's start
    bool isLive_ = false;
    std::unordered_map<std::int64_t, Folder> folders_;
    std::pair<std::int64_t, const Folder*> lastFolder_{}; // most changes come in runs
};

} // namespace platform::events
