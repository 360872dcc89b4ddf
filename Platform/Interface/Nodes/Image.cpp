/*
 * Shows a picture, fitted into the offered space in its own proportions. The node keeps a copy
 * scaled to the exact device pixels it covers, which it makes when it first draws and again when
 * that size or the picture changes. ImageData holds the picture itself, shared and constant, or
 * nothing for a null one.
 */
#include "Platform/Interface/Image.h"

#include "Platform/Interface/Nodes/Node.h"
#include "Platform/Interface/Nodes/Painting.h"

#include <QImage>

#include <cmath>

namespace platform::ui {
namespace {

struct ImageValues {
    ImageData image;
};

class ImageNode final : public NodeWith<ImageNode, Node, ImageValues> {
public:
    bool takesPointer() const override { return true; }

protected:
    void update(const Recipe* previous) override
    {
        // An equal picture keeps the scaled copy and the layout.
        if (previous && valuesOf(*previous).image == values().image)
            return;
        scaled_ = {};
        invalidateLayout();
        repaint();
    }

    Measured measureFor(const Proposal& proposal) override
    {
        const Size own = values().image.size();
        if (own.width <= 0 || own.height <= 0)
            return {{proposal.width.value_or(0), proposal.height.value_or(0)}};
        // The tighter side decides: a picture of 200 by 100 offered a width of 100 and no height
        // becomes 100 by 50. With both sides open the factor is infinite, and the picture keeps
        // its own size.
        const double factor =
            std::min(proposal.width.value_or(infinity) / own.width, proposal.height.value_or(infinity) / own.height);
        return factor == infinity ? Measured{own} : Measured{{own.width * factor, own.height * factor}};
    }

    void draw(Painting& painting, Point origin) override
    {
        const Rect rect = snapped(Rect{origin.x, origin.y, frame().width, frame().height}, painting.scale);
        if (values().image.isEmpty() || rect.isEmpty() || !rect.intersects(painting.exposed))
            return;
        const QSize pixels(static_cast<int>(std::lround(rect.width * painting.scale)),
            static_cast<int>(std::lround(rect.height * painting.scale)));
        // The proportions are ignored so that the copy has exactly the size asked for. One that
        // came out a pixel smaller would fail this test and be scaled again at every drawing.
        if (scaled_.size() != pixels) // once for each size, in better quality than while drawing
            scaled_ = values().image.image().scaled(pixels, Qt::IgnoreAspectRatio, Qt::SmoothTransformation);
        // Set each time, as the scale can change while the pixels don't: 10 points at 2 and 20
        // points at 1 are both 20 pixels.
        scaled_.setDevicePixelRatio(painting.scale);
        painting.painter.drawImage(toQt(rect.origin()), scaled_);
    }

private:
    QImage scaled_;
};

} // namespace

ImageData::ImageData(QImage image)
{
    if (!image.isNull())
        image_ = std::make_shared<const QImage>(std::move(image));
}

Size ImageData::size() const
{
    if (!image_)
        return {};
    // In points: 200 pixels with a ratio of 2 count as 100.
    const QSizeF size = image_->deviceIndependentSize();
    return {size.width(), size.height()};
}

const QImage& ImageData::image() const
{
    static const QImage none;
    return image_ ? *image_ : none;
}

Image::Image(ImageData image) : Element(makeElement<ImageNode>({std::move(image)})) {}

} // namespace platform::ui
