#pragma once

#include "CorvaneAppModel/PinnedFolders.h"
#include "Platform/Language/Defaults.h"

#include <functional>

namespace corvane {

/// Keeps the pinned folders in the preferences, which are read once and written on each change. Main thread only.
class PinnedFoldersMemory {
public:
    static constexpr const char* key = "PinnedLocations";

    /// Without storage.
    explicit PinnedFoldersMemory(PinnedFolders folders = {}) : folders_(std::move(folders)) {}
    /// `storage` outlives the memory.
    explicit PinnedFoldersMemory(platform::Defaults& storage);

    const PinnedFolders& folders() const { return folders_; }
    void update(const std::function<void(PinnedFolders&)>& change);

private:
    platform::Defaults* storage_ = nullptr;
    PinnedFolders folders_;
};

} // namespace corvane
