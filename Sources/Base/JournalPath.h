#pragma once

#include <string>
#include <string_view>
#include <vector>

namespace corvane {

/// The canonical form in which the engine stores, compares and looks up paths. Paths are bytes: no case folding, no
/// Unicode normalisation, and only `realPath` looks at the file system.
struct JournalPath {
    /// Without the data volume's own mount point in front ("/System/Volumes/Data/Users" is "/Users"; one such prefix
    /// is dropped, not more) and without slashes at the end. The root stays "/".
    static std::string normalize(std::string_view path);

    /// Links, "." and ".." resolved against the live file system, then normalised; a path that can't be resolved is
    /// only normalised.
    static std::string realPath(const std::string& path);

    /// The folders that contain `path`, nearest first, without the root.
    static std::vector<std::string> ancestors(std::string_view path);

    /// Whether `path` is `folder` or lies below it. Everything is below "/".
    static bool isDescendant(std::string_view path, std::string_view folder);
};

} // namespace corvane
