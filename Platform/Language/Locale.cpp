/*
 * Turns locale names from callers and the environment into ICU's canonical form, and matches the
 * languages a user reads against those on offer. Environment values lose their encoding first; a
 * Locale then keeps the canonical name as its whole state, and its methods build a fresh
 * icu::Locale from it when asked. Code that formats goes through unicode::resolved, which puts
 * English in place of a language ICU doesn't list and leaves the stored identifier as it is.
 */
#include "Platform/Language/Locale.h"

#include "Platform/Foundation/Text.h"
#include "Platform/Language/Unicode.h"

#include <unicode/localebuilder.h>
#include <unicode/localematcher.h>

#include <algorithm>
#include <cstdlib>
#include <set>

namespace platform {

namespace {

/// "de_DE.UTF-8@euro" without the parts that only the C library knows.
std::string withoutEncoding(std::string_view name)
{
    std::string identifier(name);
    const std::size_t variant = std::min(identifier.find('@'), identifier.size());
    // A variant with "=" holds settings for ICU and stays: "en_US.UTF-8@hours=h23" becomes
    // "en_US@hours=h23", while "de_DE.UTF-8@euro" becomes "de_DE".
    if (identifier.find('=', variant) == std::string::npos)
        identifier.erase(variant);
    if (const std::size_t encoding = identifier.find('.'); encoding != std::string::npos)
        identifier.erase(encoding, std::min(identifier.find('@'), identifier.size()) - encoding);
    return identifier;
}

/// The first of the variables that is set; "en" for the C library's own locales.
std::string environmentLocale(std::initializer_list<const char*> variables)
{
    for (const char* variable : variables) {
        const char* value = std::getenv(variable);
        // A variable that is set but empty counts as unset, so the next one decides.
        if (!value || !*value)
            continue;
        const std::string identifier = withoutEncoding(value);
        // The encoding is gone by now, so "C.UTF-8" also ends up as "en".
        return identifier == "C" || identifier == "POSIX" ? "en" : identifier;
    }
    return "en";
}

const std::set<std::string>& knownLanguages()
{
    // Never destroyed, so that it can still be used while other static objects are torn down at
    // exit.
    static const auto& languages = *new std::set<std::string>([] {
        std::set<std::string> known;
        std::int32_t count = 0;
        const icu::Locale* locales = icu::Locale::getAvailableLocales(count);
        for (std::int32_t i = 0; i < count; ++i)
            known.insert(locales[i].getLanguage());
        return known;
    }());
    return languages;
}

icu::Locale replacingLanguage(const icu::Locale& locale, const std::string& language)
{
    UErrorCode status = U_ZERO_ERROR;
    // The script goes because it belongs to the old language: "sr_Latn_RS" in German is "de_RS".
    // If ICU rejects the combination, the language alone remains and the region is lost.
    const icu::Locale changed =
        icu::LocaleBuilder().setLocale(locale).setLanguage(language).setScript("").build(status);
    return U_SUCCESS(status) ? changed : icu::Locale(language.c_str());
}

} // namespace

icu::Locale unicode::resolved(const Locale& locale)
{
    const icu::Locale known(locale.identifier().c_str());
    // An unlisted language keeps its region: "xx_CH" formats as "en_CH".
    return knownLanguages().contains(known.getLanguage()) ? known : replacingLanguage(known, "en");
}

// Storing ICU's own spelling makes "de-CH" and "de_CH" equal, and lets caches keyed by the
// identifier share one entry.
Locale::Locale(std::string_view identifier) : identifier_(icu::Locale(std::string(identifier).c_str()).getName()) {}

Locale Locale::current() { return Locale(environmentLocale({"LC_ALL", "LC_TIME", "LANG"})); }

std::string Locale::language() const { return icu::Locale(identifier_.c_str()).getLanguage(); }

std::string Locale::region() const { return icu::Locale(identifier_.c_str()).getCountry(); }

Locale Locale::withLanguage(std::string_view language) const
{
    return Locale(replacingLanguage(icu::Locale(identifier_.c_str()), std::string(language)).getName());
}

bool Locale::isRightToLeft() const { return icu::Locale(identifier_.c_str()).isRightToLeft(); }

std::vector<std::string> preferredLanguages()
{
    const std::string only = environmentLocale({"LC_ALL", "LC_MESSAGES", "LANG"});
    std::vector<std::string> languages;
    if (const char* list = std::getenv("LANGUAGE"); list && only != "en") // as gettext does: not in the C locale
        for (const std::string& language : split(list, ':'))
            if (!language.empty())
                languages.push_back(withoutEncoding(language));
    // The locale's own language comes last, as a fallback: LANGUAGE "de_CH:fr" with LANG
    // "de_DE.UTF-8" gives "de-CH", "fr", "de-DE". Duplicates stay.
    languages.push_back(only);
    for (std::string& language : languages)
        std::replace(language.begin(), language.end(), '_', '-');
    return languages;
}

std::string bestLanguage(const std::vector<std::string>& available, const std::vector<std::string>& preferences)
{
    std::vector<icu::Locale> supported(available.size());
    std::transform(available.begin(), available.end(), supported.begin(),
        [](const std::string& language) { return icu::Locale(language.c_str()); });
    std::vector<icu::Locale> desired(preferences.size());
    std::transform(preferences.begin(), preferences.end(), desired.begin(),
        [](const std::string& language) { return icu::Locale(language.c_str()); });

    UErrorCode status = U_ZERO_ERROR;
    // Without setNoDefaultLocale the matcher would answer with a default language where nothing
    // fits, and the caller could not tell that from a real match.
    const icu::LocaleMatcher matcher = icu::LocaleMatcher::Builder()
                                           .setSupportedLocales(supported.begin(), supported.end())
                                           .setNoDefaultLocale()
                                           .build(status);
    icu::Locale::RangeIterator<std::vector<icu::Locale>::const_iterator> wanted(desired.begin(), desired.end());
    const icu::LocaleMatcher::Result result = matcher.getBestMatchResult(wanted, status);
    const int index = U_SUCCESS(status) ? result.getSupportedIndex() : -1;
    // The index leads back to the caller's own spelling, not ICU's. It is negative where nothing
    // matches or `preferences` is empty.
    return index < 0 ? "" : available[static_cast<std::size_t>(index)];
}

} // namespace platform
