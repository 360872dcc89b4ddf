#pragma once

#include "Platform/Interface/Handler.h"
#include "Platform/Interface/Observed.h"

#include <functional>
#include <memory>
#include <source_location>
#include <utility>

namespace platform::ui {

namespace detail {

/// The value kept for this place in the source by the view whose body runs now, made on first use.
std::shared_ptr<void> stateCell(
    const std::source_location& where, const std::function<std::shared_ptr<void>()>& makeCell);

} // namespace detail

/// A value that a view keeps while it is shown, for as long as it keeps its identity. Cheap to copy: handlers capture
/// it by value. It may outlive the view, and then means nothing any more.
template <class Value>
class State {
public:
    explicit State(std::shared_ptr<Observed<Value>> cell) : cell_(std::move(cell)) {}

    const Value& get() const { return cell_->get(); }
    operator const Value&() const { return get(); }
    const Value& operator*() const { return get(); }
    const Value* operator->() const { return &get(); }

    void set(Value value) const { cell_->set(std::move(value)); }
    const State& operator=(Value value) const
    {
        set(std::move(value));
        return *this;
    }
    State(const State&) = default;
    State& operator=(const State&) = default;

private:
    std::shared_ptr<Observed<Value>> cell_;
};

/// For use in `body()` alone: the view's own value, `initial` when the view is first shown. A function instead of a
/// value is called once, then.
///     auto hovering = state(false);
///     return text(title) | onHover([=](bool over) { hovering = over; });
template <class Initial>
auto state(Initial initial, std::source_location where = std::source_location::current())
{
    if constexpr (std::is_invocable_v<Initial>) {
        using Value = std::remove_cvref_t<std::invoke_result_t<Initial>>;
        return State<Value>(std::static_pointer_cast<Observed<Value>>(
            detail::stateCell(where, [&] { return std::make_shared<Observed<Value>>(initial()); })));
    } else {
        return State<Initial>(std::static_pointer_cast<Observed<Initial>>(
            detail::stateCell(where, [&] { return std::make_shared<Observed<Initial>>(initial); })));
    }
}

/// A value that a control shows and changes, wherever it is kept.
template <class Value>
class Binding {
public:
    Binding(Handler<Value()> get, Handler<void(Value)> set) : get_(std::move(get)), set_(std::move(set)) {}
    Binding(State<Value> state)
        : get_([state] { return state.get(); }), set_([state](Value value) { state.set(value); })
    {}
    /// A property of a model, which the binding keeps alive: Binding<bool>(model, &Model::isOn).
    template <class Model>
    Binding(std::shared_ptr<Model> model, Observed<Value> Model::*property)
        : get_([model, property] { return ((*model).*property).get(); }),
          set_([model, property](Value value) { (*model).*property = std::move(value); })
    {}
    static Binding constant(Value value)
    {
        return {[value = std::move(value)] { return value; }, nullptr};
    }

    Value get() const { return get_(); }
    void set(Value value) const { set_(std::move(value)); }

    friend bool operator==(const Binding&, const Binding&) = default;

private:
    Handler<Value()> get_;
    Handler<void(Value)> set_;
};

} // namespace platform::ui
