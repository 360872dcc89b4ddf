#pragma once

#include "Platform/Foundation/Time.h"
#include "Platform/Language/Calendar.h"

#include <string>

namespace corvane {

/// What a restored item is called where its name is taken: "Report (restored 2026-10-06 14.10) 2.pages". Names are
/// never longer than file systems allow.
struct RestoreNaming {
    static constexpr int attempts = 999;
    static constexpr std::size_t longestName = 255; // bytes

    static std::string restoredName(
        const std::string& name, platform::Time backupDate, int attempt, const platform::Calendar& calendar);

    /// The name itself if it is free, else its first free variant.
    static std::string firstFreeName(const std::string& name, const std::string& folder, platform::Time backupDate,
        const platform::Calendar& calendar);

    /// A dangling symbolic link also counts as taken.
    static bool isTaken(const std::string& name, const std::string& folder);
};

} // namespace corvane
