#pragma once

#include "Platform/Interface/Element.h"

#include <optional>

namespace platform::ui {

/// A bar that fills from 0 to 1; indeterminate without a fraction.
class ProgressBar : public Element {
public:
    explicit ProgressBar(std::optional<double> fraction);
};

/// An indeterminate progress indicator: 16 points large in the small control size, else 32.
class Spinner : public Element {
public:
    Spinner();
    /// With a text below it.
    explicit Spinner(Element label);
};

} // namespace platform::ui
