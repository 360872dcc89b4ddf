#include "Sources/Base/EngineLog.h"

#include <string_view>
#include <utility>

namespace corvane {
namespace {

/// A slash that begins a word and is followed by a name.
std::size_t startOfPath(std::string_view text)
{
    for (std::size_t slash = text.find('/'); slash != text.npos; slash = text.find('/', slash + 1)) {
        const bool beginsWord = slash == 0 || std::string_view(" (\"'=").find(text[slash - 1]) != text.npos;
        if (beginsWord && slash + 1 < text.size() && text[slash + 1] != ' ')
            return slash;
    }
    return text.npos;
}

} // namespace

void LogText::addPublic(std::string text)
{
    const std::size_t start = startOfPath(text);
    if (start == text.npos)
        return pieces_.push_back({std::move(text), false});
    // A path may hold any character, so it is taken to reach as far as the last reason: "cannot open PATH: REASON".
    std::size_t end = text.rfind(": ");
    if (end == text.npos || end < text.rfind('/'))
        end = text.size();
    if (start > 0)
        pieces_.push_back({text.substr(0, start), false});
    pieces_.push_back({text.substr(start, end - start), true});
    if (end < text.size())
        pieces_.push_back({text.substr(end), false});
}

} // namespace corvane
