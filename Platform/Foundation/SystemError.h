#pragma once

#include <cerrno>
#include <stdexcept>
#include <string>

namespace platform {

/// A failed system call: the action, its object, and the text of the error number.
class SystemError : public std::runtime_error {
public:
    /// `what` reads like "cannot open /a/b"; the text becomes "cannot open /a/b: No such file or directory".
    SystemError(int number, const std::string& what);

    int number() const { return number_; }

private:
    int number_;
};

/// Throws the `SystemError` "cannot ACTION PATH: …".
[[noreturn]] void throwSystemError(const char* action, const std::string& path, int number = errno);

/// A thread-safe `strerror`.
std::string errorText(int number);

} // namespace platform
