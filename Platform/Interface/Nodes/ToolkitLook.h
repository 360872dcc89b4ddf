#pragma once

#include "Platform/Interface/Color.h"

#include <QIcon>
#include <QPalette>

#include <string>

class QDateEdit;
class QFileDialog;
class QMenu;

/// Gives Qt's own fields, menus and dialogs the colours and shapes of the views.
namespace platform::ui {

QPalette paletteFor(ColorScheme scheme);

/// One of the layer's symbols as an icon of 16 points.
QIcon symbolIcon(const std::string& name, const QColor& color);

/// Styles a menu and its submenus and opens it with its visible top left corner at `corner`, in screen coordinates. The
/// menu deletes itself when it closes.
void popUpMenu(QMenu* menu, QPoint corner, ColorScheme scheme);

/// Once for each dialog: hides the controls that aren't needed, and shows files with the layer's symbols.
void simplifyFileDialog(QFileDialog& dialog);
/// Both again whenever the colour scheme changes.
void colorFileDialog(QFileDialog& dialog, ColorScheme scheme);
void styleDateField(QDateEdit& field, ColorScheme scheme);

} // namespace platform::ui
