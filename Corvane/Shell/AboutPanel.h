#pragma once

#include "Platform/Interface/Element.h"

#include <optional>
#include <string>

namespace corvane {

/// What the About panel shows below the version: links to the website and to this version's release notes.
struct AboutCredits {
    std::optional<std::string> version;

    platform::ui::Element body() const;
};

/// Main thread only.
void showAboutPanel();

} // namespace corvane
