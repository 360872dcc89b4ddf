/*
 * Writes a backup's number into a link and reads it back, and routes clicked links: those with a
 * valid number go to the handler, while others are reported as not handled.
 */
#include "Corvane/Browser/Text/BackupLink.h"

#include "Platform/Foundation/Text.h"
#include "Platform/Interface/Environment.h"

namespace corvane {

namespace {

constexpr std::string_view backupLinkPrefix = "corvane-backup://";

/// The host of a URL whose scheme and slashes are already taken off.
std::string_view hostOf(std::string_view rest)
{
    // For "me@5:80/x" the authority is "me@5:80"; without the user it is "5:80", and without the
    // port "5".
    std::string_view authority = rest.substr(0, rest.find_first_of("/?#"));
    if (const std::size_t at = authority.rfind('@'); at != authority.npos)
        authority.remove_prefix(at + 1);
    return authority.substr(0, authority.find(':'));
}

} // namespace

std::string backupLinkURL(std::int64_t backup) { return platform::concat(backupLinkPrefix, backup); }

std::optional<std::int64_t> backupNumberFromLink(std::string_view url)
{
    if (!url.starts_with(backupLinkPrefix))
        return std::nullopt;
    std::string_view host = hostOf(url.substr(backupLinkPrefix.size()));
    // from_chars reads a minus sign but no plus, so one plus is dropped: "+5" gives 5. "+-5" keeps
    // its plus and is rejected.
    if (host.starts_with('+') && !host.starts_with("+-"))
        host.remove_prefix(1);

    std::int64_t number = 0;
    const auto [end, error] = std::from_chars(host.data(), host.data() + host.size(), number);
    // The whole host must be a number. An empty host, "12a" and a value too large for 64 bits give
    // nothing.
    if (error != std::errc() || end != host.data() + host.size())
        return std::nullopt;
    return number;
}

platform::ui::Modifier onBackupLink(platform::ui::Handler<void(std::int64_t)> reveal)
{
    const platform::ui::Handler<bool(const std::string&)> open = [reveal = std::move(reveal)](const std::string& url) {
        const std::optional<std::int64_t> backup = backupNumberFromLink(url);
        if (backup)
            reveal(*backup);
        return backup.has_value();
    };
    return platform::ui::changeEnvironment([open](platform::ui::Environment& around) { around.openURL = open; });
}

} // namespace corvane
