#pragma once

#include "Sources/Scan/ScanItem.h"

#include <algorithm>
#include <functional>
#include <vector>

namespace corvane {

/// Calls `visit(ours, theirs)` once for each name that the lists have, in the order of the names' bytes; null stands
/// for an item that a list lacks. The lists are sorted on the way; of a name that occurs twice the first item counts.
template <class Visit>
void forEachName(std::vector<ScanItem>& ours, std::vector<ScanItem>& theirs, const Visit& visit)
{
    for (std::vector<ScanItem>* items : {&ours, &theirs}) {
        std::ranges::stable_sort(*items, std::less<>(), &ScanItem::name);
        const auto doubles = std::ranges::unique(*items, std::equal_to<>(), &ScanItem::name);
        items->erase(doubles.begin(), doubles.end());
    }
    auto our = ours.begin();
    auto their = theirs.begin();
    while (our != ours.end() || their != theirs.end()) {
        const int order = our == ours.end() ? 1 : their == theirs.end() ? -1 : our->name.compare(their->name);
        const ScanItem* const first = order <= 0 ? &*our++ : nullptr;
        const ScanItem* const second = order >= 0 ? &*their++ : nullptr;
        visit(first, second);
    }
}

} // namespace corvane
