#pragma once

#include <cerrno>
#include <stdexcept>
#include <string>

namespace platform {

/// A system call that failed: what was tried and on what, with the system's words for the error number.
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

/// The system's words for an error number. Safe to call from several threads.
std::string errorText(int number);

} // namespace platform
