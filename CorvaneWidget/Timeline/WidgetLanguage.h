#pragma once

#include "Platform/Language/Locale.h"
#include "Platform/Language/LocalizableText.h"

#include <string>

namespace corvane {

/// A text of the widget's own, in the user's language as far as the widget has it.
std::string localized(const platform::LocalizableText& text);

/// The user's regional formats, in the language of the texts.
const platform::Locale& widgetLocale();

} // namespace corvane
