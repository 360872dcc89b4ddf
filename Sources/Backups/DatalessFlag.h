#pragma once

#include <cstdint>
#include <exception>
#include <utility>

namespace corvane {

/// Cloud placeholders: items whose content is not on disk. Reading one would fetch it, unless the thread says no.
struct DatalessFlag {
    static constexpr std::uint32_t mask = 0x40000000;

    static bool isSet(std::uint32_t flags) { return (flags & mask) != 0; }

    /// Runs `body` while reads on this thread refuse placeholders instead of fetching them.
    template <class Body>
    static auto withoutMaterializing(Body&& body)
    {
        const Refusal refusal;
        return std::forward<Body>(body)();
    }

    /// Whether a read failed because it would have fetched a placeholder: a `platform::SystemError` with EDEADLK, or
    /// an error that holds one directly (`std::throw_with_nested`).
    static bool isDatalessRefusal(const std::exception& error);

private:
    class Refusal {
    public:
        Refusal();
        ~Refusal();
        Refusal(const Refusal&) = delete;
        Refusal& operator=(const Refusal&) = delete;

    private:
        bool previous_;
    };
};

} // namespace corvane
