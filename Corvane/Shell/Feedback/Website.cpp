/*
 * Builds the website's addresses from the base in the settings, and parses version strings
 * strictly. The two meet in `releases`, which puts a version into a path only after
 * `isReleaseVersion` has accepted it.
 */
#include "Corvane/Shell/Feedback/Website.h"

#include "Platform/Foundation/Text.h"
#include "Platform/Language/Settings.h"

#include <algorithm>

namespace corvane::Website {

using platform::concat;
using platform::split;

namespace {

/// Decimal digits without a leading zero.
bool isPlainNumber(std::string_view text)
{
    return !text.empty() && text.find_first_not_of("0123456789") == std::string_view::npos &&
           (text.size() == 1 || text.front() != '0');
}

/// "beta.3"
bool isPreReleaseSuffix(std::string_view suffix)
{
    const std::vector<std::string> parts = split(suffix, '.');
    // Pre-releases count from 1: "rc.1" passes, while "rc.0", "rc.01" and "rc" don't.
    return parts.size() == 2 && (parts[0] == "alpha" || parts[0] == "beta" || parts[0] == "rc") &&
           isPlainNumber(parts[1]) && parts[1] != "0";
}

} // namespace

const std::string& base() { return platform::Settings::shared().website; }

// Without any "/" `rfind` gives `npos`, and adding 1 wraps to 0, so the whole string is returned.
std::string name() { return base().substr(base().rfind('/') + 1); }

std::string page(std::string_view path, std::string_view language)
{
    // Other languages, English included, share the pages directly below the base.
    const bool hasOwnPages = language == "de" || language == "es";
    return hasOwnPages ? concat(base(), "/", language, "/", path) : concat(base(), "/", path);
}

std::string support(std::string_view language) { return page("support/", language); }

std::string releases(const std::optional<std::string>& version, std::string_view language)
{
    return page(version && isReleaseVersion(*version) ? concat("releases/", *version, "/") : "releases/", language);
}

bool isReleaseVersion(std::string_view version)
{
    const std::size_t hyphen = version.find('-');
    // The first hyphen divides the version: "1.4.2-rc.1" gives "1.4.2" and "rc.1". Without a
    // hyphen, `substr` up to `npos` takes everything.
    const std::vector<std::string> numbers = split(version.substr(0, hyphen), '.');
    return numbers.size() == 3 && std::ranges::all_of(numbers, isPlainNumber) &&
           (hyphen == std::string_view::npos || isPreReleaseSuffix(version.substr(hyphen + 1)));
}

std::optional<std::string> preReleaseKind(std::string_view version)
{
    const std::size_t hyphen = version.find('-');
    if (hyphen == std::string_view::npos || !isReleaseVersion(version))
        return std::nullopt;
    // The version has passed the check by now, so the part before the dot is one of the three
    // known kinds.
    return split(version.substr(hyphen + 1), '.').front();
}

} // namespace corvane::Website
