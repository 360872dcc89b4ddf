#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <unordered_map>

namespace platform::fseventsd {

/// The watched volume's folders by their identities, each with its place. A folder that moves takes all below it along
/// at once; their paths follow when somebody asks for them.
class FolderTree {
public:
    struct Folder {
        std::uint64_t parent = 0; // 0: the volume's own folder, or one that has left the volume
        std::string name;
        std::string path;             // "" for the root of everything
        std::uint64_t historyRow = 0; // where the history names this path; 0: nowhere
        bool isWatched = false;

    private:
        friend class FolderTree;
        std::uint32_t pathChanged = 0; // the move at which `path` last became another
        std::uint32_t pathChecked = 0; // the move up to which `path` is right
    };

    /// The volume's own folder.
    void setRoot(std::uint64_t id, const std::string& path);
    std::uint64_t root() const { return root_; }

    /// The folder with its present path; null where it is not known, or not in the volume any more.
    Folder* find(std::uint64_t id);

    /// Puts a folder, new or known, at a place.
    Folder& place(std::uint64_t id, std::uint64_t parent, std::string_view name);
    bool isAt(std::uint64_t id, std::uint64_t parent, std::string_view name) const;
    /// It has left the volume, with all below it, and may come back.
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
