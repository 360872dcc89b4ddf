/*
 * Shows a named drawing as an element sized by the font, and joins such a symbol with a title to
 * make a label. The node keeps the font from its last update, measures with the outline's width
 * and paints a ready image centered in its frame. Its baseline is what lets a label line the icon
 * up with the text.
 */
#include "Platform/Interface/Symbol.h"

#include "Platform/Interface/Nodes/Painting.h"
#include "Platform/Interface/Nodes/SymbolDrawings.h"
#include "Platform/Interface/Sizing.h"
#include "Platform/Interface/Speech.h"
#include "Platform/Interface/Stacks.h"
#include "Platform/Interface/Text.h"

#include <cmath>

namespace platform::ui {
namespace {

struct SymbolValues {
    std::string name;
};

class SymbolNode final : public NodeWith<SymbolNode, Node, SymbolValues> {
public:
    bool takesPointer() const override { return true; }

protected:
    void update(const Recipe* previous) override
    {
        // Only the name and the font affect the size. Color and direction are read while drawing,
        // so the repaint below happens even when neither has changed.
        if (!previous || valuesOf(*previous).name != values().name || font_ != environment().font) {
            font_ = environment().font;
            invalidateLayout();
        }
        repaint();
    }

    Measured measureFor(const Proposal&) override
    {
        const double unit = symbolScale * font_.size;
        // The proposal is ignored, as a symbol has a fixed size. A font size of 13 gives a height
        // of 16 and a baseline at 13, from 8 + 4.68.
        const double height = std::ceil(font_.size * 1.2);
        // The middle of the capital letters beside it is the middle of the symbol.
        const double baseline = std::round(height / 2 + 0.36 * font_.size);
        return {{std::ceil(symbolOutline(values().name, font_.weight).width * unit), height}, baseline, baseline};
    }

    void draw(Painting& painting, Point origin) override
    {
        const Rect rect{origin.x, origin.y, frame().width, frame().height};
        // The image is a square that can reach past the frame, hence the margin in this test.
        if (!rect.inset(-3).intersects(painting.exposed))
            return;
        // Only these two follow the reading direction; "chevron.right" keeps pointing right.
        const bool isMirrored =
            environment().isRightToLeft && (values().name == "chevron.backward" || values().name == "chevron.forward");
        const QImage image = symbolImage(values().name, font_,
            toQt(environment().foreground.in(environment().colorScheme)), painting.scale, isMirrored);
        // The image's width is in pixels, the frame in scene units.
        const double side = image.width() / painting.scale;
        const Point corner{rect.center().x - side / 2, rect.center().y - side / 2};
        painting.painter.drawImage(toQt(snapped(corner, painting.scale)), image);
    }

private:
    Font font_;
};

} // namespace

Symbol::Symbol(std::string name) : Element(makeElement<SymbolNode>({std::move(name)})) {}

std::vector<std::string> Symbol::names() { return symbolNames(); }

namespace {

/// The icons of labels below each other take the same width, so that their titles begin at one line.
struct LabelView {
    Element title;
    Element icon;

    Element body() const
    {
        // The icon's width depends on the font alone: at size 13 it is 20, whatever the symbol.
        return HStack({.alignment = Vertical::firstTextBaseline, .spacing = 6},
            {icon | frame({.width = std::round(environment().font.size * 1.55)}) | unspoken(), title});
    }
};

} // namespace

Label::Label(std::string title, std::string symbol) : Label(Text(std::move(title)), Symbol(std::move(symbol))) {}
Label::Label(Element title, Element icon) : Element(LabelView{std::move(title), std::move(icon)}) {}

} // namespace platform::ui
