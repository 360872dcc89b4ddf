/*
 * Builds change events for tests with a fixed time and fixed flags, so that they differ only in
 * what a test names.
 */
#pragma once

#include "Sources/Backups/ChangeEvent.h"

#include <ostream>
#include <string>

namespace corvane {

inline ChangeEvent testEvent(std::uint64_t id, std::string path, ChangeEvent::Kind kind = ChangeEvent::Kind::modified)
{
    ChangeEvent event;
    event.eventID = id;
    event.path = std::move(path);
    event.kind = kind;
    // A quarter is exact in binary, so the fraction isn't rounded.
    event.observedAt = {1'700'000'000.25};
    event.rawFlags = 0x11000;
    return event;
}

/// For the messages of failed tests.
inline void PrintTo(const ChangeEvent& event, std::ostream* out) { *out << event.eventID << " " << event.path; }

} // namespace corvane
