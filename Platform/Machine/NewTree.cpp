#include "Platform/Machine/NewTree.h"

#include "Platform/Disks/FolderEntries.h"
#include "Platform/Disks/RemoveTree.h"
#include "Platform/Foundation/Paths.h"
#include "Platform/Foundation/Text.h"

#include <cerrno>
#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

namespace platform::timemachine {

NewTree::NewTree(std::string path) : path_(std::move(path))
{
    // An unfinished backup lies where other users may look, and a lock of theirs on it would outlive its renaming.
    if (::mkdir(path_.c_str(), 0700) != 0)
        throw SystemError(errno, concat("cannot create ", path_));
}

NewTree::~NewTree()
{
    try {
        if (!path_.empty())
            disks::removeTree(path_);
    } catch (const SystemError&) {
        // Its name marks it as unfinished, and the next backup removes it.
    }
}

void NewTree::publish(const std::string& place, Time date, bool waitsForDisk)
{
    const Descriptor folder = disks::openSubfolder(AT_FDCWD, path_.c_str());
    const timespec time{static_cast<time_t>(date.floorSeconds()), 0};
    const timespec times[] = {time, time};
    if (!folder || ::futimens(folder.get(), times) != 0 || (waitsForDisk && ::syncfs(folder.get()) != 0))
        throw SystemError(errno, concat("cannot write ", path_));
    files::move(path_, place);
    path_.clear();
    if (waitsForDisk)
        ::fsync(disks::openSubfolder(folder.get(), "..").get());
}

} // namespace platform::timemachine
