/*
 * Converts between the widget's pages, their names and the URLs that open them. parseRequest()
 * cuts the URL from the front, scheme, host, then path, with each step leaving its delimiter for
 * the next one to check. Scheme, host and page are compared in lower case, and a query or fragment
 * is ignored.
 */
#include "WidgetModel/WidgetLink.h"

#include "Platform/Foundation/Text.h"

#include <algorithm>
#include <array>
#include <charconv>
#include <vector>

namespace corvane {
namespace {

using namespace platform;

constexpr std::string_view openHost = "open";
// In the order of `Page`: name() uses the page as an index, and named() turns the position back
// into a page.
constexpr std::array<std::string_view, 4> names{"glance", "health", "not-backed-up-yet", "last-copy-at-risk"};

/// Takes all before the first of `ends` off the front of `text`.
std::string_view takeUntil(std::string_view& text, std::string_view ends)
{
    // Without a delimiter, find_first_of() gives npos and the whole text is taken.
    const std::string_view front = text.substr(0, text.find_first_of(ends));
    text.remove_prefix(front.size());
    return front;
}

/// Nothing where an escape is damaged.
std::optional<std::string> unescaped(std::string_view text)
{
    std::string plain;
    while (!text.empty()) {
        plain += takeUntil(text, "%");
        if (text.empty())
            break;
        unsigned char byte = 0;
        const char* const digits = text.data() + 1;
        // Both characters after "%" must be hexadecimal digits: "%61" gives "a", while "%6" and
        // "%6x" are damaged.
        if (text.size() < 3 || std::from_chars(digits, digits + 2, byte, 16).ptr != digits + 2)
            return std::nullopt;
        plain += static_cast<char>(byte);
        text.remove_prefix(3);
    }
    return plain;
}

/// Without the user's name and the port.
std::string_view hostOf(std::string_view authority)
{
    // "user@open:80" becomes "open".
    if (const auto at = authority.rfind('@'); at != std::string_view::npos)
        authority.remove_prefix(at + 1);
    return authority.substr(0, authority.find(':'));
}

} // namespace

std::string_view WidgetLink::name() const { return names[page_]; }

std::optional<WidgetLink> WidgetLink::named(std::string_view name)
{
    const auto found = std::find(names.begin(), names.end(), name);
    if (found == names.end())
        return std::nullopt;
    return static_cast<Page>(found - names.begin());
}

std::string WidgetLink::openURL() const { return concat(urlScheme, "://", openHost, "/", name()); }

std::optional<WidgetLink::Request> WidgetLink::parseRequest(std::string_view url)
{
    if (lowercased(takeUntil(url, ":/?#")) != urlScheme || !url.starts_with("://"))
        return std::nullopt;
    url.remove_prefix(3);
    if (lowercased(hostOf(takeUntil(url, "/?#"))) != openHost)
        return std::nullopt;
    // Escapes are resolved before the path is split, so "%2F" separates pieces like "/".
    const auto path = unescaped(takeUntil(url, "?#"));
    if (!path)
        return std::nullopt;
    std::vector<std::string> pieces = split(*path, '/');
    // Extra slashes don't count: "//health/" is the same as "/health".
    std::erase(pieces, "");
    // Without a page, the link still asks for the application itself.
    if (pieces.empty())
        return Request{};
    const auto link = named(lowercased(pieces.front()));
    if (pieces.size() > 1 || !link)
        return std::nullopt;
    return Request{*link};
}

} // namespace corvane
