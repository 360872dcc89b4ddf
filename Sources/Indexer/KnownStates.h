#pragma once

#include "Sources/Base/PathSets.h"
#include "Sources/Index/ChangeEntry.h"

#include <cstdint>
#include <optional>
#include <string_view>
#include <vector>

namespace corvane {

/// The items' states in the newest backup, as the change sets so far imply them. The next set starts from these states.
class KnownStates {
public:
    /// The entries of the next set.
    void record(const std::vector<ChangeEntry>& entries);

    /// Nothing if no set gives a certain state. The contents of an absent package are absent too.
    std::optional<ItemState> state(std::string_view path) const;

private:
    /// `at` increases with every `record`; the later state wins.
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
