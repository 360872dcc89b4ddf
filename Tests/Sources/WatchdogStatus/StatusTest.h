/*
 * Base fixture for the status tests. It fixes time, calendar and locale, builds destinations and a
 * running backup, and takes a Time Machine reading through the health report to the finished
 * status, so that tests compare texts that don't depend on when or where they run.
 */
#pragma once

#include "Platform/Language/Calendar.h"
#include "Platform/Language/Locale.h"
#include "Sources/WatchdogStatus/WatchdogStatus.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <string>
#include <vector>

namespace corvane {

/// Thursday, 8 October 2026, 14:10 in Berlin, where days begin two hours before those of UTC.
struct StatusTest : testing::Test {
    static constexpr double hour = 3600;
    static constexpr double day = 86400;

    const platform::Calendar calendar{"Europe/Berlin"};
    const platform::Locale locale{"en_GB"};
    // Computed from calendar, which must stay declared above it because members are initialized in
    // that order.
    const platform::Time now = *calendar.date({2026, 10, 8, 14, 10, 0});

    StatusFormatting formatting() const { return {now, calendar, locale}; }

    /// Its last backups ended so many seconds ago.
    TMDestination disk(std::string id, std::optional<std::string> name, const std::vector<double>& ages) const
    {
        TMDestination destination;
        destination.id = std::move(id);
        destination.volumeName = std::move(name);
        // The dates keep the order of ages, so passing the largest age first lists the oldest
        // backup first.
        for (const double age : ages)
            destination.backupDates.push_back(now - age);
        return destination;
    }

    static TMStatus copying(std::optional<std::string> destination = {})
    {
        TMStatus status;
        status.running = true;
        status.backupPhase = "Copying";
        status.percent = 0.421;
        status.destinationID = std::move(destination);
        return status;
    }

    BackupHealth::Report report(
        const TimeMachineReading& reading, const std::optional<BackupStall>& stall = std::nullopt) const
    {
        return BackupHealth::evaluate(reading.destinations, reading.status,
            BackupHealth::attachedDestinations(reading.infos, reading.status), now, {}, stall);
    }
    WatchdogStatus status(
        const TimeMachineReading& reading, const std::optional<BackupStall>& stall = std::nullopt) const
    {
        // The report comes from the same reading and the same now, so the two can't disagree.
        return WatchdogStatus::make(reading, report(reading, stall), formatting());
    }

    /// With plain spaces, as people read it.
    static std::string plain(std::string text)
    {
        // The no-break space takes two bytes in UTF-8, so two are replaced by one, and the search
        // goes on from there.
        for (std::size_t at = 0; (at = text.find("\u00A0", at)) != std::string::npos;)
            text.replace(at, 2, " ");
        return text;
    }
    // A dash stands for no text, which keeps it apart from an empty one.
    static std::string plain(const std::optional<std::string>& text) { return text ? plain(*text) : "-"; }
};

} // namespace corvane
