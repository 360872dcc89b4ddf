#pragma once

#include "Corvane/Browser/Glance/GlanceStatus.h"
#include "Corvane/Browser/Glance/GlanceTone.h"
#include "Platform/Interface/Element.h"

#include <optional>
#include <string>

namespace corvane {

class Glance;
struct BrowserText;

/// The first lines of At a Glance: up to when everything is backed up, and what has changed since.
struct GlanceHeadline {
    std::string title;
    std::string detail;
    GlanceTone tone = GlanceTone::normal;
    std::string help = {};

    /// Nothing without a backup.
    static std::optional<GlanceHeadline> make(
        const Glance& glance, const GlanceStatus& status, const BrowserText& text);

    platform::ui::Element body() const;

    friend bool operator==(const GlanceHeadline&, const GlanceHeadline&) = default;
};

} // namespace corvane
