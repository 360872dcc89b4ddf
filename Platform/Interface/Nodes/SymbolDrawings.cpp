/*
 * Turns short text drawings into filled outlines and then into images. symbolOutline() looks a
 * name up in the table and has outline() parse its layers, once per name and weight; symbolImage()
 * paints that outline for a font size, color, scale and direction. Both keep their results in
 * static maps without a lock, so calls belong on one thread. The image map uses the address of an
 * outline as part of its key and so relies on outlines staying where they are.
 */
#include "Platform/Interface/Nodes/SymbolDrawings.h"

#include <QPainter>
#include <QPainterPathStroker>

#include <cmath>
#include <map>
#include <sstream>
#include <string_view>
#include <tuple>
#include <utility>

namespace platform::ui {
namespace {

/// Each drawing is a list of layers, parted by semicolons, on a field of 24 by 24 units. A layer begins with what is
/// done with it: S draws its lines, F fills it, K cuts its lines out of all before it, X cuts out its area. Then the
/// path:
///     M x y    begins            L x y    a line to        C x y x y x y    a curve to        Z    closes
///     O x y radius    a circle        R x y width height radius    a rectangle
///     A x y radius start sweep    part of a circle, in degrees clockwise from three o'clock
struct SymbolDrawing {
    // Points to a literal in the table, so it lives as long as the program and can serve as a key
    // in the outline map.
    std::string_view name;
    // The room the symbol takes in layout, in units of the field. It doesn't crop or shift the
    // drawing, which stays centered on 12, 12: a chevron of width 13 still has its path around x =
    // 12.
    double width;
    std::string_view layers;
};

// A sheet and its folded corner, both as complete layers. The closing semicolon lets an entry add
// further layers directly after it.
#define DOCUMENT                                                                                                       \
    "S M 7 2.8 L 13.2 2.8 L 18.8 8.4 L 18.8 19.4 C 18.8 20.6 18.2 21.2 17 21.2 L 7 21.2 C 5.8 21.2 5.2 20.6 5.2 19.4 " \
    "L 5.2 4.6 C 5.2 3.4 5.8 2.8 7 2.8 Z ; S M 13 3 L 13 8.6 L 18.6 8.6 ;"
// A path without its leading letter, like TRIANGLE, so that an entry can both fill and stroke it.
// A filled symbol needs the stroke too: it adds half a line width all round and so makes it as
// large as the outlined one.
#define FOLDER                                                                                                         \
    "M 2.6 18 L 2.6 6.2 C 2.6 5 3.2 4.4 4.4 4.4 L 8.6 4.4 C 9.4 4.4 9.8 4.7 10.4 5.2 L 11.3 6 C 11.8 6.4 12.2 6.6 "    \
    "13 6.6 L 19.6 6.6 C 20.8 6.6 21.4 7.2 21.4 8.4 L 21.4 18 C 21.4 19.2 20.8 19.8 19.6 19.8 L 4.4 19.8 C 3.2 19.8 "  \
    "2.6 19.2 2.6 18 Z ;"
#define TRIANGLE "M 12 3.9 L 21.4 19.8 L 2.6 19.8 Z ;"
// In "eye.slash" a cut along y = x - 2.6 follows these layers, and then the slash itself along y =
// x, which leaves a gap at the slash's upper right.
#define EYE                                                                                                            \
    "S M 1.8 12 C 4.4 7.6 8 5.4 12 5.4 C 16 5.4 19.6 7.6 22.2 12 C 19.6 16.4 16 18.6 12 18.6 C 8 18.6 4.4 16.4 1.8 "   \
    "12 Z ; S O 12 12 3.3 ;"
// Has to come after the layers it sits on. It first clears a circle of radius 6.4, then fills one
// of 5, which leaves a ring of 1.4 as a gap; the question mark and its dot are then cut out of the
// disc.
#define QUESTION_BADGE                                                                                                 \
    "X O 18 17.6 6.4 ; F O 18 17.6 5 ; K M 16.4 16.3 C 16.4 15.2 17.1 14.7 18 14.7 C 19 14.7 19.7 15.3 19.7 16.2 C "   \
    "19.7 17.4 18 17.4 18 18.6 ; X O 18 20.5 0.8 ;"

// The order of layers matters, as K and X cut only what stands before them. In "doc.badge.clock"
// the X clears a radius of 6.2 from the document, and the clock drawn afterwards stays whole: its
// circle of 4.6 reaches 5.4 with the regular line, which leaves a gap of 0.8.
constexpr SymbolDrawing drawings[] = {
    {"arrow.down.circle", 22, "S O 12 12 9.5 ; S M 12 7 L 12 16.6 ; S M 8 12.8 L 12 16.8 L 16 12.8"},
    {"arrow.triangle.2.circlepath", 24,
        "S A 12 12 8.4 196 128 ; S A 12 12 8.4 16 128 ; F M 16.4 9 L 22.8 9 L 19.6 13.2 Z ; "
        "F M 1.2 15 L 7.6 15 L 4.4 10.8 Z"},
    {"bubble.left", 22,
        "S M 12 3.6 C 17.6 3.6 21.6 7 21.6 11.4 C 21.6 15.8 17.6 19.2 12 19.2 C 11 19.2 10 19.1 9.1 18.9 L 4.8 21.3 L "
        "5.5 17.3 C 3.5 15.8 2.4 13.7 2.4 11.4 C 2.4 7 6.4 3.6 12 3.6 Z"},
    {"checkmark", 18, "S M 5 12.8 L 9.8 18 L 19 6.4"},
    {"checkmark.circle.fill", 22, "F O 12 12 10.2 ; K M 7.6 12.4 L 10.8 15.8 L 16.4 8.4"},
    {"checkmark.shield", 20,
        "S M 12 2.6 L 19.8 5.6 L 19.8 11.4 C 19.8 16.2 16.6 19.4 12 21.4 C 7.4 19.4 4.2 16.2 4.2 11.4 L 4.2 5.6 Z ; "
        "S M 8.4 11.9 L 11 14.8 L 15.7 8.6"},
    {"chevron.backward", 13, "S M 15.4 5 L 8.6 12 L 15.4 19"},
    {"chevron.down", 18, "S M 5 8.6 L 12 15.4 L 19 8.6"},
    {"chevron.forward", 13, "S M 8.6 5 L 15.4 12 L 8.6 19"},
    {"chevron.right", 13, "S M 8.6 5 L 15.4 12 L 8.6 19"},
    {"chevron.up", 18, "S M 5 15.4 L 12 8.6 L 19 15.4"},
    {"clock", 22, "S O 12 12 9.5 ; S M 12 6.4 L 12 12.4 L 15.8 14.4"},
    {"clock.arrow.circlepath", 24,
        "S A 12.8 12 8.9 188 316 ; S M 0.9 9.8 L 3.9 13.1 L 7 9.9 ; S M 12.8 7 L 12.8 12.4 L 16.3 14.4"},
    {"clock.badge.questionmark", 24, "S O 11.4 11.4 9 ; S M 11.4 6 L 11.4 11.8 L 14.9 13.4 ;" QUESTION_BADGE},
    {"doc", 17, DOCUMENT},
    {"doc.badge.clock", 21, DOCUMENT "X O 17.8 17.4 6.2 ; S O 17.8 17.4 4.6 ; S M 17.8 14.9 L 17.8 17.6 L 19.6 18.5"},
    {"doc.text", 17, DOCUMENT "S M 8.4 12.4 L 15.6 12.4 ; S M 8.4 16.2 L 15.6 16.2"},
    {"doc.text.magnifyingglass", 21,
        DOCUMENT
        "S M 8.4 12.2 L 12 12.2 ; S M 8.4 16 L 10.6 16 ; X O 16 15.8 5.6 ; X M 17 20 L 22 24 L 24 21 L 20 17 Z "
        "; S O 16 15.8 3.8 ; S M 18.9 18.7 L 21.8 21.6"},
    {"ellipsis", 22, "F O 5 12 1.8 ; F O 12 12 1.8 ; F O 19 12 1.8"},
    {"exclamationmark.triangle", 23, "S " TRIANGLE "S M 12 9.4 L 12 13.8 ; F O 12 16.8 1.15"},
    {"exclamationmark.triangle.fill", 23, "F " TRIANGLE "S " TRIANGLE "K M 12 9 L 12 13.7 ; X O 12 16.9 1.25"},
    {"externaldrive", 23,
        "S M 3.4 12.8 L 5.7 6.9 C 6 6 6.7 5.5 7.6 5.5 L 16.4 5.5 C 17.3 5.5 18 6 18.3 6.9 L 20.6 12.8 ; "
        "S R 2.5 12.2 19 6.6 2.2 ; F O 17.9 15.5 1.15"},
    {"eye", 24, EYE},
    {"eye.slash", 24, EYE "K M 6 3.4 L 21.4 18.8 ; S M 4 4 L 20 20"},
    {"eyeglasses", 24,
        "S O 6.5 14 3.9 ; S O 17.5 14 3.9 ; S M 10.3 13.2 C 11 12.3 13 12.3 13.7 13.2 ; "
        "S M 2.7 12.9 L 4.7 6.8 C 5 5.9 5.8 5.5 6.8 5.8 ; S M 21.3 12.9 L 19.3 6.8 C 19 5.9 18.2 5.5 17.2 5.8"},
    {"film", 23,
        "S R 2.5 4.4 19 15.2 2.4 ; S M 6.9 4.4 L 6.9 19.6 ; S M 17.1 4.4 L 17.1 19.6 ; S M 6.9 12 L 17.1 12 ; "
        "S M 2.5 8.2 L 6.9 8.2 ; S M 2.5 12 L 6.9 12 ; S M 2.5 15.8 L 6.9 15.8 ; S M 17.1 8.2 L 21.5 8.2 ; "
        "S M 17.1 12 L 21.5 12 ; S M 17.1 15.8 L 21.5 15.8"},
    {"folder", 23, "S " FOLDER "S M 2.8 9.9 L 21.2 9.9"},
    {"folder.badge.questionmark", 24, "S " FOLDER "S M 2.8 9.9 L 21.2 9.9 ;" QUESTION_BADGE},
    {"folder.fill", 23, "F " FOLDER "S " FOLDER "K M 1 9.7 L 23 9.7"},
    {"hourglass", 17,
        "S M 5.6 2.9 L 18.4 2.9 ; S M 5.6 21.1 L 18.4 21.1 ; "
        "S M 7.3 3 L 7.3 6.2 C 7.3 9.4 10.9 10.2 10.9 12 C 10.9 13.8 7.3 14.6 7.3 17.8 L 7.3 21 ; "
        "S M 16.7 3 L 16.7 6.2 C 16.7 9.4 13.1 10.2 13.1 12 C 13.1 13.8 16.7 14.6 16.7 17.8 L 16.7 21 ; "
        "F M 9 19.6 C 9 17.4 10.6 16.8 12 15.6 C 13.4 16.8 15 17.4 15 19.6 Z"},
    {"house", 24,
        "S M 2.6 11.8 L 12 3.6 L 21.4 11.8 ; S M 5.2 9.8 L 5.2 19 C 5.2 20 5.8 20.6 6.8 20.6 L 17.2 20.6 C 18.2 20.6 "
        "18.8 20 18.8 19 L 18.8 9.8 ; S M 9.7 20.4 L 9.7 14.2 L 14.3 14.2 L 14.3 20.4"},
    {"icloud", 24,
        "S M 7 19 C 4.2 19 2 17 2 14.3 C 2 12 3.6 10.2 5.8 9.8 C 6.2 6.8 8.7 4.6 11.8 4.6 C 14.5 4.6 16.7 6.2 17.6 8.6 "
        "C 20.2 8.8 22 11 22 13.7 C 22 16.7 19.8 19 17 19 Z"},
    {"info.circle", 22,
        "S O 12 12 9.5 ; F O 12 7.7 1.2 ; S M 10.5 11.2 L 12.2 11.2 L 12.2 16.4 ; S M 10.2 16.6 L 14.2 16.6"},
    {"line.3.horizontal", 20, "S M 4 6.6 L 20 6.6 ; S M 4 12 L 20 12 ; S M 4 17.4 L 20 17.4"},
    {"magnifyingglass", 21, "S O 10.4 10.4 7 ; S M 15.6 15.6 L 21 21"},
    {"menubar.dock.rectangle", 23, "S R 2.5 4.2 19 15.6 2.6 ; S M 2.5 7.9 L 21.5 7.9 ; F R 7.6 15 8.8 2.2 1"},
    {"minus.circle.fill", 22, "F O 12 12 10.2 ; K M 7.4 12 L 16.6 12"},
    {"moon", 21,
        "S M 10.2 3.2 C 5.9 4.1 2.9 7.8 2.9 12.1 C 2.9 17.2 7 21.2 12 21.2 C 16.2 21.2 19.8 18.4 20.9 14.5 C 19.8 15 "
        "18.6 15.3 17.4 15.3 C 12.6 15.3 8.8 11.5 8.8 6.8 C 8.8 5.5 9.3 4.2 10.2 3.2 Z"},
    {"music.note", 16, "F O 8.2 17.9 2.8 ; S M 10.4 17.9 L 10.4 4.4 L 17.6 6.6 L 17.6 10 L 10.4 7.9"},
    {"photo", 23,
        "S R 2.5 4.4 19 15.2 2.6 ; F O 8 9.2 1.7 ; S M 3 17.6 L 8.4 12.8 L 11.9 15.9 L 15.9 11.6 L 21.2 16.6"},
    {"plus", 20, "S M 12 4 L 12 20 ; S M 4 12 L 20 12"},
    {"questionmark", 14,
        "S M 7.6 8.4 C 7.6 5.6 9.6 4 12.1 4 C 14.8 4 16.8 5.7 16.8 8.2 C 16.8 11.6 12 11.8 12 15 ; F O 12 19.3 1.4"},
    {"questionmark.circle", 22,
        "S O 12 12 9.5 ; S M 9.2 9.7 C 9.2 7.9 10.4 6.9 12 6.9 C 13.7 6.9 14.9 7.9 14.9 9.5 C 14.9 11.5 12 11.6 12 "
        "13.5 "
        "; F O 12 16.7 1.15"},
    {"questionmark.folder", 23,
        "S " FOLDER
        "S M 9.8 11.9 C 9.8 10.5 10.8 9.7 12.1 9.7 C 13.5 9.7 14.4 10.6 14.4 11.8 C 14.4 13.4 12.1 13.4 12.1 "
        "14.9 ; F O 12.1 17.4 1"},
    {"sidebar.leading", 23, "S R 2.5 4.4 19 15.2 2.6 ; S M 9 4.4 L 9 19.6 ; S M 5 8 L 6.5 8 ; S M 5 11 L 6.5 11"},
    {"trash", 20,
        "S M 3.9 6.2 L 20.1 6.2 ; S M 9 6 C 9 4 9.6 3 11 3 L 13 3 C 14.4 3 15 4 15 6 ; S M 5.7 6.4 L 6.6 19.2 C 6.7 "
        "20.5 "
        "7.3 21.2 8.6 21.2 L 15.4 21.2 C 16.7 21.2 17.3 20.5 17.4 19.2 L 18.3 6.4 ; S M 9.6 10 L 9.9 17.4 ; "
        "S M 14.4 10 L 14.1 17.4"},
    {"xmark", 19, "S M 5.4 5.4 L 18.6 18.6 ; S M 18.6 5.4 L 5.4 18.6"},
};

#undef DOCUMENT
#undef FOLDER
#undef TRIANGLE
#undef EYE
#undef QUESTION_BADGE

// Stands in for names that aren't in the table: a square with a gap in the middle of each side.
constexpr std::string_view unknownDrawing = "S M 4 4 L 9 4 ; S M 15 4 L 20 4 L 20 9 ; S M 20 15 L 20 20 L 15 20 ; "
                                            "S M 9 20 L 4 20 L 4 15 ; S M 4 9 L 4 4";

// In units of the 24 by 24 field, so lines grow with the font size. Any weight without a case of
// its own gets the regular width.
double lineWidth(Weight weight)
{
    switch (weight) {
    case Weight::medium: return 1.85;
    case Weight::semibold: return 2.2;
    case Weight::bold: return 2.5;
    case Weight::regular: break;
    }
    return 1.6;
}

// Reads as many numbers as the command takes and adds its piece to the path. If a number is
// missing, the stream fails, the values not read stay 0, and the loop in outline() ends the layer
// there.
void addCommand(char command, std::istream& numbers, QPainterPath& path)
{
    double n[6] = {};
    const auto read = [&](int count) {
        for (int index = 0; index < count; ++index)
            numbers >> n[index];
    };
    switch (command) {
    case 'M': read(2), path.moveTo(n[0], n[1]); break;
    case 'L': read(2), path.lineTo(n[0], n[1]); break;
    case 'C': read(6), path.cubicTo(n[0], n[1], n[2], n[3], n[4], n[5]); break;
    case 'Z': path.closeSubpath(); break;
    case 'O': read(3), path.addEllipse(QPointF(n[0], n[1]), n[2], n[2]); break;
    case 'R': read(5), path.addRoundedRect(n[0], n[1], n[2], n[3], n[4], n[4]); break;
    case 'A': {
        read(5);
        // Qt takes the rectangle around the circle and counts angles counterclockwise, whereas the
        // table counts clockwise, hence the minus signs. "A 12 12 8.4 196 128" becomes a square of
        // 16.8 at 3.6, 3.6 and runs from just past nine o'clock over the top to 324 degrees.
        const QRectF circle(n[0] - n[2], n[1] - n[2], 2 * n[2], 2 * n[2]);
        // Begins a new piece at the start of the arc; arcTo() alone would draw a line there from
        // the current point.
        path.arcMoveTo(circle, -n[3]);
        path.arcTo(circle, -n[3], -n[4]);
        break;
    }
    default: break;
    }
}

// Builds one area from the layers, in order: lines are first turned into areas of their own, then
// each layer is joined to what is there or cut out of it.
QPainterPath outline(std::string_view layers, Weight weight)
{
    QPainterPath drawn;
    drawn.setFillRule(Qt::WindingFill);
    std::istringstream all{std::string(layers)};
    all.imbue(std::locale::classic());
    for (std::string layer; std::getline(all, layer, ';');) {
        std::istringstream words(layer);
        // A new stream takes the global locale, in which the decimal sign may be a comma. The
        // table is written with points, so "2.8" has to be read the same way everywhere.
        words.imbue(std::locale::classic());
        char kind = 0;
        // A layer of nothing but blanks has no letter and is passed over.
        if (!(words >> kind))
            continue;
        QPainterPath path;
        for (char command = 0; words >> command;)
            addCommand(command, words, path);
        if (kind == 'S' || kind == 'K') {
            QPainterPathStroker stroker;
            // A cut line is slightly wider than a drawn one: 1.9 instead of 1.6 at regular weight.
            stroker.setWidth(kind == 'K' ? lineWidth(weight) + 0.3 : lineWidth(weight));
            // Round caps add half the line width at each end, so the regular "plus", drawn from 4
            // to 20, really reaches from 3.2 to 20.8. Coordinates in the table have to leave room
            // for that.
            stroker.setCapStyle(Qt::RoundCap);
            stroker.setJoinStyle(Qt::RoundJoin);
            // A stroke's outline can overlap itself where the line bends or crosses. Simplifying
            // it gives a plain area to join or cut.
            path = stroker.createStroke(path).simplified();
        }
        if (kind == 'K' || kind == 'X')
            drawn = drawn.subtracted(path);
        else
            drawn = drawn.united(path);
    }
    return drawn;
}

} // namespace

// The reference stays valid for the rest of the run: a std::map doesn't move its entries, and none
// is ever removed from this one. symbolImage() depends on that.
const SymbolOutline& symbolOutline(const std::string& name, Weight weight)
{
    static std::map<std::pair<std::string_view, Weight>, SymbolOutline> known;
    const SymbolDrawing* found = nullptr;
    for (const SymbolDrawing& drawing : drawings)
        if (drawing.name == name)
            found = &drawing;
    // The key uses the table's own name, not the caller's string, which may be gone by the next
    // call. Names that aren't found share one entry per weight.
    const auto [place, isNew] = known.try_emplace({found ? found->name : "", weight});
    // try_emplace() has put in an empty outline, so the costly parsing is done only for a new
    // entry.
    if (isNew)
        place->second = {outline(found ? found->layers : unknownDrawing, weight), found ? found->width : 22};
    return place->second;
}

// Returns a square image with the middle of the field at its center, for the caller to center in
// its frame. Its side depends on font size and scale, not on the symbol's width.
QImage symbolImage(const std::string& name, Font font, QColor color, double scale, bool isMirrored)
{
    using Key = std::tuple<const SymbolOutline*, double, QRgb, double, bool>;
    static std::map<Key, QImage> known;
    constexpr std::size_t mostKnown = 400; // more than any window shows
    const SymbolOutline& outline = symbolOutline(name, font.weight);
    // The outline's address stands for both name and weight. Whatever else changes the pixels has
    // to be part of the key, or a wrong image would be returned.
    const Key key(&outline, font.size, color.rgba(), scale, isMirrored);
    if (const auto found = known.find(key); found != known.end())
        return found->second;
    // Pixels per unit of the field.
    const double unit = symbolScale * font.size * scale;
    // 13 units on each side of the center cover the field of 24 with one to spare all round.
    // Rounding half the side keeps the whole even, so the center falls between two pixels: at 1.1
    // pixels per unit, 14.3 becomes 15 and the side 30.
    const int side = 2 * static_cast<int>(std::ceil(13 * unit));
    QImage image(side, side, QImage::Format_ARGB32_Premultiplied);
    image.fill(Qt::transparent);
    QPainter painter(&image);
    painter.setRenderHint(QPainter::Antialiasing);
    // These apply to the path in reverse order: the middle of the field moves to the origin, is
    // scaled there, and then moves to the middle of the image. Mirroring therefore turns the
    // symbol about its own center, and a point at x = 8.6 ends up 3.4 units right of the middle.
    painter.translate(side / 2.0, side / 2.0);
    painter.scale(isMirrored ? -unit : unit, unit);
    painter.translate(-12, -12);
    // The outline is one joined area, so a translucent color doesn't get denser where lines cross.
    painter.fillPath(outline.path, color);
    painter.end();
    // Set only after painting, because a painter on an image with a ratio would scale by it as
    // well, and `unit` already includes the scale.
    image.setDevicePixelRatio(scale);
    // Drops everything at once instead of tracking which images are in use. Images already handed
    // out stay valid, as QImage copies share their data, and the others are painted again when
    // asked for.
    if (known.size() >= mostKnown)
        known.clear();
    return known[key] = image;
}

// In the order of the table, without the drawing for unknown names.
std::vector<std::string> symbolNames()
{
    std::vector<std::string> names;
    for (const SymbolDrawing& drawing : drawings)
        names.emplace_back(drawing.name);
    return names;
}

} // namespace platform::ui
