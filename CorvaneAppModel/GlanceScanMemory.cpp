/*
 * Holds two sets of destination IDs in memory and mirrors them to the preferences. Every edit goes
 * through `change`, which compares the sets before and after and writes only what differs. The
 * excluded ID is dropped on reading and writing, so it lasts only as long as the object.
 */
#include "CorvaneAppModel/GlanceScanMemory.h"

namespace corvane {
namespace {

std::set<std::string> storedDestinationIDs(const platform::Defaults& storage, const char* key)
{
    const std::vector<std::string> list = storage.texts(key).value_or(std::vector<std::string>());
    std::set<std::string> ids(list.begin(), list.end());
    ids.erase(GlanceScanFlags::excludedDestinationID);
    return ids;
}

// Takes a copy, so the erasing leaves the caller's flags alone. A set is sorted, so equal sets
// give equal arrays.
platform::PropertyArray storableDestinationIDs(std::set<std::string> ids)
{
    ids.erase(GlanceScanFlags::excludedDestinationID);
    return {ids.begin(), ids.end()};
}

} // namespace

GlanceScanMemory::GlanceScanMemory(platform::Defaults& storage)
    : storage_(&storage), flags_{storedDestinationIDs(storage, startedKey), storedDestinationIDs(storage, hiddenKey)}
{}

bool GlanceScanMemory::wasStarted(const std::optional<BackupScannerStatus>& scan) const
{
    return scan && scan->destination && flags_.started.contains(GlanceScanFlags::destinationKey(scan->destination));
}

void GlanceScanMemory::noteStarted(const std::optional<BackupScannerStatus>& scan)
{
    change([&](GlanceScanFlags& flags) { flags.noteStarted(scan); });
}

void GlanceScanMemory::forgetFinished(const std::optional<BackupScannerStatus>& scan)
{
    change([&](GlanceScanFlags& flags) { flags.forgettingFinished(scan); });
}

void GlanceScanMemory::hide(const std::string& destinationID)
{
    change([&](GlanceScanFlags& flags) { flags.hide(destinationID); });
}

void GlanceScanMemory::pruneHidden(const std::function<bool(const std::string&)>& isGone)
{
    change([&](GlanceScanFlags& flags) {
        std::erase_if(flags.hidden,
            [&](const std::string& id) { return id != GlanceScanFlags::excludedDestinationID && isGone(id); });
    });
}

void GlanceScanMemory::change(const std::function<void(GlanceScanFlags&)>& edit)
{
    const GlanceScanFlags old = flags_;
    edit(flags_);
    if (!storage_)
        return;
    // Compares the storable forms: going from {A} to {A, excluded ID} gives [A] both times, and
    // nothing is written.
    const platform::PropertyArray started = storableDestinationIDs(flags_.started);
    if (started != storableDestinationIDs(old.started)) {
        if (started.empty())
            storage_->remove(startedKey);
        else
            storage_->set(startedKey, started);
    }
    const platform::PropertyArray hidden = storableDestinationIDs(flags_.hidden);
    // An emptied set is stored as an empty array, which loads just like a missing key.
    if (hidden != storableDestinationIDs(old.hidden))
        storage_->set(hiddenKey, hidden);
}

} // namespace corvane
