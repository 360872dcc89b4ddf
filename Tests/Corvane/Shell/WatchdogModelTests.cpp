/*
 * Takes a WatchdogModel from a reading of Time Machine to the status, notifications and lines that
 * it shows. Some tests read a practice machine on disk; the others replace the model's system
 * functions and set `reading` by hand. A check is started by `start`, by `refresh`, by a timer or
 * by something becoming visible, and its answer comes later, so tests call `finishCheck` or
 * `waitUntil` before they look. The pace of the timers depends on what is visible and on the state
 * found.
 */
#include "Corvane/Shell/WatchdogModel.h"
#include "Examples/PracticeMachine/PracticeMachine.h"
#include "Platform/Foundation/MachineRoot.h"
#include "Platform/Machine/Destinations.h"
#include "Platform/Services/LoginItem.h"
#include "Tests/Corvane/Shell/ShellFixture.h"
#include "Tests/Support/TestFolder.h"

#include <gmock/gmock.h>

#include <atomic>

using namespace corvane;
using namespace platform::durations;
using platform::Time;
using testing::ElementsAre;
using testing::StartsWith;

namespace {

class WatchdogModelTest : public ShellFixture {
protected:
    WatchdogModelTest()
    {
        model.system.now = executor.clock();
        // Titles alone are kept; tests compare them in the order of arrival.
        model.system.notify = [this](const std::string& title, const std::string&) { notified.push_back(title); };
    }

    /// Time Machine answers with `reading` from now on.
    void useFakeTimeMachine()
    {
        // Mirrors the contract of a real reading: a status the model already knows is used as it
        // is, and `readStatusItself` is true only when none was handed in. `checks` counts the
        // readings.
        model.system.readSnapshot = [this](const std::optional<TMStatus>& known) {
            ++checks;
            WatchdogSnapshot snapshot = reading.value();
            snapshot.status = known.value_or(snapshot.status.value_or(TMStatus()));
            snapshot.readStatusItself = !known;
            return snapshot;
        };
        // The cheap question whether access is there, counted apart from full checks. It succeeds
        // as soon as `reading` has destinations.
        model.system.canReadPreferences = [this] { return ++probes, reading.value().destinations.has_value(); };
    }

    // Replaces the whole snapshot, so errors and a status set earlier are gone too.
    void setLastBackup(Time date) { reading.setValue({{.destinations = {{{.id = "A", .backupDates = {date}}}}}}); }

    // An ASSERT here leaves this method only, not the test that called it.
    void finishCheck()
    {
        ASSERT_TRUE(waitUntil([&] { return !model.isRefreshing; }));
    }

    PracticeMachine machine;
    // Locked, and the counters atomic, because readings may be made on another thread while the
    // test changes them.
    Locked<WatchdogSnapshot> reading;
    std::atomic<int> checks = 0;
    std::atomic<int> probes = 0;
    std::vector<std::string> notified;
    // Destroyed first among these members, as its callbacks use those above.
    WatchdogModel model;
};

TEST_F(WatchdogModelTest, TellsTheStateOfARealMachine)
{
    EXPECT_EQ(*model.status, WatchdogStatus::checking());
    machine.addDisk("Studio");
    machine.write("a.txt", "one");
    const PracticeBackup backup = machine.backUp({.at = Time::now() - hour});

    model.start();
    finishCheck();

    EXPECT_EQ(model.status->badge, WatchdogStatus::Badge::protected_);
    EXPECT_EQ(model.report->latestBackup->floorSeconds(), backup.key());
    EXPECT_EQ(model.snapshot->infos.size(), 1u);
    EXPECT_TRUE(model.snapshot->readStatusItself);
    EXPECT_TRUE(model.pendingCount.timeMachineReadable);
    EXPECT_TRUE(notified.empty());
}

TEST_F(WatchdogModelTest, CountsAnotherComputersBackupsOnceTheyAreTakenOver)
{
    machine.makeFolder("../disk");
    const std::string disk = machine.path("../disk");
    // The backup is made for the ID under which the first machine knows the disk.
    machine.backUp({.at = Time::now() - hour, .to = platform::timemachine::addDestination(disk).id});
    // From here on the system root is another machine's, to which the same disk is then added as
    // its own destination.
    const TestVariable otherComputer("CORVANE_SYSTEM_ROOT", machine.path("../other machine"));
    const auto destination = platform::timemachine::addDestination(disk);
    const auto headline = [&] {
        model.apply(WatchdogModel::readSnapshot(TMStatus()), Time::now());
        return model.status->headline;
    };
    // The foreign backup on the disk does not count yet, and this is notified; `inheritBackups`
    // makes the same reading say "Backed up".
    EXPECT_EQ(headline(), "No backup yet");
    EXPECT_THAT(notified, testing::SizeIs(1));
    inheritBackups(destination);
    EXPECT_EQ(headline(), "Backed up");
}

TEST_F(WatchdogModelTest, FailedReadsBecomeErrorsInTheirOrder)
{
    machine.addDisk("Studio");
    platform::files::writeAtomically(platform::machine::path(platform::machine::timeMachinePreferences), "damaged");
    // Both tmutil calls now fail as well as the damaged preferences, which gives three errors in
    // the order of reading.
    machine.replaceProgram(platform::machine::tmutil, "exit 3");

    const WatchdogSnapshot snapshot = WatchdogModel::readSnapshot(std::nullopt);

    EXPECT_THAT(snapshot.errors,
        ElementsAre(StartsWith("Preferences: "), StartsWith("tmutil status"), StartsWith("tmutil destinationinfo")));
    EXPECT_FALSE(snapshot.destinations || snapshot.status || snapshot.readStatusItself);
}

TEST_F(WatchdogModelTest, OnlyTimedChecksReuseARecentStatusAndRequestsDuringACheckAreDropped)
{
    useFakeTimeMachine();
    setLastBackup(executor.now());
    std::atomic<int> recorded = 0;
    // The time is captured when the function is set, so the status ages as the clock moves.
    model.recentStatus = [now = executor.now()] { return BackupActivity::Reading{{.running = true}, now}; };
    model.recordStatus = [&](const TMStatus&, Time) { ++recorded; };

    model.start();
    // Comes during the check of `start` and is dropped, not queued: `checks` stays 1. That first
    // check reads the status itself and so ignores the running backup in `recentStatus`.
    model.refresh();
    finishCheck();
    EXPECT_EQ(checks, 1);
    EXPECT_FALSE(model.status->isBackingUp);

    executor.advance(300);
    finishCheck();
    EXPECT_EQ(checks, 2);
    EXPECT_TRUE(model.status->isBackingUp);
    // The timed check took over a known status, so nothing was recorded for it.
    EXPECT_EQ(recorded, 1);

    WatchdogSnapshot attempted = reading.value();
    // Counted from this moment, the attempt is at 290 s, the known status at 230 s and the next
    // check at 300 s. The status is just 70 s old but precedes the attempt, so the check reads a
    // new one.
    attempted.destinations->front().attemptDates = {executor.now() + 290};
    reading.setValue(attempted);
    model.recentStatus = [now = executor.now()] { return BackupActivity::Reading{{.running = true}, now + 230}; };
    executor.advance(300);
    finishCheck();
    EXPECT_FALSE(model.status->isBackingUp) << "the status is older than the latest attempt";
}

TEST_F(WatchdogModelTest, ALateBackupBringsTheDotAndOneNotificationForEachLevel)
{
    useFakeTimeMachine();
    setLastBackup(executor.now() - 25 * hour);
    model.start();
    finishCheck();
    // The second check finds the same lateness and must not notify again.
    executor.advance(300);
    finishCheck();
    EXPECT_TRUE(model.status->showsMenuBarDot());
    EXPECT_THAT(notified, ElementsAre("Time Machine backup is overdue"));

    // Four days reach the next level, which has a notification of its own.
    setLastBackup(executor.now() - 4 * day);
    model.refresh();
    finishCheck();
    EXPECT_THAT(notified, ElementsAre("Time Machine backup is overdue", "Time Machine has not backed up for days"));
}

TEST_F(WatchdogModelTest, MissingAccessIsAnnouncedOnceAndProbedUntilItIsGranted)
{
    useFakeTimeMachine();
    reading.setValue({{.errors = {"Preferences: cannot open it: Permission denied"}}});
    model.start();
    finishCheck();
    // Still without access: a second check, but no second notification.
    model.refresh();
    finishCheck();
    EXPECT_THAT(notified, ElementsAre(StartsWith("Quillmere needs Full Disk Access")));

    // With the popover closed the probe comes after 30 seconds, with it open after 3.
    executor.advance(30);
    ASSERT_TRUE(waitUntil([&] { return probes == 1; }));
    model.setPopoverVisible(true);
    setLastBackup(executor.now());
    executor.advance(3);
    ASSERT_TRUE(waitUntil([&] { return !model.status->needsFullDiskAccess; }));

    model.setPopoverVisible(false);
    executor.advance(60);
    // Once access is granted the probing ends, so another minute adds none to the two.
    EXPECT_EQ(probes, 2);
}

TEST_F(WatchdogModelTest, ThePendingCountIsReconsideredWhenTimeMachineBecomesReadableOrHasAnotherBackup)
{
    int ticks = 0;
    // The monitor gets no pipeline status, so `ticks` shows how often it was asked to reconsider.
    // `model.start` is not called, which keeps timed checks out of the number.
    model.pendingCount.start({
        .openSource = [](PendingCountMonitor::Count) { return PendingCountMonitor::Source(); },
        .pipelineStatus = [&] { return ++ticks, std::nullopt; },
    });
    const auto checkFinds = [&](Time backup) {
        setLastBackup(backup);
        model.apply(reading.value(), executor.now());
        return ticks;
    };
    EXPECT_EQ(checkFinds(executor.now() - hour), 1);
    // The clock has not moved, so this is the same backup date as before and causes no tick.
    EXPECT_EQ(checkFinds(executor.now() - hour), 1);
    EXPECT_EQ(checkFinds(executor.now()), 2);
}

TEST_F(WatchdogModelTest, ThePopoversLinesAreKeptCurrentOnlyWhileItIsVisible)
{
    std::optional<TrackingStatus::StoreProblem> problem;
    model.storeProblem = [&] { return problem; };
    model.setPopoverVisible(true);
    // While the popover is visible its texts use a time in whole minutes; closed, `textNow` is the
    // plain clock again.
    EXPECT_EQ(std::fmod(model.textNow().seconds, 60), 0);

    problem = {.message = "disk full", .since = executor.now() - hour};
    executor.advance(3);
    ASSERT_TRUE(model.trackingLine->has_value());
    const auto shown = *model.trackingLine;

    model.setPopoverVisible(false);
    // The problem is gone, but a closed popover keeps the line it last had.
    problem.reset();
    executor.advance(120);
    EXPECT_EQ(*model.trackingLine, shown);
    EXPECT_EQ(model.textNow(), executor.now());
}

TEST_F(WatchdogModelTest, AnOpenPopoverFollowsARunningBackup)
{
    useFakeTimeMachine();
    const auto timeMachineReports = [&](const TMStatus& status) {
        WatchdogSnapshot changed = reading.value();
        // Changes the status alone and leaves the destinations with their backup dates.
        changed.status = status;
        reading.setValue(changed);
    };
    setLastBackup(executor.now() - 30 * hour);
    model.start();
    finishCheck();

    // A whole backup has passed since the last check.
    setLastBackup(executor.now());
    // The clock is not moved here: opening the popover is itself enough for a check.
    model.setPopoverVisible(true);
    ASSERT_TRUE(waitUntil([&] { return model.status->badge == WatchdogStatus::Badge::protected_; }));

    timeMachineReports({.running = true, .backupPhase = "Copying", .percent = 0.5});
    executor.advance(3);
    ASSERT_TRUE(waitUntil([&] { return model.status->isBackingUp; }));
    EXPECT_THAT(model.status->subtitle.value_or(""), testing::EndsWith("Copying 50%"));

    timeMachineReports({});
    executor.advance(3);
    EXPECT_TRUE(waitUntil([&] { return !model.status->isBackingUp; }));
}

TEST_F(WatchdogModelTest, AVisibleWindowFollowsTimeMachineUntilTheFirstBackupAndWhileOneIsLate)
{
    useFakeTimeMachine();
    // Destinations that are readable but empty, which differs from having no access.
    reading.setValue({{.destinations = std::vector<TMDestination>()}});
    model.start();
    finishCheck();
    model.setWindowVisible(true);

    // The first backup is found after 3 seconds. At 25 hours it is already late, so the window
    // goes on following.
    setLastBackup(executor.now() - 25 * hour);
    executor.advance(3);
    ASSERT_TRUE(waitUntil([&] { return model.report->latestBackup.has_value(); }));

    setLastBackup(executor.now());
    executor.advance(15);
    ASSERT_TRUE(waitUntil([&] { return model.status->badge == WatchdogStatus::Badge::protected_; }));

    const int readings = checks;
    // With a recent backup the window no longer causes checks: the minute adds none and `refresh`
    // adds the one.
    executor.advance(60);
    model.refresh();
    finishCheck();
    EXPECT_EQ(checks, readings + 1);
}

TEST_F(WatchdogModelTest, TheLoginSwitchShowsWhatTheDesktopReports)
{
    machine.write("bin/Quillmere", "");
    const TestVariable programs("CORVANE_PROGRAMS", machine.path("bin"));
    // A file where the folder belongs makes enabling fail, so the state stays disabled and an
    // error is shown.
    machine.write(".config/autostart", "a file in place of the folder");
    model.setOpenAtLogin(true);
    EXPECT_EQ(*model.loginItemState, LoginItem::State::disabled);
    EXPECT_THAT(model.loginItemError->value_or(""), StartsWith("Could not enable launch at login: "));

    machine.remove(".config/autostart");
    model.setOpenAtLogin(true);
    EXPECT_EQ(*model.loginItemState, LoginItem::State::enabled);
    // A success clears the error of the attempt before.
    EXPECT_EQ(*model.loginItemError, std::nullopt);

    const std::string entry = ".config/autostart/" + platform::loginitem::mainApplication().identifier + ".desktop";
    // An entry that the desktop marks as hidden still exists but does not start the app; it is
    // shown as awaiting approval, and approving enables it again.
    machine.write(entry, machine.read(entry) + "Hidden=true\n");
    model.refreshLoginItemState();
    EXPECT_EQ(*model.loginItemState, LoginItem::State::requiresApproval);
    model.approveLoginItem();
    EXPECT_EQ(*model.loginItemState, LoginItem::State::enabled);

    model.setOpenAtLogin(false);
    EXPECT_EQ(*model.loginItemState, LoginItem::State::disabled);
}

} // namespace
