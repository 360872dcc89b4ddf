/*
 * Builds the exceptions for failed system calls and looks up the text of their error numbers.
 */
#include "Platform/Foundation/SystemError.h"

#include <cstring>

namespace platform {

void throwSystemError(const char* action, const std::string& path, int number)
{
    throw SystemError(number, std::string("cannot ") + action + " " + path);
}

std::string errorText(int number)
{
    char buffer[256] = "";
    // The GNU `strerror_r` returns the text, which need not lie in `buffer`.
    return strerror_r(number, buffer, sizeof buffer);
}

SystemError::SystemError(int number, const std::string& what)
    : std::runtime_error(what + ": " + errorText(number)), number_(number)
{}

} // namespace platform
