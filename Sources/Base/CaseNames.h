#pragma once

#include <array>
#include <cstddef>
#include <optional>
#include <string_view>

namespace corvane {

/// The serialised names of an enumeration's cases. Declare them once, in the order of the cases, beside the
/// enumeration:
///     enum class Boundary { exact, estimated };
///     friend constexpr auto caseNames(Boundary) { return std::to_array<std::string_view>({"exact", "estimated"}); }
/// (without "friend" outside of a class).
template <class Case>
constexpr std::string_view caseName(Case value)
{
    return caseNames(value)[static_cast<std::size_t>(value)];
}

template <class Case>
constexpr std::optional<Case> caseNamed(std::string_view name)
{
    const auto names = caseNames(Case{});
    for (std::size_t index = 0; index < names.size(); ++index) {
        if (names[index] == name)
            return static_cast<Case>(index);
    }
    return std::nullopt;
}

/// Every case, in its order.
template <class Case>
constexpr auto allCases()
{
    std::array<Case, caseNames(Case{}).size()> cases{};
    for (std::size_t index = 0; index < cases.size(); ++index)
        cases[index] = static_cast<Case>(index);
    return cases;
}

} // namespace corvane
