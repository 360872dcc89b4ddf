#pragma once

#include "Platform/Machine/fseventsd/FolderTree.h"
#include "Platform/Machine/fseventsd/Inventory.h"

#include <cstdint>
#include <functional>
#include <optional>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

namespace platform::fseventsd {

/// Finds what changed while the service was not running, or while the kernel dropped its reports, by comparing each
/// folder with the `Inventory`. An item that is missing in one place and new in another has moved.
///
/// Nothing is recorded before `finish`, since only the whole volume tells a move from a removal.
class CatchUp {
public:
    /// Gets each event: the path of the item's folder, its name, its identity and the event's flags.
    using Record =
        std::function<void(const std::string& folder, std::string_view name, std::uint64_t item, std::uint32_t flags)>;

    CatchUp(Inventory& inventory, FolderTree& tree) : inventory_(inventory), tree_(tree) {}

    /// Starts the comparison of one folder. Each of its entries goes to `see`, then `endFolder` follows.
    void beginFolder(std::uint64_t folder);
    /// `identity` is called only where the stamp leaves a doubt; if it answers nothing, the item has just gone.
    void see(std::string_view name, std::uint32_t type, const Inventory::Stamp& stamp,
        const std::function<std::optional<std::uint64_t>()>& identity);
    void endFolder();

    /// Updates the inventory and records the events in an order in which they could have happened: removals and the
    /// sources of moves under their old paths, then all else under the new ones.
    void finish(const Record& record);

private:
    struct Entry {
        std::uint64_t folder;
        std::string name;
        Inventory::Item item;
        std::uint32_t flags = 0; // how its contents or metadata changed
    };
    struct Move {
        const Entry* from;
        const Entry* to;
    };

    void addContentsOfRemovedFolders();
    std::vector<Move> pairMoves();
    void recordMoves(const std::vector<Move>& moves, const Record& record);
    void updateInventory();
    std::string oldPath(std::uint64_t folder);
    std::string newPath(std::uint64_t folder);

    Inventory& inventory_;
    FolderTree& tree_;
    std::uint64_t folder_ = 0;
    Inventory::Contents unseen_; // of `folder_`
    std::vector<Entry> gone_;
    std::vector<Entry> arrived_; // folders before their contents
    std::vector<Entry> changed_;
    std::unordered_map<std::uint64_t, std::size_t> oldPlaces_; // of folders that moved or went: an index into `gone_`
};

} // namespace platform::fseventsd
