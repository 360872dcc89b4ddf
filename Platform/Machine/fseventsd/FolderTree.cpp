/*
 * Keeps folders as links to their parents and caches each path, so that a move touches one entry
 * and `find` repairs the paths below it when they are asked for. The counter `moves_` is the
 * clock: `place` and `moveOut` advance it, and `find` compares the two stamps in a folder with it.
 * `moveOut` cuts the link to the parent, after which `find` has no answer for the folder or what
 * lies below it.
 */
#include "Platform/Machine/fseventsd/FolderTree.h"

namespace platform::fseventsd {

void FolderTree::setRoot(std::uint64_t id, const std::string& path)
{
    root_ = id;
    folders_[id].path = path == "/" ? "" : path;
}

FolderTree::Folder* FolderTree::find(std::uint64_t id)
{
    const auto known = folders_.find(id);
    if (known == folders_.end())
        return nullptr;
    Folder& folder = known->second;
    if (id == root_ || folder.pathChecked == moves_)
        return &folder;
    const Folder* parent = find(folder.parent);
    if (!parent)
        return nullptr;
    // The parent's path changed after this one was last checked. With a check at 3 and a change at
    // 5 the path is rebuilt, and passing the 5 on makes the folders below follow.
    if (parent->pathChanged > folder.pathChecked) {
        folder.path = parent->path + "/" + folder.name;
        folder.historyRow = 0;
        folder.pathChanged = parent->pathChanged;
    }
    folder.pathChecked = moves_;
    return &folder;
}

FolderTree::Folder& FolderTree::place(std::uint64_t id, std::uint64_t parent, std::string_view name)
{
    Folder& folder = folders_[id];
    if (id == root_ || (folder.parent == parent && folder.name == name))
        return folder;
    leaveLoop(id, parent);
    const bool isMove = !folder.path.empty();
    if (isMove)
        ++moves_; // only now can paths below it be wrong
    const Folder* above = find(parent);
    folder.parent = parent;
    folder.name = name;
    folder.path = (above ? above->path : "") + "/" + folder.name;
    folder.historyRow = 0;
    folder.pathChanged = folder.pathChecked = moves_;
    return folder;
}

/// A folder can be found at its new place before the report of an earlier move above it has arrived. Whatever still
/// stands between the two is not there any more.
void FolderTree::leaveLoop(std::uint64_t id, std::uint64_t parent)
{
    // If 5 is to go under 7 while 7 lies in 6 and 6 in 5, then 6 is cut off; otherwise `find`
    // would recurse without end.
    for (auto above = folders_.find(parent); above != folders_.end(); above = folders_.find(above->second.parent)) {
        if (above->second.parent == id)
            return moveOut(above->first);
    }
}

bool FolderTree::isAt(std::uint64_t id, std::uint64_t parent, std::string_view name) const
{
    const auto known = folders_.find(id);
    return known != folders_.end() && known->second.parent == parent && known->second.name == name;
}

void FolderTree::moveOut(std::uint64_t id)
{
    const auto known = folders_.find(id);
    if (known == folders_.end())
        return;
    ++moves_;
    known->second.parent = 0;
}

} // namespace platform::fseventsd
