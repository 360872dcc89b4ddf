#pragma once

#include <string>

namespace platform {

/// What whoever publishes the application decides: Resources/settings.json.
struct Settings {
    std::string bundleIdentifier;
    std::string applicationGroup;
    std::string supportAddress;
    std::string website;
    std::string releases;
    std::string updateFeed;

    /// Those of this installation, read once. A missing or unreadable file ends the process with a message.
    static const Settings& shared();
};

} // namespace platform
