#pragma once

#include "Platform/Language/LocalizableText.h"
#include "Sources/Base/UILanguage.h"

#include <string>
#include <string_view>
#include <vector>

/// What the sources of `BrowserText` and of At a Glance put their texts together with.
namespace corvane::wording {

using platform::counted;
using platform::inContext;

inline constexpr std::string_view partSeparator = " · ";
inline constexpr std::string_view crumbSeparator = " › ";

inline std::string localized(const platform::LocalizableText& text) { return UILanguage::localized(text); }

/// The pieces that are not empty, joined.
inline std::string joined(const std::vector<std::string>& pieces, std::string_view separator)
{
    std::string text;
    for (const std::string& piece : pieces) {
        if (!text.empty() && !piece.empty())
            text += separator;
        text += piece;
    }
    return text;
}

inline std::string sentences(const std::vector<std::string>& pieces) { return joined(pieces, " "); }
inline std::string parts(const std::vector<std::string>& pieces) { return joined(pieces, partSeparator); }

/// Whether the path lies in the folder of a cloud provider other than iCloud.
inline bool isInCloudStorage(std::string_view path) { return path.find("/Library/CloudStorage/") != path.npos; }

// Texts that several places show.

inline std::string today()
{
    // tr: The current day on its own: a group's header, a row's date, a day under the week strip.
    return localized({"Today"});
}

inline std::string notBackedUpYet()
{
    // tr: The changes since the last backup: header of their group, legend of their block in the week strip.
    return localized({"Not backed up yet"});
}

inline std::string changesNotKnown()
{
    // tr: After the name of one or several backups, in a group's header and in a tooltip of the week strip.
    return localized({"Changes not known"});
}

inline std::string foldersAddedOrDeleted()
{
    // tr: At a Glance, where no single document changed but whole folders came or went: title of the page, tooltip and
    // legend of the week strip.
    return localized({"Folders were added or deleted"});
}

inline std::string scanWaitsForOneDisk()
{
    // tr: Last sentence of tooltips on backups whose changes are not known.
    return localized({"Scanning older backups waits while more than one backup disk is in use."});
}

} // namespace corvane::wording
