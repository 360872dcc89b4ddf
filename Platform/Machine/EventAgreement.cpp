#include "Platform/Machine/EventAgreement.h"

#include "Platform/Foundation/DeepPath.h"
#include "Platform/Foundation/MachineRoot.h"
#include "Platform/Foundation/Text.h"
#include "Platform/Machine/Exclusions.h"
#include "Platform/Machine/SilentChanges.h"
#include "Platform/Machine/StateFolder.h"

namespace platform::timemachine {
namespace {

constexpr int mostPasses = 6;
/// A larger file that is only written to, such as a running virtual machine's disk, would prolong every pass.
constexpr std::int64_t largestRecopiedFile = 64 << 20;

/// The record of the latest backup's live files, named "STORE-UUID EVENT-ID" after its position.
std::string baselineFile() { return stateFile("position.files"); }

bool isWorthCopyingAgain(const std::string& path, std::uint32_t flags)
{
    return (flags & comingOrGoing) || DeepPath(path).info().value_or(FileInfo()).size <= largestRecopiedFile;
}

std::uint32_t typeFlagOf(const FileInfo& item)
{
    return item.kind == FileInfo::Kind::folder ? events::itemIsFolder
           : item.kind == FileInfo::Kind::link ? events::itemIsLink
                                               : events::itemIsFile;
}

/// The event that leads from the copied item to the live one; 0 if none is needed. `flags`: its events so far.
std::uint32_t echoFlags(const std::optional<FileInfo>& copied, const std::optional<FileInfo>& live, std::uint32_t flags)
{
    if (!live)
        return copied ? events::itemRemoved | typeFlagOf(*copied) : 0;
    if (!copied)
        return events::itemCreated | typeFlagOf(*live);
    const bool isReplacedFolder =
        live->kind == FileInfo::Kind::folder && flags & (events::itemRemoved | events::itemRenamed);
    if (copied->kind != live->kind || isReplacedFolder)
        return events::itemRemoved | events::itemCreated | typeFlagOf(*live);
    if (live->kind == FileInfo::Kind::folder)
        return 0;
    return (flags & (comingOrGoing | events::itemModified) ? events::itemModified : events::itemMetadataChanged) |
           typeFlagOf(*live);
}

} // namespace

EventAgreement::EventAgreement(events::Position start, const Exclusions& exclusions)
    : position_(std::move(start)), exclusions_(exclusions)
{}

ChangedPaths EventAgreement::changedMeanwhile(const CopyRecord& copied)
{
    if (++passes_ == 1)
        recordSilentChanges(copied);
    ChangedPaths changes;
    for (const auto& [path, flags] : advance()) {
        if (passes_ < mostPasses && isWorthCopyingAgain(path, flags)) {
            changes[path] = !(flags & events::itemIsFolder) || flags & comingOrGoing;
            notCopiedAgain_.erase(path);
        } else {
            notCopiedAgain_[path] |= flags;
        }
    }
    return changes;
}

void EventAgreement::recordSilentChanges(const CopyRecord& copied)
{
    if (!isKnown())
        return;
    const CopyRecord baseline = CopyRecord::read(baselineFile());
    const std::vector<std::string> name = split(baseline.copy(), ' ');
    std::uint64_t since = 0;
    if (name.size() != 2 || name[0] != position_.storeUUID || !parseNumber(name[1], since))
        return; // the first backup in this history: the engine can't use events for it anyway
    const std::optional<std::vector<events::Entry>> silent = silentChanges(baseline, since, copied, exclusions_);
    if (!silent || !events::recordChanges(*silent))
        position_ = {};
}

std::map<std::string, std::uint32_t> EventAgreement::advance()
{
    if (!isKnown())
        return {};
    std::map<std::string, std::uint32_t> changes;
    const std::string volume = machine::dataVolumeFolder();
    const auto note = [&](const events::Entry& event) {
        // Events without a file ID are losses, which the engine sees for itself, or were added by step 1.
        if (event.fileID && event.path != volume)
            changes[event.path] |= event.flags;
    };
    const events::Position now = events::currentPosition();
    const bool isRead =
        now.storeUUID == position_.storeUUID && events::readHistory(position_.eventID, now.eventID, note);
    position_ = isRead ? now : events::Position();
    std::erase_if(changes, [&](const auto& change) { return exclusions_.covers(change.first); });
    return changes;
}

events::Position EventAgreement::finish(const std::string& root, CopyRecord& copied)
{
    std::vector<events::Entry> echoes;
    for (const auto& [path, flags] : notCopiedAgain_) {
        if (const std::uint32_t echo = echoFlags(DeepPath(root + path).info(), DeepPath(path).info(), flags))
            echoes.push_back({.flags = echo, .path = path});
    }
    if (!isKnown() || !events::recordChanges(echoes))
        return {};
    copied.rename(concat(position_.storeUUID, " ", position_.eventID));
    copied.write(baselineFile());
    return position_;
}

} // namespace platform::timemachine
