/*
 * Turns rows of the history database into entries for a set of watched roots, one batch per call.
 * Each row's folder is classed as inside, above or outside the roots, and the answer is cached;
 * rows outside are passed over, and rows above are translated into what they mean for the roots.
 * The position moves along with the rows consumed, so the next call goes on after them.
 */
#include "Platform/Events/HistoryReader.h"

#include "Platform/Foundation/Paths.h"

#include <algorithm>

namespace platform::events {
namespace {

constexpr std::uint32_t drop = userDropped | kernelDropped;
constexpr std::uint32_t structural = itemCreated | itemRemoved | itemRenamed;
constexpr std::size_t mostRows = 8192;
constexpr std::size_t mostFolders = 100'000;

} // namespace

HistoryReader::HistoryReader(const std::string& file, std::vector<std::string> roots, std::uint64_t position)
    : database_(file, Database::Access::readOnlyAlone, 5000), roots_(std::move(roots)), position_(position)
{}

void HistoryReader::read(std::uint64_t last, std::vector<Entry>& entries)
{
    // The purge mark and the rows have to come from the same state of the file; a purge between
    // the two queries could otherwise leave a gap that isn't noticed.
    const ReadTransaction snapshot(database_);
    const auto completeAfter =
        static_cast<std::uint64_t>(database_.integer("SELECT complete_after FROM store").value());
    if (position_ < completeAfter) {
        // With position 10 and `complete_after` 50, the position becomes 50, and a live reader
        // gets an entry with ID 11 for each root. A reader that isn't live goes on with the rows
        // after 50.
        const std::uint64_t lost = position_ + 1;
        position_ = completeAfter;
        if (isLive_) {
            entries.clear();
            for (const std::string& root : roots_)
                entries.push_back({lost, mustScanSubfolders | kernelDropped, root, {}});
            return;
        }
    }

    // Old entries are overwritten in place, so what a longer batch left behind the count is cut
    // off here.
    entries.resize(readRows(last, entries));
    rows_ = std::min(rows_ * 4, mostRows);
}

/// Answers how many entries there are.
std::size_t HistoryReader::readRows(std::uint64_t last, std::vector<Entry>& entries)
{
    // Bounds in the statement would be tested again for every row.
    Query rows = database_.query("SELECT id, folder, name, flags, item FROM events WHERE id > ?1");
    rows.with(position_);
    std::size_t count = 0;
    for (std::size_t number = 0; number < rows_; ++number) {
        const bool isThere = rows.step();
        const std::uint64_t id = isThere ? static_cast<std::uint64_t>(rows.integer(0)) : UINT64_MAX;
        if (id > last) {
            // IDs up to `last` that have no row count as read too; the maximum keeps the position
            // from going back.
            position_ = std::max(position_, last);
            break;
        }
        const auto flags = static_cast<std::uint32_t>(rows.integer(3));
        const bool isDrop = flags & drop;
        // Stops before the position moves, so the drop row is read again: rows 11, 12 and a drop
        // 13 give a batch of 11 and 12, then one with 13.
        if (isDrop && count > 0)
            break;
        position_ = id;
        const Folder& in = folder(rows.integer(1));
        if (in.place == Place::outside)
            continue;
        if (count == entries.size())
            entries.emplace_back();
        Entry& entry = entries[count++];
        entry.id = id;
        entry.flags = flags;
        entry.path.assign(in.path).append(rows.text(2));
        const std::int64_t item = rows.integer(4);
        entry.fileID = item ? std::optional(static_cast<std::uint64_t>(item)) : std::nullopt;
        if (in.place == Place::above) {
            const std::vector<Entry> meant = entriesAbove(entry);
            // Takes the entry back, with any leftovers behind it, so that the insertion lands at
            // the count. `entry` dangles from here on.
            entries.resize(--count);
            entries.insert(entries.end(), meant.begin(), meant.end());
            count += meant.size();
        }
        if (isDrop && count > 0)
            break;
    }
    return count;
}

const HistoryReader::Folder& HistoryReader::folder(std::int64_t id)
{
    if (lastFolder_.second && lastFolder_.first == id)
        return *lastFolder_.second;
    auto known = folders_.find(id);
    if (known == folders_.end()) {
        if (folders_.size() >= mostFolders)
            folders_.clear();
        const std::string path = database_.text("SELECT path FROM folders WHERE id = ?1", id).value();
        const Place where = place(path.empty() ? "/" : path);
        known = folders_.emplace(id, Folder{path + "/", where}).first;
    }
    // A growing map doesn't move its elements, so the pointer holds until the map is cleared.
    lastFolder_ = {id, &known->second};
    return known->second;
}

HistoryReader::Place HistoryReader::place(const std::string& folder) const
{
    Place place = Place::outside;
    for (const std::string& root : roots_) {
        // Above wins over inside: with the roots /a and /a/b/c, the folder /a/b is inside the
        // first, yet its items can affect the second.
        if (root != folder && paths::isInside(root, folder))
            return Place::above;
        if (paths::isInside(folder, root))
            place = Place::inside;
    }
    return place;
}

std::vector<Entry> HistoryReader::entriesAbove(const Entry& item) const
{
    std::vector<Entry> entries;
    const bool isWatched = std::any_of(
        roots_.begin(), roots_.end(), [&item](const std::string& root) { return paths::isInside(item.path, root); });
    if (isWatched)
        entries.push_back(item);
    for (const std::string& root : roots_) {
        if (!paths::isInside(root, item.path))
            continue;
        // A loss at /a becomes a loss at the root /a/b.
        if (!isWatched && item.flags & (drop | mustScanSubfolders))
            entries.push_back({item.id, item.flags, root, {}});
        if (isLive_ && item.flags & itemIsFolder && item.flags & structural)
            entries.push_back({item.id, rootChanged, root, {}});
    }
    return entries;
}

} // namespace platform::events
