/*
 * Loads the pinned folders from the preferences, converting each path from its stored form, and
 * writes them back after a change.
 */
#include "CorvaneAppModel/PinnedFoldersMemory.h"

#include "Sources/Base/StoredPath.h"

namespace corvane {

PinnedFoldersMemory::PinnedFoldersMemory(platform::Defaults& storage) : storage_(&storage)
{
    std::vector<std::string> paths = storage.texts(key).value_or(std::vector<std::string>());
    for (std::string& path : paths)
        path = pathOfStoredForm(path);
    // Applies the list's rules again to what was stored; paths dropped here stay in the
    // preferences until the next change.
    folders_ = PinnedFolders(paths);
}

void PinnedFoldersMemory::update(const std::function<void(PinnedFolders&)>& change)
{
    const PinnedFolders old = folders_;
    change(folders_);
    // An update that changes nothing writes nothing.
    if (!storage_ || folders_ == old)
        return;
    platform::PropertyArray stored;
    for (const std::string& path : folders_.paths())
        stored.emplace_back(storedForm(path));
    if (stored.empty())
        storage_->remove(key);
    else
        storage_->set(key, stored);
}

} // namespace corvane
