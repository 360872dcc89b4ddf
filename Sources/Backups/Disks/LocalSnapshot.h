#pragma once

#include "Platform/Foundation/Time.h"
#include "Platform/Language/Calendar.h"

#include <cstddef>
#include <functional>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace corvane {

/// One of Time Machine's snapshots on this computer's own disk.
struct LocalSnapshot {
    std::string name; // "com.apple.TimeMachine.2024-03-05-141502.local"
    platform::Time date;

    /// A volume's local snapshots, ascending. Throws `SnapshotListing::Failed`.
    static std::vector<LocalSnapshot> list(const std::string& volume);

    /// The snapshot that Time Machine makes at that time.
    static LocalSnapshot forDate(platform::Time date, const platform::Calendar& calendar);

    /// The time of a snapshot that was made around `reference`, parsed from its name. The name is in the local time of
    /// its creation; the UTC offset is taken to be the multiple of 15 minutes that makes the name match `reference`.
    /// Nothing if no offset does.
    static std::optional<platform::Time> utcNameDate(std::string_view name, platform::Time reference);

    friend bool operator==(const LocalSnapshot&, const LocalSnapshot&) = default;
};

} // namespace corvane

template <>
struct std::hash<corvane::LocalSnapshot> {
    std::size_t operator()(const corvane::LocalSnapshot& snapshot) const noexcept;
};
