#include "Platform/Disks/Eject.h"

#include <cstdlib>
#include <exception>
#include <iostream>
#include <string_view>

/// diskutil eject DEVICE
int main(int count, char** arguments)
{
    if (count != 3 || std::string_view(arguments[1]) != "eject") {
        std::cerr << "usage: diskutil eject DEVICE\n";
        return 64;
    }
    try {
        platform::disks::eject(arguments[2]);
        std::cout << "Disk " << arguments[2] << " ejected\n";
        return EXIT_SUCCESS;
    } catch (const std::exception& error) {
        std::cerr << error.what() << '\n';
        return EXIT_FAILURE;
    }
}
