#pragma once

#include <string>

namespace platform {

/// The publisher's settings, from Resources/settings.json.
struct Settings {
    std::string bundleIdentifier;
    std::string applicationGroup;
    std::string supportAddress;
    std::string website;
    std::string releases;
    std::string updateFeed;

    /// This installation's settings, read once. A missing or unreadable file ends the process with a message.
    static const Settings& shared();
};

} // namespace platform
