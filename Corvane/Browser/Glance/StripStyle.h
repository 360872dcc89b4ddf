#pragma once

#include "Corvane/Browser/Text/TextPieces.h"
#include "Platform/Interface/Color.h"
#include "Platform/Interface/Font.h"

#include <string>

/// What the week strip's bars, marks and legend have in common.
namespace corvane::stripStyle {

using platform::ui::Color;

inline constexpr double cellHeight = 58; // the baseline lies at its bottom
inline constexpr double areaHeight = 74; // with the days' names

inline constexpr Color changedColor = Color::accent.opacity(0.85);
inline constexpr Color deletedColor = Color::red.opacity(0.9);
inline constexpr Color unchangedColor = Color::secondary.opacity(0.6);
inline constexpr Color ringColor = Color::secondary.opacity(0.75);    // a backup that is listed with a later one
inline constexpr Color bracketColor = Color::secondary.opacity(0.45); // from the ring to that backup's bar

inline constexpr platform::ui::Font runLabelFont{9};

inline std::string notKnown()
{
    // tr: At a Glance's week strip: legend and label of backups that Quillmere hasn't indexed. Keep it short.
    return wording::localized({"Not known"});
}

inline std::string pendingName(bool isBackingUp)
{
    // tr: At a Glance's week strip: the legend of the block at the right while a backup runs.
    return isBackingUp ? wording::localized({"Backing up now"}) : wording::notBackedUpYet();
}

} // namespace corvane::stripStyle
