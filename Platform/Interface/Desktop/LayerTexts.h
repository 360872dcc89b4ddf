#pragma once

#include "Platform/Language/LocalizableText.h"

#include <string>

/// The language of the texts that the layer and the toolkit show themselves. Main thread only.
namespace platform::ui {

/// Chooses the language by a locale identifier and loads the toolkit's translation for it. English until then.
void setLayerLocale(const std::string& identifier);

/// One of the layer's own texts, from the application's catalogue.
std::string localized(const LocalizableText& text);

} // namespace platform::ui
