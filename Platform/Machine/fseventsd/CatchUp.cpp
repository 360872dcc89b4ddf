#include "Platform/Machine/fseventsd/CatchUp.h"

#include "Platform/Events/EventStream.h"
#include "Platform/Foundation/Text.h"

#include <ranges>
#include <unordered_set>

namespace platform::fseventsd {

namespace {

/// The flags of the event that explains a file's new stamp; 0 if the file itself is as it was.
std::uint32_t changeBetween(const Inventory::Stamp& before, const Inventory::Stamp& now, bool wasMoved)
{
    if (before.contents != now.contents)
        return events::itemModified;
    // A new change time alone means new attributes, unless a name of the file was added, moved or removed.
    const bool isExplained = wasMoved || before.isHardLinked || now.isHardLinked;
    return before.access != now.access || !isExplained ? std::uint32_t{events::itemMetadataChanged} : 0;
}

} // namespace

// MARK: Comparing

void CatchUp::beginFolder(std::uint64_t folder)
{
    folder_ = folder;
    unseen_ = inventory_.contents(folder);
}

void CatchUp::see(std::string_view name, std::uint32_t type, const Inventory::Stamp& stamp,
    const std::function<std::optional<std::uint64_t>()>& identity)
{
    const auto known = unseen_.find(std::string(name));
    const bool isKnown = known != unseen_.end();
    // Renaming or linking a file sets its change time, so a file with the stored stamp is the stored file.
    if (isKnown && type != events::itemIsFolder && known->second.stamp == stamp) {
        unseen_.erase(known);
        return;
    }
    const std::optional<std::uint64_t> id = identity();
    if (!id)
        return;
    Entry entry{folder_, std::string(name), {*id, type, stamp}};
    if (!isKnown || known->second.identity != *id)
        return arrived_.push_back(std::move(entry));
    if (type != events::itemIsFolder) {
        entry.flags = changeBetween(known->second.stamp, stamp, false);
        changed_.push_back(std::move(entry));
    }
    unseen_.erase(known);
}

void CatchUp::endFolder()
{
    for (const auto& [name, item] : unseen_)
        gone_.push_back({folder_, name, item});
}

// MARK: Events

void CatchUp::finish(const Record& record)
{
    addContentsOfRemovedFolders();
    const std::vector<Move> moves = pairMoves();
    std::unordered_set<const Entry*> moved;
    for (const Move& move : moves)
        moved.insert({move.from, move.to});

    for (const Entry& entry : gone_ | std::views::reverse) { // contents before their folders
        if (!moved.contains(&entry))
            record(oldPath(entry.folder), entry.name, entry.item.identity, events::itemRemoved | entry.item.type);
    }
    recordMoves(moves, record);
    for (const Entry& entry : arrived_) {
        if (const std::uint32_t flags = moved.contains(&entry) ? entry.flags : events::itemCreated)
            record(newPath(entry.folder), entry.name, entry.item.identity, flags | entry.item.type);
    }
    for (const Entry& entry : changed_) {
        if (entry.flags)
            record(newPath(entry.folder), entry.name, entry.item.identity, entry.flags | entry.item.type);
    }
    updateInventory();
}

void CatchUp::addContentsOfRemovedFolders()
{
    for (std::size_t index = 0; index < gone_.size(); ++index) { // `gone_` grows meanwhile
        const Inventory::Item item = gone_[index].item;
        if (item.type != events::itemIsFolder || !oldPlaces_.emplace(item.identity, index).second ||
            tree_.find(item.identity))
            continue;
        for (const auto& [name, inside] : inventory_.contents(item.identity))
            gone_.push_back({item.identity, name, inside});
    }
}

std::vector<CatchUp::Move> CatchUp::pairMoves()
{
    std::unordered_multimap<std::uint64_t, const Entry*> sources; // a hard-linked file can have several
    for (const Entry& entry : gone_)
        sources.emplace(entry.item.identity, &entry);
    std::vector<Move> moves;
    for (Entry& entry : arrived_) {
        const auto source = sources.find(entry.item.identity);
        if (source == sources.end())
            continue;
        entry.flags = changeBetween(source->second->item.stamp, entry.item.stamp, true);
        moves.push_back({source->second, &entry});
        sources.erase(source);
    }
    return moves;
}

/// A move that frees a path comes before the move that takes it, as far as there is no cycle.
void CatchUp::recordMoves(const std::vector<Move>& moves, const Record& record)
{
    std::unordered_map<std::string, const Move*> bySource;
    for (const Move& move : moves)
        bySource.emplace(concat(oldPath(move.from->folder), "/", move.from->name), &move);
    std::unordered_set<const Move*> taken;
    for (const Move& first : moves) {
        std::vector<const Move*> chain;
        for (const Move* move = &first; move && taken.insert(move).second;) {
            chain.push_back(move);
            const auto blocker = bySource.find(concat(newPath(move->to->folder), "/", move->to->name));
            move = blocker == bySource.end() ? nullptr : blocker->second;
        }
        for (const Move* move : chain | std::views::reverse) {
            const Inventory::Item& item = move->to->item;
            record(oldPath(move->from->folder), move->from->name, item.identity, events::itemRenamed | item.type);
            record(newPath(move->to->folder), move->to->name, item.identity, events::itemRenamed | item.type);
        }
    }
}

void CatchUp::updateInventory()
{
    // Also the folders that were moved out of the volume while the service ran.
    for (const std::uint64_t folder : inventory_.folders()) {
        if (!tree_.find(folder))
            inventory_.clear(folder);
    }
    for (const Entry& entry : gone_)
        inventory_.erase(entry.folder, entry.name, entry.item.identity);
    for (const auto* entries : {&arrived_, &changed_}) {
        for (const Entry& entry : *entries)
            inventory_.put(entry.folder, entry.name, entry.item);
    }
}

std::string CatchUp::oldPath(std::uint64_t folder)
{
    std::string path;
    // The count of steps is bounded, since the inventory of a damaged file could hold a loop.
    for (std::size_t steps = tree_.size() + gone_.size(); folder != tree_.root() && steps > 0; --steps) {
        if (const auto place = oldPlaces_.find(folder); place != oldPlaces_.end()) {
            path = concat("/", gone_[place->second].name, path);
            folder = gone_[place->second].folder;
        } else if (const FolderTree::Folder* known = tree_.find(folder)) {
            path = concat("/", known->name, path);
            folder = known->parent;
        }
    }
    return newPath(tree_.root()) + path;
}

std::string CatchUp::newPath(std::uint64_t folder)
{
    const FolderTree::Folder* known = tree_.find(folder);
    return known ? known->path : oldPath(folder); // it has moved on during the comparison, and a report says so
}

} // namespace platform::fseventsd
