#pragma once

#include <array>
#include <functional>
#include <optional>
#include <set>
#include <string>
#include <string_view>
#include <vector>

namespace corvane {

/// The application's own files. The journal leaves their events out, since recording them would be a feedback loop. All
/// paths have their links resolved and are normalised, like those of recorded events.
struct SelfExclusion {
    /// The suffixes of the store file, SQLite's companion files and the lock files.
    static constexpr std::array storeFileSuffixes{"", "-wal", "-shm", "-journal", ".recorder-lock", ".index-lock"};

    std::set<std::string, std::less<>> files;
    std::vector<std::string> directories; // excluded with their contents; "/" is ignored

    /// What the application writes for the store at `storePath`, whether the store exists yet or not: the store, its
    /// companions and lock files, the backup log beside it, and the application's own folders.
    static SelfExclusion forStore(const std::string& storePath,
        const std::optional<std::string>& productFolder = productSupportFolder(),
        const std::optional<std::string>& projectFolder = projectSupportFolder(),
        const std::optional<std::string>& groupFolder = groupContainerFolder());

    bool isEmpty() const { return files.empty() && directories.empty(); }
    bool covers(std::string_view path) const;

    /// The folder of this name in the user's application support folder.
    static std::string supportFolder(const std::string& name);
    static std::string productSupportFolder(); // holds the default store
    static std::string projectSupportFolder();
    static std::string groupContainerFolder(); // shared with the widget

    friend bool operator==(const SelfExclusion&, const SelfExclusion&) = default;
};

} // namespace corvane
