/*
 * Mounts a snapshot read-only through one call and reports the outcome as an exit code: wrong
 * usage has its own code, apart from that of a failed mount.
 */
#include "Platform/Disks/SnapshotMount.h"
#include "Platform/Foundation/SystemError.h"

#include <cerrno>
#include <cstdlib>
#include <iostream>
#include <string>
#include <vector>

using namespace platform;

namespace {

constexpr int usageExitCode = 64;

/// Callers know the failures by these words.
std::string words(int number) { return number == EBUSY ? "Resource busy" : errorText(number); }

} // namespace

/// mount_apfs -o rdonly,nobrowse -s SNAPSHOT DEVICE FOLDER
int main(int count, char** arguments)
{
    const std::vector<std::string> given(arguments + 1, arguments + count);
    // The form is fixed: "-o", its options, "-s", then three operands, six in all. Of the options
    // only "rdonly" is demanded; "nobrowse" may be missing.
    if (given.size() != 6 || given[0] != "-o" || given[1].find("rdonly") == std::string::npos || given[2] != "-s") {
        std::cerr << "usage: mount_apfs -o rdonly,nobrowse -s SNAPSHOT DEVICE FOLDER\n";
        return usageExitCode;
    }
    try {
        disks::mountSnapshot(given[3], given[4], given[5]);
        return EXIT_SUCCESS;
    } catch (const SystemError& error) {
        // A system error has a number to put into words; other exceptions bring their own text.
        // Both handlers go on to the failing return.
        std::cerr << "mount_apfs: the snapshot can't be mounted: " << words(error.number()) << '\n';
    } catch (const std::exception& error) {
        std::cerr << "mount_apfs: " << error.what() << '\n';
    }
    return EXIT_FAILURE;
}
