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
#include <string_view>

namespace platform::ui {
namespace {

QSize pixelsFor(Size size, double scale)
{
    constexpr double most = 8192;
    return {static_cast<int>(std::clamp(size.width * scale, 1.0, most)),
        static_cast<int>(std::clamp(size.height * scale, 1.0, most))};
}

/// Every picture that is read goes through here. The toolkit scales one with a palette coarsely, and crashes over it
/// where a point has several pixels.
QImage fitted(const QImage& read, QSize room)
{
    QImage image = read.convertToFormat(QImage::Format_ARGB32_Premultiplied);
    if (image.width() > room.width() || image.height() > room.height())
        image = image.scaled(room, Qt::KeepAspectRatio, Qt::SmoothTransformation);
    return image;
}

/// How files of plain pixels begin. Only these are read: a drawing can refer to other files, and to itself, and hide
/// endless work.
struct PictureFormat {
    const char* name;
    std::size_t start;
    std::string_view mark;
};
constexpr PictureFormat pictureFormats[] = {{"png", 0, "\x89PNG\r\n\x1a\n"}, {"jpeg", 0, "\xff\xd8\xff"},
    {"gif", 0, "GIF8"}, {"webp", 8, "WEBP"}, {"tiff", 0, {"II*\0", 4}}, {"tiff", 0, {"MM\0*", 4}}, {"bmp", 0, "BM"},
    {"ico", 0, {"\0\0\1\0", 4}}, {"heic", 4, "ftyphei"}, {"heic", 4, "ftypmif1"}, {"avif", 4, "ftypavif"}};

/// Null for everything else, whatever the file is called.
const char* pictureFormat(QIODevice& device)
{
    const QByteArray bytes = device.peek(16);
    const std::string_view start(bytes.data(), static_cast<std::size_t>(bytes.size()));
    for (const PictureFormat& format : pictureFormats) {
        if (start.size() >= format.start && start.substr(format.start).starts_with(format.mark))
            return format.name;
    }
    return nullptr;
}

QImage readImage(QIODevice& device, QSize room)
{
    const char* const format = pictureFormat(device);
    if (!format)
        return {};
    QImageReader reader(&device, format);
    reader.setAutoDetectImageFormat(false); // else the toolkit tries all its readers where this one fails
    reader.setAutoTransform(true);
    const QSize size = reader.size();
    // The size that the file claims, before anything of that size is made.
    if (!size.isValid() || static_cast<std::int64_t>(size.width()) * size.height() > ThumbnailLimits::imagePixels)
        return {};
    if (size.width() > room.width() || size.height() > room.height())
        reader.setScaledSize(size.scaled(room * 2, Qt::KeepAspectRatio).boundedTo(size));
    return fitted(reader.read(), room);
}

/// Fails from the moment of its cancellation, and with it whoever decodes it.
class CancellableFile final : public QFile {
public:
    CancellableFile(const std::string& path, const IsCancelled& isCancelled)
        : QFile(QFile::decodeName(path.c_str())), isCancelled_(isCancelled)
    {}

protected:
    qint64 readData(char* bytes, qint64 size) override { return isCancelled_() ? -1 : QFile::readData(bytes, size); }

private:
    const IsCancelled& isCancelled_;
};

QImage pictureOf(const std::string& path, QSize room, const IsCancelled& isCancelled)
{
    CancellableFile file(path, isCancelled);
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

QImage make(const std::string& path, QSize room, double scale, const IsCancelled& isCancelled)
{
    const auto item = files::info(path);
    if (!item || item->kind != FileInfo::Kind::file || !path.starts_with('/'))
        return {};
    const auto size = static_cast<std::uint64_t>(item->size);
    const QMimeType type = QMimeDatabase().mimeTypeForFile(QFile::decodeName(path.c_str()));
    if (type.name().startsWith(QLatin1String("image/")))
        return size <= ThumbnailLimits::imageBytes ? pictureOf(path, room, isCancelled) : QImage();
    if (type.name() == QLatin1String("application/pdf"))
        return size <= ThumbnailLimits::documentBytes ? pageOf(path, room) : QImage();
    return type.inherits(QStringLiteral("text/plain")) ? textOf(path, room, scale) : QImage();
}

} // namespace

ImageData makeThumbnail(const std::string& path, Size size, double scale)
{
    return makeThumbnail(path, size, scale, [] { return false; });
}

ImageData makeThumbnail(const std::string& path, Size size, double scale, const IsCancelled& isCancelled)
{
    needToolkit();
    try {
        QImage image = make(path, pixelsFor(size, scale), scale, isCancelled);
        image.setDevicePixelRatio(scale);
        return ImageData(std::move(image));
    } catch (const std::exception&) { // no tool for it, or the file has gone: its icon is enough
        return {};
    }
}

} // namespace platform::ui
