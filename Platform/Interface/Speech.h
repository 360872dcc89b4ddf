#pragma once

#include "Platform/Interface/Element.h"
#include "Platform/Interface/Text.h"

#include <optional>
#include <string>
#include <vector>

namespace platform::ui {

/// What a screen reader says of an element; tests find elements by the same words.
struct Speech {
    /// What becomes of the elements inside: they are read on their own, joined to one element with one text, or left
    /// out.
    enum class Children { contained, combined, ignored };
    struct Action {
        std::string name;
        Handler<> run;
        friend bool operator==(const Action&, const Action&) = default;
    };

    std::optional<StyledText> label;
    std::optional<std::string> value;
    std::optional<std::string> hint;
    std::optional<Children> children;
    bool isButton = false;
    bool isHeader = false;
    bool isSelected = false;
    Handler<> press; // the default action
    std::vector<Action> actions;

    friend bool operator==(const Speech&, const Speech&) = default;
};
Modifier speech(Speech speech);

/// Hides a decorative element from screen readers.
Modifier unspoken(bool isUnspoken = true);

} // namespace platform::ui
