#pragma once

#include "Sources/Browse/BrowseChange.h"

#include <cstdint>

namespace corvane {

/// How many changes of each kind there are.
struct ChangeCounts {
    std::int64_t added = 0;
    std::int64_t moved = 0;   // counted once, at the new path
    std::int64_t changed = 0; // their content or only their attributes
    std::int64_t deleted = 0;

    std::int64_t total() const { return added + moved + changed + deleted; }
    void count(const BrowseChange& change);

    template <class Changes>
    static ChangeCounts tally(const Changes& changes)
    {
        ChangeCounts counts;
        for (const BrowseChange& change : changes)
            counts.count(change);
        return counts;
    }

    friend bool operator==(const ChangeCounts&, const ChangeCounts&) = default;
};

} // namespace corvane
