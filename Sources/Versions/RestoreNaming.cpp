/*
 * Builds the name under which a restored item is placed: the given name while it is free, else
 * variants with the backup's date and, from the second attempt, a number, both put before the
 * extension. Variants are shortened to fit a byte limit and a UTF-16 limit. Nothing is reserved
 * here, so a name found free can be taken before it is used.
 */
#include "Sources/Versions/RestoreNaming.h"

#include "Platform/Foundation/Files.h"
#include "Platform/Foundation/Paths.h"
#include "Platform/Foundation/Text.h"
#include "Platform/Language/Characters.h"
#include "Platform/Language/Dates.h"
#include "Sources/Base/UILanguage.h"

#include <algorithm>

namespace corvane {

namespace paths = platform::paths;
using platform::concat;

namespace {

std::string suffix(platform::Time date, const platform::Calendar& calendar)
{
    const std::string dateText = platform::FixedDateFormat("yyyy-MM-dd HH.mm", calendar).text(date);
    // tr: Added to a restored item’s name when the name is taken, as in “Report (restored 2026-10-06 14.10).pages”. %@
    // is the backup’s date and time, always written this way.
    std::string text = UILanguage::engineString({"(restored %@)", dateText});
    // The translated text may bring in a slash, which would split the name into folders.
    std::replace(text.begin(), text.end(), '/', '-');
    std::replace(text.begin(), text.end(), ':', '.');
    return text;
}

std::size_t utf16Length(const std::string& text)
{
    std::size_t units = 0;
    for (const char byte : text) {
        const auto value = static_cast<unsigned char>(byte);
        // Continuation bytes add nothing, and a lead byte from 0xF0 counts as two for its
        // surrogate pair. A decomposed "é" (65 CC 81) gives 1 + 1 + 0 = 2.
        units += (value & 0xC0) == 0x80 ? 0 : value >= 0xF0 ? 2 : 1;
    }
    return units;
}

/// Some file systems count bytes, others the units of UTF-16 in the decomposed form.
bool fits(const std::string& name)
{
    return name.size() <= RestoreNaming::longestName &&
           utf16Length(platform::decomposed(name)) <= RestoreNaming::longestName;
}

} // namespace

std::string RestoreNaming::restoredName(
    const std::string& name, platform::Time backupDate, int attempt, const platform::Calendar& calendar)
{
    const std::string extension = paths::extension(name);
    std::string base = extension.empty() ? name : name.substr(0, name.size() - extension.size() - 1);
    const std::string tail = concat(" ", suffix(backupDate, calendar), attempt > 1 ? concat(" ", attempt) : "",
        extension.empty() ? "" : "." + extension);
    // Only the base gives way, so the date, the number and the extension stay whole.
    while (!base.empty() && !fits(base + tail))
        base = platform::withoutLastCharacter(base);
    return base + tail;
}

std::string RestoreNaming::firstFreeName(
    const std::string& name, const std::string& folder, platform::Time backupDate, const platform::Calendar& calendar)
{
    std::string candidate = name;
    // Each pass tests the candidate made by the pass before: the plain name first, then the
    // variant without a number, then the one with 2.
    for (int attempt = 1; attempt <= attempts + 1 && isTaken(candidate, folder); ++attempt)
        candidate = restoredName(name, backupDate, attempt, calendar);
    return candidate;
}

bool RestoreNaming::isTaken(const std::string& name, const std::string& folder)
{
    return platform::files::info(paths::append(folder, name)).has_value();
}

} // namespace corvane
