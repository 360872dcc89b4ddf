/*
 * Builds a small window with icon, name, version and credits, and keeps at most one of it open.
 * The function at the end holds that window in a static pointer: while it is set, a call gives the
 * same window new content, otherwise it creates one. Closing the window clears the pointer, so the
 * next call starts afresh.
 */
#include "Platform/Interface/Desktop/AboutPanel.h"

#include "Platform/Interface/Desktop/LayerTexts.h"
#include "Platform/Interface/Desktop/Window.h"
#include "Platform/Interface/Views.h"
#include "Platform/Language/Bundle.h"

#include <QApplication>
#include <QIcon>
#include <QImage>
#include <QWidget>

namespace platform::ui {
namespace {

struct AboutContent {
    Element credits;

    Element body() const
    {
        return VStack({.spacing = 8},
                   {
                       icon(),
                       Text(QApplication::applicationDisplayName().toStdString()) | font(15, Weight::bold) |
                           speech({.isHeader = true}),
                       version() | font(11) | foreground(Color::secondary) | selectable(),
                       credits | font(11) | padding({.top = 6}),
                   }) |
               textAlignment(Horizontal::center) | padding(24) | frame({.width = 284});
    }

private:
    static Element icon()
    {
        constexpr int side = 72;
        // At a scale of 2 this asks for up to 144 pixels, which the frame below still lays out as
        // 72.
        const QPixmap picture = QApplication::windowIcon().pixmap(QSize(side, side), environment().scale);
        return picture.isNull() ? Element() : Image(ImageData(picture.toImage())) | frame(side, side) | unspoken();
    }

    static Element version()
    {
        // Both values are needed: if either is missing from the bundle, the line is left out.
        const auto version = Bundle::main()->info("version");
        const auto build = Bundle::main()->info("build");
        // tr: About panel: the first %@ is the application's version, the second its build number.
        return version && build ? Text(localized({"Version %@ (%@)", *version, *build})) : Element();
    }
};

} // namespace

void showStandardAboutPanel(Element credits)
{
    static Window* panel = nullptr; // owned by its `closed` handler
    const AboutContent content{std::move(credits)};
    if (panel) {
        panel->setContent(content);
    } else {
        // tr: Title of the About panel.
        panel = new Window(content, {.title = localized("About Quillmere")});
        // The close is queued because it leads to the deletion of the window, which must not
        // happen while that window is still handling the key.
        const auto closeOnEscape = [](const KeyPress& press) {
            return press == KeyPress{Key::escape} &&
                   QMetaObject::invokeMethod(panel->widget(), &QWidget::close, Qt::QueuedConnection);
        };
        // The pointer is null before the destructor runs, so nothing can reach a half-destroyed
        // panel through it.
        panel->setEvents({.closed = [] { delete std::exchange(panel, nullptr); }, .key = closeOnEscape});
    }
    panel->show();
}

} // namespace platform::ui
