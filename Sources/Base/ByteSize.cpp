/*
 * Formats sizes from 1 to 999 as a counted, localised string and leaves all others, including 0
 * and negative ones, to the platform's formatter.
 */
#include "Sources/Base/ByteSize.h"

#include "Platform/Language/Numbers.h"
#include "Sources/Base/UILanguage.h"

namespace corvane {

std::string ByteSize::string(std::int64_t bytes, const platform::Locale& locale)
{
    if (bytes >= 1 && bytes <= 999)
        // tr: A file size under 1 KB, such as “999 bytes”.
        return UILanguage::engineString({platform::counted("%lld byte", "%lld bytes"), bytes}, locale);

    std::string text = platform::byteCountText(bytes, locale);
    constexpr std::string_view kilobytes = "kB";
    // The search resumes behind each replacement. A text "12 kB" becomes "12 KB".
    for (std::size_t at = 0; (at = text.find(kilobytes, at)) != std::string::npos; at += kilobytes.size())
        text.replace(at, kilobytes.size(), "KB");
    return text;
}

} // namespace corvane
