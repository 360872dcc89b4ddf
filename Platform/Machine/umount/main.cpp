/*
 * Unmounts the one folder it is given; a wrong number of arguments exits with 64, and a failure
 * prints its text and exits with 1.
 */
#include "Platform/Disks/SnapshotMount.h"

#include <cstdlib>
#include <exception>
#include <iostream>

/// umount FOLDER
int main(int count, char** arguments)
{
    if (count != 2) {
        std::cerr << "usage: umount FOLDER\n";
        return 64;
    }
    try {
        platform::disks::unmount(arguments[1]);
        return EXIT_SUCCESS;
    } catch (const std::exception& error) {
        std::cerr << "umount: " << error.what() << '\n';
        return EXIT_FAILURE;
    }
}
