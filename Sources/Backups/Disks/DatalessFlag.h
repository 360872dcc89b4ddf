#pragma once

#include "Platform/Foundation/Placeholders.h"

#include <cstdint>
#include <exception>
#include <utility>

namespace corvane {

/// Cloud placeholders: items whose content is not on disk. Reading one fetches it, unless the thread refuses.
struct DatalessFlag {
    static constexpr std::uint32_t mask = 0x40000000;

    static bool isSet(std::uint32_t flags) { return (flags & mask) != 0; }

    /// Runs `body` while reads on this thread refuse placeholders instead of fetching them.
    template <class Body>
    static auto withoutMaterializing(Body&& body)
    {
        const platform::files::RefusingPlaceholders refusing;
        return std::forward<Body>(body)();
    }

    /// Whether a read failed because it would have fetched a placeholder. The refusal may be the error itself or the
    /// one directly below it (`std::throw_with_nested`).
    static bool isDatalessRefusal(const std::exception& error);
};

} // namespace corvane
