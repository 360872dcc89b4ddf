/*
 * Turns a path into text that is valid UTF-8 whatever bytes it holds, and back; the scheme at the
 * front tells the reader whether there is anything to decode.
 */
#include "Sources/Base/StoredPath.h"

#include "Platform/Foundation/Text.h"

#include <charconv>
#include <cstdio>
#include <string_view>

namespace corvane {
namespace {

constexpr std::string_view urlScheme = "file://";

} // namespace

std::string storedForm(const std::string& path)
{
    if (platform::isValidUTF8(path))
        return path;
    std::string url(urlScheme);
    for (const unsigned char byte : path) {
        char escape[4];
        // A percent sign is escaped as well, or the reader would take it for the start of an
        // escape: byte FF becomes %FF, and % becomes %25.
        std::snprintf(escape, sizeof escape, byte < 0x80 && byte != '%' ? "%c" : "%%%02X", byte);
        url += escape;
    }
    return url;
}

std::string pathOfStoredForm(const std::string& stored)
{
    if (!stored.starts_with(urlScheme))
        return stored;
    std::string path;
    for (std::size_t index = urlScheme.size(); index < stored.size(); ++index) {
        unsigned char byte = stored[index];
        if (byte == '%' && index + 2 < stored.size()) {
            std::from_chars(&stored[index + 1], &stored[index + 3], byte, 16);
            index += 2;
        }
        path += static_cast<char>(byte);
    }
    return path;
}

} // namespace corvane
