#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <vector>

namespace corvane {

/// Counts distinct numbers exactly, in little more memory than the distinct numbers take.
class DistinctCount {
public:
    void add(std::uint64_t number)
    {
        numbers_.push_back(number);
        if (numbers_.size() >= 2 * distinct_ + 100'000)
            settle();
    }

    std::size_t count()
    {
        settle();
        return distinct_;
    }

    void clear()
    {
        numbers_ = {};
        distinct_ = 0;
    }

private:
    void settle()
    {
        const auto added = numbers_.begin() + static_cast<std::ptrdiff_t>(distinct_);
        std::sort(added, numbers_.end());
        std::inplace_merge(numbers_.begin(), added, numbers_.end());
        numbers_.erase(std::unique(numbers_.begin(), numbers_.end()), numbers_.end());
        distinct_ = numbers_.size();
    }

    std::vector<std::uint64_t> numbers_; // the first `distinct_` of them sorted, each once
    std::size_t distinct_ = 0;
};

} // namespace corvane
