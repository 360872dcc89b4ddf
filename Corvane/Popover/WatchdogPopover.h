#pragma once

#include "Corvane/Popover/PopoverLink.h"
#include "Platform/Interface/Element.h"
#include "Platform/Interface/Handler.h"

#include <memory>
#include <optional>

namespace corvane {

class WatchdogModel;

/// The content of the menu-bar window: a `StatusPopover` that follows the application's state. It tells the model when
/// it is on screen, and closes before it opens another window.
struct WatchdogPopover {
    std::shared_ptr<WatchdogModel> model;
    platform::ui::Handler<void(std::optional<BrowserDestination>)> openBrowser;
    platform::ui::Handler<> sendFeedback;

    platform::ui::Element body() const;
};

} // namespace corvane
