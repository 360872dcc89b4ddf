#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <unordered_map>

namespace platform::fseventsd {

/// The volume's folders by identity, each with its parent and name: fanotify names a folder by its file handle, and the
/// history needs its path. Moving a folder takes constant time; the paths below it are rebuilt lazily by `find`.
class FolderTree {
public:
    struct Folder {
        std::uint64_t parent = 0; // 0: the volume's own folder, or one that has left the volume
        std::string name;
        std::string path;             // "" for the root of everything
        std::uint64_t historyRow = 0; // the history's row for this path; 0: none yet
        bool isWatched = false;

    private:
        friend class FolderTree;
        std::uint32_t pathChanged = 0; // the value of `moves_` when `path` last changed
        std::uint32_t pathChecked = 0; // the value of `moves_` when `path` was last validated
    };

    /// The volume's own folder.
    void setRoot(std::uint64_t id, const std::string& path);
    std::uint64_t root() const { return root_; }

    /// The folder with its present path; null where it is not known, or not in the volume any more.
    Folder* find(std::uint64_t id);

    /// Puts a folder, new or known, at a place.
    Folder& place(std::uint64_t id, std::uint64_t parent, std::string_view name);
    bool isAt(std::uint64_t id, std::uint64_t parent, std::string_view name) const;
    /// The folder has left the volume with its subfolders. They stay known, since they may come back.
    void moveOut(std::uint64_t id);
    void remove(std::uint64_t id) { folders_.erase(id); }

    std::size_t size() const { return folders_.size(); }

private:
    void leaveLoop(std::uint64_t id, std::uint64_t parent);

    std::unordered_map<std::uint64_t, Folder> folders_;
    std::uint64_t root_ = 0;
    std::uint32_t moves_ = 0;
};

} // namespace platform::fseventsd
