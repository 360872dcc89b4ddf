#pragma once

#include "Platform/Interface/Element.h"
#include "Platform/Interface/Environment.h"
#include "Platform/Interface/Geometry.h"
#include "Platform/Interface/Keys.h"
#include "Platform/Interface/Menus.h"
#include "Platform/Interface/Nodes/SpeechItem.h"
#include "Platform/Interface/Scrolling.h"

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <vector>

class QPainter;

namespace platform::ui {

class Scene;

using EnvironmentPointer = std::shared_ptr<const Environment>;

/// An element's size, with its text baselines from the top where it has any.
struct Measured {
    Size size;
    std::optional<double> firstBaseline;
    std::optional<double> lastBaseline;

    double baseline(Vertical which) const
    {
        return (which == Vertical::lastTextBaseline ? lastBaseline : firstBaseline).value_or(size.height);
    }
};

struct Painting {
    QPainter& painter;
    Rect exposed; // in the scene's coordinates, like every origin; what lies outside needn't be drawn
    double scale;
};

struct PointerEvent {
    Point position; // in the node
    int clicks = 1;
    bool isInside = true;
};

/// The retained object that shows an element: it keeps the element's frame, state and picture across changes of its
/// recipe. Nodes exist only for what is shown. Private to the layer; views don't need this header.
class Node {
public:
    Node() = default;
    virtual ~Node();
    Node(const Node&) = delete;
    Node& operator=(const Node&) = delete;

    Node* parent() const { return parent_; }
    Scene& scene() const { return *scene_; }
    const std::shared_ptr<const Recipe>& recipe() const { return recipe_; }
    const EnvironmentPointer& environmentPointer() const { return environment_; }
    const Environment& environment() const { return *environment_; }
    int depth() const;

    // Layout
    Measured measure(const Proposal& proposal);
    /// The size is the one that `measure` gives for the proposal.
    void place(Point origin, const Proposal& proposal);
    /// Like `place`, with `origin` counted from the leading edge of the parent, which is being arranged.
    void placeFromLeading(Point origin, const Proposal& proposal);
    /// For parents that place what this node holds: the next `place` arranges it whatever its frame is.
    void arrangeAgain() { needsArranging_ = true; }
    /// A concealed node is left out of the current layout pass: it is neither drawn nor hit.
    void setConcealed(bool isConcealed);
    bool isConcealed() const { return isConcealed_; }
    const Rect& frame() const { return frame_; } // in the parent
    Rect frameInScene() const;
    /// Lies over the scene instead of in its parent.
    virtual bool isPresentation() const { return false; }
    virtual double layoutPriority() const { return 0; }
    /// The direction of the stack around a spacer or divider.
    virtual std::optional<Axis> stackAxis() const { return parent_ ? parent_->stackAxis() : std::nullopt; }

    /// For nodes that are not painted by the scene: called when frames may have changed.
    virtual void followPlace() {}
    virtual bool clipsChildren() const { return false; }
    /// Whether the node's size is independent of its content, so that layout invalidation stops here.
    virtual bool isLayoutBoundary() const { return false; }
    /// Places the children anew, where only that has changed.
    void rearrange();
    /// Asks the enclosing scroll views to scroll this area into view.
    virtual void reveal(Rect area);
    /// Passes a scroll view's position up to the ancestors that observe it.
    virtual void reportScroll(const ScrollPosition& position)
    {
        if (parent_)
            parent_->reportScroll(position);
    }

    // Drawing
    void paint(Painting& painting, Point origin);
    void repaint();

    // Input
    virtual Node* hit(Point point);
    virtual bool takesPointer() const { return false; }
    virtual void pointerOver(bool /*isOver*/) {}
    virtual bool pointerDown(const PointerEvent&) { return false; }
    virtual void pointerMoved(const PointerEvent&) {}
    virtual void pointerUp(const PointerEvent&) {}
    virtual void pointerCancelled() {}
    virtual bool scroll(Point /*by*/) { return false; }
    virtual std::string tooltip(Point /*position*/) const { return {}; }
    enum class Pointer { arrow, hand, text, columns };
    /// The pointer's shape at this position; `arrow` defers to the ancestors.
    virtual Pointer pointer(Point /*position*/) const { return Pointer::arrow; }
    virtual MenuItems contextMenu(Point /*position*/) { return {}; }
    /// The area, in the node's coordinates, at which the menu key opens its menu.
    virtual Rect menuArea() const { return {0, 0, frame_.width, frame_.height}; }
    virtual bool keyDown(const KeyPress&) { return false; }
    /// Whether the handlers around the node get a key first while it has the focus.
    virtual bool yieldsKeys() const { return false; }
    /// Pressed from anywhere in the window, while nothing nearer to the focus took it.
    virtual bool shortcutPressed(const KeyPress&) { return false; }
    virtual bool takesFocus() const { return false; }
    /// Gets the focus when its window or sheet opens.
    virtual bool wantsFirstFocus() const { return false; }
    virtual void focusChanged(bool /*hasFocus*/) {}
    /// The focus has entered or left one of the node's descendants.
    virtual void descendantFocusChanged(bool /*hasFocus*/) {}

    virtual SpeechItems speech();
    /// The words that the node itself draws.
    virtual std::string text() const { return {}; }

    /// The child nodes from back to front, concealed ones included.
    virtual std::vector<Node*> children() const { return {}; }

    /// Called by a parent that shows `recipe` here. Children of an unchanged recipe in an equal environment stay as
    /// they are.
    void receive(std::shared_ptr<const Recipe> recipe, EnvironmentPointer environment);
    void attach(Node* parent, Scene& scene, std::uint64_t key);
    std::uint64_t key() const { return key_; }

    /// Invalidates the cached measurements of the node and its ancestors.
    void invalidateLayout();

protected:
    /// The recipe or the environment has changed; `previous` is the former recipe, of the same type, null at first.
    virtual void update(const Recipe* previous) = 0;
    virtual Measured measureFor(const Proposal& proposal) = 0;
    /// Places the children; `proposal` is the one that led to the node's size.
    virtual void arrange(Size /*size*/, const Proposal& /*proposal*/) {}
    virtual void draw(Painting&, Point /*origin*/) {}
    virtual void drawChildren(Painting& painting, Point origin);
    /// The bounds of what the node may draw, in its own coordinates.
    virtual Rect reach() const;

private:
    struct Known {
        Proposal proposal;
        Measured measured;
    };

    Node* parent_ = nullptr;
    Scene* scene_ = nullptr;
    std::uint64_t key_ = 0;
    std::shared_ptr<const Recipe> recipe_;
    EnvironmentPointer environment_;
    std::vector<Known> known_;
    Rect frame_;
    Proposal proposal_;
    bool isPlaced_ = false;
    bool needsArranging_ = true;
    bool isConcealed_ = false;
};

/// The recipe of a node type whose values are a plain struct.
template <class NodeType>
class RecipeFor final : public Recipe {
public:
    explicit RecipeFor(typename NodeType::Values given) : values(std::move(given)) {}
    std::unique_ptr<Node> makeNode() const override { return std::make_unique<NodeType>(); }

    const typename NodeType::Values values;
};

template <class NodeType>
Element makeElement(typename NodeType::Values values)
{
    return Element(std::make_shared<RecipeFor<NodeType>>(std::move(values)));
}

/// `values()` for nodes made by `RecipeFor`.
template <class NodeType, class Base, class ValuesType>
class NodeWith : public Base {
public:
    using Values = ValuesType;

protected:
    const Values& values() const { return valuesOf(*this->recipe()); }
    static const Values& valuesOf(const Recipe& recipe)
    {
        return static_cast<const RecipeFor<NodeType>&>(recipe).values;
    }
};

/// An element as its parent sees it: without the modifiers that only change the environment or give an identity.
struct Resolved {
    std::shared_ptr<const Recipe> recipe;
    EnvironmentPointer environment;
    std::uint64_t key = 0;
};

/// The one element to show in a place. An empty element gives an empty recipe.
Resolved resolve(const Element& element, EnvironmentPointer environment);
/// Resolves a list of elements, flattening groups.
std::vector<Resolved> resolveAll(const Elements& elements, const EnvironmentPointer& environment);

/// A node with one child, to which it forwards everything that it doesn't override.
class WrapperNode : public Node {
public:
    double layoutPriority() const override { return child_ ? child_->layoutPriority() : 0; }
    std::vector<Node*> children() const override
    {
        return child_ ? std::vector<Node*>{child_.get()} : std::vector<Node*>{};
    }

protected:
    Node* child() const { return child_.get(); }
    void show(const Element& element) { show(element, environmentPointer()); }
    void show(const Element& element, EnvironmentPointer environment);
    Measured measureFor(const Proposal& proposal) override { return child_ ? child_->measure(proposal) : Measured(); }
    void arrange(Size, const Proposal& proposal) override
    {
        if (child_)
            child_->placeFromLeading({}, proposal);
    }

private:
    std::unique_ptr<Node> child_;
};

/// A node that holds several elements.
class ContainerNode : public Node {
public:
    std::vector<Node*> children() const override;

protected:
    const std::vector<std::unique_ptr<Node>>& members() const { return members_; }
    void show(const Elements& elements) { show(resolveAll(elements, environmentPointer())); }
    void show(std::vector<Resolved> elements);

private:
    std::vector<std::unique_ptr<Node>> members_;
};

/// Reconciles `place` with `resolved`: updates the existing node if it shows the same kind of element, else creates a
/// new one.
void showIn(std::unique_ptr<Node>& place, const Resolved& resolved, Node& parent);

} // namespace platform::ui
