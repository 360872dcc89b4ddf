#pragma once

#include "Platform/Interface/Element.h"
#include "Platform/Interface/Geometry.h"
#include "Platform/Interface/Keys.h"

#include <functional>
#include <memory>
#include <string>

class QWidget;

namespace platform::ui {

/// A top-level window that shows an element. It starts hidden and centred, and is destroyed with this object. The main
/// menu's shortcuts work in it.
class Window {
public:
    struct Options {
        std::string title;
        Size size; // zero: the window follows its content's ideal size and can't be resized
        Size leastSize;
        std::string rememberedAs; // if set, size and position are kept in the preferences under this name
    };
    Window(Element content, Options options);
    ~Window();
    Window(const Window&) = delete;
    Window& operator=(const Window&) = delete;

    /// Shows the window in front of the others and gives it the keyboard focus; a minimised window is restored.
    void show();
    void close();
    /// Moves the window to the middle of its screen.
    void center();
    /// Stores the size and position of an open, remembered window now. Closing it and quitting do so too.
    void saveFrame() const;
    void setContent(Element content);

    bool isVisible() const; // false while minimised
    bool isMinimized() const;
    /// Whether the window is hidden, minimised or fully occluded, as far as the window system reports it.
    bool isCovered() const;
    /// Whether the window has the keyboard focus.
    bool isKey() const;
    /// The window with the keyboard focus, or null.
    static Window* key();

    /// The window may be destroyed inside `closed`, but not inside the other handlers.
    struct Events {
        std::function<void()> becameKey;
        std::function<void()> visibilityChanged;
        std::function<void()> closed;
        /// Gets the key presses that no element handled, and returns whether it handled them.
        std::function<bool(const KeyPress&)> key;
    };
    void setEvents(Events events);

    QWidget* widget() const;

private:
    struct Impl;
    std::unique_ptr<Impl> impl_;
};

} // namespace platform::ui
