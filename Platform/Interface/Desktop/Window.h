#pragma once

#include "Platform/Interface/Element.h"
#include "Platform/Interface/Geometry.h"
#include "Platform/Interface/Keys.h"

#include <functional>
#include <memory>
#include <string>

class QWidget;

namespace platform::ui {

/// A window with an element in it. The object is the window: it goes when the object does. It is made hidden.
class Window {
public:
    struct Options {
        std::string title;
        Size size; // nothing: as large as the content wants to be, and no other size
        Size leastSize;
        std::string rememberedAs; // the user's size and position are kept under this name
    };
    Window(Element content, Options options);
    ~Window();
    Window(const Window&) = delete;
    Window& operator=(const Window&) = delete;

    /// In front of the others, with the keyboard.
    void show();
    void close();
    void setContent(Element content);

    bool isVisible() const; // minimised windows are not
    /// Nothing of it is to be seen, as far as the system tells.
    bool isCovered() const;
    bool isKey() const;
    /// The one that has the keyboard, or none.
    static Window* key();

    /// All but `closed` may come several times. The window may be destroyed in `closed`.
    struct Events {
        std::function<void()> becameKey;
        std::function<void()> visibilityChanged;
        std::function<void()> closed;
        /// Whether keys that nothing in the window took are used up.
        std::function<bool(const KeyPress&)> key;
    };
    void setEvents(Events events);

    QWidget* widget() const;

private:
    struct Impl;
    std::unique_ptr<Impl> impl_;
};

} // namespace platform::ui
