#pragma once

#include "Platform/Interface/Handler.h"

#include <concepts>
#include <cstdint>
#include <functional>
#include <memory>
#include <string>
#include <string_view>
#include <type_traits>
#include <typeinfo>
#include <utility>
#include <vector>

namespace platform::ui {

class Element;
class Node;

/// A view is a value that says what it looks like: any struct with `Element body() const`. The layer calls `body` when
/// the view is first shown and again when something that the body read has changed, or when its parent gives it other
/// values. A view that defines `operator==` is not rebuilt for equal values.
template <class Type>
concept View = requires(const Type& view)
{
    {
        view.body()
        } -> std::convertible_to<Element>;
};

/// The immutable, shared description behind an element. It creates the node that shows the element.
class Recipe {
public:
    Recipe() = default;
    virtual ~Recipe() = default;
    Recipe(const Recipe&) = delete;
    Recipe& operator=(const Recipe&) = delete;

    virtual std::unique_ptr<Node> makeNode() const = 0;
};

/// A recipe for something to show: a text, a stack with all it holds, a view. Cheap to make, copy and throw away. An
/// element without a recipe shows nothing and takes no room, nor spacing in a stack.
class Element {
public:
    Element() = default;
    template <View Type>
    requires(!std::derived_from<Type, Element>) Element(Type view);
    explicit Element(std::shared_ptr<const Recipe> recipe) : recipe_(std::move(recipe)) {}

    const std::shared_ptr<const Recipe>& recipe() const { return recipe_; }
    explicit operator bool() const { return recipe_ != nullptr; }

    /// Compares the recipes by identity, not by value.
    friend bool operator==(const Element&, const Element&) = default;

private:
    std::shared_ptr<const Recipe> recipe_;
};

using Elements = std::vector<Element>;

/// A user's view as a type-erased recipe.
class AnyViewRecipe : public Recipe {
public:
    std::unique_ptr<Node> makeNode() const final;
    virtual Element body() const = 0;
    virtual bool equals(const AnyViewRecipe& sameType) const = 0;
    virtual const std::type_info& type() const = 0;
    virtual const void* value() const = 0;
};

namespace detail {

template <class Type>
class ViewRecipe final : public AnyViewRecipe {
public:
    explicit ViewRecipe(Type view) : view_(std::move(view)) {}
    Element body() const override { return view_.body(); }
    bool equals(const AnyViewRecipe& sameType) const override
    {
        if constexpr (std::equality_comparable<Type>)
            return view_ == static_cast<const ViewRecipe&>(sameType).view_;
        else
            return false;
    }
    const std::type_info& type() const override { return typeid(Type); }
    const void* value() const override { return &view_; }

private:
    Type view_;
};

} // namespace detail

template <View Type>
requires(!std::derived_from<Type, Element>) Element::Element(Type view)
    : recipe_(std::make_shared<detail::ViewRecipe<Type>>(std::move(view)))
{}

/// What changes an element, applied with a bar: text | font(12) | padding(4). Whatever takes an element and gives one
/// is a modifier, a function of yours too. A later modifier wraps the earlier ones: `padding` then `background` colours
/// the padding as well.
using Modifier = std::function<Element(Element)>;

template <class Left, class Change>
requires(
    std::convertible_to<Left, Element>&& std::is_invocable_r_v<Element, const std::remove_cvref_t<Change>&, Element>)
    Element
    operator|(Left&& element, const Change& change)
{
    return change(Element(std::forward<Left>(element)));
}

/// An element's key among its siblings: a text or a number. State, focus, hover, scroll position and tasks belong to an
/// identity, not to a position. Elements without one of their own are told apart by where they stand in the source.
class Identity {
public:
    Identity() = default;
    Identity(std::string_view text) : text_(text) {}
    Identity(const std::string& text) : text_(text) {}
    Identity(const char* text) : text_(text) {}
    template <std::integral Number>
    Identity(Number number) : text_(std::to_string(number)), isNumber_(true)
    {}

    const std::string& text() const { return text_; }
    friend auto operator<=>(const Identity&, const Identity&) = default;

private:
    std::string text_;
    bool isNumber_ = false;
};

Modifier identity(Identity identity);

/// Several elements where one is asked for. A stack or list that holds a group takes its members as its own.
Element group(Elements members);

/// One element for each item, each with the identity that `identify` gives; a group.
///     each(lines, &WidgetLine::id, [](const WidgetLine& line) { return WidgetLineView{line}; })
template <class Items, class Identify, class Make>
Element each(const Items& items, Identify identify, Make make)
{
    Elements members;
    members.reserve(std::size(items));
    for (const auto& item : items)
        members.push_back(Element(std::invoke(make, item)) | identity(std::invoke(identify, item)));
    return group(std::move(members));
}

/// Like `each`, with the index as the identity; `make` gets the item and its index.
template <class Items, class Make>
Element eachIndexed(const Items& items, Make make)
{
    Elements members;
    members.reserve(std::size(items));
    std::size_t index = 0;
    for (const auto& item : items) {
        members.push_back(Element(make(item, index)));
        ++index;
    }
    return group(std::move(members));
}

/// An element that is there only under a condition. `make` runs only then; it gets the value of an optional condition:
///     when(content.subtitle, [&](const WidgetText& subtitle) { return WidgetSubtitle{subtitle}; })
template <class Condition, class Make>
Element when(const Condition& condition, Make make)
{
    if (!condition)
        return {};
    if constexpr (std::is_invocable_v<Make>)
        return Element(make());
    else
        return Element(make(*condition));
}

} // namespace platform::ui
