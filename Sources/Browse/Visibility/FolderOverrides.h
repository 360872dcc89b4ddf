#pragma once

#include "Sources/Base/CaseNames.h"

#include <functional>
#include <map>
#include <optional>
#include <stdexcept>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

namespace corvane {

enum class ChangeVisibility { shown, hidden };

/// The names are stored.
constexpr auto caseNames(ChangeVisibility) { return std::to_array<std::string_view>({"mine", "background"}); }

/// What the user chose to show or to hide, against the file manager's rules. A path without a choice follows those
/// rules. Paths are compared canonically, and a match is returned in the caller's spelling.
struct FolderOverrides {
    using Choices = std::map<std::string, ChangeVisibility, std::less<>>;
    using Choice = std::pair<std::string, ChangeVisibility>; // with the path for which it was made

    /// A line of the list that the user reviews.
    struct Entry {
        std::string path;
        ChangeVisibility visibility = ChangeVisibility::shown;
        bool isFile = false;

        friend bool operator==(const Entry&, const Entry&) = default;
    };

    Choices folders; // each with everything below it
    Choices files;   // exactly that path

    bool isEmpty() const { return folders.empty() && files.empty(); }

    std::optional<ChangeVisibility> fileSetting(std::string_view path) const { return setting(files, path); }
    std::optional<ChangeVisibility> folderSetting(std::string_view path) const { return setting(folders, path); }
    /// Without a visibility the choice is removed.
    void setFileSetting(const std::string& path, std::optional<ChangeVisibility> visibility);
    void setFolderSetting(const std::string& path, std::optional<ChangeVisibility> visibility);

    /// The choice for the nearest folder that is the path or contains it.
    std::optional<Choice> matchingFolder(std::string_view path) const;
    /// The choice that holds for a path: its own, else that of the nearest folder.
    std::optional<Choice> choice(std::string_view path) const;

    /// In the order of their paths, folders first.
    std::vector<Entry> entries() const;

    /// Whether there may be a choice for this folder: none for the root and the home folder.
    static bool isOverridableFolder(const std::string& path, const std::string& home);

    /// Thrown for stored choices that can't be read. Its text contains no paths.
    class DecodingError : public std::runtime_error {
    public:
        using std::runtime_error::runtime_error;
    };

    /// As the application stores them: {"files":{…},"folders":{"/Users/a/Private":"background"}}.
    std::string encoded() const;
    static FolderOverrides decoded(std::string_view text);

    friend bool operator==(const FolderOverrides&, const FolderOverrides&) = default;

private:
    static std::optional<ChangeVisibility> setting(const Choices& choices, std::string_view path);
};

} // namespace corvane
