#pragma once

#include "Platform/Foundation/Time.h"
#include "Platform/Language/Calendar.h"
#include "Sources/Browse/Visibility/FolderOverrides.h"

#include <cstdint>

namespace corvane {

/// The days that At a Glance covers.
struct GlanceWindow {
    platform::Time since;
    std::int64_t days = 0;
    bool isExtended = false; // further back than usual
    bool isCapped = false;   // at the query's `maximumDays`

    friend bool operator==(const GlanceWindow&, const GlanceWindow&) = default;
};

/// A request for At a Glance.
struct GlanceQuery {
    static constexpr std::int64_t defaultMinimumBackupDays = 5;
    static constexpr std::int64_t defaultMaximumDays = 30;

    platform::Time now = platform::Time::now();
    std::int64_t days = 7; // usually covered
    FolderOverrides overrides;
    std::int64_t deletedLimit = 10;                            // of top-level entries
    std::int64_t changedLimit = 15;                            // of top-level entries
    std::int64_t minimumBackupDays = defaultMinimumBackupDays; // extend the window to cover this many
    std::int64_t maximumDays = defaultMaximumDays;             // the window's limit, today included
    platform::Calendar calendar = platform::Calendar::current();

    /// Where the usual days begin.
    platform::Time since() const;
    GlanceWindow defaultWindow() const { return {since(), days}; }

    friend bool operator==(const GlanceQuery&, const GlanceQuery&) = default;
};

} // namespace corvane
