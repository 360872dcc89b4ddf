/*
 * Prepares a typed text for a search and tests it against the last component of a path. Composed
 * and decomposed letters are made equal by bringing both sides to the composed form.
 */
#include "Sources/Browse/BrowseSearch.h"

#include "Platform/Foundation/Text.h"

#include <algorithm>

namespace corvane {
namespace {

char lowered(char letter) { return letter >= 'A' && letter <= 'Z' ? static_cast<char>(letter - 'A' + 'a') : letter; }

bool isASCII(std::string_view text)
{
    return std::all_of(text.begin(), text.end(), [](char byte) { return static_cast<unsigned char>(byte) < 128; });
}

bool contains(std::string_view name, std::string_view text)
{
    const auto isSame = [](char a, char b) { return lowered(a) == lowered(b); };
    // An empty text is found at the beginning, which in an empty name is also the end, so it needs
    // a test of its own.
    return std::search(name.begin(), name.end(), text.begin(), text.end(), isSame) != name.end() || text.empty();
}

std::string_view lastName(std::string_view path)
{
    while (path.ends_with('/'))
        path.remove_suffix(1);
    return path.substr(path.rfind('/') + 1); // the whole path where there is no slash
}

} // namespace

std::vector<std::string> BrowseSearch::terms(std::string_view text)
{
    std::vector<std::string> terms = {platform::composed(text)};
    if (std::string other = platform::decomposed(text); other != terms.front())
        terms.push_back(std::move(other));
    return terms;
}

bool BrowseSearch::matches(std::string_view path, std::string_view text)
{
    const std::string_view name = lastName(path);
    // ASCII text is the same in either form, so the conversion can be skipped.
    if (isASCII(name) && isASCII(text))
        return contains(name, text);
    return contains(platform::composed(name), platform::composed(text));
}

} // namespace corvane
