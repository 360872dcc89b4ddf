#pragma once

#include "Platform/Interface/Element.h"

#include <string>
#include <vector>

namespace platform::ui {

/// One of the interface's own drawings, such as "externaldrive" or "clock.arrow.circlepath": it has the colour and font
/// of the texts around it, and stands on their baseline. An unknown name shows a dashed square.
class Symbol : public Element {
public:
    Symbol(std::string name);

    static std::vector<std::string> names();
};

/// A title with its symbol, as menus, lists and empty pages show it.
class Label : public Element {
public:
    Label(std::string title, std::string symbol);
    Label(Element title, Element icon);
};

} // namespace platform::ui
