#pragma once

#include <compare>
#include <optional>
#include <string>

namespace corvane {

/// Where an item can be read as it was in a backup.
struct VersionSource {
    enum class Kind {
        localSnapshot, // in a snapshot of this computer's own
        backup,        // on a backup disk
        unavailable,
    };
    enum class Unavailable {
        thinned, // the backup is gone, and no snapshot of it is left
        folder,  // folders have no preview
    };

    static VersionSource localSnapshot(std::string name) { return {Kind::localSnapshot, std::move(name), {}}; }
    static VersionSource backup(std::string name) { return {Kind::backup, std::move(name), {}}; }
    static VersionSource unavailable(Unavailable reason) { return {Kind::unavailable, "", reason}; }

    /// The snapshot that holds the item.
    std::optional<std::string> snapshotName() const
    {
        if (kind == Kind::unavailable)
            return std::nullopt;
        return kind == Kind::localSnapshot ? name : "com.apple.TimeMachine." + name + ".backup";
    }

    Kind kind = Kind::unavailable;
    std::string name; // of the snapshot, or of the backup: "2024-03-05-141502"
    std::optional<Unavailable> whyNot;

    friend auto operator<=>(const VersionSource&, const VersionSource&) = default;
};

} // namespace corvane
