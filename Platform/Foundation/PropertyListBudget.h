#pragma once

#include "Platform/Foundation/PropertyList.h"

namespace platform {

/// The resource budget for parsing one property list. A shared value is charged at every reference, so that a small
/// file can't expand to a huge tree.
class PropertyListBudget {
public:
    static constexpr int depthLimit = 256;
    static constexpr std::uint64_t valueCost = 64;

    explicit PropertyListBudget(std::uint64_t limit) : limit_(limit) {}

    void spend(std::uint64_t bytes)
    {
        if (bytes > limit_ - spent_)
            throw PropertyListTooLarge();
        spent_ += bytes;
    }
    static void checkDepth(int depth)
    {
        if (depth > depthLimit)
            throw PropertyListError("the property list is nested too deeply");
    }
    std::uint64_t spent() const { return spent_; }

private:
    std::uint64_t limit_; // bytes of memory, roughly
    std::uint64_t spent_ = 0;
};

PropertyList parseBinaryPropertyList(std::string_view bytes, PropertyListBudget budget);
PropertyList parseXMLPropertyList(std::string_view text, PropertyListBudget budget);

} // namespace platform
