/*
 * Turns the colours and symbols of the views into what Qt widgets accept: palettes, style sheets
 * and icons. The style sheets are templates whose `$` names are replaced for one colour scheme, so
 * a finished sheet or icon doesn't follow a later change of scheme. Menus also get an event filter
 * that paints the background their sheet leaves transparent. For file dialogs the lasting changes
 * are kept apart from the colours, so that the colours alone can be applied again.
 */
#include "Platform/Interface/Nodes/ToolkitLook.h"

#include "Platform/Interface/Nodes/Card.h"
#include "Platform/Interface/Nodes/Painting.h"
#include "Platform/Interface/Nodes/SymbolDrawings.h"

#include <QAbstractFileIconProvider>
#include <QCalendarWidget>
#include <QDateEdit>
#include <QDialogButtonBox>
#include <QEvent>
#include <QFileDialog>
#include <QHeaderView>
#include <QLayout>
#include <QMenu>
#include <QTextCharFormat>
#include <QToolButton>
#include <QTreeView>

namespace platform::ui {
namespace {

/// A style sheet with the colours of the views in place of their names.
QString withColors(const char* styleSheet, ColorScheme scheme)
{
    // The names are replaced one after another as plain text, so none may be the beginning of
    // another: after `$card` was replaced, a `$cardEdge` would be left as a colour followed by
    // `Edge`.
    constexpr std::pair<const char*, Color> colors[] = {{"$primary", Color::primary}, {"$secondary", Color::secondary},
        {"$tertiary", Color::tertiary}, {"$separator", Color::separator}, {"$selection", Color::selection},
        {"$accent", Color::accent}, {"$field", Color::textBackground}, {"$sidebar", Color::sidebarBackground},
        {"$card", cardColor}, {"$edge", Color::primary.opacity(0.17)}, {"$hover", Color::primary.opacity(0.08)},
        {"$button", {{1, 1, 1}, {1, 1, 1, 0.14}}}};
    QString text = QLatin1String(styleSheet);
    // HexArgb puts the opacity first, as in #80000000 for black at about half opacity, so
    // translucent colours stay translucent in the sheet.
    for (const auto& [name, color] : colors)
        text.replace(QLatin1String(name), toQt(color.in(scheme)).name(QColor::HexArgb));
    return text;
}

// MenuCard fills in `%1`, as the padding depends on the margin of its card.
constexpr const char* menuStyleSheet = R"(
    QMenu { background: transparent; color: $primary; border: none; padding: %1px; }
    QMenu::item { padding: 4px 24px 4px 10px; border-radius: 5px; }
    QMenu::item:selected { background: $selection; color: white; }
    QMenu::item:disabled { color: $tertiary; background: transparent; }
    QMenu::separator { height: 1px; background: $separator; margin: 4px 10px; }
    QMenu::icon, QMenu::indicator { left: 6px; width: 14px; height: 14px; })";

// Between rules of equal weight the last one wins, so the order of the button states matters: a
// default button with the focus takes the edge of `:focus`, and a disabled default button loses
// its accent colour to `:disabled`.
constexpr const char* fileDialogStyleSheet = R"(
    QDialogButtonBox { button-layout: 1; /* the default button last, as in alerts and sheets */
        dialogbuttonbox-buttons-have-icons: 0; }
    QLabel, QLineEdit, QComboBox, QAbstractItemView { color: $primary; }
    QPushButton { background: $button; color: $primary; border: 1px solid $edge; border-radius: 6px;
        padding: 3px 12px; min-width: 56px; outline: none; }
    QPushButton:default { background: $accent; color: white; border-color: $accent; }
    QPushButton:focus { border-color: $selection; }
    QPushButton:disabled { background: $hover; color: $tertiary; border-color: $separator; }
    QToolButton { border: none; border-radius: 6px; padding: 4px; }
    QToolButton:hover, QToolButton:focus { background: $hover; }
    QLineEdit, QComboBox { background: $field; border: 1px solid $edge; border-radius: 6px; padding: 3px 6px; }
    QLineEdit:focus, QComboBox:focus { border-color: $accent; }
    QComboBox::drop-down { border: none; }
    QTreeView, QListView { background: $field; border: 1px solid $separator; border-radius: 6px; outline: none; }
    QSidebar { background: $sidebar; min-width: 130px; }
    QTreeView::item, QListView::item { min-height: 24px; }
    QTreeView::item:selected, QListView::item:selected { background: $selection; color: white; }
    QHeaderView { background: transparent; }
    QHeaderView::section { background: transparent; color: $secondary; border: none;
        border-bottom: 1px solid $separator; padding: 4px 6px; }
    QSplitter::handle { background: transparent; }
    QScrollBar { background: transparent; width: 10px; height: 10px; }
    QScrollBar::handle { background: $tertiary; border-radius: 3px; margin: 2px; min-height: 24px; min-width: 6px; }
    QScrollBar::add-line, QScrollBar::sub-line { width: 0; height: 0; }
    QScrollBar::add-page, QScrollBar::sub-page { background: transparent; })";

/// A widget with a style sheet ignores its palette, so the colours are named here. The view draws the arrow.
constexpr const char* dateFieldStyleSheet = R"(
    QDateEdit { background: transparent; border: none; color: $primary;
        selection-background-color: $selection; selection-color: white; }
    QDateEdit:disabled { color: $tertiary; }
    QDateEdit::drop-down { border: none; width: 14px; })";

// The navigation bar is matched by the object name that Qt gives it. It has no lower edge and the
// table no upper one, so that no line is drawn between them.
constexpr const char* calendarStyleSheet = R"(
    QCalendarWidget { background: $card; border: 1px solid $edge; }
    #qt_calendar_navigationbar { background: $card; border: 1px solid $edge; border-bottom: none; }
    QToolButton { color: $primary; font-weight: 600; border: none; border-radius: 6px; padding: 4px 6px; margin: 3px; }
    QToolButton:hover { background: $hover; }
    QToolButton::menu-indicator { image: none; }
    QTableView { background: $card; alternate-background-color: $card; border: 1px solid $edge; border-top: none;
        outline: none; selection-background-color: $selection; selection-color: white; })";

/// Paints a card behind the menu that owns it.
class MenuCard final : public QObject {
public:
    // The menu becomes the parent and deletes this object, so callers create it with `new` and
    // keep no pointer. The scheme is fixed for the life of the menu.
    MenuCard(QMenu& menu, ColorScheme scheme) : QObject(&menu), menu_(menu), card_(menu), scheme_(scheme)
    {
        // The padding keeps the entries 5 pixels inside the card: a card margin of 12 would give
        // 17.
        menu.setStyleSheet(withColors(menuStyleSheet, scheme).arg(card_.margin() + 5));
        menu.installEventFilter(this);
    }

    int margin() const { return card_.margin(); }

    bool eventFilter(QObject*, QEvent* event) override
    {
        if (event->type() == QEvent::Resize) {
            card_.resized();
        } else if (event->type() == QEvent::Paint) {
            // This painter ends with the branch, before the menu starts its own painting on the
            // same widget.
            QPainter painter(&menu_);
            card_.paint(painter, scheme_);
        }
        // The event goes on to the menu, which then draws its entries over the card. Returning
        // true for a paint event would leave the card without entries.
        return false;
    }

private:
    QMenu& menu_;
    FloatingCard card_;
    ColorScheme scheme_;
};

/// Symbols instead of the icon theme's pictures. It also spares the dialog from looking into each file for its type.
class SymbolIconProvider final : public QAbstractFileIconProvider {
public:
    // Kinds other than files and folders, such as the computer, the network and the trash, share
    // the symbol of a drive.
    QIcon icon(IconType type) const override { return type == File ? file_ : type == Folder ? folder_ : drive_; }
    // A link to a folder counts as a folder here, as QFileInfo follows links.
    QIcon icon(const QFileInfo& item) const override { return item.isDir() ? folder_ : file_; }

private:
    static constexpr QColor gray{140, 140, 146}; // reads in light and in dark
    const QIcon file_ = symbolIcon("doc", gray);
    const QIcon drive_ = symbolIcon("externaldrive", gray);
    const QIcon folder_ = symbolIcon("folder.fill", QColor(92, 170, 250)); // also reads on the selection
};

// Finds the button by the object name that Qt gives it inside its own widget. If there is no
// button of that name, nothing happens. The symbol is drawn in a fixed colour, so this has to run
// again for another scheme.
void setButtonSymbol(QWidget& parent, const char* button, const char* symbol, ColorScheme scheme)
{
    if (auto* const found = parent.findChild<QToolButton*>(QLatin1String(button)))
        found->setIcon(symbolIcon(symbol, toQt(Color::secondary.in(scheme))));
}

} // namespace

QPalette paletteFor(ColorScheme scheme)
{
    const auto color = [&](Color value) { return toQt(value.in(scheme)); };
    QPalette palette;
    palette.setColor(QPalette::Window, color(Color::windowBackground));
    palette.setColor(QPalette::Base, color(Color::textBackground));
    palette.setColor(QPalette::AlternateBase, color(Color::sidebarBackground));
    palette.setColor(QPalette::Button, color(Color::windowBackground));
    palette.setColor(QPalette::ToolTipBase, color(Color::windowBackground));
    palette.setColor(QPalette::Highlight, color(Color::selection));
    palette.setColor(QPalette::HighlightedText, Qt::white);
    palette.setColor(QPalette::Link, color(Color::accent));
    palette.setColor(QPalette::PlaceholderText, color(Color::tertiary));
    for (const auto role : {QPalette::WindowText, QPalette::Text, QPalette::ButtonText, QPalette::ToolTipText}) {
        // Without a group, setColor sets the role for all groups, the disabled one included. The
        // fainter disabled colour therefore has to come second, or it would be overwritten.
        palette.setColor(role, color(Color::primary));
        palette.setColor(QPalette::Disabled, role, color(Color::tertiary));
    }
    return palette;
}

QIcon symbolIcon(const std::string& name, const QColor& color)
{
    constexpr int side = 16;
    QIcon icon;
    // One pixmap for plain screens and one for those with two pixels per point: 16 and 32 pixels
    // wide.
    for (const int scale : {1, 2}) {
        QPixmap pixmap(side * scale, side * scale);
        pixmap.fill(Qt::transparent);
        QPainter painter(&pixmap);
        painter.setRenderHint(QPainter::Antialiasing);
        // Outlines are drawn in a square of 24 units, so the factor is 16 / 24, about 0.67, for
        // the small pixmap and 32 / 24, about 1.33, for the large one.
        painter.scale(side * scale / 24.0, side * scale / 24.0);
        painter.fillPath(symbolOutline(name, Weight::regular).path, color);
        // Painting has to be over before the pixmap is changed and handed to the icon.
        painter.end();
        // Marks the pixmap of 32 pixels as 16 points wide, so that it is a sharper version of the
        // same icon and not a larger one.
        pixmap.setDevicePixelRatio(scale);
        icon.addPixmap(pixmap);
    }
    return icon;
}

void popUpMenu(QMenu* menu, QPoint corner, ColorScheme scheme)
{
    // The search goes through all levels, so submenus of submenus get a card too, provided that
    // they are children of the menu.
    for (QMenu* submenu : menu->findChildren<QMenu*>())
        new MenuCard(*submenu, scheme);
    const int margin = (new MenuCard(*menu, scheme))->margin();
    // The menu has to be allocated with `new`, and the caller can't rely on it after this call:
    // popup() returns at once, and closing the menu deletes it together with its submenus and
    // cards.
    menu->setAttribute(Qt::WA_DeleteOnClose);
    // The widget is larger than the visible card by the margin. For a corner at (100, 100) and a
    // margin of 12 it opens at (88, 88), which puts the card's corner at (100, 100).
    menu->popup(corner - QPoint(margin, margin));
}

void colorFileDialog(QFileDialog& dialog, ColorScheme scheme)
{
    dialog.setStyleSheet(withColors(fileDialogStyleSheet, scheme));
    setButtonSymbol(dialog, "backButton", "chevron.backward", scheme);
    setButtonSymbol(dialog, "forwardButton", "chevron.forward", scheme);
    setButtonSymbol(dialog, "toParentButton", "chevron.up", scheme);
    setButtonSymbol(dialog, "newFolderButton", "plus", scheme);
}

// Needs Qt's own file dialog, not a native one: the layout and the child widgets used here belong
// to it. Children are looked up by Qt's object names, and one that isn't found is passed over.
void simplifyFileDialog(QFileDialog& dialog)
{
    static auto* const icons = new SymbolIconProvider; // the dialogs' worker threads use it, so it is never destroyed
    dialog.setIconProvider(icons);
    dialog.setViewMode(QFileDialog::Detail);
    dialog.setSizeGripEnabled(false);
    dialog.layout()->setContentsMargins(16, 16, 16, 16);
    dialog.resize(720, 460);
    for (const char* unused : {"listModeButton", "detailModeButton", "fileTypeLabel", "fileTypeCombo"})
        if (auto* const widget = dialog.findChild<QWidget*>(QLatin1String(unused)))
            widget->hide();
    if (auto* const buttons = dialog.findChild<QDialogButtonBox*>()) {
        buttons->setOrientation(Qt::Horizontal);
        for (QAbstractButton* button : buttons->buttons())
            button->setIcon({});
    }
    if (auto* const files = dialog.findChild<QTreeView*>(QStringLiteral("treeView"))) {
        constexpr int typeColumn = 2;
        files->hideColumn(typeColumn);
        // Otherwise the last column would take the spare width, which is meant for the names in
        // column 0.
        files->header()->setStretchLastSection(false);
        // This sets the mode of all columns, so the exception for column 0 has to follow it.
        files->header()->setSectionResizeMode(QHeaderView::ResizeToContents);
        files->header()->setSectionResizeMode(0, QHeaderView::Stretch);
    }
}

void styleDateField(QDateEdit& field, ColorScheme scheme)
{
    field.setStyleSheet(withColors(dateFieldStyleSheet, scheme));
    // The field must have its calendar popup enabled before this call: without it,
    // calendarWidget() returns null.
    QCalendarWidget& calendar = *field.calendarWidget();
    calendar.setStyleSheet(withColors(calendarStyleSheet, scheme));
    calendar.setMinimumSize(300, 224);
    setButtonSymbol(calendar, "qt_calendar_prevmonth", "chevron.backward", scheme);
    setButtonSymbol(calendar, "qt_calendar_nextmonth", "chevron.forward", scheme);
    QTextCharFormat weekdayNames;
    weekdayNames.setForeground(toQt(Color::secondary.in(scheme)));
    calendar.setHeaderTextFormat(weekdayNames);
    for (const Qt::DayOfWeek day : {Qt::Saturday, Qt::Sunday})
        calendar.setWeekdayTextFormat(day, {}); // red by default
}

} // namespace platform::ui
