#pragma once

#include "CorvaneAppModel/BrowserDestination.h"
#include "Platform/Interface/Element.h"
#include "Platform/Interface/Handler.h"

#include <string>

namespace corvane {

/// One clickable line of the popover: a symbol, a sentence and a chevron.
struct PopoverLink {
    struct Target {
        enum class Kind { browser, feedback, update };
        Kind kind = Kind::browser;
        BrowserDestination page = BrowserDestination::glance; // of `browser`

        friend bool operator==(const Target&, const Target&) = default;
    };
    struct Model {
        std::string id;
        std::string symbol;
        std::string text;
        bool attention = false;
        bool accentSymbol = false;
        Target target;
        std::string accessibility; // what a screen reader says, before the warning that `attention` adds
        std::string hint;
        std::string help; // the tooltip

        friend bool operator==(const Model&, const Model&) = default;
    };

    Model link;
    platform::ui::Handler<> action;

    platform::ui::Element body() const;
};

} // namespace corvane
