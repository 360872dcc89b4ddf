/*
 * Implements the scroll view and two modifiers, one reporting scroll positions and one bringing
 * its element into sight. The scroll node places its child shifted by the offset, and a changed
 * offset only asks the scene to arrange this node again. That arrangement reports the position,
 * which a report node hands to its handler after the refresh. A new reveal request waits until the
 * places are settled and then calls `reveal`, which the scroll node answers by moving its offset.
 */
#include "Platform/Interface/Scrolling.h"

#include "Platform/Interface/Nodes/Painting.h"
#include "Platform/Interface/Nodes/Scene.h"
#include "Platform/Interface/Nodes/ScrollBar.h"

namespace platform::ui {
namespace {

struct ScrollValues {
    ScrollView::Style style;
    Element content;
};

class ScrollNode final : public NodeWith<ScrollNode, WrapperNode, ScrollValues> {
public:
    std::optional<Axis> stackAxis() const override { return std::nullopt; }
    bool clipsChildren() const override { return true; }
    bool takesPointer() const override { return true; }

    Node* hit(Point point) override
    {
        // Content that is scrolled out of view must not take the pointer.
        if (!Rect{0, 0, frame().width, frame().height}.contains(point))
            return nullptr;
        // The thumb comes before the content that it covers, or a press on it would reach the
        // element below.
        return bar_.thumb(frame().size(), position()).contains(point) ? this : WrapperNode::hit(point);
    }
    /// Most mice have one wheel, so it moves a horizontal scroll view too.
    bool scroll(Point by) override { return scrollTo(offset_ + (isVertical() || by.x == 0 ? by.y : by.x)); }

    // With nothing to scroll, the view is no stop for the focus.
    bool takesFocus() const override { return values().style.takesFocus && content_ > visible_; }
    void focusChanged(bool hasFocus) override
    {
        hasFocus_ = hasFocus;
        repaint();
    }
    bool keyDown(const KeyPress& press) override
    {
        constexpr double line = 36;
        // A page keeps one line of the old view in sight: 400 visible move by 364. Very small
        // views still move by a line.
        const double page = std::max(line, visible_ - line);
        // The infinite distances are cut to the first and last offset by `scrollTo`.
        const std::pair<Key, double> steps[] = {{Key::up, -line}, {Key::down, line}, {Key::pageUp, -page},
            {Key::pageDown, page}, {Key::home, -infinity}, {Key::end, infinity}};
        for (const auto& [key, distance] : steps) {
            // At the end of the content nothing moves and the key counts as not taken.
            if (takesFocus() && press == KeyPress{key})
                return scrollTo(offset_ + distance);
        }
        return false;
    }

    bool pointerDown(const PointerEvent& event) override
    {
        if (!values().style.hasIndicators || !bar_.press(event.position, frame().size(), position()))
            return false;
        // A press beside the thumb scrolls at once, without waiting for the pointer to move.
        pointerMoved(event);
        return true;
    }
    void pointerMoved(const PointerEvent& event) override
    {
        scrollTo(bar_.offsetFor(event.position, frame().size(), position()));
    }
    void pointerUp(const PointerEvent&) override
    {
        bar_.release();
        // The thumb is drawn fainter when it is not held.
        repaint();
    }

    /// Brings an area of the content into sight, for the focus that moves into it.
    void reveal(Rect area) override
    {
        // The area is relative to the visible part, so a negative start lies before it. With 100
        // visible, an area from 130 to 150 scrolls by 50; one from 20 to 170 scrolls by 20, as its
        // start matters more than its end.
        const double start = isVertical() ? area.y : area.x;
        const double end = isVertical() ? area.maxY() : area.maxX();
        const double length = position().visible;
        if (start < 0)
            scrollTo(offset_ + start);
        else if (end > length)
            scrollTo(offset_ + std::min(start, end - length));
        WrapperNode::reveal(area);
    }

protected:
    void update(const Recipe* previous) override
    {
        // Made only once, since a new bar at each update would forget a drag in progress.
        if (!previous)
            bar_ = ScrollBar(values().style.axis);
        show(values().content);
    }

    // Takes the size that is offered; the content decides only where a side is left open.
    Measured measureFor(const Proposal& proposal) override
    {
        const Size content = child() ? child()->measure(inner(proposal)).size : Size();
        return {{proposal.width.value_or(content.width), proposal.height.value_or(content.height)}};
    }

    void arrange(Size size, const Proposal& proposal) override
    {
        if (!child())
            return;
        const Size content = child()->measure(inner(proposal)).size;
        visible_ = isVertical() ? size.height : size.width;
        content_ = isVertical() ? content.height : content.width;
        // Applies only to the first arrangement that has a child, so later ones keep the user's
        // place. The clamp below turns infinity into the last offset.
        if (!std::exchange(hasOpened_, true) && values().style.opensAtEnd)
            offset_ = infinity;
        // The content may have shrunk: at offset 300 with 200 visible, content going from 500 to
        // 400 brings the offset to 200.
        offset_ = std::clamp(offset_, 0.0, std::max(0.0, content_ - visible_));
        const Point origin = isVertical() ? Point{0, -offset_} : Point{-offset_, 0};
        child()->placeFromLeading(origin, inner(proposal));
        // Sent at every arrangement, so a change of the visible or content length is reported even
        // if the offset stays.
        reportScroll(position());
    }

    Rect reach() const override { return {0, 0, frame().width, frame().height}; }

    void drawChildren(Painting& painting, Point origin) override
    {
        const Rect area = snapped(Rect{origin.x, origin.y, frame().width, frame().height}, painting.scale);
        if (!area.intersects(painting.exposed))
            return;
        painting.painter.save();
        painting.painter.setClipRect(toQt(area), Qt::IntersectClip);
        const Rect outer = painting.exposed;
        // Narrowed so that children can skip what lies outside the view, and put back below
        // because later drawing uses the same `painting`.
        painting.exposed = outer.intersected(area);
        WrapperNode::drawChildren(painting, origin);
        // Drawn after the children, so that the bar lies over the content.
        if (values().style.hasIndicators)
            bar_.draw(painting, origin, frame().size(), position(), environment().colorScheme);
        if (hasFocus_) {
            painting.painter.setRenderHint(QPainter::Antialiasing);
            painting.painter.strokePath(toQt(Path().addRoundedRect(area.inset(1.5), 7)),
                penFor(Color::accent.opacity(0.55).in(environment().colorScheme), {.width = 3}));
        }
        painting.exposed = outer;
        painting.painter.restore();
    }

private:
    bool isVertical() const { return values().style.axis == Axis::vertical; }
    // Leaves the scrolling direction open, so the child measures its full length there.
    Proposal inner(const Proposal& proposal) const
    {
        return isVertical() ? Proposal{proposal.width, std::nullopt} : Proposal{std::nullopt, proposal.height};
    }
    ScrollPosition position() const { return {offset_, visible_, content_}; }

    bool scrollTo(double offset)
    {
        // Returns false when the clamped offset is the present one, so a wheel at the end of the
        // content is not used up here.
        offset = std::clamp(offset, 0.0, std::max(0.0, content_ - visible_));
        if (offset == offset_)
            return false;
        offset_ = offset;
        scene().rearrange(*this);
        return true;
    }

    ScrollBar bar_;
    double offset_ = 0;
    double visible_ = 0;
    double content_ = 0;
    bool hasOpened_ = false;
    bool hasFocus_ = false;
};

struct ReportValues {
    Element content;
    Handler<void(const ScrollPosition&)> moved;
};

class ReportNode final : public NodeWith<ReportNode, WrapperNode, ReportValues> {
public:
    void reportScroll(const ScrollPosition& position) override
    {
        // The first position differs from the empty optional and is reported; repeats are dropped.
        // The handler waits until layout is over, and the action holds its own copies rather than
        // a reference to this node.
        if (std::exchange(reported_, position) != position)
            scene().afterRefresh([moved = values().moved, position] { moved(position); });
    }

protected:
    void update(const Recipe*) override { show(values().content); }

private:
    std::optional<ScrollPosition> reported_;
};

struct RevealValues {
    Element content;
    std::optional<int> request;
};

class RevealNode final : public NodeWith<RevealNode, WrapperNode, RevealValues> {
public:
    void followPlace() override
    {
        // Runs after the refresh, when the frame is known; clearing the flag makes each request
        // count once.
        if (std::exchange(isDue_, false))
            reveal({0, 0, frame().width, frame().height});
    }

protected:
    void update(const Recipe* previous) override
    {
        if (!previous)
            scene().followPlaceOf(*this);
        // Only a changed number asks again: 3 followed by 3 does nothing, 3 followed by 4 reveals.
        // A request present from the start counts as new.
        if (values().request && (!previous || valuesOf(*previous).request != values().request))
            isDue_ = true;
        show(values().content);
    }

private:
    bool isDue_ = false;
};

} // namespace

Modifier revealed(std::optional<int> request)
{
    return [=](Element element) { return makeElement<RevealNode>({std::move(element), request}); };
}

ScrollView::ScrollView(Style style, Element content) : Element(makeElement<ScrollNode>({style, std::move(content)})) {}

Modifier onScroll(Handler<void(const ScrollPosition&)> moved)
{
    // The handler is captured by value, so the modifier can outlive this call and be applied more
    // than once.
    return [=](Element element) { return makeElement<ReportNode>({std::move(element), moved}); };
}

} // namespace platform::ui
