#pragma once

#include "Platform/Foundation/Time.h"

#include <cstdint>
#include <string>
#include <variant>

namespace corvane {

/// The outcome of the one-time conversion of an older store file to SQLite's incremental auto-vacuum.
namespace vacuum {

struct Converted {
    double seconds = 0;
    std::int64_t bytesBefore = 0; // the file's size
    std::int64_t bytesAfter = 0;
    friend bool operator==(const Converted&, const Converted&) = default;
};
struct Skipped {
    std::string reason;
    friend bool operator==(const Skipped&, const Skipped&) = default;
};
/// An earlier attempt is too recent to try again.
struct NotDue {
    platform::Time lastAttempt;
    std::string reason; // of that attempt
    friend bool operator==(const NotDue&, const NotDue&) = default;
};
struct AlreadyOn {
    friend bool operator==(const AlreadyOn&, const AlreadyOn&) = default;
};

} // namespace vacuum

using IncrementalVacuumMigration = std::variant<vacuum::Converted, vacuum::Skipped, vacuum::NotDue, vacuum::AlreadyOn>;

} // namespace corvane
