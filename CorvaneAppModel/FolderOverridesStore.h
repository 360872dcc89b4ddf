#pragma once

#include "Platform/Language/Defaults.h"
#include "Sources/Browse/Visibility/FolderOverrides.h"

#include <functional>

namespace corvane {

/// Keeps the user's choices of what is shown and hidden in the preferences. Copies share their storage. Any thread may
/// use it.
class FolderOverridesStore {
public:
    static constexpr const char* key = "BackgroundFolderOverrides";
    /// The first value under `key` that could not be decoded is kept here.
    static constexpr const char* unreadableKey = "BackgroundFolderOverrides.unreadable";

    explicit FolderOverridesStore(platform::Defaults storage) : storage_(std::move(storage)) {}
    /// In memory only.
    explicit FolderOverridesStore(const FolderOverrides& initial = {});

    /// Empty overrides where nothing is stored, or nothing that can be decoded.
    FolderOverrides load() const;
    void save(const FolderOverrides& overrides) const;

    /// Calls `changed` on the saving thread after each save that changes the overrides, until the handle is gone.
    [[nodiscard]] platform::Defaults::Observation observe(std::function<void()> changed) const;

private:
    mutable platform::Defaults storage_; // a handle
};

} // namespace corvane
