#pragma once

#include "Platform/Interface/Element.h"

#include <optional>

namespace platform::ui {

/// A bar that fills from 0 to 1; without a fraction it only shows that something is going on.
class ProgressBar : public Element {
public:
    explicit ProgressBar(std::optional<double> fraction);
};

/// A turning wheel, 16 points large in the small control size and 32 else.
class Spinner : public Element {
public:
    Spinner();
    /// With a text below it.
    explicit Spinner(Element label);
};

} // namespace platform::ui
