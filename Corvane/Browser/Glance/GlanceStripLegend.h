#pragma once

#include "Corvane/Browser/Glance/GlanceTone.h"
#include "CorvaneAppModel/GlanceStripGeometry.h"
#include "Platform/Interface/Element.h"

namespace corvane {

/// Explains the kinds of bars and marks that the week strip shows at present. Screen readers skip it.
struct GlanceStripLegend {
    GlanceStripGeometry::Marks marks;
    bool hasInnerBackups = false; // that are listed with a later one
    GlanceTone tone = GlanceTone::normal;

    platform::ui::Element body() const;

    friend bool operator==(const GlanceStripLegend&, const GlanceStripLegend&) = default;
};

} // namespace corvane
