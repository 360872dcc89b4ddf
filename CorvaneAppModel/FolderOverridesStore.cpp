/*
 * Stores the overrides encoded under one key, where a missing key stands for empty overrides, so
 * that saving empty ones removes it.
 */
#include "CorvaneAppModel/FolderOverridesStore.h"

#include "Platform/Foundation/Log.h"

namespace corvane {

using platform::PropertyData;

FolderOverridesStore::FolderOverridesStore(const FolderOverrides& initial) : storage_(platform::Defaults::inMemory())
{
    save(initial);
}

FolderOverrides FolderOverridesStore::load() const
{
    const std::optional<std::string> stored = storage_.data(key);
    if (!stored)
        return {};
    try {
        return FolderOverrides::decoded(*stored);
    } catch (const FolderOverrides::DecodingError& error) {
        // The value also stays under `key`, so each load fails again until a save replaces or
        // removes it. From then on this copy is the only one, and the check keeps a later
        // unreadable value from overwriting it.
        if (!storage_.data(unreadableKey))
            storage_.set(unreadableKey, PropertyData{*stored});
        platform::Log("overrides")
            .error("Can't read the stored overrides (kept under ", unreadableKey, "): ", error.what());
        return {};
    }
}

void FolderOverridesStore::save(const FolderOverrides& overrides) const
{
    if (overrides.isEmpty())
        storage_.remove(key);
    else
        storage_.set(key, PropertyData{overrides.encoded()});
}

platform::Defaults::Observation FolderOverridesStore::observe(std::function<void()> changed) const
{
    return storage_.observe(key, std::move(changed));
}

} // namespace corvane
