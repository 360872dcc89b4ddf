#pragma once

#include <array>
#include <cstddef>
#include <optional>
#include <string_view>

/// Enumerations that are stored and exchanged as texts. Such an enumeration has its cases numbered from 0 and declares
/// its texts beside itself, in the order of the cases (as a friend where it lies in a class):
///     constexpr auto rawTexts(ItemState) { return std::to_array<std::string_view>({"absent", "file", "directory"}); }
namespace corvane {

template <class Enumeration>
concept RawTextEnumeration = requires(Enumeration value)
{
    rawTexts(value);
};

template <RawTextEnumeration Enumeration>
constexpr std::string_view rawText(Enumeration value)
{
    return rawTexts(value)[static_cast<std::size_t>(value)];
}

/// Nothing for a text that no case has.
template <RawTextEnumeration Enumeration>
constexpr std::optional<Enumeration> fromRawText(std::string_view text)
{
    constexpr auto texts = rawTexts(Enumeration{});
    for (std::size_t index = 0; index < texts.size(); ++index)
        if (texts[index] == text)
            return static_cast<Enumeration>(index);
    return std::nullopt;
}

/// Every case, in its order.
template <RawTextEnumeration Enumeration>
constexpr auto allCases()
{
    std::array<Enumeration, rawTexts(Enumeration{}).size()> cases{};
    for (std::size_t index = 0; index < cases.size(); ++index)
        cases[index] = static_cast<Enumeration>(index);
    return cases;
}

} // namespace corvane
