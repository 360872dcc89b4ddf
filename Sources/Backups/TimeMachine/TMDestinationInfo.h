#pragma once

#include "Sources/Backups/TimeMachine/TMUtil.h"

#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace corvane {

/// One backup destination as `tmutil` describes it now; `TMDestination` is what the preferences say of it.
struct TMDestinationInfo {
    /// The kind as `tmutil` prints it. Unknown values are preserved.
    struct Kind {
        std::string word;

        bool isLocal() const { return word == "Local"; }
        bool isNetwork() const { return word == "Network"; }
        friend bool operator==(const Kind&, const Kind&) = default;
    };

    std::string id;
    std::optional<std::string> name;
    std::optional<Kind> kind;
    std::optional<std::string> url;
    std::optional<std::string> mountPoint; // while it is attached
    bool isLastDestination = false;

    friend bool operator==(const TMDestinationInfo&, const TMDestinationInfo&) = default;
};

namespace TMUtil {

/// Throws the errors of `run` and of `parseDestinationInfo`.
std::vector<TMDestinationInfo> destinationInfo(double timeout = defaultTimeout);
/// Throws `ParseError` and `platform::PropertyListError`.
std::vector<TMDestinationInfo> parseDestinationInfo(std::string_view bytes);

} // namespace TMUtil
} // namespace corvane
