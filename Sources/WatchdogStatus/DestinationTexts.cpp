#include "Platform/Language/Wording.h"
#include "Sources/WatchdogStatus/StatusTexts.h"

#include <algorithm>

namespace corvane {

using platform::TextKey;
using platform::Time;

std::string WatchdogStatus::destinationName(const std::optional<std::string>& name, const platform::Locale& locale)
{
    if (name)
        return platform::capitalized(*name, locale);
    // tr: A backup destination's name when it has none: in its row of the popover, and as the first part of header
    // subtitles.
    return engineString("The backup disk");
}

namespace statusTexts {

namespace {

/// The URL's scheme in lower case; nothing where the text is no URL.
std::optional<std::string> schemeOf(const std::string& url)
{
    const auto isLetter = [](char c) { return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z'); };
    const auto isValid = [&](char c) {
        return isLetter(c) || (c >= '0' && c <= '9') || c == '+' || c == '-' || c == '.';
    };
    const std::string scheme = url.substr(0, url.find(':'));
    if (scheme.size() == url.size() || scheme.empty() || !isLetter(scheme[0]) || !std::ranges::all_of(scheme, isValid))
        return std::nullopt;
    if (std::ranges::any_of(url, [](unsigned char c) { return c <= ' ' || c == 0x7F; }))
        return std::nullopt;
    return platform::lowercased(scheme);
}

bool isAttached(const TMDestination& destination, const BackupHealth::Attached& attached, bool expected)
{
    const auto found = attached.find(destination.id);
    return found != attached.end() && found->second == expected;
}

} // namespace

WatchdogStatus::DestinationLine destinationLine(const TMDestination& destination, const StatusFormatting& formatting)
{
    const std::string name = WatchdogStatus::destinationName(destination.displayName(), formatting.locale);
    const std::optional<Time> newest = destination.lastBackupDate(formatting.now);
    if (!newest)
        // tr: Popover, a backup destination's row, right of its name: none of its backups has completed.
        return {name, engineString("no backup yet")};
    if (*newest - formatting.now > 60)
        // tr: Popover, a backup destination's row, when its newest backup is dated in the future (clock skew). %@: a
        // day and time, such as “today 14:10”.
        return {name, engineString({"dated %@", formatting.dayAndTime(*newest, true)})};
    return {name, formatting.howLongAgo(std::max(0.0, formatting.now - *newest))};
}

Advice connectionAdvice(Advice usual, const TimeMachineReading& reading, const TMDestination* destination,
    const BackupHealth::Attached& attached)
{
    if (reading.schedule && reading.schedule->automatic == false)
        // tr: Header subtitle: Time Machine's automatic backups are turned off.
        return {engineString("Automatic backups are off"), usual.action};
    if (!destination)
        return usual;
    const std::optional<std::string> name = destination->displayName();
    if (isAttached(*destination, attached, false))
        return {naming(name,
                    // tr: Header subtitle when the backup disk is not attached. %@: the disk's name.
                    TextKey("Connect %@ to back up"),
                    // tr: Header subtitle when the backup disk, whose name isn't known, is not attached.
                    TextKey("Connect the backup disk to back up")),
            std::nullopt};
    if (const std::optional<std::string> url = connectURL(*destination, reading.infos, attached))
        usual.action = {naming(name,
                            // tr: The header's button that connects a network backup destination. %@: its name.
                            TextKey("Connect to %@"),
                            // tr: The header's button that connects a network backup destination without a name.
                            TextKey("Connect to the backup disk")),
            {WatchdogStatus::Action::Kind::connect, *url}};
    return usual;
}

std::optional<std::string> connectURL(const TMDestination& destination, const std::vector<TMDestinationInfo>& infos,
    const BackupHealth::Attached& attached)
{
    const auto info = std::ranges::find(infos, destination.id, &TMDestinationInfo::id);
    const bool isNetwork =
        info != infos.end() ? info->kind && info->kind->isNetwork() : destination.networkURL.has_value();
    if (!isNetwork || isAttached(destination, attached, true))
        return std::nullopt;
    const std::optional<std::string> url = destination.networkURL ? destination.networkURL : info->url;
    const std::optional<std::string> scheme = url ? schemeOf(*url) : std::nullopt;
    return scheme == "smb" || scheme == "afp" || scheme == "nfs" ? url : std::nullopt;
}

} // namespace statusTexts
} // namespace corvane
