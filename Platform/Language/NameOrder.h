#pragma once

#include "Platform/Language/Locale.h"

#include <algorithm>
#include <memory>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

namespace platform {

/// The natural sort order of a file manager: by the locale's collation, letter case ignored, runs of digits by their
/// value ("file2" before "file10"). Whole paths may be compared too. Thread-safe.
class NameOrder {
public:
    explicit NameOrder(const Locale& locale = Locale::current());

    /// Below 0, 0 or above 0. Names that differ only in letter case or accents are distinguished only as a tie-break.
    int compare(std::string_view a, std::string_view b) const;
    bool operator()(std::string_view a, std::string_view b) const { return compare(a, b) < 0; }

    /// A collation key: its byte order is the order of the names. Compute it once per name to sort long lists quickly.
    std::string key(std::string_view name) const;

    /// Sorts `items` by the name that `name` gives of each; equal names keep their order.
    template <class Item, class Name>
    void sort(std::vector<Item>& items, const Name& name) const
    {
        std::vector<std::pair<std::string, Item>> keyed;
        keyed.reserve(items.size());
        for (Item& item : items) {
            std::string itemKey = key(name(std::as_const(item)));
            keyed.emplace_back(std::move(itemKey), std::move(item));
        }
        std::stable_sort(keyed.begin(), keyed.end(), [](const auto& a, const auto& b) { return a.first < b.first; });
        std::transform(keyed.begin(), keyed.end(), items.begin(), [](auto& pair) { return std::move(pair.second); });
    }

private:
    struct Collator;
    std::shared_ptr<const Collator> collator_;
};

} // namespace platform
