#include "Platform/Interface/FilePictures.h"

#include "Platform/Foundation/Paths.h"
#include "Platform/Foundation/Text.h"
#include "Platform/Interface/Nodes/DrawnFileIcons.h"
#include "Platform/Interface/Nodes/Thumbnails.h"
#include "Platform/Interface/Nodes/Toolkit.h"
#include "Platform/Types/FolderType.h"

#include <QIcon>
#include <QImage>
#include <QMimeDatabase>

#include <algorithm>
#include <cmath>
#include <map>
#include <tuple>

namespace platform::ui {
namespace {

void useIconTheme()
{
    static const bool isSet = [] {
        QIcon::setFallbackThemeName(QStringLiteral("Adwaita"));
        if (QIcon::themeName().isEmpty() || QIcon::themeName() == QLatin1String("hicolor"))
            QIcon::setThemeName(QStringLiteral("Adwaita"));
        return true;
    }();
    static_cast<void>(isSet);
}

/// Names of theme icons for this kind of item, the most fitting first.
QStringList iconNames(const std::string& extension, IconKind kind)
{
    if (kind == IconKind::folder)
        return {QStringLiteral("folder"), QStringLiteral("inode-directory")};
    if (kind == IconKind::application)
        return {QStringLiteral("application-x-executable")};
    const QMimeType type =
        QMimeDatabase().mimeTypeForFile(QString::fromStdString("file." + extension), QMimeDatabase::MatchExtension);
    return {type.iconName(), type.genericIconName(), QStringLiteral("text-x-generic")};
}

/// A package has the icon of its kind.
IconKind iconKind(const std::string& extension, bool isFolder)
{
    const auto type = isFolder ? FolderType::forExtension(extension) : std::nullopt;
    if (type && type->isApplication)
        return IconKind::application;
    return isFolder && !(type && type->isPackage) ? IconKind::folder : IconKind::document;
}

/// Whether the picture is drawn in a single colour. Small icons of some themes are, and only the theme's own desktop
/// changes that colour to one that reads on a dark window.
bool isOutline(const QImage& icon)
{
    const QImage picture = icon.convertToFormat(QImage::Format_ARGB32); // not premultiplied with the opacity
    constexpr int opaque = 128;
    constexpr int sameColor = 8; // antialiasing rounds
    int darkest = 255;
    int lightest = 0;
    for (int y = 0; y < picture.height(); ++y) {
        for (int x = 0; x < picture.width(); ++x) {
            const QRgb pixel = picture.pixel(x, y);
            if (qAlpha(pixel) < opaque)
                continue;
            darkest = std::min(darkest, qGray(pixel));
            lightest = std::max(lightest, qGray(pixel));
        }
    }
    return lightest - darkest < sameColor;
}

/// The theme's icon in colour: its larger one, scaled down, where the one of this size is an outline. Null if it has
/// none.
QImage coloredIcon(const QString& name, double size, double scale)
{
    constexpr int leastColoredSide = 32;
    const QIcon icon = QIcon::fromTheme(name);
    const int side = static_cast<int>(std::ceil(size));
    const QImage picture = icon.pixmap(QSize(side, side), scale).toImage();
    if (picture.isNull() || !isOutline(picture))
        return picture;
    const int pixels = static_cast<int>(std::ceil(size * scale));
    const int larger = std::max(pixels, leastColoredSide);
    QImage scaled = icon.pixmap(QSize(larger, larger), 1)
                        .toImage()
                        .scaled(pixels, pixels, Qt::KeepAspectRatio, Qt::SmoothTransformation);
    scaled.setDevicePixelRatio(scale);
    return isOutline(scaled) ? QImage() : scaled;
}

ImageData makeIcon(const std::string& extension, IconKind kind, double size, double scale)
{
    useIconTheme();
    for (const QString& name : iconNames(extension, kind))
        if (const QImage icon = coloredIcon(name, size, scale); !icon.isNull())
            return ImageData(icon);
    return ImageData(drawnFileIcon(extension, kind, size, scale));
}

} // namespace

ImageData fileIcon(const std::string& path, bool isFolder, double size, double scale)
{
    needToolkit();
    std::string extension = lowercased(paths::extension(path));
    const IconKind kind = iconKind(extension, isFolder);
    if (kind != IconKind::document)
        extension.clear();

    constexpr std::size_t mostIconsKept = 1000; // extensions are arbitrary
    static auto& known = *new std::map<std::tuple<std::string, IconKind, double, double>, ImageData>;
    if (known.size() >= mostIconsKept)
        known.clear();
    ImageData& icon = known[{extension, kind, size, scale}];
    if (icon.isEmpty())
        icon = makeIcon(extension, kind, size, scale);
    return icon;
}

Task<ImageData> thumbnail(std::string path, Size size, double scale)
{
    return readInTurn<ImageData>([path = std::move(path), size, scale](const IsCancelled& isCancelled) {
        return makeThumbnail(path, size, scale, isCancelled);
    });
}

} // namespace platform::ui
