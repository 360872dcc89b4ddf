/*
 * Answers two subcommands about disk images: one lists the attached images as text or as a
 * property list, the other attaches an image that the disk registry already knows. main checks the
 * number and form of the arguments, calls info or attach, and turns an exception from them into a
 * line on standard error and a failing exit code.
 */
#include "Platform/Disks/DiskRegistry.h"
#include "Platform/Disks/Disks.h"
#include "Platform/Disks/Volumes.h"
#include "Platform/Foundation/MachineRoot.h"
#include "Platform/Foundation/Paths.h"
#include "Platform/Foundation/PropertyList.h"
#include "Platform/Foundation/Text.h"

#include <algorithm>
#include <cstdlib>
#include <iostream>
#include <string_view>

using namespace platform;

namespace {

PropertyList description(const disks::AttachedDiskImage& image)
{
    PropertyArray entities;
    for (const std::string& device : image.devices)
        entities.push_back(PropertyDictionary{{"dev-entry", concat(machine::devices, "/", device)}});
    return PropertyDictionary{{"image-path", repairedUTF8(image.path)}, {"system-entities", entities}};
}

void info(bool asList)
{
    const std::vector<disks::AttachedDiskImage> images = disks::diskImages();
    if (asList) {
        PropertyArray list;
        std::transform(images.begin(), images.end(), std::back_inserter(list), description);
        std::cout << PropertyList(PropertyDictionary{{"images", list}}).xml();
        return;
    }
    // Only the first device is printed here, so each image must have at least one; the property
    // list names them all.
    for (const disks::AttachedDiskImage& image : images)
        std::cout << image.path << '\t' << machine::devices << '/' << image.devices.front() << '\n';
}

void attach(const std::string& path)
{
    // The search below compares whole paths, so links are resolved first. A path that can't be
    // resolved is compared as it was given.
    const std::string image = paths::real(path).value_or(path);
    const disks::DiskRegistry registry = disks::DiskRegistry::read();
    const auto disk = std::find_if(
        registry.disks.begin(), registry.disks.end(), [&](const disks::Disk& other) { return other.image == image; });
    if (disk == registry.disks.end())
        throw disks::DiskError(concat("There is no disk image ", path, "."));
    const disks::Disk attached = disks::attach(disk->volumeUUID);
    // The device names and the mount point come from the disk that attach returned, not from the
    // registry entry read before.
    std::cout << attached.wholeDisk() << '\n' << attached.volumeDevice() << '\t' << attached.point << '\n';
}

} // namespace

/// hdiutil info [-plist] | hdiutil attach IMAGE
int main(int count, char** arguments)
{
    const std::string_view verb = count > 1 ? arguments[1] : "";
    const std::string_view argument = count > 2 ? arguments[2] : "";
    try {
        // An empty third argument counts as none, so it gives the plain list.
        if (verb == "info" && count <= 3 && (argument.empty() || argument == "-plist"))
            info(!argument.empty());
        else if (verb == "attach" && count == 3)
            attach(arguments[2]);
        else {
            std::cerr << "usage: hdiutil info [-plist]\n       hdiutil attach IMAGE\n";
            return 64;
        }
        return EXIT_SUCCESS;
    } catch (const std::exception& error) {
        std::cerr << "hdiutil: " << error.what() << '\n';
        return EXIT_FAILURE;
    }
}
