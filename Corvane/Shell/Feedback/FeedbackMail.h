#pragma once

#include "Platform/Foundation/Time.h"
#include "Sources/Pipeline/Pipeline.h"

#include <optional>
#include <string>
#include <vector>

namespace platform {
struct SystemInfo;
}

namespace corvane {

/// A mail to support: room for the user's message, then what support needs to know. It is always in English.
struct FeedbackMail {
    static constexpr std::size_t maxBackupDiskLines = 15;
    static constexpr std::size_t maxLineLength = 200;

    /// A value that is missing, longer than 40 characters, or more than letters, digits and ".,-_" reads "unknown".
    struct Diagnostics {
        Diagnostics(const std::optional<std::string>& version, const std::optional<std::string>& build,
            const platform::SystemInfo& system);
        /// Those of this run.
        static Diagnostics current();

        std::string appVersion;
        std::string appBuild;
        std::string osName;
        std::string osVersion;
        std::string osBuild;
        std::string model;
        std::optional<std::string> preRelease; // "alpha", "beta" or "rc"

        friend bool operator==(const Diagnostics&, const Diagnostics&) = default;
    };

    std::string to;
    Diagnostics diagnostics;
    std::vector<std::string> backupDisk;
    std::vector<std::string> indexCheck;

    /// The lines of `ScanDiagnostics::text`, cut to the limits above.
    static std::vector<std::string> backupDiskLines(std::vector<std::string> diagnosticsText);
    static std::vector<std::string> indexCheckLines(
        const std::optional<Pipeline::InvariantCheck>& check, platform::Time now);

    std::string subject() const;
    std::string body() const;
    /// The "mailto" URL.
    std::string url() const;

    friend bool operator==(const FeedbackMail&, const FeedbackMail&) = default;
};

} // namespace corvane
