/*
 * Checks the log that keeps backups, attempts, stalls and the spans of time that were watched.
 * Tests pass a disk, a status and a moment to record, look at the log's fields and ask days for a
 * summary of each calendar day. The fixture holds one log for the whole test, and each record
 * builds on what the earlier ones left, so the order of calls matters. A second fixture adds a
 * folder, to write the log to a file and read it back, also where the file is damaged, newer or
 * unreadable.
 */
#include "Sources/Health/BackupLog.h"

#include "Platform/Foundation/Files.h"
#include "Platform/Foundation/Text.h"
#include "Tests/Support/TestFolder.h"

#include <gtest/gtest.h>

#include <cerrno>

using namespace corvane;
using platform::Calendar;
using platform::Time;
using Kind = BackupLog::Day::Kind;
using Access = BackupLog::Stored::Access;

namespace {

using platform::durations::day;
using platform::durations::hour;

const Calendar calendar("Europe/Berlin");
// No change of clocks falls into the days used around this noon, so adding or taking away whole
// days keeps the hour.
const Time noon = *calendar.date({2024, 3, 20, 12, 0, 0});

class BackupLogTest : public testing::Test {
protected:
    // Passes disk and status as they are at the time of the call, so a test changes those members
    // first. The result tells whether the log changed.
    bool record(Time now, const std::optional<BackupStall>& stall = {})
    {
        return log.record({{disk}}, status, stall, now, calendar);
    }
    std::vector<BackupLog::Day> days(Time now, int count = 14, bool neverBackedUp = false, bool mayBeRunning = false)
    {
        // Gives the same answer for every destination when days asks whether a backup may be
        // running.
        return log.days(now, count, calendar, neverBackedUp, [=](const std::string&) { return mayBeRunning; });
    }

    BackupLog log;
    TMDestination disk{.id = "A"};
    TMStatus status;
};

TEST_F(BackupLogTest, RemembersWhenSomebodyWatched)
{
    using Spans = std::vector<BackupLog::Span>;
    EXPECT_TRUE(record(noon));
    EXPECT_EQ(log.covered, (Spans{{noon - day, noon}})) << "Time Machine lists a day's attempts";
    EXPECT_FALSE(record(noon));
    EXPECT_FALSE(log.record(std::nullopt, status, {}, noon + 300, calendar));
    EXPECT_TRUE(record(noon + 300));
    // A day's list of attempts reaches back to noon, where the log already covers the time, so
    // both spans become one.
    EXPECT_TRUE(record(noon + day));
    EXPECT_EQ(log.covered, (Spans{{noon - day, noon + day}}));

    for (int attempt = 0; attempt < 10; ++attempt)
        disk.attemptDates.push_back(noon + day + 10 * hour + attempt * 60);
    // The first of the ten attempts lies 2 hours before this moment. The new span starts there and
    // not a day back, which leaves a gap after noon + day.
    const Time later = noon + day + 12 * hour;
    record(later);
    EXPECT_EQ(log.covered, (Spans{{noon - day, noon + day}, {later - 2 * hour, later}}))
        << "with so many attempts earlier ones may have dropped out of the list";
    record(noon);
    EXPECT_EQ(log.covered.back().to, later) << "the clock went back";
}

TEST_F(BackupLogTest, ForgetsWhatIsOlderThanFourteenDays)
{
    // Today is one of the fourteen days, so from 20 March they reach back to the start of 7 March.
    const Time keptFrom = *calendar.date({2024, 3, 7, 0, 0, 0});
    // The last two dates are a tenth of a millisecond apart and count as the same backup, so one
    // of them remains.
    disk.backupDates = {keptFrom - 1, keptFrom, noon - hour, noon - hour + 0.0001};
    // Only attempts from the day up to now are taken; a second more on either side drops out.
    disk.attemptDates = {noon - day - 1, noon - day, noon, noon + 1};
    // The first span is too old and goes, the second is cut to begin at keptFrom.
    log.covered = {{keptFrom - 3 * day, keptFrom - 2 * day}, {keptFrom - day, keptFrom + day}};
    log.destinations["gone"].backups = {keptFrom - 1};
    // What decides is when a stall was seen, not the backup in its key: the first goes although
    // its key is recent enough, the second stays although its key is not.
    log.stalls = {{{"A", keptFrom}, keptFrom - 1}, {{"A", keptFrom - 1}, keptFrom}};
    record(noon);
    EXPECT_EQ(log.destinations,
        (std::map<std::string, BackupLog::Destination>{{"A", {{keptFrom, noon - hour}, {noon - day, noon}}}}));
    EXPECT_EQ(log.covered, (std::vector<BackupLog::Span>{{keptFrom, keptFrom + day}, {noon - day, noon}}));
    EXPECT_EQ(log.stalls, (std::vector<BackupLog::Stall>{{{"A", keptFrom - 1}, keptFrom}}));
}

TEST_F(BackupLogTest, RecordsAStallOncePerBackup)
{
    const BackupStall stall{noon - 3 * hour, "Copying", std::nullopt, 3 * hour};
    disk.backupDates = {noon - 5 * hour};
    record(noon, stall);
    EXPECT_TRUE(log.stalls.empty()) << "no backup runs";

    status.running = true;
    status.destinationID = "A";
    record(noon, stall);
    // The same destination and latest backup make the same key, so nothing is added and the time
    // first seen stays at noon.
    record(noon + 300, stall);
    EXPECT_EQ(log.stalls, (std::vector<BackupLog::Stall>{{{"A", noon - 5 * hour}, noon}}));
    // A newer backup changes the key, so the same stall is recorded a second time.
    disk.backupDates.push_back(noon + hour);
    record(noon + 2 * hour, stall);
    EXPECT_EQ(log.stalls.size(), 2u);

    const std::vector<TMDestination> two{disk, {.id = "B"}};
    // B has no backup, so the start of the stall stands in for the date in the key.
    EXPECT_EQ(BackupLog::stallDestination({noon, {}, "B"}, two, status), (BackupLog::StallKey{"B", noon}));
    // With two destinations and neither the stall nor a status naming one, the key goes without an
    // ID.
    EXPECT_EQ(BackupLog::stallDestination({noon}, two, std::nullopt), (BackupLog::StallKey{std::nullopt, noon}));
    EXPECT_EQ(BackupLog::stallDestination({noon, {}, "C"}, {disk}, status), (BackupLog::StallKey{"C", noon + hour}));
}

TEST_F(BackupLogTest, SumsUpEachDay)
{
    const Time today = calendar.startOfDay(noon);
    BackupLog::Destination& entry = log.destinations["A"];
    entry.backups = {today - 4 * day + hour, today - hour, today + hour};
    entry.attempts = {
        today - 5 * day,            // nobody watched until the next one
        today - 5 * day + 2 * hour, // completed
        today - 2 * day + hour,     // followed by another attempt
        today - day + hour,         // completed
        today + 0.5 * hour,         // completed
        today + 2 * hour,           // the last one
    };
    // Watching stopped an hour into the fifth day back, so that day is not known although it was
    // watched in part. The second span covers the last three days up to noon.
    log.covered = {{today - 6 * day, today - 5 * day + hour}, {today - 2 * day, noon}};
    // These lie one second apart on both sides of midnight, so yesterday and today get one each.
    log.stalls = {{{"A", today}, today - 1}, {{"A", today}, today}};

    // A Day lists its start, whether it is known, and the numbers of completed backups, unfinished
    // attempts and stalls.
    EXPECT_EQ(
        days(noon, 7), (std::vector<BackupLog::Day>{{today - 6 * day, true, 0, 0, 0}, {today - 5 * day, false, 0, 0, 0},
                           {today - 4 * day, false, 1, 0, 0}, {today - 3 * day, false, 0, 0, 0},
                           {today - 2 * day, true, 0, 1, 0}, {today - day, true, 1, 0, 1}, {today, true, 1, 1, 1}}));
    // Today's last attempt may be the one that is running, so the 1 from above becomes 0.
    EXPECT_EQ(days(noon, 1, false, true).front().unfinished, 0);
    // A window of six days begins with the fifth day back, where the count above was 0.
    EXPECT_EQ(days(noon, 6, true).front().unfinished, 1) << "where no backup was ever made, every attempt counts";
    EXPECT_EQ(days(noon, 0).size(), 0u);

    std::vector<Kind> kinds;
    for (const BackupLog::Day& one : days(noon, 5))
        kinds.push_back(one.kind());
    // An unwatched day is keptOnly if a backup from it is there, and notKnown if not.
    EXPECT_EQ(kinds, (std::vector{Kind::keptOnly, Kind::notKnown, Kind::watched, Kind::watched, Kind::watched}));
    EXPECT_TRUE(days(noon + 3 * day).back().known) << "a day that is still to come";
}

TEST_F(BackupLogTest, DaysBeginWhereTheirClocksSaySo)
{
    // In Santiago the clocks skip the first hour of 8 September 2024.
    const Calendar chile("America/Santiago");
    // This day starts at 1:00 and has 23 hours. The backup 23.5 hours later therefore falls on 9
    // September and the one 23.5 hours earlier on 7 September, which leaves none for the day
    // between. Counting in steps of 24 hours would put the later one on the wrong day.
    const Time skipping = *chile.date({2024, 9, 8, 1, 0, 0});
    log.destinations["A"].backups = {skipping - 23.5 * hour, skipping + 23.5 * hour};
    std::vector<Time> starts;
    for (const BackupLog::Day& one : log.days(skipping + 30 * hour, 3, chile, false, [](auto&) { return false; })) {
        starts.push_back(one.start);
        EXPECT_EQ(one.completed, one.start == skipping ? 0 : 1);
    }
    EXPECT_EQ(starts, (std::vector{skipping - day, skipping, skipping + 23 * hour}));
}

class BackupLogFileTest : public BackupLogTest {
protected:
    BackupLog::Stored readText(const std::string& text)
    {
        // Text is put in place without BackupLog::write, so the folder has to be made here.
        platform::files::createFolders(folder / "store");
        platform::files::writeQuickly(path, text);
        return BackupLog::read(path);
    }

    const TestFolder folder;
    // Built from folder, which has to be declared before it, as members are initialised in that
    // order.
    const std::string path = BackupLog::fileURL(folder / "store/change-index.sqlite");
};

TEST_F(BackupLogFileTest, KeepsTheLog)
{
    EXPECT_EQ(path, folder / "store/backup-log.json");
    // Nothing has been written yet, and a missing file counts as writable and not as a failure.
    EXPECT_EQ(BackupLog::read(path).access, Access::writable);

    disk.backupDates = {noon - 2 * hour + 0.123456};
    disk.attemptDates = {noon - hour};
    status.running = true;
    record(noon, BackupStall{noon - hour});
    // Names another destination than the stall before, so its key differs and both are kept.
    record(noon, BackupStall{noon - hour, {}, "B"});
    BackupLog::write(path, log);
    const BackupLog::Stored stored = BackupLog::read(path);
    EXPECT_EQ(stored.log, log);
    EXPECT_EQ(stored.log.stalls.size(), 2u);
    EXPECT_EQ(stored.access, Access::writable);
}

TEST_F(BackupLogFileTest, ReadsWhatOtherBuildsWrote)
{
    // Unknown keys such as "later" are skipped and 1.0 is accepted as version 1. Dates are sorted,
    // and nearly equal ones merge: of 100.0001 and 100 one remains, and so does one of the stalls
    // with the keys 1 and 1.0001. A missing destinationID means the same as null.
    const BackupLog::Stored stored = readText(R"({"covered":[{"from":100,"to":200.5}],"destinations":{"A":{
        "attempts":[],"backups":[300,100.0001,100]}},"later":{},"stalls":[{"destinationID":null,"key":1,"seen":2},
        {"key":1.0001,"seen":3}],"version":1.0})");
    BackupLog expected;
    expected.covered = {{{100}, {200.5}}};
    expected.destinations["A"].backups = {{100.0001}, {300}};
    expected.stalls = {{{std::nullopt, {1}}, {2}}};
    EXPECT_EQ(stored.log, expected);
}

TEST_F(BackupLogFileTest, ReplacesADamagedFileButNoNewerOne)
{
    record(noon);
    BackupLog::write(path, log);
    const std::string whole = platform::files::read(path);

    const std::string damaged[] = {"", whole.substr(0, whole.size() / 2), "[]", "{\"version\":1}", "\xff\xfe",
        R"({"covered":{},"destinations":{},"stalls":[],"version":1})",
        R"({"covered":[],"destinations":{"A":{"attempts":["x"],"backups":[]}},"stalls":[],"version":1})",
        R"({"covered":[],"destinations":{},"stalls":[5],"version":1})",
        R"({"covered":[],"destinations":{},"stalls":[],"version":0})",
        R"({"covered":[],"destinations":{},"stalls":[],"version":"2"})"};
    // One wrong part discards the whole log. The access stays writable, so the next write can
    // replace the file.
    for (const std::string& text : damaged) {
        const BackupLog::Stored stored = readText(text);
        EXPECT_EQ(stored.log, BackupLog()) << text;
        EXPECT_EQ(stored.access, Access::writable) << text;
    }
    // A higher version number is told apart from damage, so that a caller can leave the file
    // alone. As a string, "2" counts as damage above.
    EXPECT_EQ(readText(R"({"version":2,"days":[]})").access, Access::newerFormat);
}

TEST_F(BackupLogFileTest, SaysWhenTheFileCannotBeReadForNow)
{
    platform::files::createFolders(path); // stands in for a disk that fails
    // Kept apart from a damaged file, since the log may still be there once the disk answers
    // again.
    EXPECT_EQ(BackupLog::read(path).access, Access::unreadable);
    EXPECT_THROW(BackupLog::write(path, log), platform::SystemError);
}

} // namespace
