/*
 * Turns menu items into a `QMenu` and tooltip text into Qt's rich text. `makeNativeMenu` and
 * `addItem` call each other for submenus, and each submenu has the menu around it as its Qt
 * parent, so deleting the outermost deletes them all. A chosen action isn't run within Qt's signal
 * but posted to the main loop.
 */
#include "Platform/Interface/Nodes/NativeMenu.h"

#include "Platform/Interface/Nodes/TextBlock.h"
#include "Platform/Interface/Nodes/ToolkitLook.h"
#include "Platform/Threads/MainLoop.h"

#include <QRegularExpression>
#include <QTextLayout>
#include <QToolTip>

namespace platform::ui {
namespace {

/// One line without mnemonics. A long name in it is elided, so that the words after the name stay on the screen.
QString plainTitle(const std::string& title, const QMenu& menu)
{
    constexpr int widest = 560;
    const QString line = toQt(title).replace(QLatin1Char('\t'), QChar::Space).replace(QLatin1Char('\n'), QChar::Space);
    // Ampersands are doubled last, so that the width is measured on the text as it will be seen
    // and eliding can't split a pair. "R&D" becomes "R&&D", which Qt shows as "R&D".
    return menu.fontMetrics().elidedText(line, Qt::ElideMiddle, widest).replace(QLatin1Char('&'), QLatin1String("&&"));
}

QKeySequence sequenceOf(const KeyPress& press)
{
    QString text;
    if (press.command)
        text += QLatin1String("Ctrl+");
    if (press.option)
        text += QLatin1String("Alt+");
    if (press.shift)
        text += QLatin1String("Shift+");
    const std::string& name = press.key.name;
    // Qt parses the text: command, shift and "s" give "Ctrl+Shift+S". Qt's own "Enter" means the
    // key of the number pad, hence "Return".
    return QKeySequence(text + (press.key == Key::enter ? QStringLiteral("Return") : toQt(name).toUpper()));
}

void addItem(QMenu& menu, const MenuItem& item)
{
    if (item.kind == MenuItem::Kind::separator) {
        menu.addSeparator();
        return;
    }
    // `addMenu` doesn't take ownership of a submenu; the parent passed to `makeNativeMenu` does.
    QAction* const action =
        item.kind == MenuItem::Kind::menu ? menu.addMenu(makeNativeMenu(item.items, &menu)) : menu.addAction(QString());
    action->setText(plainTitle(item.title, menu));
    action->setEnabled(item.isEnabled && item.kind != MenuItem::Kind::heading && item.kind != MenuItem::Kind::text);
    if (item.kind == MenuItem::Kind::heading) {
        QFont font = menu.font();
        font.setBold(true);
        action->setFont(font);
    }
    if (!item.symbol.empty()) {
        QIcon icon = symbolIcon(item.symbol, menu.palette().color(QPalette::Text));
        const QIcon highlighted = symbolIcon(item.symbol, Qt::white);
        // Qt takes the active pixmaps for the highlighted item, so each size gets a white twin.
        for (const QSize size : highlighted.availableSizes())
            icon.addPixmap(highlighted.pixmap(size, 1), QIcon::Active);
        action->setIcon(icon);
    }
    if (!item.tooltip.empty())
        action->setToolTip(plainTooltip(item.tooltip));
    // An item without a value gets no check mark; one with false can be checked but isn't.
    if (item.isOn) {
        action->setCheckable(true);
        action->setChecked(*item.isOn);
    }
    if (item.shortcut) { // only to be seen: the scene listens for it
        action->setShortcut(sequenceOf(*item.shortcut));
        // With Qt's default context the key would work in the whole window and compete with the
        // scene.
        action->setShortcutContext(Qt::WidgetShortcut);
    }
    // The action is copied into the connection and again into the posted call, so it needs neither
    // `item` nor the menu when it runs.
    QObject::connect(
        action, &QAction::triggered, action, [run = item.action] { MainLoop::shared().post([run] { run(); }); });
}

/// Breaks a paragraph into lines. Left to itself, the toolkit breaks even a short one after two words.
QStringList tooltipLines(const QString& paragraph)
{
    constexpr double widest = 400;
    QTextOption wrapping;
    wrapping.setWrapMode(QTextOption::WrapAtWordBoundaryOrAnywhere);
    QTextLayout layout(paragraph, QToolTip::font());
    layout.setTextOption(wrapping);
    QStringList lines;
    layout.beginLayout();
    for (QTextLine line = layout.createLine(); line.isValid(); line = layout.createLine()) {
        // The width decides where this line ends, and so where the next one starts; it must be set
        // before the next `createLine`.
        line.setLineWidth(widest);
        lines.append(paragraph.mid(line.textStart(), line.textLength()));
    }
    layout.endLayout();
    return lines;
}

} // namespace

QMenu* makeNativeMenu(const MenuItems& items, QWidget* parent)
{
    auto* const menu = new QMenu(parent);
    menu->setToolTipsVisible(true);
    for (const MenuItem& item : items)
        addItem(*menu, item);
    return menu;
}

QString plainTooltip(const std::string& text)
{
    // A tooltip that ends in a shortcut names the Mac's Command key.
    static const QRegularExpression commandKey(QStringLiteral("\\(\u2318(.)\\)$"));
    // The key is replaced before the text is split, so only one at the very end of the tooltip
    // counts: "Save (⌘S)" becomes "Save (Ctrl+S)".
    QStringList lines;
    for (const QString& paragraph :
        toQt(text).replace(commandKey, QStringLiteral("(Ctrl+\\1)")).split(QLatin1Char('\n')))
        lines += tooltipLines(paragraph);
    // Escaping keeps characters such as "<" literal, and `pre` keeps Qt from breaking the lines
    // again.
    return QLatin1String("<qt style='white-space:pre'>") + lines.join(QLatin1Char('\n')).toHtmlEscaped() +
           QLatin1String("</qt>");
}

} // namespace platform::ui
