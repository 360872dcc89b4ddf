#pragma once

#include <optional>
#include <string>

namespace corvane {

/// A folder in the window's sidebar.
struct BrowseLocation {
    std::string path;
    std::string name;

    /// Named as every list of locations names them: the home folder and its standard folders by the file manager's
    /// names, others by their own.
    static BrowseLocation named(std::string path, const std::string& home);

    /// The file manager's name for the home folder or a standard folder in it; nothing for other folders.
    static std::optional<std::string> displayName(const std::string& path, const std::string& home);
    static std::string homeName();
    /// The file manager's name for a standard folder of the home folder, given that folder's own: "Desktop".
    static std::optional<std::string> finderName(const std::string& folder);

    friend bool operator==(const BrowseLocation&, const BrowseLocation&) = default;
};

} // namespace corvane
