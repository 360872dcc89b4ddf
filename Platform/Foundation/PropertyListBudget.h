#pragma once

#include "Platform/Foundation/PropertyList.h"

namespace platform {

/// What one property list may cost while it is read. A value that is shared counts wherever it stands, so that a small
/// file can't stand for more than its readers could ever walk through.
class PropertyListBudget {
public:
    static constexpr std::uint64_t limit = 1ull << 30; // bytes of memory, roughly
    static constexpr int depthLimit = 256;
    static constexpr std::uint64_t valueCost = 64;

    void spend(std::uint64_t bytes)
    {
        if (bytes > limit - spent_)
            throw PropertyListError("the property list is too large");
        spent_ += bytes;
    }
    static void checkDepth(int depth)
    {
        if (depth > depthLimit)
            throw PropertyListError("the property list is nested too deeply");
    }
    std::uint64_t spent() const { return spent_; }

private:
    std::uint64_t spent_ = 0;
};

PropertyList parseBinaryPropertyList(std::string_view bytes);
PropertyList parseXMLPropertyList(std::string_view text);

} // namespace platform
