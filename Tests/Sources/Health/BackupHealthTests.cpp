/*
 * Checks how destinations, the current status and a possible stall become a report, and which
 * reports a gate lets through as announcements. The helpers turn ages in seconds into dates before
 * a fixed now, so an expected sentence can be worked out from the numbers in its case. Smaller
 * tests cover attached disks, the wording of durations and other languages. NotificationGate
 * remembers earlier calls, so in its tests the order of the expectations is part of what they
 * check.
 */
#include "Sources/Health/BackupHealth.h"
#include "Sources/Health/NotificationGate.h"

#include "Sources/Base/UILanguage.h"

#include <gtest/gtest.h>

using namespace corvane;
using namespace corvane::BackupHealth;
using platform::Time;

namespace {

// Fixed, and passed to evaluate, so that no result depends on the real clock.
constexpr Time now{1'700'000'000};
using platform::durations::day;
using platform::durations::hour;
using platform::durations::minute;

std::vector<Time> ago(const std::vector<double>& ages)
{
    // A negative age lies in the future: -5 gives now + 5.
    std::vector<Time> times;
    for (const double age : ages)
        times.push_back(now - age);
    return times;
}

// Both lists hold ages, not dates, and keep the order given, so cases can pass backups or attempts
// unsorted.
TMDestination disk(const std::string& id, const std::optional<std::string>& name, const std::vector<double>& backups,
    const std::vector<double>& attempts = {})
{
    TMDestination destination{.id = id};
    destination.volumeName = name;
    destination.backupDates = ago(backups);
    destination.attemptDates = ago(attempts);
    return destination;
}

// Without an ID the status says that a backup runs, but not where to.
TMStatus running(const std::optional<std::string>& destinationID = std::nullopt)
{
    TMStatus status{.running = true};
    status.destinationID = destinationID;
    return status;
}

TEST(BackupHealth, SaysInOneSentenceHowTheBackupsAre)
{
    const TMStatus idle;
    // It began 3 hours ago, yet the expected sentences say 2 hours: they take the 2.5 hours given
    // last and drop the fraction.
    const BackupStall stall{now - 3 * hour, "Copying", "B", 2.5 * hour};
    // Three attempts that are all later than a backup made 6 hours ago, and therefore count as
    // unfinished.
    const std::vector<double> failures{hour, 2 * hour, 3 * hour};

    struct Case {
        // No value means that the destinations could not be read, which is unknown. An empty list
        // means that none is set up, which is an alert.
        std::optional<std::vector<TMDestination>> destinations;
        // A running backup can soften the verdict: three unfinished attempts and a backup 6 hours
        // old give a warning when idle, but ok while A runs. A backup 3 days old stays an alert
        // either way, and the sentence just adds that one is running.
        std::optional<TMStatus> status;
        Verdict verdict;
        Cause cause;
        // Not the same as a bad verdict: unfinished attempts 6 hours after the last backup give a
        // warning that is not overdue, while a backup 24 hours old gives one that is.
        bool overdue;
        const char* message;
        // Counts only while a backup runs; with an idle status the same stall is passed over and
        // the age decides.
        std::optional<BackupStall> stall = {};
        // Maps a destination's ID to whether its disk is connected. The hint about a disconnected
        // disk appears for A = false, but not for A = true with B = false.
        Attached attached = {};
    };
    // The age of the newest backup leads to a warning at 24 hours and an alert at 3 days. Dates in
    // the future are passed over if there is a past one: -365 days and 20 days give "20 days ago",
    // and -365 days alone gives "just now". Unfinished attempts matter from 6 hours on; a second
    // earlier the verdict is still ok. Where nothing has completed, the time runs from the first
    // attempt, so attempts 2 days and 1 day ago give "2 days ago".
    const Case cases[] = {
        {std::nullopt, idle, Verdict::unknown, Cause::age, false, "Time Machine status could not be read."},
        {std::vector<TMDestination>(), idle, Verdict::alert, Cause::age, true,
            "Time Machine has no backup destination set up."},

        {{{disk("A", "NAS", {14 * minute})}}, idle, Verdict::ok, Cause::age, false,
            "Last backup 14 minutes ago to NAS."},
        {{{disk("A", std::nullopt, {-5})}}, idle, Verdict::ok, Cause::age, false,
            "Last backup just now to the backup disk."},
        {{{disk("A", "NAS", {-365 * day, 20 * day}), disk("B", "Travel", {-2 * day})}}, idle, Verdict::alert,
            Cause::age, true, "Last backup 20 days ago to NAS."},
        {{{disk("A", "NAS", {-365 * day})}}, idle, Verdict::ok, Cause::age, false, "Last backup just now to NAS."},
        {{{disk("A", "Old", {2 * day}), disk("B", "NAS", {2 * hour, hour})}}, running("A"), Verdict::ok, Cause::age,
            false, "Last backup 1 hour ago to NAS."},
        {{{disk("A", "First", {day}), disk("B", "Second", {day})}}, idle, Verdict::warning, Cause::age, true,
            "Last backup 24 hours ago to First."},
        {{{disk("A", "NAS", {3 * day})}}, idle, Verdict::alert, Cause::age, true, "Last backup 3 days ago to NAS."},
        {{{disk("A", "NAS", {3 * day})}}, running(), Verdict::alert, Cause::age, true,
            "Last backup 3 days ago to NAS; a backup is running now."},
        {{{disk("A", "NAS", {30 * hour})}}, idle, Verdict::warning, Cause::age, true,
            "Last backup 30 hours ago to NAS; the backup disk is not connected.", {}, {{"A", false}}},
        {{{disk("A", "NAS", {30 * hour})}}, idle, Verdict::warning, Cause::age, true,
            "Last backup 30 hours ago to NAS.", {}, {{"A", true}, {"B", false}}},

        {{{disk("A", "NAS", {6 * hour - 1}, failures)}}, idle, Verdict::ok, Cause::age, false,
            "Last backup 5 hours ago to NAS."},
        {{{disk("A", "NAS", {6 * hour}, failures)}}, idle, Verdict::warning, Cause::unfinishedAttempts, false,
            "The last 3 backup attempts to NAS didn’t finish. Last backup 6 hours ago."},
        {{{disk("A", "NAS", {-day - 1, 6 * hour}, {-day - 2, hour, 2 * hour})}}, idle, Verdict::ok, Cause::age, false,
            "Last backup 6 hours ago to NAS."},
        {{{disk("A", "NAS", {6 * hour}, failures)}}, running("A"), Verdict::ok, Cause::age, false,
            "Last backup 6 hours ago to NAS."},
        {{{disk("A", "NAS", {day}, failures)}}, idle, Verdict::warning, Cause::age, true,
            "Last backup 24 hours ago to NAS."},

        {{{disk("A", "NAS", {hour}), disk("B", "Travel", {2 * day})}}, running("A"), Verdict::warning, Cause::stalled,
            false, "The backup to Travel has made no progress for 2 hours.", stall},
        {{{disk("A", "NAS", {3 * day})}}, running(), Verdict::alert, Cause::stalled, true,
            "The backup to NAS has made no progress for 2 hours.", stall},
        {{{disk("A", "NAS", {hour}), disk("C", "Travel", {})}}, running(), Verdict::warning, Cause::stalled, false,
            "The backup to the backup disk has made no progress for 2 hours.", stall},
        {{{disk("A", "NAS", {hour})}}, idle, Verdict::ok, Cause::age, false, "Last backup 1 hour ago to NAS.", stall},

        {{{disk("A", "NAS", {}, {2 * hour, hour}), disk("B", "Travel", {})}}, idle, Verdict::alert, Cause::age, true,
            "No backup to NAS has ever completed."},
        {{{disk("A", "NAS", {}), disk("B", "Travel", {}, {day - 1})}}, running("B"), Verdict::ok, Cause::age, false,
            "No backup to Travel has completed yet; the first one is running now."},
        {{{disk("A", "NAS", {}, {2 * day, day})}}, running(), Verdict::warning, Cause::age, true,
            "No backup to NAS has completed since the first attempt 2 days ago; a backup is running now."},
        {{{disk("A", "NAS", {}, {7 * hour, 3 * hour, 2 * hour, hour})}}, running("A"), Verdict::warning,
            Cause::unfinishedAttempts, false,
            "No backup to NAS has completed since the first attempt 7 hours ago; a backup is running now."},
        {{{disk("A", "NAS", {}, {day})}}, running("A"), Verdict::warning, Cause::stalled, true,
            "The backup to NAS has made no progress for 2 hours.", stall},
    };
    for (const Case& one : cases) {
        // The cases have no names, so the expected message tells which one failed.
        SCOPED_TRACE(one.message);
        const Report report = evaluate(one.destinations, one.status, one.attached, now, {}, one.stall);
        EXPECT_EQ(report.message, one.message);
        EXPECT_EQ(report.verdict, one.verdict);
        EXPECT_EQ(report.cause, one.cause);
        EXPECT_EQ(report.overdue, one.overdue);
        // The report carries the stall only where it is the cause, so the idle case that passes
        // one in must come back without it.
        EXPECT_EQ(report.stall.has_value(), one.cause == Cause::stalled);
    }
}

TEST(BackupHealth, ReportsTheFactsBehindTheSentence)
{
    const std::vector<TMDestination> backedUp{
        disk("A", "NAS", {2 * day}), disk("B", "Travel", {7 * hour}, {8 * hour, hour})};
    Report report = evaluate(backedUp, TMStatus(), {}, now);
    EXPECT_EQ(report.latestBackup, now - 7 * hour);
    EXPECT_EQ(report.destinationID, "B");
    // Of B's attempts only the one an hour ago is later than its backup 7 hours ago; the one 8
    // hours ago came before it and does not count.
    EXPECT_EQ(report.unfinishedAttempts, 1);
    // Filled in where no backup has completed, as in the third report below.
    EXPECT_EQ(report.firstAttempt, std::nullopt);

    report = evaluate(backedUp, std::nullopt, {}, now);
    EXPECT_EQ(report.unfinishedAttempts, 0) << "one of them may be running";

    // The attempts are listed newest first, so the first attempt has to be found by date and not
    // by position.
    report = evaluate({{disk("A", "NAS", {}, {hour, 5 * hour})}}, TMStatus(), {}, now);
    EXPECT_EQ(report.latestBackup, std::nullopt);
    EXPECT_EQ(report.destinationID, "A");
    EXPECT_EQ(report.unfinishedAttempts, 2);
    EXPECT_EQ(report.firstAttempt, now - 5 * hour);

    // A report built by hand takes overdue from its verdict; evaluate can set the two apart.
    EXPECT_TRUE(Report{.verdict = Verdict::warning}.overdue);
    EXPECT_FALSE(Report().overdue);
}

TEST(BackupHealth, KnowsWhichDisksAreAttached)
{
    const auto info = [](const char* id, std::optional<std::string> kind, std::optional<std::string> mountPoint) {
        TMDestinationInfo result;
        result.id = id;
        if (kind)
            result.kind = {*kind};
        result.mountPoint = std::move(mountPoint);
        return result;
    };
    const std::vector<TMDestinationInfo> infos{info("away", "Local", {}), info("here", "Local", "/Volumes/A"),
        info("server", "Network", {}), info("mounted server", "Network", "/Volumes/B"), info("other", {}, {})};
    // A local disk without a mount point is away. A network destination without one, or a
    // destination without a kind, is left out, as nothing is known about it.
    Attached attached{{"away", false}, {"here", true}, {"mounted server", true}};
    EXPECT_EQ(attachedDestinations(infos, std::nullopt), attached);

    TMStatus status = running("server");
    EXPECT_EQ(attachedDestinations(infos, status), attached);
    // The mount point in the status is what shows the server as attached; that a backup runs to it
    // changed nothing above.
    status.destinationMountPoint = "/Volumes/C";
    attached["server"] = true;
    EXPECT_EQ(attachedDestinations(infos, status), attached);
}

TEST(BackupHealth, WordsDurationsByTheirLength)
{
    // Units change at 60, 3600 and 172800 seconds and fractions are dropped, so 172799 seconds are
    // still 47 hours and days start with two.
    const std::pair<double, const char*> ages[] = {{-5, "just now"}, {59.9, "just now"}, {60, "1 minute ago"},
        {3599, "59 minutes ago"}, {3600, "1 hour ago"}, {172799, "47 hours ago"}, {172800, "2 days ago"}};
    for (const auto& [seconds, text] : ages)
        EXPECT_EQ(agoText(seconds), text);

    // Without stalledFor the length runs from the stall's start to the time passed in: 7199
    // seconds are 119 minutes, and one second more makes 2 hours.
    BackupStall stall{now - 7199};
    EXPECT_EQ(stallMessage(stall, "NAS", now), "The backup to NAS has made no progress for 119 minutes.");
    EXPECT_EQ(stallMessage(stall, {}, now + 1), "The backup to the backup disk has made no progress for 2 hours.");
    // This moment lies before the start of the stall, which gives 0 minutes and not a negative
    // number.
    EXPECT_EQ(stallMessage(stall, {}, now - day), "The backup to the backup disk has made no progress for 0 minutes.");
    // Once set, this wins over the start, so the sentence says 1 minute although the stall began
    // 7199 seconds ago.
    stall.stalledFor = 60;
    EXPECT_EQ(stallMessage(stall, "NAS", now), "The backup to NAS has made no progress for 1 minute.");
}

TEST(BackupHealth, SpeaksTheUsersLanguage)
{
    const auto text = [](const char* language, const std::vector<double>& backups) {
        // Lives until the lambda returns, so the language holds while evaluate words the message.
        const UILanguage::Override spoken(language);
        // The attempt 2 days and a second ago shows up only in the case without backups, where the
        // time runs from the first attempt.
        return evaluate({{disk("A", "NAS", backups, {2 * day + 1})}}, running(), {}, now).message;
    };
    EXPECT_EQ(text("de", {hour}), "Letztes Backup vor 1 Stunde auf „NAS“.");
    EXPECT_EQ(text("es", {2 * hour}), "Última copia hace 2 horas en “NAS”.");
    EXPECT_EQ(text("de", {}),
        "Seit dem ersten Versuch vor 2 Tagen wurde auf „NAS“ kein Backup abgeschlossen; gerade läuft ein Backup.");
}

TEST(BackupHealth, NamesADestinationInsideASentence)
{
    EXPECT_EQ(disk("A", "NAS", {}).nameInSentence(), "NAS");
    EXPECT_EQ(disk("A", "", {}).nameInSentence(), "the backup disk");
}

TEST(NotificationGate, AnnouncesAProblemOnceAndAgainWhenItGetsWorse)
{
    NotificationGate gate;
    // The latest backup is now unless a call says otherwise, so nullopt stands for no completed
    // backup.
    const auto decide = [&](Verdict verdict, std::optional<Time> latest = now) {
        return gate.decide({.verdict = verdict, .latestBackup = latest});
    };
    EXPECT_FALSE(decide(Verdict::ok));
    EXPECT_TRUE(decide(Verdict::warning));
    EXPECT_FALSE(decide(Verdict::warning));
    EXPECT_FALSE(decide(Verdict::unknown));
    EXPECT_TRUE(decide(Verdict::alert));
    // Going down from alert to warning is no news.
    EXPECT_FALSE(decide(Verdict::warning));
    EXPECT_FALSE(decide(Verdict::ok, std::nullopt)) << "the first backup is only running";
    // The ok before this had no completed backup and did not clear what was announced, so the
    // alert stays silent.
    EXPECT_FALSE(decide(Verdict::alert));
    // This ok comes with a completed backup and clears the memory, which makes the next warning
    // news again.
    EXPECT_FALSE(decide(Verdict::ok));
    EXPECT_TRUE(decide(Verdict::warning));
}

TEST(NotificationGate, AnnouncesAStallOncePerBackup)
{
    NotificationGate gate;
    const auto decide = [&](Verdict verdict, std::optional<Time> latest) {
        return gate.decide(
            {.verdict = verdict, .latestBackup = latest, .cause = Cause::stalled, .stall = BackupStall{now}});
    };
    for (const std::optional<Time> latest : {std::optional<Time>(), std::optional(now)}) {
        // A fresh gate for each round, as announcements from the first would silence the second.
        gate = {};
        EXPECT_TRUE(decide(Verdict::warning, latest));
        EXPECT_FALSE(decide(Verdict::warning, latest));
        EXPECT_TRUE(decide(Verdict::alert, latest));
        EXPECT_FALSE(decide(Verdict::alert, latest));
        // The later latestBackup sets this apart from the repeated warning above, which stayed
        // silent.
        EXPECT_TRUE(decide(Verdict::warning, now + hour)) << "a backup has completed since";
        EXPECT_FALSE(decide(Verdict::alert, now + hour)) << "an alert was announced already";
    }
}

} // namespace
