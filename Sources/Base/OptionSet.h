#pragma once

#include <type_traits>

/// Bit flags are plain enumerations with a fixed underlying type. An enumeration becomes such a set by declaring,
/// beside itself, `constexpr bool isOptionSet(Name) { return true; }` (as a friend where it lies in a class). Unknown
/// bits are preserved, so stored values round-trip.
namespace corvane {

template <class Set>
concept OptionSet = std::is_enum_v<Set> && requires(Set set)
{
    isOptionSet(set);
};

/// The bits as the number that is stored.
template <OptionSet Set>
constexpr auto rawValue(Set set)
{
    return static_cast<std::underlying_type_t<Set>>(set);
}

template <OptionSet Set>
constexpr Set operator|(Set a, Set b)
{
    return static_cast<Set>(rawValue(a) | rawValue(b));
}
template <OptionSet Set>
constexpr Set operator&(Set a, Set b)
{
    return static_cast<Set>(rawValue(a) & rawValue(b));
}
template <OptionSet Set>
constexpr Set operator~(Set a)
{
    return static_cast<Set>(~rawValue(a));
}
template <OptionSet Set>
constexpr Set& operator|=(Set& a, Set b)
{
    return a = a | b;
}
template <OptionSet Set>
constexpr Set& operator&=(Set& a, Set b)
{
    return a = a & b;
}

template <OptionSet Set>
constexpr bool isEmpty(Set set)
{
    return rawValue(set) == 0;
}
/// Whether `set` has every bit of `bits`.
template <OptionSet Set>
constexpr bool containsAll(Set set, Set bits)
{
    return (set & bits) == bits;
}
/// Whether `set` has at least one bit of `bits`.
template <OptionSet Set>
constexpr bool containsAny(Set set, Set bits)
{
    return !isEmpty(set & bits);
}

} // namespace corvane
