#include "Platform/Interface/FilePictures.h"

#include "Platform/Foundation/Paths.h"
#include "Platform/Foundation/Text.h"
#include "Platform/Interface/Nodes/DrawnFileIcons.h"
#include "Platform/Interface/Nodes/Thumbnails.h"
#include "Platform/Interface/Nodes/Toolkit.h"
#include "Platform/Types/FolderType.h"

#include <QIcon>
#include <QMimeDatabase>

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

ImageData makeIcon(const std::string& extension, IconKind kind, double size, double scale)
{
    useIconTheme();
    const int side = static_cast<int>(std::ceil(size));
    for (const QString& name : iconNames(extension, kind)) {
        const QPixmap pixmap = QIcon::fromTheme(name).pixmap(QSize(side, side), scale);
        if (!pixmap.isNull())
            return ImageData(pixmap.toImage());
    }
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
