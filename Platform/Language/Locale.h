#pragma once

#include <string>
#include <string_view>
#include <vector>

namespace platform {

/// A language with a region's conventions: how dates, numbers and lists are written and names are ordered. A small
/// value. An unknown language or region is no error: texts then come out as in English.
class Locale {
public:
    /// "de", "de_CH", "de-CH", with settings such as "en_US@hours=h23" where the user has some of their own.
    explicit Locale(std::string_view identifier);

    /// The user's locale, from the environment (LC_ALL, LC_TIME, LANG).
    static Locale current();

    /// Dates and numbers for machines; independent of the user.
    static Locale posix() { return Locale("en_US_POSIX"); }

    const std::string& identifier() const { return identifier_; }
    std::string language() const; // "de"
    std::string region() const;   // "CH", or empty

    /// The same region and settings, in another language.
    Locale withLanguage(std::string_view language) const;

    bool isRightToLeft() const;

    friend bool operator==(const Locale&, const Locale&) = default;

private:
    std::string identifier_;
};

/// The languages that the user reads, best first, as "de" or "de-CH" (LANGUAGE, else LC_ALL, LC_MESSAGES, LANG).
std::vector<std::string> preferredLanguages();

/// Which of `available` suits a reader of `preferences` best; empty where none does.
std::string bestLanguage(const std::vector<std::string>& available, const std::vector<std::string>& preferences);

} // namespace platform
