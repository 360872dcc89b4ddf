#pragma once

#include <QImage>

#include <string>

namespace platform::ui {

enum class IconKind { folder, application, document };

/// The layer's own icon, for desktops whose theme has none. A document's colour and emblem follow its extension, which
/// is given in lower case.
QImage drawnFileIcon(const std::string& extension, IconKind kind, double size, double scale);

} // namespace platform::ui
