#pragma once

#include "Sources/Backups/FileLookup.h"

#include <functional>
#include <optional>
#include <string>
#include <vector>

namespace corvane {

/// The folders that the user has pinned to the sidebar, in the order of pinning: absolute paths, none twice, never "/",
/// at most `limit`. Two paths are the same if they are canonically equivalent (NFC); links and case are not resolved.
class PinnedFolders {
public:
    static constexpr std::size_t limit = 20;

    PinnedFolders() = default;
    /// Keeps those of the paths that the rules above allow.
    explicit PinnedFolders(const std::vector<std::string>& paths);

    const std::vector<std::string>& paths() const { return paths_; }
    bool contains(const std::string& path) const;
    bool isFull() const { return paths_.size() >= limit; }

    enum class Pinning {
        pin,
        select, // it is the home folder, or pinned already
        outsideHome,
        full,
    };
    /// What `pin` would answer.
    Pinning pinning(const std::string& path, const std::string& home) const;
    Pinning pin(const std::string& path, const std::string& home);
    /// Whether it was pinned.
    bool unpin(const std::string& path);
    /// Removes all that don't lie below `folder`.
    void keepInside(const std::string& folder);
    [[nodiscard]] PinnedFolders keepingInside(const std::string& folder) const;

    /// A row of the sidebar.
    struct Row {
        std::string path;
        std::string name;
        std::optional<std::string> parent; // the enclosing folder's name, where another row has the same name

        friend bool operator==(const Row&, const Row&) = default;
    };
    /// In the order of their names.
    std::vector<Row> rows(const std::function<std::string(const std::string& path)>& displayName) const;

    /// The standard folders of the home folder that are not pinned and pass the test.
    std::vector<std::string> suggestions(
        const std::string& home, const std::function<bool(const std::string& path)>& isOffered) const;

    /// What "Show Changes" offers for an item.
    enum class ShowChanges { notOffered, select, pin, full };
    /// `lookup` gives the item's state on this Mac; it is called only where that matters.
    ShowChanges showChanges(const std::string& path, const std::string& home, bool isPackage,
        const std::function<FileLookup()>& lookup) const;

    /// The location that the sidebar selects in place of `selected`: the same one while it is listed or pinned, or
    /// while nothing is listed; else the home folder if that is listed, else the first listed location.
    std::string validLocation(
        const std::string& selected, const std::vector<std::string>& listed, const std::string& home) const;

    /// Whether the lookup proves that there is no folder.
    static bool isGone(const FileLookup& lookup);

    friend bool operator==(const PinnedFolders&, const PinnedFolders&) = default;

private:
    std::vector<std::string> paths_;
};

} // namespace corvane
