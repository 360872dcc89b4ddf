#pragma once

#include "Corvane/Shell/AttentionColors.h"

namespace corvane {

/// How At a Glance colours and names what is not backed up yet.
enum class GlanceTone {
    normal,
    attention, // the backups need the user, even while one runs
    running,
};

constexpr GlanceTone glanceTone(bool attention, bool backingUp)
{
    return attention ? GlanceTone::attention : backingUp ? GlanceTone::running : GlanceTone::normal;
}

constexpr platform::ui::Color pendingColor(GlanceTone tone)
{
    return tone == GlanceTone::attention ? CorvaneAttention : platform::ui::Color::accent;
}

} // namespace corvane
