#include "Sources/Scanner/BackupScannerStatus.h"
#include "Sources/WatchdogStatus/ScheduleLine.h"
#include "Sources/WatchdogStatus/StatusTexts.h"
#include "Sources/WatchdogStatus/TrackingStatus.h"

#include <algorithm>

namespace corvane {

using platform::concat;
using platform::TextKey;
using platform::Time;
using statusTexts::naming;

namespace {

using TrackingAction = TrackingStatus::Action;
using Phase = BackupScannerStatus::Phase;
using State = ManualScanStatus::State;
using Failure = ManualScanStatus::Failure;

std::string label()
{
    // tr: Row label in Backup Health's Change Tracking section: the scan of the backups from before Quillmere.
    return engineString("Older backups");
}

std::string batteryPause()
{
    // tr: Backup Health, Older backups row, after “3 of 31 scanned · ”.
    return engineString("paused on battery power");
}

ScheduleWording scheduleWording()
{
    return {// tr: Backup Health, under the Older backups row (“3 of 31 scanned”): why that number rarely grows.
        TextKey("Time Machine backs up only when you start a backup, so this rarely moves on its own."),
        // tr: Backup Health, under the Older backups row (“3 of 31 scanned”): why that number rarely grows.
        TextKey("Time Machine backs up once a day, so this rarely moves on its own."),
        // tr: Backup Health, under the Older backups row (“3 of 31 scanned”): why that number rarely grows.
        TextKey("Time Machine backs up once a week, so this rarely moves on its own."),
        // tr: Backup Health, under the Older backups row (“3 of 31 scanned”): why that number rarely grows. %lld: 2 or
        // more.
        TextKey("Time Machine backs up every %lld hours, so this rarely moves on its own.")};
}

/// Words the scan's state for one row: what is done, what goes on, what the user can do and what to expect.
class Wording {
public:
    Wording(const BackupScannerStatus& scan, bool scanStarted, const std::function<std::string(Time)>& dayAndTime,
        const platform::Locale& locale)
        : scan_(scan),
          scanStarted_(scanStarted),
          dayAndTime_(dayAndTime),
          name_(scan.destination ? scan.destination->name : std::nullopt),
          nameAtStart_(WatchdogStatus::destinationName(name_, locale))
    {}

    TrackingStatus::Row row() const
    {
        const std::optional<std::string> state = stateText();
        TrackingStatus::Row row{label(), state ? concat(countText(), statusTexts::partSeparator, *state) : countText()};
        if (scan_.manual.state)
            describeUserScan(row);
        else
            describeAutomaticScan(row);
        return row;
    }

private:
    std::string countText() const
    {
        if (scan_.hasWorkLeft())
            // tr: Backup Health, Older backups row: how many of the older backups are scanned.
            return engineString({"%lld of %lld scanned", scan_.progress->scanned, scan_.progress->total});
        // tr: Backup Health, Older backups row: every older backup is scanned.
        return engineString({platform::counted("All %lld scanned", "All %lld scanned"), scan_.progress->total});
    }

    std::optional<std::string> stateText() const
    {
        const ManualScanStatus& manual = scan_.manual;
        if (manual.state == State::waitingForIndex)
            // tr: Backup Health, Older backups row, after “3 of 31 scanned · ”: the newest backups are indexed first.
            return engineString("waiting for indexing");
        if (manual.state == State::waitingForPower)
            return batteryPause();
        if (manual.state == State::connecting)
            return naming(name_,
                // tr: Backup Health, Older backups row, after “3 of 31 scanned · ”. %@: the backup disk's name.
                TextKey("connecting to %@"),
                // tr: Backup Health, Older backups row, after “3 of 31 scanned · ”.
                TextKey("connecting to the backup disk"));
        if (scan_.userScanStopping())
            // tr: Backup Health, Older backups row, after “3 of 31 scanned · ”: the user stopped the scan.
            return engineString("stopping…");
        if (!manual.state && scan_.offersRetry())
            return failureText(*manual.failure);
        return phaseText();
    }

    std::string failureText(const Failure& failure) const
    {
        if (failure.kind == Failure::Kind::connectionLost)
            return naming(name_,
                // tr: Backup Health, Older backups row, after “3 of 31 scanned · ”. %@: the backup disk's name.
                TextKey("connection to %@ lost"),
                // tr: Backup Health, Older backups row, after “3 of 31 scanned · ”.
                TextKey("connection to the backup disk lost"));
        return naming(name_,
            // tr: Backup Health, Older backups row, after “3 of 31 scanned · ”. %@: the backup disk's name.
            TextKey("couldn’t connect to %@"),
            // tr: Backup Health, Older backups row, after “3 of 31 scanned · ”.
            TextKey("couldn’t connect to the backup disk"));
    }

    std::optional<std::string> phaseText() const
    {
        switch (scan_.phase()) {
        case Phase::scanning:
        case Phase::waitingToSave:
            if (!scan_.current())
                return std::nullopt;
            // tr: Backup Health, Older backups row, after “3 of 31 scanned · ”. %@ is the backup's day and time inside
            // a sentence, such as “Mon 5 Oct, 08:00”.
            return engineString(
                {"scanning the backup of %@", dayAndTime_(Time{static_cast<double>(*scan_.current())})});
        case Phase::pausedForBackup:
            // tr: Backup Health, Older backups row, after “3 of 31 scanned · ”.
            return engineString("paused while a backup runs");
        case Phase::pausedOnBattery: return batteryPause();
        case Phase::pausedForReads:
            // tr: Backup Health, Older backups row, after “3 of 31 scanned · ”: the user looks at files in the backups.
            return engineString("paused while you read from the backups");
        case Phase::waitingForDisk:
            if (scan_.waitsForMountedLocalDisk())
                return naming(name_,
                    // tr: Backup Health, Older backups row, after “3 of 31 scanned · ”. %@: the backup disk's name.
                    TextKey("can’t read the backups on %@"),
                    // tr: Backup Health, Older backups row, after “3 of 31 scanned · ”.
                    TextKey("can’t read the backups on the backup disk"));
            // tr: Backup Health, Older backups row, after “3 of 31 scanned · ”.
            return engineString("waiting for the backup disk");
        case Phase::suspended:
            // tr: Backup Health, Older backups row, after “3 of 31 scanned · ”.
            return engineString("paused after a failed self-check");
        default: return std::nullopt;
        }
    }

    // MARK: A scan that the user started

    void describeUserScan(TrackingStatus::Row& row) const
    {
        // tr: Button beside Backup Health's Older backups row (also At a Glance): stops the scan.
        row.action = {TrackingAction::Kind::stopOlderBackupsScan, engineString("Stop")};
        switch (*scan_.manual.state) {
        case State::waitingForIndex:
            row.detail = naming(name_,
                // tr: Backup Health, under the Older backups row. %@: the backup disk's name.
                TextKey("Connects to %@ once indexing is done."),
                // tr: Backup Health, under the Older backups row.
                TextKey("Connects to the backup disk once indexing is done."));
            break;
        case State::waitingForPower:
            row.detail = naming(name_,
                // tr: Backup Health, under the Older backups row. %@: the backup disk's name.
                TextKey("Starts when the Mac is on power; connects to %@ then."),
                // tr: Backup Health, under the Older backups row.
                TextKey("Starts when the Mac is on power; connects to the backup disk then."));
            break;
        case State::connecting: row.detail = staysConnected(); break;
        case State::connected: row.detail = connectedText(); break;
        }
    }

    std::string staysConnected() const
    {
        // tr: Backup Health, under the Older backups row. %@ begins the sentence: the backup disk's name, or “The
        // backup disk”.
        return engineString({"%@ stays connected until all are scanned or you stop.", nameAtStart_});
    }

    std::string connectedText() const
    {
        const Phase phase = scan_.phase();
        if (phase == Phase::pausedForBackup || phase == Phase::pausedForReads)
            // tr: Backup Health, under the Older backups row while the scan is paused; another sentence follows.
            return concat(engineString("Continues afterwards."), " ", staysConnected());
        if (phase == Phase::pausedOnBattery)
            return naming(name_,
                // tr: Backup Health, under the Older backups row. %@: the backup disk's name.
                TextKey("Nothing is scanned on battery; the backups on %@ are unmounted. Continues when the Mac is on "
                        "power."),
                // tr: Backup Health, under the Older backups row.
                TextKey(
                    "Nothing is scanned on battery; the backups on the backup disk are unmounted. Continues when the "
                    "Mac is on power."));
        const std::optional<std::string> left = timeLeft();
        return left ? concat(staysConnected(), " ", *left) : staysConnected();
    }

    std::optional<std::string> timeLeft() const
    {
        const std::optional<double> seconds =
            scan_.manual.estimatedSeconds(scan_.progress->total - scan_.progress->scanned);
        if (!seconds)
            return std::nullopt;
        if (*seconds > 5400)
            // tr: Backup Health, under the Older backups row: how long the scan still takes. %lld: 2 or more.
            return engineString({"About %lld hours left.", statusTexts::rounded(*seconds / 3600)});
        const std::int64_t minutes = std::max<std::int64_t>(5, 5 * statusTexts::rounded(*seconds / 300));
        // tr: Backup Health, under the Older backups row: how long the scan still takes. %lld: 5, 10, 15 and so on.
        return engineString({"About %lld minutes left.", minutes});
    }

    // MARK: The scan by itself

    void describeAutomaticScan(TrackingStatus::Row& row) const
    {
        if (scan_.userScanStopping()) {
            row.detail = naming(name_,
                // tr: Backup Health, under the Older backups row while the scan stops. %@: the backup disk's name.
                TextKey("Quillmere lets go of %@ in a moment. What was scanned is kept."),
                // tr: Backup Health, under the Older backups row while the scan stops.
                TextKey("Quillmere lets go of the backup disk in a moment. What was scanned is kept."));
        } else if (scan_.offersRetry()) {
            // tr: Button beside Backup Health's Older backups row (also At a Glance): the scan failed.
            row.action = {
                TrackingAction::Kind::startOlderBackupsScan, engineString("Try Again"), scan_.manual.failure->text};
            row.detail = failureDetail(*scan_.manual.failure);
        } else if (scan_.offersNetworkScan()) {
            row.action = {TrackingAction::Kind::startOlderBackupsScan,
                scanStarted_
                    // tr: Button beside Backup Health's Older backups row (also At a Glance), after an earlier scan.
                    ? engineString("Continue Scan")
                    // tr: Button beside Backup Health's Older backups row (also At a Glance).
                    : engineString("Scan Older Backups Now")};
            const std::optional<std::string> schedule = scheduleLine(scan_.destination->schedule, scheduleWording());
            const std::string connects = TrackingStatus::connectsUntilDoneLine(name_);
            row.detail = schedule ? concat(*schedule, " ", connects) : connects;
        } else if (scan_.waitsForMountedLocalDisk()) {
            // tr: Backup Health, under the Older backups row. %@ begins the sentence: the backup disk's name, or “The
            // backup disk”. “Send Feedback…” and “Help” are menu texts.
            row.detail =
                engineString({"%@ is connected, but Quillmere can’t read its backups. Choosing Send Feedback… in the "
                              "Help menu helps us fix this: the mail includes what Quillmere found.",
                    nameAtStart_});
        } else if (waitsForLocalDisk()) {
            row.detail = naming(name_,
                // tr: Backup Health, under the Older backups row. %@: the backup disk's name.
                TextKey("Scans while %@ is connected and the Mac is on power."),
                // tr: Backup Health, under the Older backups row.
                TextKey("Scans while the backup disk is connected and the Mac is on power."));
        }
    }

    std::string failureDetail(const Failure& failure) const
    {
        if (failure.kind == Failure::Kind::connectionLost)
            // tr: Backup Health, under the Older backups row. “Try Again” is the button beside it.
            return engineString(
                "The scan stopped when this Mac slept or the network went. What was scanned is kept; Try "
                "Again continues, or the automatic scan picks it up after a backup.");
        // tr: Backup Health, under the Older backups row. %@ begins the sentence: the backup disk's name, or “The
        // backup disk”.
        return engineString(
            {"%@ couldn’t be reached. Check that this Mac is on the same network; if backups fail too, look "
             "in Time Machine settings.",
                nameAtStart_});
    }

    bool waitsForLocalDisk() const
    {
        const Phase phase = scan_.phase();
        return scan_.destination && !scan_.destination->isNetwork && scan_.hasWorkLeft() &&
               (phase == Phase::pausedOnBattery || phase == Phase::waitingForDisk);
    }

    const BackupScannerStatus& scan_;
    const bool scanStarted_;
    const std::function<std::string(Time)>& dayAndTime_;
    const std::optional<std::string> name_;
    const std::string nameAtStart_; // as a sentence begins with it
};

} // namespace

std::optional<TrackingStatus::Row> TrackingStatus::olderBackupsRow(const BackupScannerStatus& scan, bool scanStarted,
    const std::function<std::string(Time)>& dayAndTime, const platform::Locale& locale)
{
    if (scan.phase() == Phase::severalDestinations)
        return Row{label(),
            // tr: Backup Health, Older backups row.
            engineString("Not scanned while Time Machine uses more than one backup disk"), Tone::normal, std::nullopt,
            // tr: Backup Health, under the Older backups row. “Last Copy at Risk”, “Find in Backups” and “Version
            // History” are names of pages and commands.
            engineString(
                "Scanning older backups waits while more than one backup disk is in use, and Last Copy at Risk "
                "doesn’t warn for now. Search, Find in Backups and Version History still read the backups.")};
    if (!scan.progress || scan.progress->total <= 0)
        return std::nullopt;
    return Wording(scan, scanStarted, dayAndTime, locale).row();
}

TrackingStatus::Row TrackingStatus::olderBackupsProblem(const std::string& message)
{
    // tr: Backup Health, Older backups row. %@ is a technical error message (English).
    return {label(), engineString({"Not scanned: Quillmere can’t open its file of unfinished scans (%@).", message}),
        Tone::attention};
}

std::string TrackingStatus::connectsUntilDoneLine(const std::optional<std::string>& name)
{
    return naming(name,
        // tr: Under a button that starts the scan of older backups. %@: the backup disk's name.
        TextKey("Connects to %@ until all are scanned or you stop; on power only, can take hours."),
        // tr: Under a button that starts the scan of older backups.
        TextKey("Connects to the backup disk until all are scanned or you stop; on power only, can take hours."));
}

} // namespace corvane
