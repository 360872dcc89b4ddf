/*
 * Builds the sample home folder for one scenario, with dates counted from the day of `now`. The
 * constructor fills the members in a fixed order: locations, then backups, whose trust is stored
 * by location, then the records, each of which looks for its backup among those already there.
 * Afterwards the data is queried through the trust of a backup over some locations and through the
 * records of a path.
 */
#include "Sources/Samples/SampleData.h"

#include "Sources/Base/EpochKey.h"
#include "Sources/Samples/SampleRecords.h"

#include <algorithm>

namespace corvane {
namespace {

using Schedule = std::vector<SampleClock::DayAndTime>;

/// Hourly today and yesterday, daily for the month before.
Schedule hourlySchedule(int lastHourToday, int lastHourYesterday)
{
    Schedule schedule;
    // If the last hour is before 8, today gets no backup. That is how needsAttention, with 0 and
    // 12, has its newest backup yesterday at 12:10.
    for (int hour = lastHourToday; hour >= 8; --hour)
        schedule.push_back({0, hour, 10});
    for (int hour = lastHourYesterday; hour >= 10; --hour)
        schedule.push_back({-1, hour, 10});
    for (int day = -2; day >= -30; --day)
        schedule.push_back({day, 17, 10});
    return schedule;
}

/// Newest first.
Schedule backupSchedule(SampleScenario scenario)
{
    switch (scenario) {
    case SampleScenario::normal: return hourlySchedule(14, 19);
    case SampleScenario::needsAttention: return hourlySchedule(0, 12);
    case SampleScenario::rare:
    case SampleScenario::rareInstall:
        return {{0, 9, 40}, {-5, 11, 30}, {-7, 18, 10}, {-9, 21, 5}, {-11, 19, 20}, {-13, 10, 15}, {-17, 20, 40},
            {-20, 11, 5}, {-23, 19, 50}, {-26, 16, 30}, {-29, 18, 0}, {-33, 12, 0}, {-37, 19, 0}};
    case SampleScenario::rareCapped: return {{0, 9, 40}, {-15, 20, 10}, {-25, 19, 30}, {-41, 11, 0}, {-55, 10, 30}};
    case SampleScenario::rareGap:
        return {{0, 9, 40}, {-22, 19, 0}, {-24, 20, 15}, {-26, 11, 0}, {-29, 18, 30}, {-32, 19, 0}, {-35, 12, 0}};
    case SampleScenario::rareSingle: return {{0, 9, 40}};
    case SampleScenario::empty: break;
    }
    return {};
}

// `data` is still under construction here: its scenario, names and locations must be set, while
// its backups are not read.
SampleBackup sampleBackup(platform::Time date, const SampleData& data, const SampleClock& clock)
{
    SampleBackup backup;
    backup.key = epochKey(date);
    // Trust and reason are written together, so each unknown location has a reason.
    const auto markUnknown = [&](const std::vector<std::string>& locations, UnknownReason reason) {
        for (const std::string& location : locations) {
            backup.trust[location] = BackupTrust::unknown;
            backup.reasons[location] = reason;
        }
    };

    // In the other rare scenarios no entry is made, which means exact trust everywhere.
    if (isRare(data.scenario)) {
        const bool beforeRecording = data.scenario == SampleScenario::rareSingle ||
                                     (data.scenario == SampleScenario::rareInstall && date < clock.at({0, 0, 0}));
        if (beforeRecording)
            markUnknown(data.locationPaths, UnknownReason::notRecorded);
    } else if (date < clock.at({-23, 12, 0})) {
        // With daily backups at 17:10, days -24 to -26 become notRecorded and days -27 to -30
        // givenUp. Day -23 is after the noon limit and is not affected.
        markUnknown(
            data.locationPaths, date < clock.at({-26, 0, 0}) ? UnknownReason::givenUp : UnknownReason::notRecorded);
    } else if (date >= clock.at({0, 0, 0})) {
        for (const std::string& location : data.locationPaths)
            backup.trust[location] = BackupTrust::estimated;
    } else if (date == clock.at({-1, 10, 10})) {
        // This and the next case compare exact times, so they apply only while the schedule
        // contains a backup at that day, hour and minute.
        markUnknown({data.path("Photos")}, UnknownReason::notIndexedYet);
    } else if (date == clock.at({-7, 17, 10})) {
        markUnknown({data.path("Documents")}, UnknownReason::hole);
    }
    return backup;
}

} // namespace

BackupTrust SampleBackup::trustIn(const std::vector<std::string>& scopes) const
{
    std::vector<BackupTrust> trusts;
    for (const std::string& scope : scopes)
        trusts.push_back(trust.contains(scope) ? trust.at(scope) : BackupTrust::exact);
    return combinedTrust(trusts);
}

SampleData::SampleData(SampleScenario chosen, std::optional<platform::Time> given, const platform::Calendar& calendar,
    FixtureNames fileNames)
    : scenario(chosen), now(given ? *given : calendar.date({2026, 10, 3, 14, 22}).value()), names(std::move(fileNames))
{
    // Only the scenario, the time and the names are set in this case.
    if (scenario == SampleScenario::empty)
        return;
    const SampleClock clock{calendar, now};
    // These mapped paths are also the keys of the trust maps, so later lookups must use mapped
    // paths too.
    locationPaths = {home, path("Projects"), path("Documents"), path("Desktop"), path("Photos")};
    for (const SampleClock::DayAndTime& when : backupSchedule(scenario))
        backups.push_back(sampleBackup(clock.at(when), *this, clock));
    // In rareGap the backup of day -22 was made at 19:00, after this noon limit, so only the ones
    // before it count as older.
    if (isRare(scenario))
        scannedBefore = epochKey(clock.at({scenario == SampleScenario::rareCapped ? -30 : -22, 12, 0}));
    // This must follow the backups, or every record would look as if it were not backed up yet.
    addSampleRecords(*this, clock);
}

// The pointers refer to elements of `records` and become invalid if that vector grows.
std::vector<const SampleRecord*> SampleData::recordsOf(const std::string& path) const
{
    std::vector<const SampleRecord*> found;
    for (const SampleRecord& record : records) {
        if (record.path == path)
            found.push_back(&record);
    }
    // Records are not added in order of time, so they are sorted here. Those with equal times keep
    // the order in which they were added.
    std::ranges::stable_sort(found, {}, &SampleRecord::changedAt);
    return found;
}

} // namespace corvane
