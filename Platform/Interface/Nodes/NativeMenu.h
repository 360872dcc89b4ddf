#pragma once

#include "Platform/Interface/Menus.h"

#include <QMenu>
#include <QString>

namespace platform::ui {

/// A menu of the toolkit with these items. Their actions run after it has closed, and may do away with `parent`.
QMenu* makeNativeMenu(const MenuItems& items, QWidget* parent);

/// The toolkit's rich text for a tooltip that shows `text` literally, wrapped to a readable width.
QString plainTooltip(const std::string& text);

} // namespace platform::ui
