#pragma once

#include "Platform/Interface/Element.h"
#include "Platform/Interface/Handler.h"
#include "Platform/Updates/Updater.h"

#include <optional>
#include <string>

namespace corvane {

/// The content of the update window: a check under way, or what it found.
struct UpdateView {
    std::optional<platform::updates::Updater::Outcome> outcome; // absent while checking
    std::string runningVersion;
    platform::ui::Handler<> install;
    platform::ui::Handler<> close;

    platform::ui::Element body() const;
};

} // namespace corvane
