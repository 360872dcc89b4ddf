/*
 * Chooses the name under which a destination is shown. `displayName` prefers the volume's name,
 * but turns to `networkShareName` where that is just the disk image's default name;
 * `nameInSentence` adds a general wording for when neither gives one. The share's name is the last
 * path component of the URL, percent-decoded.
 */
#include "Sources/Backups/TMDestination.h"

#include "Platform/Foundation/Paths.h"
#include "Sources/Base/UILanguage.h"

#include <cctype>

namespace corvane {
namespace {

/// " 2" or " (2)", as the system numbers names that are taken.
bool isNumber(std::string_view suffix)
{
    if (!suffix.starts_with(' '))
        return false;
    suffix.remove_prefix(1);
    // "(2)" becomes "2"; "()" is left as it is and fails the digit test below.
    if (suffix.starts_with('(') && suffix.ends_with(')') && suffix.size() > 2)
        suffix = suffix.substr(1, suffix.size() - 2);
    return !suffix.empty() && suffix.find_first_not_of("0123456789") == std::string_view::npos;
}

int hexValue(char digit)
{
    // Setting bit 0x20 turns "F" into "f", which gives 15. The caller must have checked that it is
    // a hex digit.
    return std::isdigit(static_cast<unsigned char>(digit)) ? digit - '0' : (digit | 0x20) - 'a' + 10;
}

std::string percentDecoded(std::string_view text)
{
    std::string decoded;
    for (std::size_t i = 0; i < text.size(); ++i) {
        // An incomplete or invalid escape is copied literally: "100%" stays "100%".
        const bool isEncoded = text[i] == '%' && i + 2 < text.size() &&
                               std::isxdigit(static_cast<unsigned char>(text[i + 1])) &&
                               std::isxdigit(static_cast<unsigned char>(text[i + 2]));
        decoded += isEncoded ? static_cast<char>(hexValue(text[i + 1]) * 16 + hexValue(text[i + 2])) : text[i];
        // Skips the two digits just used, so that decoded text isn't decoded again: "%2541" gives
        // "%41".
        i += isEncoded ? 2 : 0;
    }
    return decoded;
}

/// The path of a URL: what follows the host, without query and fragment.
std::string_view pathOfURL(std::string_view url)
{
    // Cut first, so that a slash in the query can't pass for the start of the path.
    url = url.substr(0, url.find_first_of("?#"));
    const std::size_t scheme = url.find("://");
    if (scheme == std::string_view::npos)
        return url;
    const std::size_t path = url.find('/', scheme + 3);
    return path == std::string_view::npos ? "" : url.substr(path);
}

} // namespace

std::vector<TMDestination> withoutForeignBackups(std::vector<TMDestination> destinations)
{
    for (TMDestination& destination : destinations) {
        if (destination.isForeign)
            destination.backupDates.clear();
    }
    return destinations;
}

std::optional<std::string> TMDestination::displayName() const
{
    if (!volumeName || volumeName->empty())
        return std::nullopt;
    // With the default name "Backups", "Backups", "Backups 2" and "Backups (2)" count as unnamed,
    // while "Backups old" is shown as it is. Without a usable share name, the result is then
    // empty.
    const bool isNamedLikeAll = networkURL && diskImageVolumeName && !diskImageVolumeName->empty() &&
                                volumeName->starts_with(*diskImageVolumeName) &&
                                (*volumeName == *diskImageVolumeName ||
                                    isNumber(std::string_view(*volumeName).substr(diskImageVolumeName->size())));
    return isNamedLikeAll ? networkShareName() : volumeName;
}

std::string TMDestination::nameInSentence() const
{
    if (const std::optional<std::string> name = displayName())
        return *name;
    // tr: The backup destination when its name isn't known, inside a sentence.
    return UILanguage::engineString("the backup disk");
}

std::optional<std::string> TMDestination::networkShareName() const
{
    if (!networkURL)
        return std::nullopt;
    const std::string name = percentDecoded(platform::paths::lastComponent(pathOfURL(*networkURL)));
    // "/My%20Share" gives "My Share"; a bare "/" names no share.
    return name.empty() || name == "/" ? std::nullopt : std::optional(name);
}

} // namespace corvane
