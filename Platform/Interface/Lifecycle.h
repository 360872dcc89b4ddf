#pragma once

#include "Platform/Interface/Element.h"
#include "Platform/Threads/Task.h"

#include <concepts>
#include <functional>
#include <memory>
#include <type_traits>
#include <utility>

namespace platform::ui {

/// When the element comes on screen, and when it leaves it (its state is still there then).
Modifier onAppear(Handler<> action);
Modifier onDisappear(Handler<> action);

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
Modifier onChange(std::shared_ptr<const AnyValue> value, bool alsoAtFirst, Handler<> action);
Modifier task(std::shared_ptr<const AnyValue> identity, Handler<Task<>()> work);

} // namespace detail

enum class First { skipped, included };

/// When the value differs from the one that the element had before; with `First::included` also when it appears.
template <std::equality_comparable Value>
Modifier onChange(Value value, std::type_identity_t<Handler<void(const Value&)>> action, First first = First::skipped)
{
    auto held = std::make_shared<const detail::HeldValue<Value>>(std::move(value));
    return detail::onChange(held, first == First::included, [held, action] { action(held->value); });
}

/// Work that belongs to the element, on the main loop: started when it appears and anew when `identity` changes. The
/// former run is cancelled then, and when the element leaves the screen; its handler, and the view that it captured,
/// live as long as it runs.
///     | task(path, [this, thumbnail] { return load(thumbnail); })
/// where `load` is a coroutine: Task<> load(State<ImageData> thumbnail) const;
template <std::equality_comparable Value>
Modifier task(Value identity, Handler<Task<>()> work)
{
    return detail::task(std::make_shared<const detail::HeldValue<Value>>(std::move(identity)), std::move(work));
}

} // namespace platform::ui
