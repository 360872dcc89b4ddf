/*
 * Follows a scan that the user starts for a network destination through connecting, scanning and
 * ejecting, and ends or disturbs it at each stage. The fixture also plays the part that attaches
 * the disk image and the part that ejects it. Both work on the set of devices: attaching fills it,
 * ejecting empties it, and while it is empty no backup can be opened. Connecting is only queued
 * until finishConnecting() runs it, so a test can act while a connect is under way. The last test
 * uses the real scanner with its thread instead of single steps.
 */
#include "Sources/Backups/Disks/DiskImageEject.h"
#include "Sources/Scanner/BackupScanner.h"
#include "Tests/Sources/Scanner/ScannerTest.h"

using namespace corvane;
using testing::ElementsAre;
using testing::IsEmpty;
using State = ManualScanStatus::State;
using Failure = ManualScanStatus::Failure;

namespace {

/// A network destination that Time Machine can attach: its disk image is "disk5", the volume in it "disk5s1".
class UserScanTest : public ScannerTest, public ScanDestinationAttaching, public DiskImageEjecting {
protected:
    UserScanTest()
    {
        services.attacher = std::shared_ptr<ScanDestinationAttaching>(std::shared_ptr<void>(), this);
        services.ejector = std::shared_ptr<DiskImageEjecting>(std::shared_ptr<void>(), this);
        // The action is kept instead of run; otherwise connecting would be over before start()
        // returns, and nothing could be tested in between.
        services.spawn = [this](platform::Action action) { connecting.push_back(std::move(action)); };
        // Sleeping only moves the clock forward, so waits cost no real time and can be measured by
        // it.
        services.sleepFor = [this](double seconds) { now = now + seconds; };
        services.networkAvailable = [this] { return hasNetwork; };
        mountsBackups = false;
        list.isNetwork = true;
        onOpen = [this](const ScanBackupRef&) {
            if (devices.empty())
                throw ScanMountError(ScanMountError::Kind::notAttached);
        };
        index();
        backUpThrice();
    }

    UserScans& scans() { return loop().userScans(); }
    std::optional<State> state() { return status().manual.state; }
    /// What runs on threads of its own.
    void finishConnecting()
    {
        // The queue is emptied before the actions run. One that queues another connect then
        // doesn't change the vector being walked, and the new one waits for the next call.
        for (const platform::Action& action : std::exchange(connecting, {}))
            action();
    }
    void beginScan()
    {
        // The scanner has to look around once before a scan can be started. As nothing is attached
        // yet, it ends up waiting for the disk.
        EXPECT_EQ(work(), configuration.diskRecheck);
        EXPECT_TRUE(status().offersNetworkScan());
        EXPECT_TRUE(scans().start());
        EXPECT_EQ(state(), State::connecting);
    }

    // ScanDestinationAttaching
    std::set<std::string> presentDiskNodes() override { return devices; }
    std::vector<std::string> attach(double) override
    {
        // Thrown before the devices are filled, so a failed attach leaves nothing behind.
        if (!attachError.empty())
            throw std::runtime_error(attachError);
        devices = {"/dev/disk5", "/dev/disk5s1"};
        return {"/dev/disk5s1"};
    }
    // DiskImageEjecting
    std::optional<AttachedImage> image(const std::string& device) override
    {
        return AttachedImage{"/net/me.sparsebundle", "/dev/disk5", device, 1};
    }
    void eject(const AttachedImage& image, const std::set<AttachedImage>& ejectable) override
    {
        EXPECT_EQ(ejectable.count(image), 1u);
        ++ejects;
        // Each failure uses up one of the count, and below zero nothing fails any more. The
        // attempt has been counted by then, and the devices stay as they are.
        if (ejectFailures-- > 0)
            throw DiskImageEject::Failure::failed("diskutil eject", 1, "busy");
        devices.clear();
    }

    std::vector<platform::Action> connecting;
    std::string attachError;
    bool hasNetwork = true;
    int ejects = 0;
    int ejectFailures = 0;
};

TEST_F(UserScanTest, ConnectsScansAndEjects)
{
    beginScan();
    EXPECT_FALSE(scans().start()) << "there is one at a time";
    finishConnecting();
    EXPECT_EQ(state(), State::connected);
    EXPECT_TRUE(hasLogged("(/dev/disk5s1, attached by this session: /dev/disk5 /net/me.sparsebundle)"));

    EXPECT_EQ(work(), configuration.idleRecheck);
    EXPECT_EQ(state(), std::nullopt);
    // Three backups make two pairs, and each leaves one scan time.
    EXPECT_EQ(status().manual.scanSeconds.size(), 2u);
    EXPECT_THAT(changes(11), ElementsAre("added /home/new"));
    EXPECT_TRUE(hasLogged("the scan the user started ended (all scanned)"));
    work();
    EXPECT_EQ(ejects, 1);
    EXPECT_THAT(devices, IsEmpty());
}

TEST_F(UserScanTest, IsOfferedOnlyWhereItHelps)
{
    EXPECT_FALSE(scans().start()) << "it isn't known what there is to do";
    isOnMains = false;
    // This brings the status up to date without a step, which is enough for start() to accept.
    loop().refreshBeforeStart();
    EXPECT_EQ(status().phase(), Phase::pausedOnBattery);
    loop().context().isIndexReady = [] { return false; };
    // Being on battery doesn't prevent the start, it only delays it. The session waits for the
    // index first, then for power, and connects only when both are there.
    EXPECT_TRUE(scans().start());
    EXPECT_EQ(state(), State::waitingForIndex);
    loop().context().isIndexReady = [] { return true; };
    work();
    EXPECT_EQ(state(), State::waitingForPower);
    isOnMains = true;
    work();
    EXPECT_EQ(state(), State::connecting);
    scans().end({"stopped by the user"}, std::nullopt, true);
    EXPECT_EQ(state(), std::nullopt);

    list.isNetwork = false;
    work();
    EXPECT_FALSE(scans().start());
}

TEST_F(UserScanTest, SaysWhyItCouldNotConnect)
{
    beginScan();
    attachError = "no such server";
    finishConnecting();
    EXPECT_EQ(status().manual.failure, (Failure{Failure::Kind::couldNotConnect, "no such server"}));
    EXPECT_TRUE(status().offersRetry());
    // Until now the failure stays and offers a retry. A backup that runs shows that the
    // destination can be reached, so the failure is dropped.
    backsUp = true;
    work();
    EXPECT_EQ(status().manual.failure, std::nullopt) << "Time Machine could";
}

TEST_F(UserScanTest, ConnectsAgainAFewTimes)
{
    beginScan();
    // The first connect and three more. The disk goes each time before a backup is scanned, so
    // after the fourth loss no further connect is queued and the session fails.
    for (int time = 0; time < 4; ++time) {
        finishConnecting();
        ASSERT_EQ(state(), State::connected);
        devices.clear(); // the connection is lost
        EXPECT_EQ(work(), configuration.diskRecheck);
    }
    EXPECT_THAT(connecting, IsEmpty());
    EXPECT_EQ(status().manual.failure,
        (Failure{Failure::Kind::connectionLost, "connected again 3 times without a backup scanned"}));
}

TEST_F(UserScanTest, WaitsForTheNetworkAfterAWake)
{
    beginScan();
    finishConnecting();
    devices.clear();
    hasNetwork = false;
    // Without a network, connecting waits until 120 seconds after the wake. With 30 of them gone,
    // 90 are left, and they pass through sleepFor.
    loop().context().state.update([&](auto& fields) { fields.wokeAt = platform::Time{now}; });
    now = now + 30;
    work();
    const double before = now;
    finishConnecting();
    EXPECT_EQ(now - before, 90);
    EXPECT_EQ(state(), State::connected) << "it tries all the same";

    devices.clear();
    // Set back so that the wait after the wake applies again; otherwise the 120 seconds would be
    // over, and the end could not fall into the wait.
    now = before;
    work();
    scans().end({"stopped by the user"}, std::nullopt, true);
    finishConnecting();
    EXPECT_THAT(devices, IsEmpty());
    EXPECT_TRUE(hasLogged("ended while waiting for the network; not connecting"));
}

TEST_F(UserScanTest, CleansUpBehindAConnectThatCameTooLate)
{
    beginScan();
    // The session ends while its connect is still queued. The connect then runs to its end and
    // attaches the image, for which no session is left.
    scans().end({"stopped by the user"}, std::nullopt, true);
    finishConnecting();
    EXPECT_TRUE(hasLogged("a connect finished after its session ended; ignored (what it attached is ejected"));
    backsUp = true;
    isOnMains = false;
    loop().step();
    EXPECT_EQ(ejects, 0) << "Time Machine uses it now, and will see to it";
    EXPECT_TRUE(hasLogged("stays attached: a backup runs"));
}

TEST_F(UserScanTest, EjectsWhatItAttachedBeforeItConnectedAgain)
{
    beginScan();
    finishConnecting();
    // The first open fails although the devices are there, so the session connects again and finds
    // them present. The image still has to be ejected at the end, since an earlier connect of the
    // same session attached it.
    int failures = 1;
    onOpen = [&](const ScanBackupRef&) { // the disk is there, but can't be opened from for a moment
        if (failures-- > 0)
            throw ScanMountError(ScanMountError::Kind::notAttached);
    };
    work();
    finishConnecting();
    EXPECT_TRUE(hasLogged("not attached by this connect"));
    EXPECT_EQ(work(), configuration.idleRecheck);
    ejectFailures = 1;
    work();
    EXPECT_TRUE(hasLogged("tried once more in 5 min"));
    // The second try is due 300 seconds after the first: at 299 the count is still 1, one second
    // later it is 2.
    now = now + 299;
    work();
    EXPECT_EQ(ejects, 1);
    now = now + 1;
    work();
    EXPECT_EQ(ejects, 2);
    EXPECT_TRUE(hasLogged("(the second try)"));
}

TEST_F(UserScanTest, LetsGoOfTheBackupWhenTheUserStopsIt)
{
    beginScan();
    finishConnecting();
    // The stop comes from inside the listing of a folder, so the scanner is in the middle of
    // reading. It must close both backups of the pair before the image can go, and the status says
    // "stopping" until then.
    backups.at("b12")->onList = [&](const std::string&) {
        scans().end({"stopped by the user"}, std::nullopt, true);
        EXPECT_TRUE(status().userScanStopping());
    };
    EXPECT_EQ(work(), configuration.diskRecheck);
    EXPECT_TRUE(hasLogged("(stopped by the user); the scanner lets go of the backup it reads first"));
    EXPECT_EQ(countLogged("the scanner has let go after Stop"), 1);
    EXPECT_FALSE(status().manual.stopping);
    EXPECT_EQ(released, 2);
    EXPECT_EQ(ejects, 1);
}

TEST_F(UserScanTest, AStopWhileASelfCheckMountsEndsTheCheck)
{
    // A complete set made from the journal is what the scanner checks by a scan of its own, so
    // this one leads it into the checking phase.
    ChangeSetRecord set;
    set.scope = scope;
    set.olderKey = 11 * day;
    set.newerKey = 12 * day;
    set.method = Method::journal;
    set.status = Status::complete;
    beginScan();
    finishConnecting();
    index().replaceSet(set, {}); // only now: a check that has been tried in vain is not due again for an hour
    bool hasStopped = false;
    onOpen = [&](const ScanBackupRef&) {
        // The stop falls into the opening itself, after the check began and before anything is
        // read. The exchange keeps a second open from ending the session again.
        if (status().phase() == Phase::checking && !std::exchange(hasStopped, true))
            scans().end({"stopped by the user"}, std::nullopt, true);
    };
    backups.at("b12")->onList = [](const std::string& path) { ADD_FAILURE() << path << " is read after Stop"; };
    work();
    EXPECT_TRUE(hasStopped);
    // A check that was cut short leaves no outcome, so it can't count as good or as failed later.
    EXPECT_TRUE(services.store->checks().empty());
}

// MARK: With its thread

TEST_F(UserScanTest, ThreadScansAtOnceForTheUserAndEndsWhenAsked)
{
    // These stand above the scanner so that they outlive it, since its onStop callback writes to
    // them, possibly on another thread; hence the lock.
    std::mutex endLock;
    bool hasEnded = false;
    services.onStop = [&] {
        const std::lock_guard guard(endLock);
        hasEnded = true;
    };
    // Here a connect runs at once on the thread that asks for it, so nothing has to call
    // finishConnecting().
    services.spawn = [](const platform::Action& action) { action(); };
    BackupScanner scanner(configuration, services);
    const auto waitFor = [&](const std::function<bool(const BackupScannerStatus&)>& test) {
        // This is real time, unlike the fixture's clock. The condition is tested once more after
        // the loop, so the result holds for the last look and not for the deadline.
        const platform::Deadline deadline = platform::Deadline::after(30);
        while (!test(scanner.status()) && !deadline.hasPassed())
            std::this_thread::sleep_for(std::chrono::milliseconds(5));
        return test(scanner.status());
    };
    scanner.start();
    ASSERT_TRUE(waitFor([](const auto& status) { return status.offersNetworkScan(); }));
    EXPECT_TRUE(scanner.scanOlderBackupsNow());
    // Progress must be there as well, since before the first plan there is no progress that could
    // tell whether work is left.
    ASSERT_TRUE(waitFor([](const auto& status) { return status.progress && !status.hasWorkLeft(); }));
    scanner.stop(30);
    EXPECT_EQ(scanner.status().phase(), Phase::stopped);
    const std::lock_guard guard(endLock);
    EXPECT_TRUE(hasEnded);
}

} // namespace
