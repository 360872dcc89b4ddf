#pragma once

#include "Platform/Interface/Element.h"

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

/// Links to a backup inside the window's texts: "corvane-backup://1791036000". They are made and read as plain text,
/// because URL classes take a numeric host for an IP address.
namespace corvane {

std::string backupLinkURL(std::int64_t backup);

/// Nothing for any other URL. User, port, path, query and fragment are ignored.
std::optional<std::int64_t> backupNumberFromLink(std::string_view url);

/// Backup links in the element's texts call `reveal`; the system opens all other links.
platform::ui::Modifier onBackupLink(platform::ui::Handler<void(std::int64_t)> reveal);

} // namespace corvane
