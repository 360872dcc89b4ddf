#pragma once

#include "Sources/Base/PathSets.h"

#include <cstdint>
#include <map>
#include <string>

namespace corvane {

/// Where folders were moved, and with them what they held: that has no events of its own.
class FolderMoves {
public:
    void add(const std::string& from, std::string to, std::uint64_t eventID)
    {
        moves_[from].emplace(eventID, std::move(to));
    }
    bool isEmpty() const { return moves_.empty(); }

    /// Where an item ended up that was at `path` when event `since` happened.
    std::string lastPath(std::string path, std::uint64_t since) const;

private:
    PathMap<std::map<std::uint64_t, std::string>> moves_; // by the old path: the new paths by event
};

} // namespace corvane
