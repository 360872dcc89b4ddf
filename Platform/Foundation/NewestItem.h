#pragma once

#include "Platform/Foundation/Time.h"

#include <algorithm>
#include <functional>
#include <ranges>
#include <vector>

namespace platform {

/// Whether a date lies more than a day ahead of `now`. What has such a date was made while the clock was wrong.
inline bool isFarAhead(Time date, Time now) { return date - now > durations::day; }

/// The newest of some items, which are ascending by the date that `dateOf` gives. Those dated far ahead are passed over
/// unless there are no others. Null if there are no items.
template <class Item, class DateOf = std::identity>
const Item* newestItem(const std::vector<Item>& items, Time now, DateOf dateOf = {})
{
    const auto newest = std::ranges::find_if(
        items.rbegin(), items.rend(), [&](Time date) { return !isFarAhead(date, now); }, dateOf);
    if (newest != items.rend())
        return &*newest;
    return items.empty() ? nullptr : &items.back();
}

} // namespace platform
