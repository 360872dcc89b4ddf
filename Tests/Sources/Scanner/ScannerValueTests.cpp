/*
 * Checks the rules by which the scanner decides, without running it: which backups are listed,
 * which pairs are missing or due for a check, why no disk was found, and what the status offers.
 * The time is passed in as a plain number wherever a rule depends on it, so the limits can be
 * tested to the second. Many tests are tables whose rows differ in one respect and sit on both
 * sides of a limit. Only the backup list needs a file, and only the build's name depends on the
 * running program.
 */
#include "Platform/Foundation/PropertyList.h"
#include "Platform/Foundation/Text.h"
#include "Sources/Backups/TimeMachine/TMUtil.h"
#include "Sources/Index/Store/ChangeIndexStore.h"
#include "Sources/Scanner/BackupScannerConfiguration.h"
#include "Sources/Scanner/BackupScannerStatus.h"
#include "Sources/Scanner/Pairs/BackupScanPlan.h"
#include "Sources/Scanner/Pairs/PairCheckFailures.h"
#include "Sources/Scanner/ScanBackupList.h"
#include "Tests/Support/TestFolder.h"

#include <gmock/gmock.h>

using namespace corvane;
using testing::ElementsAre;
using testing::IsEmpty;
using Phase = BackupScannerStatus::Phase;
using Status = ChangeSetRecord::Status;
using Method = ChangeSetRecord::Method;

namespace {

constexpr std::int64_t day = 86'400;

// The scope stays unset, since the plan takes it from the key under which a record is filed. A
// builtAt of 0 lies far before the plan table's clock, so a failure counts as long past unless a
// case says otherwise.
ChangeSetRecord record(std::int64_t older, std::int64_t newer, Status status, Method method = Method::journal,
    const std::string& note = "", double builtAt = 0)
{
    ChangeSetRecord made;
    made.olderKey = older;
    made.newerKey = newer;
    made.status = status;
    made.method = method;
    made.note = note;
    made.builtAt = {builtAt};
    return made;
}

// MARK: The list

/// Its scans are then not given up.
TEST(ScanBackupList, KeepsOfAnotherComputersBackupsThoseThatTheIndexKnew)
{
    using namespace platform;
    const TestFolder folder;
    // The fraction in 300.5 matters: the index knows this backup by the whole second 300, and the
    // two must still be matched.
    const PropertyDictionary disk{{"DestinationID", "A"}, {"BelongsToOtherComputer", true},
        {"SnapshotDates", PropertyArray{Time{100}, Time{200}, Time{300.5}, Time{400}}}};
    files::writeAtomically(
        folder / "preferences", PropertyList(PropertyDictionary{{"Destinations", PropertyArray{disk}}}).binary());
    const std::unique_ptr<ChangeIndexStore> index = ChangeIndexStore::inMemory();
    // With an empty index nothing ties the disk to this computer, so it isn't taken as the
    // destination at all.
    EXPECT_EQ(ScanBackupList::read(folder / "preferences", index.get(), {1000}).destinationID, std::nullopt);

    // The set ends at 300, and this is as far as the list then reaches. The backup at 100 stays
    // although no set names it, and the one at 400 goes.
    index->replaceSet(record(200, 300, Status::complete), {});
    const ScanBackupList list = ScanBackupList::read(folder / "preferences", index.get(), {1000});
    EXPECT_EQ(list.destinationID, "A");
    EXPECT_THAT(list.dates, ElementsAre(Time{100}, Time{200}, Time{300.5})) << "the last one is the other computer's";
}

// MARK: The plan

TEST(BackfillPlan, KnowsWhichSetsAreMissing)
{
    // The limits in numbers: the horizon is day 97, "old" lies 10 seconds before it, and "recent"
    // is 86399 seconds old, one second short of a day.
    const std::int64_t now = 100 * day;
    const std::int64_t horizon = now - 3 * day;
    const std::int64_t old = horizon - 10;
    const std::int64_t recent = now - day + 1;
    const std::string unknown = "FSEvents boundary unknown (not mounted, no samples)";
    struct Case {
        const char* what;
        std::int64_t newer;
        std::optional<ChangeSetRecord> set;
        bool isMissing;
    };
    // Without a set of its own, a pair is missing only before the horizon; exactly at the horizon
    // it still has time. A set that asks for help makes even a recent pair missing. A failed scan
    // rests for a day: built 86399 seconds ago it isn't missing, at 86400 it is. The unknown
    // boundary turns at the same age, counted from the newer backup, and its note is recognised
    // with more text behind it. A set from 1 to old + 5 covers the pair from 1 to old.
    const Case cases[] = {
        {"no set", old, {}, true},
        {"no set yet", horizon, {}, false},
        {"complete", old, record(1, old, Status::complete), false},
        {"of another pair", old, record(2, old, Status::pending), true},
        {"of another pair, recent", recent, record(2, recent, Status::needsFallback), false},
        {"needs fallback", recent, record(1, recent, Status::needsFallback), true},
        {"failed", recent, record(1, recent, Status::failed), true},
        {"scan failed", old, record(1, old, Status::failed, Method::scan, "", double(now - day + 1)), false},
        {"scan failed a day ago", old, record(1, old, Status::failed, Method::scan, "", double(now - day)), true},
        {"indexer's", old, record(1, old, Status::pending, Method::journal, "waiting"), false},
        {"given up", recent, record(1, recent, Status::pending, Method::journal, "x; given up: boundary still unknown"),
            true},
        {"half saved", recent, record(1, recent, Status::pending, Method::scan, "backup scan being saved"), true},
        {"boundary unknown, too young", recent, record(1, recent, Status::pending, Method::journal, unknown), false},
        {"boundary unknown", recent - 1, record(1, recent - 1, Status::pending, Method::journal, unknown + ": x"),
            true},
        {"inside of a merged set", old, record(1, old + 5, Status::complete), false},
    };
    for (const Case& example : cases) {
        // The scope is entered even when it has no set, since this map is the only place from
        // which the plan learns the scopes.
        BackfillPlan::RecordsByScope records{{"/home", {}}};
        if (example.set)
            records["/home"].push_back(*example.set);
        // The newer key comes twice and out of order, yet there must be one pair at most, from 1
        // to the newer key.
        const auto pairs =
            BackfillPlan::pairs({example.newer, 1, example.newer}, records, horizon, {static_cast<double>(now)});
        EXPECT_EQ(pairs.size(), example.isMissing ? 1u : 0u) << example.what;
    }
}

TEST(BackfillPlan, TakesTheNewestPairThatIsNotHeldBack)
{
    // Three pairs arise from the keys, and all lie before the horizon of 100. Scope /a has 2 to 3
    // already, so only /b lacks it. In /b the scan of 3 to 4 failed at 0 and the clock says 10,
    // less than a day later, so only /a is left there. Neither has 1 to 2.
    const BackfillPlan::RecordsByScope records{
        {"/a", {record(2, 3, Status::complete, Method::scan)}}, {"/b", {record(3, 4, Status::failed, Method::scan)}}};
    const std::vector<std::int64_t> keys = {4, 2, 3, 1};
    const auto pairs = BackfillPlan::pairs(keys, records, 100, {10});
    using Pair = BackfillPlan::Pair;
    EXPECT_THAT(pairs, ElementsAre(Pair{3, 4, {"/a"}}, Pair{2, 3, {"/b"}}, Pair{1, 2, {"/a", "/b"}}));
    // Pairs run from the newest to the oldest, so with 3 to 4 held back the next in line is 2 to
    // 3.
    EXPECT_EQ(BackfillPlan::next(pairs, {{3, 4}}).pair, pairs[1]);
    // When every pair is held back, the step reports them all, which is different from the idle
    // step that an empty plan gives.
    EXPECT_THAT(BackfillPlan::next(pairs, {{3, 4}, {2, 3}, {1, 2}}).heldBack, testing::SizeIs(3));
    EXPECT_EQ(BackfillPlan::next({}, {}).kind, BackfillPlan::Step::Kind::idle);
    EXPECT_EQ(BackfillPlan::progress(pairs, keys, records), (BackfillPlan::Progress{0, 3}));
    // Of the three pairs only 2 to 3 and 3 to 4 have a set, the first a complete one and the
    // second a failed one, which gives 1 of 2. The pair 1 to 2 has no set and isn't passed as
    // missing, so it doesn't count.
    EXPECT_EQ(BackfillPlan::progress({}, keys, records), (BackfillPlan::Progress{1, 2}));
}

TEST(BackfillPlan, ReadsBackOnlyAProgressThatMakesSense)
{
    // Parts that aren't numbers are passed over, which leaves 3 and 31. Three numbers are refused,
    // as are a single one, a negative one, and more done than there is in total.
    EXPECT_EQ(BackfillPlan::Progress::parse("3//x/31"), (BackfillPlan::Progress{3, 31}));
    for (const char* text : {"31/3", "3", "1/2/3", "-1/3", "", "a/b"})
        EXPECT_EQ(BackfillPlan::Progress::parse(text), std::nullopt) << text;
}

TEST(BackfillPlan, LeavesOutScopesInsideOfOthers)
{
    // A scope is inside another only at a path boundary: /b/c falls under /b, but /ab stays beside
    // /a. The path on the data volume means the same folder as /b and so goes as well. The result
    // is sorted and has no trailing slashes.
    EXPECT_THAT(BackfillPlan::normalizedScopes({"/b/", "/ab", "/b/c", "/a", "/System/Volumes/Data/b"}),
        ElementsAre("/a", "/ab", "/b"));
    EXPECT_THAT(BackfillPlan::normalizedScopes({"/a", "/"}), ElementsAre("/"));
}

// MARK: Checks

TEST(BackupScanPlan, ChecksLessOftenAfterManyGoodOnes)
{
    std::vector<std::string> outcomes = {"ok", "mismatch", "failed"};
    // That makes 23 good outcomes since the mismatch and the failure, one short of the 24 that the
    // longer interval needs.
    outcomes.insert(outcomes.end(), 23, "ok");
    EXPECT_EQ(BackupScanPlan::checkInterval(outcomes, 24, 1, 2), 1);
    // A partial check counts as a good one and completes the 24.
    outcomes.push_back("partial");
    EXPECT_EQ(BackupScanPlan::checkInterval(outcomes, 24, 1, 2), 2);
    // One mismatch is enough to bring back the short interval, however many good outcomes came
    // before it.
    outcomes.push_back("mismatch");
    EXPECT_EQ(BackupScanPlan::checkInterval(outcomes, 24, 1, 2), 1);
}

TEST(BackupScanPlan, ChecksTheNewestListedPair)
{
    using Pair = BackupScanPlan::IndexedPair;
    // The pair 3 to 9 would be the newest, but 9 isn't among the listed keys, so it is out. Two
    // pairs end at 3, and the one with the later start, 2 to 3, goes first; once it is checked, 1
    // to 3 follows.
    const std::vector<Pair> candidates = {{"/", 1, 3, 10}, {"/", 2, 3, 11}, {"/", 3, 9, 12}, {"/", 0, 1, 13}};
    const auto next = [&](const std::set<BackfillPlan::PairKeys>& checked, std::optional<platform::Time> last) {
        return BackupScanPlan::nextPairCheck(candidates, {0, 1, 2, 3}, checked, last, {3600}, 3600);
    };
    EXPECT_EQ(next({}, {}), candidates[1]);
    EXPECT_EQ(next({{2, 3}}, platform::Time{0}), candidates[0]);
    // The clock says 3600 and the interval is 3600: a last check at 0 makes the next one due,
    // while one at 1 leaves a second to wait.
    EXPECT_EQ(next({}, platform::Time{1}), std::nullopt);
    EXPECT_EQ(next({}, platform::Time{4000}), candidates[1]) << "a clock that was set back";
}

TEST(PairCheckFailures, KeepCommasOfTheError)
{
    using Record = PairCheckFailures::Record;
    // The error is the last field and takes all the text after the fourth comma, so it needs no
    // escaping. The time is written in whole seconds, which is why 300.5 comes back as 300.
    const Record record{100, 200, 3, {300.5}, "x, y"};
    EXPECT_EQ(record.text(), "100,200,3,300,x, y");
    EXPECT_EQ(Record::parse(record.text()), (Record{100, 200, 3, {300}, "x, y"}));
    // The first text lacks the error field, the second has a key that isn't a number.
    for (const char* text : {"100,200,3,300", "a,200,3,300,x", ""})
        EXPECT_EQ(Record::parse(text), std::nullopt) << text;
}

// MARK: The look for the disk

TEST(BackupDiskLookup, SaysWhyThereIsNoDisk)
{
    // Where two volumes share a mount point, the later entry counts, so /Volumes/B is disk5s2. For
    // a snapshot the device is the part after the @. The file system's name must be spelled
    // exactly: "APFS" is reported as unknown.
    const std::vector<MountTable::Entry> mounts = {
        {"/dev/disk9s1", "/Volumes/B", "apfs"},
        {"/dev/disk5s2", "/Volumes/B", "apfs"}, // on top of the other
        {"/dev/disk6s1", "/Volumes/Own", "apfs"},
        {"/dev/disk7s1", "/Volumes/Gone", "apfs"},
        {"name@/dev/disk5s2", "/Volumes/Snapshot", "apfs"},
        {"/dev/disk8s1", "/Volumes/Old", "hfs"},
        {"/dev/disk8s2", "/Volumes/Odd", "APFS"},
        {"//me@nas/share", "/Volumes/Share", "apfs"},
    };
    const auto destination = [](const char* kind, const char* mountPoint) {
        TMDestinationInfo info;
        info.id = "1";
        info.kind = TMDestinationInfo::Kind{kind};
        info.mountPoint = mountPoint;
        return info;
    };
    using Infos = std::vector<TMDestinationInfo>;
    // A found volume wins even behind a destination that failed, as in the last case. The number
    // of destinations is added only when there is more than one. A path through the data volume
    // and a trailing slash still lead to /Volumes/B.
    const std::pair<Infos, const char*> cases[] = {
        {{}, "tmutil destinationinfo lists no destination"},
        {{destination("Local", "/System/Volumes/Data/Volumes/B/")}, "found disk5s2"},
        {{destination("Local", "/Volumes/Snapshot")}, "found disk5s2"},
        {{destination("Local", "")}, "no destination reports a mount point"},
        {{destination("Network", "/Volumes/B")}, "a network destination (not looked up)"},
        {{destination("Network", ""), destination("Local", "/x")},
            "nothing is mounted at the reported mount point; 2 destinations"},
        {{destination("Local", "/Volumes/Own")}, "the volume's device disk6s1 is one of this Mac's own"},
        {{destination("Local", "/Volumes/Gone")}, "the device node disk7s1 is missing"},
        {{destination("Local", "/Volumes/Old")}, "the volume's file system is hfs, not apfs"},
        {{destination("Local", "/Volumes/Odd")}, "the volume's file system is unknown, not apfs"},
        {{destination("Local", "/Volumes/Share")}, "the volume isn't mounted from a disk device"},
        {{destination("Local", "/Volumes/Gone"), destination("Local", "/Volumes/B")}, "found disk5s2; 2 destinations"},
    };
    for (const auto& [infos, expected] : cases) {
        BackupDiskLookup lookup;
        // The init-capture gives the structured binding a name of its own, since some compilers
        // don't let a lambda capture the binding itself.
        lookup.info = BackupDiskLookup::readDestinationInfo([&, &found = infos] { return found; },
            [&](const std::string& mountPoint) { return VolumeProbe::lookUp(mountPoint, mounts); });
        // The Mac's own disk6s1 is among the present nodes too, so its case can fail only for
        // being its own. For disk7s1 it is the other way round: it is mounted and not the Mac's
        // own, but has no node.
        lookup.ownDevices = {"/dev/disk6s1"};
        lookup.presentNodes = {"/dev/disk5s2", "/dev/disk6s1"};
        EXPECT_EQ(lookup.summary(), expected);
        const bool isFound = lookup.evaluate().kind == BackupDiskLookup::Reason::Kind::found;
        // Devices are handed out only when a volume was found; in every other case the list has to
        // be empty.
        EXPECT_EQ(
            lookup.volumeDevices(), isFound ? std::vector<std::string>{"/dev/disk5s2"} : std::vector<std::string>{});
    }
}

TEST(BackupDiskLookup, SaysWhatWentWrongWithTheQuestion)
{
    // Each failure is thrown before there is a destination, so no volume is ever looked up and the
    // second callback can be null. The empty return only satisfies the result type.
    const auto text = [](const std::function<void()>& fail) {
        BackupDiskLookup lookup;
        lookup.info = BackupDiskLookup::readDestinationInfo(
            [&]() -> std::vector<TMDestinationInfo> {
                fail();
                return {};
            },
            nullptr);
        lookup.backupMounts = 1;
        // An age of 200 seconds is 3 minutes and 20 seconds, and the summary says 3 min.
        lookup.cacheAge = 200;
        return lookup.summary();
    };
    const std::string rest = "; 1 .backup mounts (0 on this Mac's own volumes); destinationinfo reused from 3 min ago";
    constexpr auto verb = TMUtil::ReadOnlyVerb::destinationinfo;
    // The exit code gets into the summary, but the error's own text, here "x", does not; the same
    // goes for the unexpected error below.
    EXPECT_EQ(text([] { throw TMUtil::Failure(verb, 3, "x"); }), "tmutil destinationinfo exited 3" + rest);
    EXPECT_EQ(text([] { throw TMUtil::TimedOut(verb, 4); }), "tmutil destinationinfo timed out" + rest);
    EXPECT_EQ(text([] { throw std::runtime_error("x"); }), "tmutil destinationinfo gave no usable answer" + rest);
}

TEST(BackupDiskLookup, NamesWholeDisks)
{
    // Both the slice and the snapshot behind it are cut off. The raw device, a name without a
    // number and an empty text give no disk instead of a wrong one.
    EXPECT_EQ(wholeDiskName("/dev/disk12s1s1"), "disk12");
    for (const char* device : {"/dev/rdisk2", "/dev/disk", ""})
        EXPECT_EQ(wholeDiskName(device), std::nullopt) << device;
}

// MARK: The status

BackupScannerStatus status(Phase phase, bool isNetwork)
{
    BackupScannerStatus made;
    made.setPhase(phase);
    // With 1 of 3 done there is work left, without which a network destination would offer nothing
    // in any phase.
    made.progress = {1, 3};
    made.destination = ScanDestination{.id = "1", .name = {}, .isNetwork = isNetwork, .schedule = {}};
    return made;
}

TEST(BackupScannerStatus, OffersWhatSuitsThePhase)
{
    struct Case {
        Phase phase;
        bool local; // a local scan is under way
        bool pending;
        bool offer;
        bool retry; // after a failure
    };
    // The first flag is tested with a local destination, the others with a network one. Starting
    // and retrying are separate: a scan that waits for its neighbour can't be offered, yet after a
    // failure it can be retried. On battery and without the disk both are possible.
    const Case cases[] = {
        {Phase::starting, false, true, false, false},
        {Phase::scanning, true, false, false, false},
        {Phase::checking, false, false, false, false},
        {Phase::pausedForBackup, false, true, false, false},
        {Phase::pausedOnBattery, false, true, true, true},
        {Phase::waitingForDisk, false, true, true, true},
        {Phase::waitingForIndex, false, true, false, false},
        {Phase::waitingToSave, true, false, false, false},
        {Phase::waitingForNeighbour, false, true, false, true},
        {Phase::suspended, false, false, false, false},
        {Phase::idle, false, false, false, false},
    };
    for (const Case& example : cases) {
        const std::string_view name = caseName(example.phase);
        EXPECT_EQ(status(example.phase, false).localScanUnderWay(), example.local) << name;
        BackupScannerStatus network = status(example.phase, true);
        EXPECT_EQ(network.networkScanPending(), example.pending) << name;
        EXPECT_EQ(network.offersNetworkScan(), example.offer) << name;
        network.manual.failure.emplace();
        EXPECT_EQ(network.offersRetry(), example.retry) << name;
        // With 3 of 3 done, the phase and the failure no longer matter: nothing is pending and
        // nothing is offered.
        network.progress = {3, 3};
        EXPECT_FALSE(network.offersRetry() || network.networkScanPending() || network.offersNetworkScan()) << name;
    }

    BackupScannerStatus local = status(Phase::scanning, false);
    // What counts here is the way to a phase as well: a pause for reads keeps up the scan that
    // went before it. After another process had its turn, a check no longer counts as a local
    // scan.
    local.setPhase(Phase::pausedForReads);
    EXPECT_TRUE(local.localScanUnderWay()) << "there is still something to reach";
    local.setPhase(Phase::otherProcess);
    local.setPhase(Phase::checking);
    EXPECT_FALSE(local.localScanUnderWay());
}

TEST(BackupScannerStatus, KnowsADiskThatIsThereButCannotBeRead)
{
    BackupScannerStatus local = status(Phase::waitingForDisk, false);
    EXPECT_TRUE(local.olderBackupsNote()->localDisk);
    local.diskLookup.emplace();
    // The volume is mounted but is hfs. That turns the same phase from a missing disk into one
    // that can't be read: the note no longer speaks of the local disk, and the scan counts as
    // under way.
    local.diskLookup->info.destinations.push_back({.id = "1",
        .kind = BackupDiskLookup::Destination::Kind::local,
        .hasMountPoint = true,
        .volume = VolumeProbe{.isMounted = true, .fileSystem = "hfs", .device = ""}});
    EXPECT_TRUE(local.waitsForMountedLocalDisk());
    EXPECT_TRUE(local.localScanUnderWay());
    EXPECT_FALSE(local.olderBackupsNote()->localDisk);
    // While the user's stop is being carried out, the status doesn't claim to wait for the disk.
    local.manual.stopping = true;
    EXPECT_FALSE(local.waitsForMountedLocalDisk());
}

TEST(ManualScanStatus, EstimatesByTheMedian)
{
    ManualScanStatus manual;
    EXPECT_EQ(manual.medianScanSeconds(), 0);
    manual.scanSeconds = {30, 10};
    // Two scans are too few for an estimate. With the third, the median of 10, 20 and 30 is 20,
    // and four scans take 80 seconds.
    EXPECT_EQ(manual.estimatedSeconds(4), std::nullopt);
    manual.scanSeconds.push_back(20);
    EXPECT_EQ(manual.estimatedSeconds(4), 80);
    // With an even number of scans the two in the middle are averaged: 20 and 25 give 22.5.
    manual.scanSeconds.push_back(25);
    EXPECT_EQ(manual.medianScanSeconds(), 22.5);
}

TEST(BackupScannerConfiguration, NamesTheRunningBuild)
{
    // The expression has to match the whole text: something, something in parentheses, then a
    // number of at least two digits that doesn't begin with 0.
    EXPECT_THAT(currentBuildIdentity(), testing::MatchesRegex(R"(.+ \(.+\) [1-9][0-9]+)"));
    // The trailing slash goes but the given order stays, unlike in the plan's normalized scopes,
    // which are sorted.
    EXPECT_THAT(BackupScannerConfiguration::standard({"/b/", "/a"}).scopes, ElementsAre("/b", "/a"));
}

} // namespace
