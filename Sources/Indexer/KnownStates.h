#pragma once

#include "Sources/Base/PathSets.h"
#include "Sources/Index/ChangeEntry.h"

#include <cstdint>
#include <optional>
#include <string_view>
#include <vector>

namespace corvane {

/// What the change sets so far tell of the newest of their backups: the next set begins there.
class KnownStates {
public:
    /// The entries of the next set.
    void record(const std::vector<ChangeEntry>& entries);

    /// Nothing where no set says it for sure. What lies in a package is absent with it.
    std::optional<ItemState> state(std::string_view path) const;

private:
    /// `at` rises with every recording: the later one holds.
    struct Item {
        ItemState state;
        std::int64_t at;
    };
    struct Unit {
        bool absent;
        std::int64_t at;
    };

    PathMap<Item> states_;
    PathMap<Unit> units_;
    std::int64_t clock_ = 0;
};

} // namespace corvane
