#include "Platform/Interface/Nodes/Thumbnails.h"

#include "Platform/Foundation/Files.h"
#include "Platform/Foundation/Process.h"
#include "Platform/Foundation/Text.h"
#include "Platform/Interface/FilePictures.h"
#include "Platform/Interface/Nodes/Toolkit.h"

#include <QFile>
#include <QFont>
#include <QFontMetricsF>
#include <QImageReader>
#include <QMimeDatabase>
#include <QPainter>
#include <QTextOption>

#include <algorithm>
#include <cmath>

namespace platform::ui {
namespace {

QSize pixelsFor(Size size, double scale)
{
    constexpr double most = 8192;
    return {static_cast<int>(std::clamp(size.width * scale, 1.0, most)),
        static_cast<int>(std::clamp(size.height * scale, 1.0, most))};
}

QImage fitted(QImage image, QSize room)
{
    if (image.width() > room.width() || image.height() > room.height())
        image = image.scaled(room, Qt::KeepAspectRatio, Qt::SmoothTransformation);
    return image;
}

QImage readImage(QIODevice& device, QSize room)
{
    QImageReader reader(&device);
    reader.setAutoTransform(true);
    const QSize size = reader.size();
    // The size that the file claims, before anything of that size is made. Drawings in markup can hide endless work.
    if (!size.isValid() || static_cast<std::int64_t>(size.width()) * size.height() > ThumbnailLimits::imagePixels ||
        reader.format().startsWith("svg"))
        return {};
    if (size.width() > room.width() || size.height() > room.height())
        reader.setScaledSize(size.scaled(room * 2, Qt::KeepAspectRatio).boundedTo(size));
    return fitted(reader.read(), room);
}

QImage pictureOf(const std::string& path, QSize room)
{
    QFile file(QFile::decodeName(path.c_str()));
    return file.open(QIODevice::ReadOnly) ? readImage(file, room) : QImage();
}

/// The first page, made by the tool that the system has for it.
QImage pageOf(const std::string& path, QSize room)
{
    const std::string side = std::to_string(std::max(room.width(), room.height()));
    ProcessOptions options;
    options.outputLimit = 64 << 20;
    const auto result =
        runProcess("/usr/bin/pdftoppm", {"-png", "-f", "1", "-l", "1", "-singlefile", "-scale-to", side, path},
            ThumbnailLimits::documentSeconds, options);
    if (!result || result->exitCode != 0)
        return {};
    return fitted(QImage::fromData(reinterpret_cast<const uchar*>(result->output.data()),
                      static_cast<int>(result->output.size()), "PNG"),
        room);
}

/// The first lines of a text, filling the room in type that can be read.
QImage textOf(const std::string& path, QSize room, double scale)
{
    QFile file(QFile::decodeName(path.c_str()));
    if (!file.open(QIODevice::ReadOnly))
        return {};
    const QByteArray bytes = file.read(ThumbnailLimits::textBytes);
    if (bytes.contains('\0'))
        return {};
    QImage page(room, QImage::Format_RGB32);
    page.fill(Qt::white);
    QPainter painter(&page);
    constexpr double largestType = 14; // points
    const int typeSize = std::max(4, std::min(room.height() / 16, static_cast<int>(largestType * scale)));
    QFont font(QStringLiteral("DejaVu Sans Mono"));
    font.setPixelSize(typeSize);
    painter.setFont(font);
    painter.setPen(QColor(50, 50, 55));
    QTextOption wrapping;
    wrapping.setWrapMode(QTextOption::WrapAtWordBoundaryOrAnywhere);
    QRect lines = page.rect().adjusted(typeSize, typeSize, -typeSize, -typeSize);
    const int linePitch = static_cast<int>(std::ceil(QFontMetricsF(font).lineSpacing()));
    lines.setHeight(lines.height() - lines.height() % linePitch); // no line is cut through
    painter.drawText(lines, QString::fromUtf8(bytes).replace(u'\t', QLatin1String("    ")), wrapping);
    return page;
}

QImage make(const std::string& path, QSize room, double scale)
{
    const auto item = files::info(path);
    if (!item || item->kind != FileInfo::Kind::file || !path.starts_with('/'))
        return {};
    const auto size = static_cast<std::uint64_t>(item->size);
    const QMimeType type = QMimeDatabase().mimeTypeForFile(QFile::decodeName(path.c_str()));
    if (type.name().startsWith(QLatin1String("image/")))
        return size <= ThumbnailLimits::imageBytes ? pictureOf(path, room) : QImage();
    if (type.name() == QLatin1String("application/pdf"))
        return size <= ThumbnailLimits::documentBytes ? pageOf(path, room) : QImage();
    return type.inherits(QStringLiteral("text/plain")) ? textOf(path, room, scale) : QImage();
}

} // namespace

ImageData makeThumbnail(const std::string& path, Size size, double scale)
{
    needToolkit();
    try {
        QImage image = make(path, pixelsFor(size, scale), scale);
        image.setDevicePixelRatio(scale);
        return ImageData(std::move(image));
    } catch (const std::exception&) { // no tool for it, or the file has gone: its icon is enough
        return {};
    }
}

} // namespace platform::ui
