#pragma once

#include "Sources/Base/PathSets.h"

#include <cstdint>
#include <map>
#include <string>

namespace corvane {

/// Where folders were moved, and with them what they held: that has no events of its own. Each move has a number, such
/// as its event's ID or the key of the backup that first shows it; a later move has a higher one.
class FolderMoves {
public:
    void add(const std::string& from, std::string to, std::uint64_t number)
    {
        moves_[from].emplace(number, std::move(to));
    }
    bool isEmpty() const { return moves_.empty(); }

    /// Where an item ended up that was at `path` before the moves with numbers above `since`. `andItself`: the item's
    /// own moves count too, where they were added.
    std::string lastPath(std::string path, std::uint64_t since, bool andItself = false) const;

private:
    PathMap<std::map<std::uint64_t, std::string>> moves_; // by the old path: the new paths by number
};

} // namespace corvane
