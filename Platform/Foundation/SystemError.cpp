#include "Platform/Foundation/SystemError.h"

#include <cstring>

namespace platform {

std::string errorText(int number)
{
    char buffer[256] = "";
    return strerror_r(number, buffer, sizeof buffer);
}

SystemError::SystemError(int number, const std::string& what)
    : std::runtime_error(what + ": " + errorText(number)), number_(number)
{}

} // namespace platform
