#pragma once

#include "Platform/Interface/Element.h"
#include "Platform/Interface/Geometry.h"

#include <concepts>
#include <memory>
#include <vector>

namespace platform::ui {

/// Shows the first child that fits: the first whose ideal size isn't greater than the room offered, in the direction or
/// directions that count; else the last.
class ViewThatFits : public Element {
public:
    explicit ViewThatFits(Elements alternatives);
    ViewThatFits(Axis axis, Elements alternatives);
};

/// An element that depends on the room it gets; it takes all that is offered.
class GeometryReader : public Element {
public:
    explicit GeometryReader(Handler<Element(Size)> content);
};

/// One of the elements that a layout places.
class Subview {
public:
    explicit Subview(Node& node) : node_(&node) {}

    Size size(Proposal proposal) const;
    double priority() const;
    void place(Point origin, Proposal proposal) const;
    /// Hides the element for this layout pass.
    void hide() const;

private:
    Node* node_;
};
using Subviews = std::vector<Subview>;

/// A custom layout: a value that says how much room its elements take and where each of them lies, in points from the
/// top leading corner. It must place or hide every element.
template <class Type>
concept Layout = requires(const Type& layout, Proposal proposal, Size size, const Subviews& subviews)
{
    {
        layout.sizeThatFits(proposal, subviews)
        } -> std::convertible_to<Size>;
    layout.place(size, subviews);
};

class AnyLayout {
public:
    virtual ~AnyLayout() = default;
    virtual Size sizeThatFits(Proposal proposal, const Subviews& subviews) const = 0;
    virtual void place(Size size, const Subviews& subviews) const = 0;
};

/// Elements in a layout of the application's own: Arranged(LegendFlow{.spacing = 12}, {...}).
class Arranged : public Element {
public:
    template <Layout Type>
    Arranged(Type layout, Elements members)
        : Arranged(std::make_shared<const Holder<Type>>(std::move(layout)), std::move(members))
    {}
    Arranged(std::shared_ptr<const AnyLayout> layout, Elements members);

private:
    template <Layout Type>
    struct Holder final : AnyLayout {
        explicit Holder(Type value) : layout(std::move(value)) {}
        Size sizeThatFits(Proposal proposal, const Subviews& subviews) const override
        {
            return layout.sizeThatFits(proposal, subviews);
        }
        void place(Size size, const Subviews& subviews) const override { layout.place(size, subviews); }
        Type layout;
    };
};

} // namespace platform::ui
