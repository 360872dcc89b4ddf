/*
 * Paints file icons with vector shapes on a field of 24 by 24 units, which the painter's scale
 * stretches to the wanted pixel size. Folders and applications have one fixed drawing each. For a
 * document the extension is looked up in a table that gives an emblem and a colour, and the emblem
 * is painted over a blank page.
 */
#include "Platform/Interface/Nodes/DrawnFileIcons.h"

#include <QPainter>
#include <QPainterPath>

#include <cmath>
#include <string_view>

// All drawings lie on a field of 24 by 24 units.
namespace platform::ui {
namespace {

enum class Emblem { none, lines, table, slide, picture, sound, film, archive, code };

struct DocumentLook {
    std::string_view extensions; // each between spaces
    Emblem emblem;
    QRgb color;
};

// Colours are written as 0xRRGGBB; QColor takes them as opaque. The first row that contains an
// extension wins, and a new extension needs a space on both sides, also at the ends of the string.
constexpr DocumentLook documentLooks[] = {
    {" pdf ps epub ", Emblem::lines, 0xE0483E},
    {" doc docx odt pages rtf rtfd tex ", Emblem::lines, 0x2F7BE5},
    {" txt text md log ini conf plist ", Emblem::lines, 0x8E8E96},
    {" xls xlsx ods numbers csv tsv ", Emblem::table, 0x2FA35A},
    {" ppt pptx odp key ", Emblem::slide, 0xEE8A24},
    {" png jpg jpeg gif heic webp tif tiff bmp svg psd dng photoslibrary ", Emblem::picture, 0x2AA3B8},
    {" mp3 m4a wav flac ogg aac aiff opus ", Emblem::sound, 0xE0527E},
    {" mp4 mov m4v mkv avi webm ", Emblem::film, 0x8A5CD8},
    {" zip tar gz tgz bz2 xz zst 7z rar dmg iso ", Emblem::archive, 0xA5804F},
    {" c cc cpp h hpp m swift py rb rs go java js jsx ts tsx json xml html css sh yml yaml toml ", Emblem::code,
        0x6468D8},
};

DocumentLook documentLook(const std::string& extension)
{
    for (const DocumentLook& look : documentLooks) {
        // The added spaces make whole words match: "h" finds " h " but not the end of "sh". An
        // empty extension becomes two spaces, which no row contains, so it gets the plain page.
        // The comparison heeds case.
        if (look.extensions.find(' ' + extension + ' ') != std::string_view::npos)
            return look;
    }
    return {"", Emblem::none, 0};
}

QPen iconPen(const QColor& color, double width) { return {color, width, Qt::SolidLine, Qt::RoundCap, Qt::RoundJoin}; }

void drawEmblem(QPainter& painter, Emblem emblem, const QColor& color)
{
    // Takes the pen away again after each line, so that the filled shapes that follow get no
    // outline.
    const auto stroke = [&](const QPolygonF& points) {
        painter.setPen(iconPen(color, 1.2));
        painter.drawPolyline(points);
        painter.setPen(Qt::NoPen);
    };
    painter.setPen(Qt::NoPen);
    painter.setBrush(color);
    switch (emblem) {
    case Emblem::none: break;
    case Emblem::lines:
        // The last line, at 17.5, ends at 13 instead of 16.4, like the end of a paragraph.
        for (const double y : {11.5, 14.5, 17.5})
            stroke({{7.6, y}, {y > 17 ? 13 : 16.4, y}});
        break;
    case Emblem::table:
        // Each row has a cell from 7 to 10 and one from 11 to 17, with a gap of one unit.
        for (const double y : {10, 13, 16})
            painter.drawRects(QList<QRectF>{{7, y, 3, 2}, {11, y, 6, 2}});
        break;
    case Emblem::slide:
        painter.drawRoundedRect(QRectF(7, 10, 10, 6), 1, 1);
        stroke({{9.8, 18.6}, {12, 16}, {14.2, 18.6}});
        break;
    case Emblem::picture:
        painter.drawPolygon(QPolygonF({{6.8, 19}, {10.4, 13}, {12.8, 16.4}, {14.4, 14.6}, {17.2, 19}}));
        painter.drawEllipse(QPointF(14.8, 11.4), 1.4, 1.4);
        break;
    case Emblem::sound:
        painter.drawEllipse(QPointF(10.8, 17), 2.1, 1.8);
        stroke({{12.3, 17}, {12.3, 10.2}, {15, 11.6}});
        break;
    case Emblem::film: painter.drawPolygon(QPolygonF({{9.4, 10.4}, {16, 14.4}, {9.4, 18.4}})); break;
    case Emblem::archive:
        // Even teeth stand at x = 8 and odd ones at x = 10, each two units below the one before,
        // from 3 down to 15. The rounded piece follows at 16.
        for (int tooth = 0; tooth < 6; ++tooth)
            painter.drawRect(QRectF(tooth % 2 ? 10 : 8, 3 + 2 * tooth, 2, 2));
        painter.drawRoundedRect(QRectF(8, 16, 4, 3), 1, 1);
        break;
    case Emblem::code:
        stroke({{10.4, 11.8}, {7.6, 14.6}, {10.4, 17.4}});
        stroke({{13.6, 11.8}, {16.4, 14.6}, {13.6, 17.4}});
        break;
    }
}

void drawDocumentIcon(QPainter& painter, const DocumentLook& look, double outlineWidth)
{
    // The outline runs clockwise and cuts the top right corner from (14, 1.5) to (19.5, 7). The
    // triangle drawn afterwards fills the fold there with the same pen, which drawEmblem then
    // replaces.
    QPainterPath page({6.5, 1.5});
    page.lineTo(14, 1.5);
    page.lineTo(19.5, 7);
    page.lineTo(19.5, 20.5);
    page.quadTo(19.5, 22.5, 17.5, 22.5);
    page.lineTo(6.5, 22.5);
    page.quadTo(4.5, 22.5, 4.5, 20.5);
    page.lineTo(4.5, 3.5);
    page.quadTo(4.5, 1.5, 6.5, 1.5);
    painter.setPen(iconPen(QColor(0xB4B4BC), outlineWidth));
    painter.setBrush(QColor(0xFCFCFD));
    painter.drawPath(page);
    painter.setBrush(QColor(0xE4E4E9));
    painter.drawPolygon(QPolygonF({{14, 1.5}, {14, 7}, {19.5, 7}}));
    drawEmblem(painter, look.emblem, QColor(look.color));
}

void drawFolderIcon(QPainter& painter)
{
    painter.setPen(Qt::NoPen);
    painter.setBrush(QColor(0x3F8FE0));
    // The order makes the folder: the tab and the back come first, then the lighter front from y =
    // 8 down covers them except for their upper strip.
    painter.drawRoundedRect(QRectF(1, 3, 10, 8), 2, 2);
    painter.drawRoundedRect(QRectF(1, 5, 22, 12), 2, 2);
    painter.setBrush(QColor(0x6FB4F4));
    painter.drawRoundedRect(QRectF(1, 8, 22, 13), 2, 2);
}

void drawApplicationIcon(QPainter& painter)
{
    painter.setPen(Qt::NoPen);
    painter.setBrush(QColor(0x6C7A90));
    painter.drawRoundedRect(QRectF(2, 2, 20, 20), 5, 5);
    painter.setBrush(Qt::white);
    // Squares of 4 at 7 and 13 span 7 to 11 and 13 to 17, which is even around the centre at 12.
    for (const double x : {7, 13}) {
        for (const double y : {7, 13})
            painter.drawRoundedRect(QRectF(x, y, 4, 4), 1, 1);
    }
}

} // namespace

QImage drawnFileIcon(const std::string& extension, IconKind kind, double size, double scale)
{
    // Rounded up to whole pixels: size 15 at scale 1.5 is 22.5 and gives 23. The painter is scaled
    // by the rounded number, so the field still fills the image.
    const int pixels = static_cast<int>(std::ceil(size * scale));
    QImage image(pixels, pixels, QImage::Format_ARGB32_Premultiplied);
    image.fill(Qt::transparent);
    QPainter painter(&image);
    painter.setRenderHint(QPainter::Antialiasing);
    painter.scale(pixels / 24.0, pixels / 24.0);
    // A document's outline is 24 / size field units wide, which comes out as about one unit of the
    // finished icon: at size 48 it is 0.5 field units, and each of those is 2 units wide.
    if (kind == IconKind::folder)
        drawFolderIcon(painter);
    else if (kind == IconKind::application)
        drawApplicationIcon(painter);
    else
        drawDocumentIcon(painter, documentLook(extension), 24 / size);
    painter.end();
    // Set after the painting has ended. A painter opened on an image that already had this ratio
    // would scale by it a second time.
    image.setDevicePixelRatio(scale);
    return image;
}

} // namespace platform::ui
