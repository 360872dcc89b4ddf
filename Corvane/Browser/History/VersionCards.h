#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

namespace corvane {

struct VersionStrip;

/// What one card of the version strip says.
struct VersionCard {
    /// A sign or symbol after the detail text, with a tooltip of its own.
    struct Mark {
        std::string sign;
        std::string help;
        bool isSymbol = false; // `sign` is a symbol's name

        friend bool operator==(const Mark&, const Mark&) = default;
    };

    std::string id; // unique within the strip, and the same when the history is reloaded
    std::string title;
    std::string detail;
    std::vector<Mark> marks = {};
    std::string help = {};
    std::optional<std::int64_t> version = std::nullopt; // only a version's card can be picked
    bool needsAttention = false;
    double opacity = 1;
    bool isDimmed = false; // no backup holds the version any more

    friend bool operator==(const VersionCard&, const VersionCard&) = default;
};

/// A card for each version, for each time that the item left the backups and for each run of unknown backups, oldest
/// first; then one for this Mac, where there is something to say about it.
std::vector<VersionCard> versionCards(const VersionStrip& strip);

} // namespace corvane
