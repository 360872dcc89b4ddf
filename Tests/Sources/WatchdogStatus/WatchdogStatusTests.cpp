/*
 * Checks the wording, badge and buttons that a WatchdogStatus derives from a Time Machine reading.
 * The fixture builds readings of one or two disks, a test changes the one thing it is about, and
 * status() turns the reading into texts at a fixed time, which the expected strings put at 14:10.
 * Several tests sit right at a limit, with one value on either side, so a changed comparison shows
 * up. Progress, pending changes and documents at risk are checked through their own text
 * functions.
 */
#include "Tests/Sources/WatchdogStatus/StatusTest.h"

#include <functional>

using namespace corvane;
using testing::ElementsAre;
using testing::IsEmpty;
using testing::Pair;
using Badge = WatchdogStatus::Badge;
using ActionKind = WatchdogStatus::Action::Kind;

namespace {

struct WatchdogStatusTest : StatusTest {
    // Ages are seconds before now, and an empty list is a disk without any backup. The schedule is
    // automatic and hourly, so a backup 1800 seconds old, from 13:40, puts the next one at 14:40.
    TimeMachineReading oneDisk(const std::vector<double>& ages) const
    {
        TimeMachineReading reading;
        reading.destinations = {disk("A", "studio NAS", ages)};
        reading.schedule = TMSchedule{true, hour, false};
        return reading;
    }
    // The second disk has neither a name nor a backup, which brings out the fallback texts.
    TimeMachineReading twoDisks() const
    {
        TimeMachineReading reading = oneDisk({1800});
        reading.destinations->push_back(disk("B", std::nullopt, {}));
        return reading;
    }
};

} // namespace

TEST_F(WatchdogStatusTest, SaysWhatTheBackupsAreInForEachSituation)
{
    // One situation and what it must show. The status is a function, so it is worked out inside
    // the loop under the trace of its own case. An empty button means that no action is offered.
    struct Case {
        std::string headline, subtitle;
        Badge badge;
        std::string button;
        std::function<WatchdogStatus()> status;
    };
    // The error is captured by value because the function returned here outlives the parameter.
    const auto failed = [&](std::string error) {
        return [this, error] {
            TimeMachineReading reading;
            reading.errors = {error};
            return status(reading);
        };
    };
    // Each case keeps its own copy of the reading, so a change made for one does not reach the
    // others. The lambda is mutable because the change is applied to that captured copy.
    const auto with = [&](TimeMachineReading reading, auto change, std::optional<BackupStall> stall = {}) {
        return [=, this]() mutable {
            change(reading);
            return status(reading, stall);
        };
    };
    const auto asIs = [](TimeMachineReading&) {};
    const auto running = [](TimeMachineReading& reading) { reading.status = copying(); };
    // All three attempts are newer than the backup of 7 hours ago used with them, which makes
    // three that didn’t finish.
    const auto attempts = [&](TimeMachineReading& reading) {
        reading.destinations->front().attemptDates = {now - 3 * hour, now - 2 * hour, now - hour};
        reading.status = TMStatus{};
    };
    // The stall began three hours before now, hence the 11:10 in the texts.
    const BackupStall stall{now - 3 * hour, "Copying", std::nullopt, 3 * hour};
    // Pairs of neighbouring cases differ in one fact. The missing access is recognised only with
    // the Preferences prefix. A running backup takes the button away from a late one but leaves
    // the headline. With a stall, a backup 5 hours old gives the stall the headline, while one 48
    // hours old keeps its age there and moves the stall to the subtitle. The disk’s name gets a
    // capital only where it starts the text.
    const std::vector<Case> cases{
        {"Quillmere can’t read Time Machine status", "Full Disk Access is needed", Badge::unknown,
            "Open Privacy Settings…", failed("Preferences: Operation not permitted")},
        {"Status unknown", "Time Machine status could not be read", Badge::unknown, "",
            failed("operation not permitted")},
        {"No backup disk set up", "Time Machine is not backing up this Mac", Badge::attention, "Set Up Time Machine…",
            with(oneDisk({}), [](TimeMachineReading& reading) { reading.destinations->clear(); })},
        {"No backup yet", "Nothing has been backed up to studio NAS yet", Badge::attention,
            "Open Time Machine Settings…", with(oneDisk({}), asIs)},
        {"First backup in progress", "Studio NAS · Copying 42%", Badge::inProgress, "", with(oneDisk({}), running)},
        {"First backup stalled", "Copying 42% · no progress since 11:10", Badge::attention,
            "Open Time Machine Settings…", with(oneDisk({}), running, stall)},
        {"Backing up now", "Studio NAS · Copying 42%", Badge::inProgress, "", with(oneDisk({1800}), running)},
        {"Backed up", "Studio NAS · 30 min ago · next around 14:40", Badge::protected_, "",
            with(oneDisk({1800}), asIs)},
        {"No backup for 30 hours", "Studio NAS", Badge::attention, "Open Time Machine Settings…",
            with(oneDisk({30 * hour}), asIs)},
        {"No backup for 30 hours", "Backing up to studio NAS now · Copying 42%", Badge::attention, "",
            with(oneDisk({30 * hour}), running)},
        {"No backup for 2 days", "Copying 42% · no progress since 11:10", Badge::attention,
            "Open Time Machine Settings…", with(oneDisk({48 * hour}), running, stall)},
        {"Backup stalled", "Copying 42% · no progress since 11:10", Badge::attention, "Open Time Machine Settings…",
            with(oneDisk({5 * hour}), running, stall)},
        {"3 backups didn’t finish", "Studio NAS · last backup 7 hours ago", Badge::attention,
            "Open Time Machine Settings…", with(oneDisk({7 * hour}), attempts)},
    };
    for (const Case& test : cases) {
        const WatchdogStatus status = test.status();
        // Names the case in a failure message, since all cases share the same lines below.
        SCOPED_TRACE(test.headline + " / " + test.subtitle);
        EXPECT_EQ(status.headline, test.headline);
        EXPECT_EQ(plain(status.subtitle), test.subtitle);
        EXPECT_EQ(status.badge, test.badge);
        EXPECT_EQ(status.primaryAction ? status.primaryAction->title : "", test.button);
        // The dot in the menu bar has to agree with the verdict in every case, so it needs no
        // column of its own.
        EXPECT_EQ(status.showsMenuBarDot(), BackupHealth::isProblem(status.verdict));
    }
}

TEST_F(WatchdogStatusTest, BackedUpSubtitleLeavesOutWhatOtherLinesSay)
{
    const WatchdogStatus one = status(oneDisk({1800}));
    // The popover shows the next backup separately, so its subtitle stops before that part.
    EXPECT_EQ(one.popoverSubtitle, "Studio NAS · 30 min ago");
    EXPECT_EQ(one.nextBackup, WatchdogStatus::NextBackup{now + 1800});
    EXPECT_THAT(one.destinationLines, IsEmpty());
    EXPECT_EQ(one.spanDestination, std::nullopt);

    // With two disks each one gets its own line, and the subtitle keeps only what holds for both.
    // The disk without a backup is missing from the newest backups but still has a name.
    const WatchdogStatus two = status(twoDisks());
    EXPECT_EQ(plain(two.subtitle), "Next around 14:40");
    EXPECT_EQ(two.popoverSubtitle, std::nullopt);
    EXPECT_THAT(two.destinationLines, ElementsAre(WatchdogStatus::DestinationLine{"Studio NAS", "30 min ago"},
                                          WatchdogStatus::DestinationLine{"The backup disk", "no backup yet"}));
    EXPECT_THAT(two.newestBackups, ElementsAre(Pair("A", now - 1800)));
    EXPECT_THAT(two.destinationNames, ElementsAre(Pair("A", "Studio NAS"), Pair("B", "The backup disk")));
    EXPECT_EQ(two.spanDestination, BackupSpan::Destination{"studio NAS"});

    // Automatic backups that are off are mentioned; a schedule that is not known is passed over
    // instead of being taken for off.
    TimeMachineReading manual = twoDisks();
    manual.schedule->automatic = false;
    EXPECT_EQ(status(manual).subtitle, "Automatic backups off");
    manual.schedule.reset();
    EXPECT_EQ(status(manual).subtitle, std::nullopt);

    TimeMachineReading onBattery = oneDisk({1800});
    // Both facts are needed before the text speaks of power: the schedule asks for it and the Mac
    // is known to be on battery. Once the battery state is unknown, the usual time is given again.
    onBattery.schedule->requiresACPower = onBattery.onBattery = true;
    EXPECT_EQ(status(onBattery).subtitle, "Studio NAS · 30 min ago · next when on power");
    onBattery.onBattery = std::nullopt;
    EXPECT_EQ(status(onBattery).nextBackup, WatchdogStatus::NextBackup{now + 1800});
}

TEST_F(WatchdogStatusTest, BackupDatedInTheFutureIsNamedOnlyBeyondAMinute)
{
    // A negative age is a backup dated ahead of now. 61 seconds ahead its date is shown and no
    // next backup is derived from it; 60 seconds still pass as just now.
    EXPECT_EQ(plain(status(oneDisk({-61})).subtitle), "Studio NAS · last backup dated today 14:11");
    EXPECT_EQ(status(oneDisk({-61})).nextBackup, std::nullopt);
    EXPECT_EQ(plain(status(oneDisk({-60})).popoverSubtitle), "Studio NAS · just now");
}

TEST_F(WatchdogStatusTest, AdvisesToConnectWhatIsNotAttached)
{
    TimeMachineReading reading = oneDisk({30 * hour});
    // Without a mount point the disk counts as not attached. A local one can only be plugged in by
    // hand, so there is advice but no button.
    reading.infos = {{"A", "studio NAS", TMDestinationInfo::Kind{"Local"}, {}, {}, false}};
    EXPECT_EQ(status(reading).subtitle, "Connect studio NAS to back up");
    EXPECT_EQ(status(reading).primaryAction, std::nullopt);
    // Connecting the disk would not start a backup while automatic ones are off, so the advice
    // turns to the settings.
    reading.schedule->automatic = false;
    EXPECT_EQ(status(reading).subtitle, "Automatic backups are off");
    EXPECT_EQ(status(reading).primaryAction->action.kind, ActionKind::openTimeMachineSettings);

    reading.schedule->automatic = true;
    reading.infos[0].kind = TMDestinationInfo::Kind{"Network"};
    struct Case {
        std::string url;
        bool connects;
    };
    // Only smb, afp and nfs addresses with a scheme, in upper or lower case, are offered for
    // connecting. A file or web address, one without a scheme or one with a line break falls back
    // to the settings. The first element names its type so that the list’s type can be deduced.
    for (const Case& test :
        {Case{"smb://nas/Backups", true}, {"AFP://nas/Backups", true}, {"nfs://nas/b", true},
            {"file:///etc/passwd", false}, {"https://nas", false}, {"nas/Backups", false}, {"smb://nas/a\nb", false}}) {
        reading.infos[0].url = test.url;
        const WatchdogStatus shown = status(reading);
        EXPECT_EQ(shown.subtitle, "Studio NAS");
        EXPECT_EQ(shown.primaryAction->title, test.connects ? "Connect to studio NAS" : "Open Time Machine Settings…");
        EXPECT_EQ(shown.primaryAction->action.url() == test.url, test.connects) << test.url;
    }
    // The address would do for connecting, but a mounted disk needs no connecting, so the settings
    // are offered.
    reading.infos[0].url = "smb://nas/Backups";
    reading.infos[0].mountPoint = "/Volumes/.timemachine/nas";
    EXPECT_EQ(status(reading).primaryAction->action.kind, ActionKind::openTimeMachineSettings);
}

TEST_F(WatchdogStatusTest, ErrorDetailsLeaveOutWhatTheMissingAccessExplains)
{
    TimeMachineReading reading;
    // The first error is left out of the details because the request for Full Disk Access already
    // covers it, whatever its case. The others are trimmed, and blank ones are dropped.
    reading.errors = {"Preferences: OPERATION not permitted", "  tmutil took too long\n", "", "EPERM elsewhere"};
    const WatchdogStatus denied = status(reading);
    EXPECT_TRUE(denied.needsFullDiskAccess);
    EXPECT_THAT(denied.errorDetails, ElementsAre("tmutil took too long", "EPERM elsewhere"));
    EXPECT_EQ(denied.menuBarAccessibilityLabel, "Quillmere, status unknown");

    // Once the disks could be read, an error along the way is not shown.
    TimeMachineReading readable = oneDisk({1800});
    readable.errors = {"tmutil took too long"};
    EXPECT_THAT(status(readable).errorDetails, IsEmpty());
}

TEST_F(WatchdogStatusTest, ScreenReadersHearPlainSentences)
{
    const WatchdogStatus late = status(oneDisk({30 * hour}));
    // For speech, the dots between parts become commas and the no-break space an ordinary one. A
    // problem is announced with a warning in front.
    EXPECT_EQ(late.headerAccessibilityLabel("yesterday\u00A008:10 · 3 attempts didn’t finish"),
        "Warning: No backup for 30 hours, yesterday 08:10, 3 attempts didn’t finish");
    const WatchdogStatus fine = status(oneDisk({1800}));
    // The two labels differ as the two subtitles do: only the window’s tells of the next backup.
    EXPECT_EQ(fine.windowHeaderLabel(), "Backed up, Studio NAS, 30 min ago, next around 14:40");
    EXPECT_EQ(fine.popoverHeaderLabel(), "Backed up, Studio NAS, 30 min ago");
    // An empty detail adds no trailing comma, and a check that has not finished is not a problem
    // yet.
    EXPECT_EQ(WatchdogStatus::checking().headerAccessibilityLabel({}), "Checking Time Machine…");
    EXPECT_FALSE(WatchdogStatus::checking().showsMenuBarDot());
}

TEST_F(WatchdogStatusTest, ProgressIsToldWherePercentMeansSomething)
{
    struct Case {
        std::optional<std::string> phase;
        std::optional<double> percent, fraction;
        std::string text;
    };
    // Where the copying phase has a share of the progress bar, its percentage is fitted into the
    // end of the bar: 0.1 + 0.5 × 0.9 gives 55%. Another phase with a share shows no number.
    // Values outside 0 to 1 are dropped, though 1 itself counts. The longer mounting phase must
    // not be taken for the shorter one whose name it begins with.
    for (const Case& test : std::vector<Case>{
             {"Copying", 0.421, {}, "Copying 42%"},
             {"Copying", 0.5, 0.9, "Copying 55%"},
             {"Copying", 1.0, {}, "Copying 100%"},
             {"Copying", 1.2, {}, "Copying"},
             {"Copying", -0.1, {}, "Copying"},
             {"FindingChanges", 0.3, 0.8, "Finding changes"},
             {"FindingChanges", 0.3, {}, "Finding changes 30%"},
             {"MountingBackupVol", {}, {}, "Preparing"},
             {"MountingBackupVolForHealthCheck", {}, {}, "Checking backup"},
             {"HealthCheckFsck", {}, {}, "Checking backup"},
             {"LazyThinning", {}, {}, "Finishing"},
             {"Something", 0.3, {}, "In progress 30%"},
             {{}, {}, {}, "In progress"},
         }) {
        TMStatus status;
        status.backupPhase = test.phase;
        status.percent = test.percent;
        status.fractionOfProgressBar = test.fraction;
        EXPECT_EQ(WatchdogStatus::progressText(status), test.text);
    }
}

TEST_F(WatchdogStatusTest, RunningBackupOfSeveralDisksNamesItsOwn)
{
    TimeMachineReading reading = twoDisks();
    reading.status = copying("A");
    EXPECT_EQ(status(reading).subtitle, "Studio NAS · Copying 42%");
    // An ID that matches none of the disks leaves the name out rather than naming the wrong disk.
    reading.status = copying("elsewhere");
    EXPECT_EQ(status(reading).subtitle, "Copying 42%");
}

TEST_F(WatchdogStatusTest, PendingLineNeedsAFreshCountFromTheLatestBackup)
{
    const platform::Time latest = now - 1800;
    const WatchdogStatus fine = status(oneDisk({1800}));
    // Builds the line from a count that starts `older` seconds before the latest backup and was
    // confirmed `confirmedAgo` seconds before now. A missing line comes out as a dash.
    const auto line = [&](std::int64_t documents, std::int64_t projects, double confirmedAgo = 0, double older = 0,
                          bool incomplete = false) {
        const PendingSummary summary{latest - older, {documents, projects, incomplete}};
        return plain(fine.pendingLine(summary, latest, now - confirmedAgo, now, calendar, locale));
    };
    EXPECT_EQ(line(2, 0), "2 documents changed since 13:40");
    EXPECT_EQ(line(0, 1), "1 project changed since 13:40");
    EXPECT_EQ(line(1, 3, 0, 0, true), "At least 1 document and 3 projects changed since 13:40");
    EXPECT_EQ(line(0, 0), "-");
    // Both limits at once: a confirmation 1800 seconds old and a start 60 seconds before the
    // backup still pass. One second more on either of them drops the line.
    EXPECT_EQ(line(2, 0, 1800, 60), "2 documents changed since 13:39");
    EXPECT_EQ(line(2, 0, 1801), "-");
    EXPECT_EQ(line(2, 0, 0, 61), "-");

    // While a backup runs, or when nothing is known of the backups, there is no line even for a
    // fresh count.
    TimeMachineReading running = oneDisk({1800});
    running.status = copying();
    const PendingSummary summary{latest, {2, 0}};
    EXPECT_EQ(status(running).pendingLine(summary, latest, now, now, calendar, locale), std::nullopt);
    EXPECT_EQ(status({}).pendingLine(summary, latest, now, now, calendar, locale), std::nullopt);

    // A count of documents at risk holds for less than a day: one second short of it is shown, a
    // full day is not. Zero documents give no text.
    EXPECT_EQ(WatchdogStatus::atRiskText(1, now - day + 1, now), "Last copy of 1 document at risk");
    EXPECT_EQ(WatchdogStatus::atRiskText(1, now - day, now), std::nullopt);
    EXPECT_EQ(WatchdogStatus::atRiskText(0, now, now), std::nullopt);
}
