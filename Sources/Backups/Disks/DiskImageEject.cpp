/*
 * Finds the backup bundle behind a device and ejects the whole disk that the bundle is attached
 * as. Finding joins two sources: the property list of `hdiutil info`, which names each image's
 * devices, and the chain of device parents, which leads from a volume down to the image's disk.
 * Ejecting doesn't rely on that earlier result: it applies the refusals of `check`, compares the
 * registry number and the image listing anew, and only then runs `diskutil eject`. Problems are
 * thrown as `Failure`, which `LiveDiskImageEjector::image` turns into no image.
 */
#include "Sources/Backups/Disks/DiskImageEject.h"

#include "Platform/Disks/Disks.h"
#include "Platform/Foundation/MachineRoot.h"
#include "Platform/Foundation/Paths.h"
#include "Platform/Foundation/PropertyList.h"
#include "Platform/Foundation/Text.h"
#include "Sources/Backups/Disks/DiskNode.h"
#include "Sources/Backups/Disks/LiveSnapshotMounter.h"
#include "Sources/Backups/TimeMachine/TMUtil.h"

#include <algorithm>

namespace corvane::DiskImageEject {

namespace disks = platform::disks;
namespace machine = platform::machine;
using platform::concat;
using platform::PropertyList;

namespace {

constexpr const char* ejectVerb = "diskutil eject";
constexpr const char* infoVerb = "hdiutil info";

// Makes "/B/x.sparsebundle/" equal to "/B/x.sparsebundle"; both sides of the path comparison in
// `eject` are stripped this way. Takes off one slash at most.
std::string withoutSlash(const std::string& path)
{
    return path.ends_with('/') ? path.substr(0, path.size() - 1) : path;
}

bool isBackupBundle(const std::string& path)
{
    const std::string bundle = withoutSlash(path);
    return bundle.starts_with('/') && (bundle.ends_with(".sparsebundle") || bundle.ends_with(".backupbundle"));
}

bool contains(const std::vector<std::string>& texts, const std::string& text)
{
    return std::find(texts.begin(), texts.end(), text) != texts.end();
}

/// What a tool said, its complaints first.
std::string words(const TMUtil::ProcessResult& result)
{
    std::vector<std::string> said;
    for (const std::string* output : {&result.errors, &result.output}) {
        std::string text = platform::trimmed(platform::repairedUTF8(*output));
        if (!text.empty())
            said.push_back(std::move(text));
    }
    return platform::join(said, "\n");
}

// An entry without a path or without any disk node gives nothing, so one odd entry doesn't spoil
// the whole list. Entities without a usable "dev-entry" are skipped.
std::optional<InfoImage> readImage(const PropertyList& entry)
{
    const PropertyList* path = entry["image-path"];
    if (!path || !path->text())
        return std::nullopt;
    InfoImage image{withoutSlash(*path->text()), {}};
    const PropertyList* entities = entry["system-entities"];
    if (entities && entities->array()) {
        for (const PropertyList& entity : *entities->array()) {
            const PropertyList* device = entity["dev-entry"];
            if (device && device->text() && DiskNode::isDisk(*device->text()))
                image.devices.push_back(*device->text());
        }
    }
    return image.devices.empty() ? std::nullopt : std::optional(std::move(image));
}

std::vector<InfoImage> attachedImages(double seconds) { return readInfo(run(machine::hdiutil, std::nullopt, seconds)); }

} // namespace

Failure Failure::refused(const std::string& reason) { return {Kind::refused, "eject refused: " + reason}; }

// The verb picks the kind, so `isEjectFailed` is true only for a nonzero exit that is reported
// with the text of `ejectVerb`.
Failure Failure::failed(const std::string& verb, std::int32_t exitCode, const std::string& output)
{
    return {verb == ejectVerb ? Kind::ejectFailed : Kind::failed, concat(verb, " exited ", exitCode, ": ", output)};
}

Failure Failure::timedOut(const std::string& verb) { return {Kind::timedOut, verb + " timed out"}; }

Failure Failure::outputUnread(const std::string& verb, std::int32_t exitCode)
{
    return {Kind::outputUnread, concat(verb, " exited ", exitCode, ", but its output wasn't read to the end")};
}

Failure Failure::unreadableInfo(const std::string& reason)
{
    return {Kind::unreadableInfo, concat(infoVerb, ": ", reason)};
}

// The presence of `device` decides both the arguments and the verb named in errors, so `tool` must
// fit it. An empty result of `runProcess` is reported as a timeout, and a nonzero exit carries the
// tool's own words in the message.
std::string run(const std::string& tool, const std::optional<std::string>& device, double seconds)
{
    const char* verb = device ? ejectVerb : infoVerb;
    const std::vector<std::string> arguments =
        device ? std::vector<std::string>{"eject", *device} : std::vector<std::string>{"info", "-plist"};
    std::optional<TMUtil::ProcessResult> result;
    try {
        result = TMUtil::runProcess(machine::path(tool), arguments, seconds);
    } catch (const TMUtil::OutputUnfinished& unfinished) {
        throw Failure::outputUnread(verb, unfinished.exitCode);
    }
    if (!result)
        throw Failure::timedOut(verb);
    if (result->exitCode != 0)
        throw Failure::failed(verb, result->exitCode, words(*result));
    return std::move(result->output);
}

std::vector<InfoImage> readInfo(std::string_view bytes)
{
    PropertyList info;
    try {
        info = PropertyList::parse(bytes);
    } catch (const platform::PropertyListError&) {
        throw Failure::unreadableInfo("not a property list");
    }
    if (!info.dictionary())
        throw Failure::unreadableInfo("top level is not a dictionary");
    std::vector<InfoImage> images;
    // A dictionary without an "images" array counts as no image attached, not as an error.
    const PropertyList* listed = info["images"];
    if (listed && listed->array()) {
        for (const PropertyList& entry : *listed->array()) {
            if (std::optional<InfoImage> image = readImage(entry))
                images.push_back(std::move(*image));
        }
    }
    return images;
}

std::optional<std::uint64_t> registryID(const std::string& device)
{
    const std::optional<disks::Device> found = disks::device(platform::paths::lastComponent(device));
    return found ? std::optional(found->entryID) : std::nullopt;
}

std::vector<std::string> ancestorDevices(const std::string& device)
{
    // Ends the walk should the parents ever form a loop; `contains` then keeps repeats out of the
    // list.
    constexpr std::size_t mostSteps = 64;
    std::vector<std::string> ancestors;
    std::optional<disks::Device> current = disks::device(platform::paths::lastComponent(device));
    for (std::size_t step = 0; current && !current->parent.empty() && step < mostSteps; ++step) {
        const std::string parent = concat(DiskNode::folder, current->parent);
        if (!contains(ancestors, parent))
            ancestors.push_back(parent);
        current = disks::device(current->parent);
    }
    return ancestors;
}

// Looks for the one image that has `device` or one of its ancestors among its devices. Example:
// for /dev/disk7s1 with the ancestors /dev/disk7, /dev/disk6s1 and /dev/disk6, and an image that
// lists all four, the whole disks are disk7 and disk6, and the search from the far end picks
// /dev/disk6.
std::optional<AttachedImage> findImage(const std::string& device, const std::vector<std::string>& ancestors,
    const std::vector<InfoImage>& images, const RegistryID& idOf)
{
    const auto isBehind = [&](const InfoImage& image) {
        return std::any_of(image.devices.begin(), image.devices.end(),
            [&](const std::string& own) { return own == device || contains(ancestors, own); });
    };
    const auto image = std::find_if(images.begin(), images.end(), isBehind);
    // A second match makes the owner ambiguous, so neither image is returned.
    if (image == images.end() || std::any_of(image + 1, images.end(), isBehind) || !isBackupBundle(image->path))
        return std::nullopt;

    std::vector<std::string> wholeDisks;
    std::copy_if(image->devices.begin(), image->devices.end(), std::back_inserter(wholeDisks), DiskNode::isWholeDisk);
    // Ancestors run nearest first, so the reverse search starts at the bottom. Without any
    // ancestors, the image's whole disk is taken only if it has exactly one; otherwise nothing is
    // returned.
    const auto farthest = std::find_if(ancestors.rbegin(), ancestors.rend(),
        [&](const std::string& ancestor) { return contains(wholeDisks, ancestor); });
    std::string wholeDisk;
    if (farthest != ancestors.rend())
        wholeDisk = *farthest;
    else if (ancestors.empty() && wholeDisks.size() == 1)
        wholeDisk = wholeDisks.front();
    else
        return std::nullopt;

    // An attachment without a number couldn't be recognised later, and `eject` would refuse it.
    const std::optional<std::uint64_t> id = idOf(wholeDisk);
    return id ? std::optional(AttachedImage{image->path, wholeDisk, device, id}) : std::nullopt;
}

void check(
    const AttachedImage& image, const std::set<AttachedImage>& ejectable, const std::set<std::string>& ownDevices)
{
    const std::string& device = image.device;
    if (!DiskNode::isWholeDisk(device))
        throw Failure::refused("not a /dev/diskN whole disk: " + device);
    if (!isBackupBundle(image.imagePath))
        throw Failure::refused("not a Time Machine bundle: " + image.imagePath);
    if (ejectable.count(image) == 0)
        throw Failure::refused(device + " wasn't attached by a scan the user started");
    // An own partition protects its whole disk: with /dev/disk3s1 in `ownDevices`, /dev/disk3 is
    // refused.
    if (std::any_of(ownDevices.begin(), ownDevices.end(),
            [&](const std::string& own) { return own == device || DiskNode::wholeDisk(own) == device; }))
        throw Failure::refused(device + " is one of this Mac's own disks");
}

void eject(const AttachedImage& image, const std::set<AttachedImage>& ejectable,
    const std::set<std::string>& ownDevices, double seconds)
{
    check(image, ejectable, ownDevices);
    const std::string& device = image.device;
    // An equal number shows that the same attachment still holds the node. A missing one is
    // refused first, since two empty values would otherwise compare equal.
    if (!image.registryID || registryID(device) != image.registryID)
        throw Failure::refused(
            device + " is another disk now (its registry entry changed: detached and attached again)");

    std::vector<InfoImage> images = attachedImages(seconds);
    // Leaves the images that list the device: none means that it was detached, and more than one
    // is refused as well.
    std::erase_if(images, [&](const InfoImage& other) { return !contains(other.devices, device); });
    if (images.size() != 1 || images.front().path != withoutSlash(image.imagePath))
        throw Failure::refused(
            concat(device, " is no longer ", image.imagePath, " (detached, or the number went to another disk)"));
    // The listing may have taken up to `seconds`, time enough for the device number to pass to
    // another disk.
    if (registryID(device) != image.registryID)
        throw Failure::refused(device + " is another disk now (its registry entry changed while checking)");
    run(machine::diskutil, device, seconds);
}

} // namespace corvane::DiskImageEject

namespace corvane {

std::optional<AttachedImage> LiveDiskImageEjector::image(const std::string& device)
{
    try {
        const std::vector<DiskImageEject::InfoImage> images =
            DiskImageEject::readInfo(DiskImageEject::run(platform::machine::hdiutil, std::nullopt));
        return DiskImageEject::findImage(
            device, DiskImageEject::ancestorDevices(device), images, DiskImageEject::registryID);
    } catch (const std::runtime_error&) {
        // `Failure` is a `std::runtime_error`, so a timeout or an unreadable listing looks the
        // same here as a device without an image.
        return std::nullopt;
    }
}

void LiveDiskImageEjector::eject(const AttachedImage& image, const std::set<AttachedImage>& ejectable)
{
    // The own disks are asked for anew at each eject, and unlike in `image`, errors reach the
    // caller.
    DiskImageEject::eject(image, ejectable, LiveSnapshotMounter::ownDisks());
}

} // namespace corvane
