#pragma once

#include <stdexcept>

namespace platform::timemachine {

/// A backup that failed or a request that was refused, with a reason that a person can read.
class BackupError : public std::runtime_error {
public:
    using std::runtime_error::runtime_error;
};

} // namespace platform::timemachine
