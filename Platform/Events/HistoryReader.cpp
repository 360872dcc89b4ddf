#include "Platform/Events/HistoryReader.h"

#include "Platform/Foundation/Paths.h"

#include <algorithm>

namespace platform::events {
namespace {

constexpr std::uint32_t drop = userDropped | kernelDropped;
constexpr std::uint32_t structural = itemCreated | itemRemoved | itemRenamed;
constexpr std::size_t mostRows = 16384;
constexpr std::size_t mostFolders = 100'000;

} // namespace

HistoryReader::HistoryReader(const std::string& file, std::vector<std::string> roots, std::uint64_t position)
    : database_(file, Database::Access::readOnly, 5000), roots_(std::move(roots)), position_(position)
{}

std::vector<Entry> HistoryReader::read(std::uint64_t last)
{
    const ReadTransaction snapshot(database_);
    std::vector<Entry> entries;
    const auto completeAfter =
        static_cast<std::uint64_t>(database_.integer("SELECT complete_after FROM store").value());
    if (position_ < completeAfter) {
        if (isLive_) {
            for (const std::string& root : roots_)
                entries.push_back({position_ + 1, mustScanSubfolders | kernelDropped, root, {}});
        }
        position_ = completeAfter;
        if (!entries.empty())
            return entries;
    }

    Query rows =
        database_.query("SELECT id, folder, name, flags, item FROM events WHERE id > ?1 AND id <= ?2 LIMIT ?3");
    rows.with(position_, last, rows_);
    entries.reserve(rows_);
    std::size_t count = 0;
    for (; rows.step(); ++count) {
        const auto id = static_cast<std::uint64_t>(rows.integer(0));
        const auto flags = static_cast<std::uint32_t>(rows.integer(3));
        const bool isDrop = flags & drop;
        if (isDrop && !entries.empty())
            return entries;
        const Folder& in = folder(rows.integer(1));
        if (in.place != Place::outside) {
            const std::string_view name = rows.text(2);
            Entry& entry = entries.emplace_back();
            entry.id = id;
            entry.flags = flags;
            entry.path.reserve(in.path.size() + 1 + name.size());
            entry.path.append(in.path).append(1, '/').append(name);
            if (!rows.isNull(4))
                entry.fileID = static_cast<std::uint64_t>(rows.integer(4));
            if (in.place == Place::above)
                sortOut(entries);
        }
        position_ = id;
        if (isDrop && !entries.empty())
            return entries;
    }
    if (count < rows_)
        position_ = std::max(position_, last);
    rows_ = std::min(rows_ * 4, mostRows);
    return entries;
}

const HistoryReader::Folder& HistoryReader::folder(std::int64_t id)
{
    const auto known = folders_.find(id);
    if (known != folders_.end())
        return known->second;
    if (folders_.size() >= mostFolders)
        folders_.clear();
    std::string path = database_.text("SELECT path FROM folders WHERE id = ?1", id).value();
    const Place where = place(path.empty() ? "/" : path);
    return folders_.emplace(id, Folder{std::move(path), where}).first->second;
}

HistoryReader::Place HistoryReader::place(const std::string& folder) const
{
    Place place = Place::outside;
    for (const std::string& root : roots_) {
        if (root != folder && paths::isInside(root, folder))
            return Place::above;
        if (paths::isInside(folder, root))
            place = Place::inside;
    }
    return place;
}

void HistoryReader::sortOut(std::vector<Entry>& entries) const
{
    const Entry item = std::move(entries.back());
    entries.pop_back();
    bool isWatched = false;
    for (const std::string& root : roots_)
        isWatched = isWatched || paths::isInside(item.path, root);
    if (isWatched)
        entries.push_back(item);
    for (const std::string& root : roots_) {
        if (!paths::isInside(root, item.path))
            continue;
        if (!isWatched && item.flags & (drop | mustScanSubfolders))
            entries.push_back({item.id, item.flags, root, {}});
        if (isLive_ && item.flags & itemIsFolder && item.flags & structural)
            entries.push_back({item.id, rootChanged, root, {}});
    }
}

} // namespace platform::events
