#pragma once

#include "Platform/Interface/Menus.h"

#include <QMenu>
#include <QString>

namespace platform::ui {

/// A Qt menu with these items. Their actions run after it has closed, and may destroy `parent`.
QMenu* makeNativeMenu(const MenuItems& items, QWidget* parent);

/// Qt's rich text for a tooltip that shows `text` literally, wrapped to a readable width.
QString plainTooltip(const std::string& text);

} // namespace platform::ui
