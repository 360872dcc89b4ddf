/*
 * Chooses one language for the widget and supplies texts and regional formats that agree on it.
 * `language()` feeds both the catalogue and the locale, and their results are kept in statics.
 */
#include "CorvaneWidget/Timeline/WidgetLanguage.h"

#include "Platform/Language/Bundle.h"

#include <memory>

namespace corvane {

using namespace platform;

namespace {

constexpr const char* fallbackLanguage = "en";

const std::string& language()
{
    // Worked out once per process, so a later change of the preferred languages isn't noticed
    // until the process restarts.
    static const std::string language = [] {
        const std::string best = bestLanguage(Bundle::main()->localizations(), preferredLanguages());
        return best.empty() ? fallbackLanguage : best;
    }();
    return language;
}

const Catalogue* catalogue()
{
    static const std::shared_ptr<const Bundle> texts = [] {
        const auto folder = Bundle::main()->resource(language(), "lproj");
        return folder ? Bundle::open(*folder) : nullptr;
    }();
    return texts ? texts->texts() : nullptr;
}

} // namespace

const Locale& widgetLocale()
{
    static const Locale locale = Locale::current().withLanguage(language());
    return locale;
}

std::string localized(const LocalizableText& text)
{
    // Without a catalogue the English text is used, still with the widget's locale.
    return catalogue() ? catalogue()->text(text, widgetLocale()) : text.english(widgetLocale());
}

} // namespace corvane
