/*
 * Tests what is said about scanning older backups in two places: the row from
 * TrackingStatus::olderBackupsRow and the offer from GlanceScanOffer::make. Both are built from
 * the same kind of scanner status, and the offer also depends on flags that remember, by
 * destination id, which scans were started or hidden. The last test covers how those flags are
 * cleaned up and stored.
 */
#include "Sources/WatchdogStatus/GlanceScanOffer.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

using namespace corvane;
using platform::Time;
using testing::EndsWith;
using testing::StartsWith;
using Form = GlanceScanOffer::Form;
using Phase = BackupScannerStatus::Phase;
using State = ManualScanStatus::State;
using Failure = ManualScanStatus::Failure;

namespace {

const platform::Locale locale("en_GB");
std::string dayAndTime(Time date) { return "T" + std::to_string(date.floorSeconds()); }

// A scan of 31 backups on destination "A", the id the flags below refer to. The daily schedule of
// 86400 seconds is what the texts call "once a day".
BackupScannerStatus scan(std::int64_t scanned, Phase phase, bool isNetwork = true)
{
    BackupScannerStatus status;
    status.progress = BackfillPlan::Progress{scanned, 31};
    status.destination = ScanDestination{"A", "studio NAS", isNetwork, TMSchedule{true, 86400, {}}};
    status.setPhase(phase);
    return status;
}

// Joins text, action title and detail with bars, so two bars in a row mean there is no action. No
// row at all gives an empty string.
std::string row(const BackupScannerStatus& status, bool started = false)
{
    const auto shown = TrackingStatus::olderBackupsRow(status, started, dayAndTime, locale);
    if (!shown)
        return "";
    return shown->text + "|" + (shown->action ? shown->action->title : "") + "|" + shown->detail.value_or("");
}

std::optional<GlanceScanOffer> offer(const BackupScannerStatus& status, const GlanceScanFlags& flags = {})
{
    return GlanceScanOffer::make(status, flags, dayAndTime, locale);
}

} // namespace

TEST(OlderBackupsRow, SaysWhatTheScanDoesByItself)
{
    const std::string connects =
        "Connects to studio NAS until all are scanned or you stop; on power only, can take hours.";
    EXPECT_EQ(row(scan(0, Phase::waitingForDisk)), "0 of 31 scanned · waiting for the backup disk|Scan Older Backups "
                                                   "Now|Time Machine backs up once a day, so this "
                                                   "rarely moves on its own. " +
                                                       connects);
    EXPECT_THAT(row(scan(3, Phase::waitingForDisk), true),
        StartsWith("3 of 31 scanned · waiting for the backup disk|Continue"));
    EXPECT_EQ(row(scan(31, Phase::idle)), "All 31 scanned||");
    EXPECT_EQ(row(scan(3, Phase::pausedOnBattery, false)),
        "3 of 31 scanned · paused on battery power||Scans while studio NAS is connected and the Mac is on power.");

    BackupScannerStatus scanning = scan(3, Phase::scanning, false);
    EXPECT_EQ(row(scanning), "3 of 31 scanned||");
    scanning.setScanning(77);
    EXPECT_EQ(row(scanning), "3 of 31 scanned · scanning the backup of T77||");

    // This phase gives a row although neither progress nor a destination is set, while a default
    // status gives none.
    BackupScannerStatus several;
    several.setPhase(Phase::severalDestinations);
    EXPECT_THAT(row(several), StartsWith("Not scanned while Time Machine uses more than one backup disk||"));
    EXPECT_EQ(row(BackupScannerStatus{}), "");
}

TEST(OlderBackupsRow, SaysHowAUserScanStands)
{
    BackupScannerStatus status = scan(21, Phase::waitingForDisk);
    status.manual.state = State::connecting;
    EXPECT_EQ(row(status), "21 of 31 scanned · connecting to studio NAS|Stop|Studio NAS stays connected until all are "
                           "scanned or you stop.");
    status.manual.state = State::connected;
    status.setScanning(77);
    struct Case {
        std::vector<double> seconds;
        std::string end;
    };
    // 31 - 21 = 10 backups are left, and the estimate needs more than two samples. It uses the
    // median, so 1, 100 and 999 give 10 * 100 = 1000 seconds, told as 15 minutes in steps of five;
    // the mean would give about an hour. 200 seconds become 5 minutes, 5400 stay 90 minutes, and
    // 6000 are told as 2 hours.
    for (const Case& test : std::vector<Case>{{{100, 100}, "or you stop."},
             {{1, 100, 999}, "or you stop. About 15 minutes left."}, {{20, 20, 20}, " About 5 minutes left."},
             {{540, 540, 540}, " About 90 minutes left."}, {{600, 600, 600}, " About 2 hours left."}}) {
        status.manual.scanSeconds = test.seconds;
        EXPECT_THAT(row(status), EndsWith(test.end));
    }
    // The samples of the last case are still set, yet no time left is told while the scan is
    // paused.
    status.setPhase(Phase::pausedForBackup);
    EXPECT_THAT(
        row(status), EndsWith("paused while a backup runs|Stop|Continues afterwards. Studio NAS stays connected "
                              "until all are scanned or you stop."));

    // Clearing the manual state first drops the connection and samples, so stopping alone decides
    // the row, which has no button left to press.
    status.manual = {};
    status.manual.stopping = true;
    EXPECT_EQ(row(status),
        "21 of 31 scanned · stopping…||Quillmere lets go of studio NAS in a moment. What was scanned is kept.");

    // The failure's own message goes only into the action's help. Without a name the disk is
    // called "the backup disk".
    status = scan(21, Phase::waitingForDisk);
    status.manual.failure = Failure{Failure::Kind::couldNotConnect, "timed out"};
    status.destination->name.reset();
    EXPECT_THAT(
        row(status), StartsWith("21 of 31 scanned · couldn’t connect to the backup disk|Try Again|The backup disk "
                                "couldn’t be reached."));
    EXPECT_EQ(TrackingStatus::olderBackupsRow(status, false, dayAndTime, locale)->action->help, "timed out");
}

TEST(GlanceScanOffer, OffersTheScanOfANetworkDiskOnce)
{
    const auto first = offer(scan(0, Phase::waitingForDisk));
    ASSERT_TRUE(first);
    EXPECT_EQ(first->form, Form::offer);
    EXPECT_EQ(first->title, "31 older backups not scanned yet");
    EXPECT_EQ(first->body,
        "Until they are, All Changes and Version History can’t say what changed in them. Time Machine "
        "backs up once a day, so they rarely get scanned on their own.");
    EXPECT_EQ(first->action->title, "Scan Older Backups Now");
    EXPECT_TRUE(first->hidable);

    // The flags are {started, hidden}. Hiding "A" silences the offer, and so does a scan that has
    // begun without the user having started it. Once all are scanned, having been started no
    // longer matters.
    EXPECT_EQ(offer(scan(0, Phase::waitingForDisk), {{}, {"A"}}), std::nullopt);
    EXPECT_EQ(offer(scan(3, Phase::waitingForDisk)), std::nullopt);
    EXPECT_EQ(offer(scan(31, Phase::idle), {{"A"}, {}}), std::nullopt);
    EXPECT_EQ(offer(scan(0, Phase::waitingForDisk), {{"A"}, {}})->form, Form::offer) << "the start led to nothing";
    EXPECT_EQ(offer(scan(0, Phase::waitingForIndex))->form, Form::line);

    // A scan that was started and got somewhere comes back as a progress line with a way to go on,
    // where the same progress without the flag gives nothing.
    const auto stopped = offer(scan(5, Phase::waitingForDisk), {{"A"}, {}});
    ASSERT_TRUE(stopped);
    EXPECT_EQ(stopped->title, "Older backups: 5 of 31 scanned · waiting for the backup disk");
    EXPECT_EQ(stopped->action->title, "Continue Scan");
    EXPECT_THAT(*stopped->note, StartsWith("Connects to studio NAS"));
    EXPECT_EQ(stopped->help, "Click for Backup Health.");
}

TEST(GlanceScanOffer, ReportsAUserScanAndALocalOne)
{
    // A connection the user asked for is reported even with empty flags, and it can't be hidden.
    BackupScannerStatus status = scan(3, Phase::waitingForDisk);
    status.manual.state = State::connecting;
    const auto running = offer(status);
    ASSERT_TRUE(running);
    EXPECT_EQ(running->action->title, "Stop");
    EXPECT_FALSE(running->hidable);
    EXPECT_EQ(running->help, *running->detail + " Click for Backup Health.");

    // A local disk gets no offer while it waits, only a line once it is being scanned.
    EXPECT_EQ(offer(scan(0, Phase::waitingForDisk, false)), std::nullopt);
    const auto local = offer(scan(0, Phase::scanning, false));
    ASSERT_TRUE(local);
    EXPECT_EQ(local->form, Form::line);
    EXPECT_TRUE(local->isLocalDisk);
}

TEST(GlanceScanFlags, KeepOnlyTheScanThatGoesOn)
{
    GlanceScanFlags flags{{"A", "B"}, {"C"}};
    // The result tells whether the flags changed. No status changes nothing; a scan of "A" drops
    // "B" from the started ones, and repeating it returns false. Hidden ids stay. When all 31 are
    // scanned, "A" goes too.
    EXPECT_FALSE(flags.forgettingFinished(std::nullopt));
    EXPECT_TRUE(flags.forgettingFinished(scan(3, Phase::scanning)));
    EXPECT_EQ(flags, (GlanceScanFlags{{"A"}, {"C"}}));
    EXPECT_FALSE(flags.forgettingFinished(scan(3, Phase::scanning)));
    EXPECT_EQ(GlanceScanFlags::decoded(flags.encoded()), flags);
    EXPECT_TRUE(flags.forgettingFinished(scan(31, Phase::idle)));
    EXPECT_EQ(flags.started.size(), 0u);
    flags.noteStarted(scan(0, Phase::waitingForDisk));
    EXPECT_EQ(flags.started, std::set<std::string>{"A"});

    // Decoding needs an object with both lists, made of strings: these are empty text, an array,
    // an object without "hidden" and a number as an id.
    for (const char* damaged : {"", "[]", "{\"started\":[]}", "{\"started\":[1],\"hidden\":[]}"})
        EXPECT_EQ(GlanceScanFlags::decoded(damaged), std::nullopt) << damaged;
}
