#include "Platform/Interface/Nodes/Painting.h"

#include <QFontDatabase>

#ifdef __SANITIZE_ADDRESS__
#include <QCoreApplication>
#include <cstdlib>
#include <sanitizer/lsan_interface.h>
#endif

namespace platform::ui {
namespace {

/// The first of these that is installed, else the system's own.
QString family(bool monospaced)
{
    const auto chosen = [](const QStringList& names, QFontDatabase::SystemFont other) {
        for (const QString& name : names)
            if (QFontDatabase::hasFamily(name))
                return name;
        return QFontDatabase::systemFont(other).family();
    };
    static const QString text = chosen({"Inter", "Cantarell", "Noto Sans"}, QFontDatabase::GeneralFont);
    static const QString fixed =
        chosen({"JetBrains Mono", "DejaVu Sans Mono", "Noto Sans Mono"}, QFontDatabase::FixedFont);
    return monospaced ? fixed : text;
}

} // namespace

QPainterPath toQt(const Path& path)
{
    QPainterPath result;
    result.setFillRule(Qt::WindingFill);
    for (const Path::Step& step : path.steps()) {
        switch (step.kind) {
        case Path::Step::Kind::move: result.moveTo(toQt(step.points[0])); break;
        case Path::Step::Kind::line: result.lineTo(toQt(step.points[0])); break;
        case Path::Step::Kind::curve:
            result.cubicTo(toQt(step.points[0]), toQt(step.points[1]), toQt(step.points[2]));
            break;
        case Path::Step::Kind::close: result.closeSubpath(); break;
        }
    }
    return result;
}

QFont toQt(const Font& font)
{
    QFont result(family(font.monospaced));
    result.setPixelSize(std::max(1, static_cast<int>(std::lround(font.size))));
    result.setWeight(static_cast<QFont::Weight>(font.weight));
    result.setHintingPreference(QFont::PreferNoHinting);
    return result;
}

QPen penFor(const RGBA& color, const Stroke& stroke)
{
    QPen pen(toQt(color), stroke.width, Qt::SolidLine, stroke.hasRoundCaps ? Qt::RoundCap : Qt::FlatCap, Qt::MiterJoin);
    pen.setMiterLimit(10);
    if (!stroke.dashes.empty() && stroke.width > 0) {
        QList<qreal> dashes;
        for (const double length : stroke.dashes)
            dashes.append(std::max(length / stroke.width, 0.001)); // the toolkit leaves out dashes without a length
        pen.setDashPattern(dashes);
    }
    return pen;
}

void fillRect(Painting& painting, const Rect& rect, const RGBA& color)
{
    if (color.opacity <= 0 || !rect.intersects(painting.exposed))
        return;
    // Edges that lie between pixels need no antialiasing, and without it the toolkit fills far faster.
    QPainter& painter = painting.painter;
    painter.setRenderHint(QPainter::Antialiasing, painter.worldTransform().type() > QTransform::TxTranslate);
    painter.fillRect(toQt(snapped(rect, painting.scale)), toQt(color));
}

void fillRoundedRect(Painting& painting, const Rect& rect, double radius, const RGBA& color)
{
    const Rect shape = snapped(rect, painting.scale);
    const QPainterPath outline = toQt(Path().addRoundedRect(shape, radius));
    const auto fillOutlineWithin = [&](const Rect& band) {
        if (!band.intersects(painting.exposed))
            return;
        QPainter& painter = painting.painter;
        painter.save();
        painter.setClipRect(toQt(band), Qt::IntersectClip);
        painter.setRenderHint(QPainter::Antialiasing);
        painter.fillPath(outline, toQt(color));
        painter.restore();
    };
    // The toolkit hands a path of more than a few dozen scan lines to its thread pool and waits for it, which costs
    // far more than the drawing. So only the two bands with the corners are drawn as paths.
    const double band = std::ceil(radius * 1.6); // a corner reaches further than its radius
    if (shape.height <= 2 * band) {
        fillOutlineWithin(shape);
        return;
    }
    const Rect middle = snapped(Rect{shape.x, shape.y + band, shape.width, shape.height - 2 * band}, painting.scale);
    fillOutlineWithin({shape.x, shape.y, shape.width, middle.y - shape.y});
    fillRect(painting, middle, color);
    fillOutlineWithin({shape.x, middle.maxY(), shape.width, shape.maxY() - middle.maxY()});
}

} // namespace platform::ui

#ifdef __SANITIZE_ADDRESS__
/// Fontconfig keeps a little memory to the end of the process.
extern "C" const char* __lsan_default_suppressions() { return "leak:libfontconfig\n"; }

/// The toolkit drops its fonts, unfreed, when the process ends. So leaks are looked for before that.
static void lookForLeaksFirst() { std::atexit(__lsan_do_leak_check); }
Q_COREAPP_STARTUP_FUNCTION(lookForLeaksFirst)
#endif
