#pragma once

#include "Platform/Interface/Element.h"

#include <concepts>
#include <functional>
#include <memory>
#include <type_traits>
#include <utility>

namespace platform::ui {

/// When the element comes on screen, and when it leaves it (its state is still there then).
Modifier onAppear(Callback<> action);
Modifier onDisappear(Callback<> action);

namespace detail {

struct AnyValue {
    virtual ~AnyValue() = default;
    virtual bool equals(const AnyValue& other) const = 0;
};
template <class Value>
struct HeldValue final : AnyValue {
    explicit HeldValue(Value held) : value(std::move(held)) {}
    bool equals(const AnyValue& other) const override
    {
        const auto* same = dynamic_cast<const HeldValue*>(&other);
        return same && same->value == value;
    }
    Value value;
};
Modifier onChange(std::shared_ptr<const AnyValue> value, bool alsoAtFirst, Callback<> action);
Modifier task(std::shared_ptr<const AnyValue> identity, Callback<std::shared_ptr<void>()> start);

} // namespace detail

enum class First { skipped, included };

/// When the value differs from the one that the element had before; with `First::included` also when it appears.
template <std::equality_comparable Value>
Modifier onChange(Value value, std::type_identity_t<Callback<void(const Value&)>> action, First first = First::skipped)
{
    auto held = std::make_shared<const detail::HeldValue<Value>>(std::move(value));
    return detail::onChange(held, first == First::included, [held, action] { action(held->value); });
}

/// Work that belongs to the element: started when it appears and anew when the value changes; what `start` returned is
/// let go then, and when the element leaves the screen. It returns an object whose destructor cancels the work.
template <std::equality_comparable Value>
Modifier task(Value identity, Callback<std::shared_ptr<void>()> start)
{
    return detail::task(std::make_shared<const detail::HeldValue<Value>>(std::move(identity)), std::move(start));
}

} // namespace platform::ui
