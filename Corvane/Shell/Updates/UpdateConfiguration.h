#pragma once

#include <array>
#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace corvane {

/// Whether the updater runs in this process, and with which feed.
struct UpdateConfiguration {
    /// Why updates are off; the first that applies counts.
    enum class Reason { debugBuild, scratchRun, noFeed, noPublicKey, invalidPublicKey };
    friend constexpr auto caseNames(Reason)
    {
        return std::to_array<std::string_view>(
            {"debugBuild", "scratchRun", "noFeed", "noPublicKey", "invalidPublicKey"});
    }

    std::optional<Reason> disabled;
    std::string feed = {};      // an https address
    std::string publicKey = {}; // 32 bytes

    bool isEnabled() const { return !disabled; }

    struct Run {
        bool isDebugBuild = false;
        std::vector<std::string> arguments;
        std::map<std::string, std::string> environment;
        std::optional<std::string> feed;      // "updateFeed" of the application's settings
        std::optional<std::string> publicKey; // "updatePublicKey", in base64

        static Run current();
    };
    static UpdateConfiguration read(const Run& run);

    friend bool operator==(const UpdateConfiguration&, const UpdateConfiguration&) = default;
};

} // namespace corvane
