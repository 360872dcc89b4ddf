#pragma once

#include <string>

namespace platform::ui {

/// A key by its name, or by the character that it types without modifiers ("o").
struct Key {
    std::string name;

    static const Key enter, escape, space, tab, left, right, up, down, home, end, pageUp, pageDown, deleteBackward,
        deleteForward;

    friend bool operator==(const Key&, const Key&) = default;
};

/// A key press or a shortcut. `command` is the key of the application's shortcuts: Control on this system.
struct KeyPress {
    Key key;
    bool command = false;
    bool shift = false;
    bool option = false;

    friend bool operator==(const KeyPress&, const KeyPress&) = default;
};

inline const Key Key::enter{"enter"};
inline const Key Key::escape{"escape"};
inline const Key Key::space{" "};
inline const Key Key::tab{"tab"};
inline const Key Key::left{"left"};
inline const Key Key::right{"right"};
inline const Key Key::up{"up"};
inline const Key Key::down{"down"};
inline const Key Key::home{"home"};
inline const Key Key::end{"end"};
inline const Key Key::pageUp{"pageUp"};
inline const Key Key::pageDown{"pageDown"};
inline const Key Key::deleteBackward{"backspace"};
inline const Key Key::deleteForward{"delete"};

} // namespace platform::ui
