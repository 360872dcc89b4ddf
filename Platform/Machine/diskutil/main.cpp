/*
 * Ejects a disk named on the command line, unless the current backup status names its mount point
 * as the destination. Refusals and failures arrive as exceptions, whose text goes to standard
 * error with a failing exit code.
 */
#include "Platform/Disks/Eject.h"
#include "Platform/Disks/Volumes.h"
#include "Platform/Foundation/Text.h"
#include "Platform/Machine/BackupStatus.h"

#include <cstdlib>
#include <exception>
#include <iostream>
#include <string_view>

using namespace platform;

namespace {

void eject(const std::string& device)
{
    const disks::Disk disk = disks::ejectableDisk(device);
    const PropertyList status = timemachine::BackupStatus::current();
    const PropertyList* destination = status["DestinationMountPoint"];
    // The mount point may hold bytes that aren't valid UTF-8, so it is repaired before it is
    // compared with the status text. Without a destination nothing stands in the way.
    if (destination && destination->text() && *destination->text() == repairedUTF8(disk.point))
        throw disks::DiskError(concat("Time Machine backs up to ", disk.volumeName, "."));
    disks::detach(disk.volumeUUID);
}

} // namespace

/// diskutil eject DEVICE
int main(int count, char** arguments)
{
    if (count != 3 || std::string_view(arguments[1]) != "eject") {
        std::cerr << "usage: diskutil eject DEVICE\n";
        return 64;
    }
    try {
        eject(arguments[2]);
        std::cout << "Disk " << arguments[2] << " ejected\n";
        return EXIT_SUCCESS;
    } catch (const std::exception& error) {
        std::cerr << error.what() << '\n';
        return EXIT_FAILURE;
    }
}
