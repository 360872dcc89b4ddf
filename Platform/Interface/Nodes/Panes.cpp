/*
 * Composes window-level layouts from stacks, frames and modifiers: split and inspector columns,
 * the title bar, insets, empty pages and form sections. Most of it only builds elements; two small
 * nodes do what elements cannot, which is to follow a drag and to hand the title to the scene's
 * host. A drag on a column's edge reaches a handler that writes the width state, and the column's
 * frame is built from that state. Optional parts are passed on as empty elements.
 */
#include "Platform/Interface/Panes.h"

#include "Platform/Interface/Appearance.h"
#include "Platform/Interface/Environment.h"
#include "Platform/Interface/Nodes/Node.h"
#include "Platform/Interface/Nodes/Scene.h"
#include "Platform/Interface/Sizing.h"
#include "Platform/Interface/Speech.h"
#include "Platform/Interface/Stacks.h"
#include "Platform/Interface/Symbol.h"
#include "Platform/Interface/Text.h"

#include <algorithm>

namespace platform::ui {
namespace {

struct HandleValues {
    Handler<void()> begin;
    Handler<void(double distance)> drag; // since the beginning
};

/// The line between two columns, with some room to grab it at both sides.
class HandleNode final : public NodeWith<HandleNode, Node, HandleValues> {
public:
    bool takesPointer() const override { return true; }
    Pointer pointer(Point) const override { return Pointer::columns; }
    bool pointerDown(const PointerEvent& event) override
    {
        // Kept in scene coordinates, because the handle itself moves when the column changes its
        // width. Positions relative to the node would shift along with it and distort the
        // distance.
        start_ = event.position.x + frameInScene().x;
        values().begin();
        return true;
    }
    void pointerMoved(const PointerEvent& event) override
    {
        const double distance = event.position.x + frameInScene().x - start_;
        // The sign is turned in right-to-left layouts, where the columns are mirrored, so a
        // positive distance points towards the trailing side in both.
        values().drag(environment().isRightToLeft ? -distance : distance);
    }

protected:
    void update(const Recipe*) override {}
    Measured measureFor(const Proposal& proposal) override { return {{9, proposal.height.value_or(10)}}; }

private:
    double start_ = 0;
};

// Direction is 1 for a column before the edge and -1 for one after it. With -1, a drag of 30 to
// the leading side gives a distance of -30 and so adds 30 to the width.
Element columnEdge(State<double> width, double direction, ColumnWidth bounds, Handler<void()> collapse)
{
    const auto start = std::make_shared<double>(0);
    const Handler<void()> begin = [=] { *start = width; };
    const Handler<void(double)> drag = [=](double distance) {
        const double wanted = *start + distance * direction;
        width = std::clamp(wanted, bounds.least, bounds.greatest);
        // The unclamped width decides. With a least width of 200, a wanted 150 leaves the column
        // at 200, and below 100 collapse is called. That happens on each further move below the
        // limit, so collapse has to bear repeated calls.
        if (wanted < bounds.least / 2)
            collapse();
    };
    // The line takes up a width of 1 in the stack, while the handle laid over it asks for 9 and so
    // can be grabbed beside the line without pushing the columns apart.
    return Shape::rectangle().filled(Color::separator) | frame({.width = 1}) |
           overlay(makeElement<HandleNode>({begin, drag}) | idealWidth());
}

/// A column of the width that the user chose; it gives way when the content beside it would get too narrow.
Element resizableColumn(Element content, double width, ColumnWidth bounds)
{
    // The chosen width is both ideal and maximum, so spare room never widens the column; it can
    // only shrink, down to the least width.
    return std::move(content) |
           frame({.minWidth = bounds.least,
               .idealWidth = width,
               .maxWidth = width,
               .maxHeight = infinity,
               .alignment = Alignment::top}) |
           layoutPriority(1);
}

// The column comes first and its edge second, hence direction 1. The detail takes the remaining
// width but claims at least leastBeside.
struct SplitPanes {
    ColumnWidth width;
    Element sidebar;
    Element detail;

    Element body() const
    {
        // The ideal width is just the starting value; dragging the edge writes to this state.
        auto shown = state(width.ideal);
        return HStack({.spacing = 0},
            {
                resizableColumn(sidebar | fill(Alignment::top) | background(Color::sidebarBackground), shown, width),
                columnEdge(shown, 1, width, nullptr),
                detail | frame({.minWidth = width.leastBeside, .maxWidth = infinity, .maxHeight = infinity}),
            });
    }
};

// The mirror image of the split: the edge stands before the column, hence direction -1, and
// dragging it far enough closes the panel through the binding. The content claims its minimum
// width only while the panel is shown, so it may get narrower without it.
struct Inspected {
    Element content;
    Binding<bool> isShown;
    ColumnWidth width;
    Handler<Element()> panel;

    Element body() const
    {
        auto shown = state(width.ideal);
        return HStack(
            {.spacing = 0}, {
                                content | frame({.minWidth = isShown.get() ? width.leastBeside : 0,
                                              .maxWidth = infinity,
                                              .maxHeight = infinity}),
                                when(isShown.get(),
                                    [&] {
                                        return group({
                                            columnEdge(shown, -1, width, [binding = isShown] { binding.set(false); }),
                                            resizableColumn(panel(), shown, width),
                                        });
                                    }),
                            });
    }
};

struct TitleValues {
    Element content;
    std::string title;
};

// Shows its content unchanged and, as a side effect, names the window after the title.
class TitleNode final : public NodeWith<TitleNode, WrapperNode, TitleValues> {
protected:
    void update(const Recipe* previous) override
    {
        SceneHost* const host = scene().host();
        // The host hears of a title on the first update and after a change, not on each rebuild. A
        // scene may have no host.
        if (host && (!previous || valuesOf(*previous).title != values().title))
            host->setTitle(values().title);
        show(values().content);
    }
};

} // namespace

SplitView::SplitView(ColumnWidth width, Element sidebar, Element detail)
    : Element(SplitPanes{width, std::move(sidebar), std::move(detail)})
{}

// The modifier holds its own copies of the arguments, so it can outlive this call and be applied
// more than once.
Modifier inspector(Binding<bool> isShown, ColumnWidth width, Handler<Element()> panel)
{
    return [=](Element element) { return Element(Inspected{std::move(element), isShown, width, panel}); };
}

// The title is used twice, as the visible heading and as the value that names the window, so it is
// copied and not moved.
WindowBar::WindowBar(Style style)
    : Element(makeElement<TitleNode>(
          {VStack({.spacing = 0},
               {
                   HStack({.spacing = 10},
                       {
                           group(style.leading),
                           VStack({.alignment = Horizontal::leading, .spacing = 0},
                               {
                                   Text(style.title) | font(15, Weight::semibold) | speech({.isHeader = true}),
                                   style.subtitle.empty()
                                       ? Element()
                                       : Text(style.subtitle) | font(11) | foreground(Color::secondary),
                               }) |
                               lineLimit(1),
                           Spacer(16),
                           group(style.trailing),
                       }) |
                       padding({.horizontal = 16}) | frame({.height = 51}),
                   Divider(),
               }),
              style.title}))
{}

// The strip keeps its own height and the element fills what is left. The strip is copied on each
// use, so that the modifier can be applied again.
Modifier topInset(Element strip)
{
    return [=](Element element) { return VStack({.spacing = 0}, {strip, std::move(element) | fill()}); };
}

Modifier bottomInset(Element strip)
{
    return [=](Element element) { return VStack({.spacing = 0}, {std::move(element) | fill(), strip}); };
}

// Builds the title block and leaves the rest to the other constructor. An empty description
// becomes an empty element, which that constructor tests for. The symbol is kept out of speech, as
// the title beside it carries the meaning.
EmptyPage::EmptyPage(std::string title, std::string symbol, std::string description, Elements actions)
    : EmptyPage(VStack({.spacing = 10},
                    {
                        Symbol(std::move(symbol)) | font(34) | foreground(Color::tertiary) | unspoken(),
                        Text(std::move(title)) | font(17, Weight::semibold),
                    }),
          description.empty() ? Element() : Text(std::move(description)), std::move(actions))
{}

// The width limit comes before the padding and the fill, so the text wraps at 420 however wide the
// page is. Without actions their stack is left out altogether, else its top padding of 12 would
// remain.
EmptyPage::EmptyPage(Element title, Element description, Elements actions)
    : Element(VStack({.spacing = 6},
                  {
                      std::move(title),
                      description
                          ? std::move(description) | font(Font::callout) | foreground(Color::secondary) | idealHeight()
                          : Element(),
                      actions.empty() ? Element() : VStack({.spacing = 8}, std::move(actions)) | padding({.top = 12}),
                  }) |
              textAlignment(Horizontal::center) | frame({.maxWidth = 420}) | padding(24) | fill())
{}

FormSection::FormSection(std::string title, Elements rows)
    : Element([&] {
          Elements lines;
          for (Element& row : rows) {
              // Empty rows are dropped before a divider is considered, so dividers stand only
              // between rows that show. The rows A, empty, B give A, divider, B.
              if (!row)
                  continue;
              if (!lines.empty())
                  lines.push_back(Divider() | padding({.leading = 12}));
              lines.push_back(
                  std::move(row) | fillWidth(Horizontal::leading) | padding({.horizontal = 12, .vertical = 9}));
          }
          // One shape serves both the background and the border, so that the two follow the same
          // outline.
          const Shape card = Shape::roundedRectangle(8);
          return VStack({.alignment = Horizontal::leading, .spacing = 6},
              {
                  title.empty() ? Element() : Text(title) | font(Font::headline) | padding({.leading = 12}),
                  VStack({.spacing = 0}, std::move(lines)) | background(Color::controlBackground.opacity(0.7), card) |
                      border(Color::separator, card),
              });
      }())
{}

} // namespace platform::ui
