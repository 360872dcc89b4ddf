#include "Platform/Interface/FilePictures.h"

#include "Platform/Foundation/Files.h"
#include "Platform/Foundation/Text.h"
#include "Platform/Interface/Color.h"
#include "Platform/Interface/Nodes/SymbolDrawings.h"
#include "Platform/Interface/Nodes/TextBlock.h"
#include "Platform/Interface/Nodes/Thumbnails.h"
#include "Platform/Interface/Nodes/Toolkit.h"
#include "Platform/Threads/Callback.h"
#include "Platform/Threads/Thread.h"

#include <QIcon>
#include <QMimeDatabase>
#include <QPainter>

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

/// Names of icons for this item, the most fitting first.
QStringList iconNames(const std::string& path, bool isFolder)
{
    const auto item = files::info(path);
    if (item ? files::isFolder(path) : isFolder)
        return {QStringLiteral("folder"), QStringLiteral("inode-directory")};
    const QMimeType type =
        QMimeDatabase().mimeTypeForFile(QString::fromUtf8(path.c_str()), QMimeDatabase::MatchExtension);
    return {type.iconName(), type.genericIconName(), QStringLiteral("text-x-generic")};
}

QImage drawnIcon(bool isFolder, double size, double scale)
{
    const Font font{size / (symbolScale * 24) * 0.9};
    const QColor color = isFolder ? QColor(70, 140, 220) : QColor(130, 130, 135);
    return symbolImage(isFolder ? "folder.fill" : "doc", font, color, scale, false);
}

} // namespace

ImageData fileIcon(const std::string& path, bool isFolder, double size, double scale)
{
    needToolkit();
    useIconTheme();
    const QStringList names = iconNames(path, isFolder);
    static std::map<std::tuple<QString, double, double>, ImageData> known;
    ImageData& icon = known[{names.front(), size, scale}];
    if (!icon.isEmpty())
        return icon;
    const int side = static_cast<int>(std::ceil(size));
    for (const QString& name : names) {
        const QPixmap pixmap = QIcon::fromTheme(name).pixmap(QSize(side, side), scale);
        if (!pixmap.isNull())
            return icon = ImageData(pixmap.toImage());
    }
    return icon = ImageData(drawnIcon(names.front() == QLatin1String("folder"), size, scale));
}

Task<ImageData> thumbnail(std::string path, Size size, double scale)
{
    const auto begin = [&](const Callback<ImageData>& done) {
        startThread("thumbnail", Quality::userInitiated, [done, path, size, scale] {
            done(makeThumbnail(path, size, scale));
        }).detach();
    };
    co_return co_await callback<ImageData>(begin);
}

} // namespace platform::ui
