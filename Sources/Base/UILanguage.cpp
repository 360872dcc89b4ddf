/*
 * Decides which language texts appear in and fetches them from the bundle of that language. A
 * lookup asks for the current language, maps it to a language folder within a bundle, and reads
 * that bundle's table, with English as the last resort. The pinned language and the caches of
 * bundles and locales share one lock, which is held just to read or write them; the work of
 * opening a bundle or matching a language happens outside it.
 */
#include "Sources/Base/UILanguage.h"

#include "Platform/Foundation/Paths.h"
#include "Platform/Foundation/Text.h"
#include "Sources/Base/EngineResources.h"
#include "Sources/Base/Locked.h"

#include <algorithm>
#include <map>

namespace corvane {

using platform::Bundle;
using platform::concat;
using platform::Locale;
using platform::LocalizableText;

namespace {

struct State {
    std::optional<std::string> pinned;
    std::map<std::string, Locale> locales;
    std::map<std::string, UILanguage::BundlePointer> bundles;
};

Locked<State>& state()
{
    // Allocated once and not destroyed, so that threads still running at exit, or destructors of
    // other statics, can go on using it.
    static auto& shared = *new Locked<State>;
    return shared;
}

constinit const platform::TaskLocal<std::string> languageOverride;

bool isSupported(const std::string& language)
{
    const std::vector<std::string>& supported = UILanguage::supportedLanguages();
    return std::find(supported.begin(), supported.end(), language) != supported.end();
}

std::string closestSupported(const std::string& language)
{
    return isSupported(language) ? language : UILanguage::preferredLanguage({{language}});
}

/// What `values` holds under `key`, made where it is missing. The lock is free meanwhile.
template <class Value, class Make>
Value cached(std::map<std::string, Value> State::*values, const std::string& key, const Make& make)
{
    // The value is copied out while the lock is held, so the map may change as soon as it is
    // released.
    const std::optional<Value> known = state().with([&](State& shared) -> std::optional<Value> {
        const auto found = (shared.*values).find(key);
        return found == (shared.*values).end() ? std::nullopt : std::optional(found->second);
    });
    if (known)
        return *known;
    const Value made = make();
    // Two threads may both miss and both make a value; the later one replaces the earlier, so make
    // must give equivalent results for the same key.
    state().with([&](State& shared) { (shared.*values).insert_or_assign(key, made); });
    return made;
}

} // namespace

const std::vector<std::string>& UILanguage::supportedLanguages()
{
    static const auto& languages = *new std::vector<std::string>([] {
        std::vector<std::string> found = engineResourceBundle()->localizations();
        std::erase(found, "Base");
        std::sort(found.begin(), found.end());
        // The list has at least one entry, even where the resources name no language but Base.
        return found.empty() ? std::vector<std::string>{fallbackLanguage} : found;
    }());
    return languages;
}

bool UILanguage::isRunningAsApp()
{
    static const bool isApp = platform::paths::extension(Bundle::main()->folder()) == "app";
    return isApp;
}

const std::string& UILanguage::defaultLanguage()
{
    // Settled at the first call: a later change of the user's preferences has no effect until the
    // next launch.
    static const auto& language = *new std::string(isRunningAsApp() ? preferredLanguage() : fallbackLanguage);
    return language;
}

std::string UILanguage::currentLanguage()
{
    // An override is matched against the supported languages at each lookup, whereas a pinned one
    // was matched when it was stored.
    if (const std::string* language = languageOverride.get())
        return closestSupported(*language);
    return pinned().value_or(defaultLanguage());
}

std::string UILanguage::preferredLanguage(const std::optional<std::vector<std::string>>& preferences)
{
    const std::string best =
        platform::bestLanguage(supportedLanguages(), preferences ? *preferences : platform::preferredLanguages());
    return best.empty() ? fallbackLanguage : best;
}

std::optional<std::string> UILanguage::pinned()
{
    return state().with([](const State& shared) { return shared.pinned; });
}

void UILanguage::setPinned(const std::optional<std::string>& language)
{
    const std::optional<std::string> stored = language ? std::optional(closestSupported(*language)) : std::nullopt;
    state().with([&](State& shared) { shared.pinned = stored; });
}

UILanguage::Override::Override(std::string language) : Binding(languageOverride, std::move(language)) {}

UILanguage::BundlePointer UILanguage::bundle(const BundlePointer& base, const std::string& language)
{
    // The folder is part of the key, as several bundles can have a folder for the same language:
    // de|/path/of/bundle. A base without the language is cached as its own result, so the search
    // isn't repeated.
    return cached(&State::bundles, concat(language, "|", base->folder()), [&]() -> BundlePointer {
        const std::optional<std::string> folder = base->resource(language, "lproj");
        const BundlePointer own = folder ? Bundle::open(*folder) : nullptr;
        return own ? own : base;
    });
}

UILanguage::BundlePointer UILanguage::engineBundle() { return bundle(engineResourceBundle()); }

Locale UILanguage::locale(const std::string& language, const Locale& base)
{
    if (base.language() == language)
        return base;
    return cached(
        &State::locales, concat(language, "|", base.identifier()), [&] { return base.withLanguage(language); });
}

Locale UILanguage::currentLocale() { return locale(currentLanguage(), Locale::current()); }

std::string UILanguage::localized(
    const LocalizableText& text, const BundlePointer& base, const std::optional<Locale>& locale)
{
    BundlePointer words = bundle(base);
    // Any other bundle without a table falls through to the English text below.
    if (!words->texts() && base == Bundle::main())
        words = engineBundle();
    const Locale habits = locale ? *locale : currentLocale();
    return words->texts() ? words->texts()->text(text, habits) : text.english(habits);
}

std::string UILanguage::engineString(const LocalizableText& text, const std::optional<Locale>& locale)
{
    return localized(text, engineResourceBundle(), locale);
}

std::string UILanguage::engineFormat(const std::string& key, const std::vector<LocalizableText::Value>& values)
{
    const BundlePointer words = engineBundle();
    const platform::TextKey wanted(key.c_str());
    const std::string_view format =
        words->texts() ? words->texts()->find(wanted).value_or(wanted.english) : wanted.english;
    if (values.empty())
        return std::string(format);
    // A translation that can't be filled with the values gives way to the English text, and that
    // to the bare key.
    for (const std::string_view candidate : {format, wanted.english})
        if (const auto text = platform::fillPlaceholders(candidate, values, currentLocale()))
            return *text;
    return key;
}

} // namespace corvane
