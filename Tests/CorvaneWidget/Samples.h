#pragma once

#include "WidgetModel/WidgetContent.h"

#include <string>
#include <vector>

namespace samples {

struct Sample {
    std::string name;
    corvane::WidgetContent content;
};

/// Typical and hard cases in English, written by hand so that tests can rely on every word.
std::vector<Sample> contents();
/// What the application itself writes in each of its states, with the catalogue's texts of that language.
std::vector<Sample> translatedContents(const std::string& language);

/// Names that disks may have although nobody wishes for them.
std::vector<std::string> hardNames();
/// A normal day with a backup disk of this name.
corvane::WidgetContent onDiskNamed(const std::string& disk);

/// The moment at which they are shown.
inline constexpr platform::Time now{1'763'474'400}; // 18 November 2025, 14:00 UTC

} // namespace samples
