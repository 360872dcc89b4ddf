#include "Platform/Language/Wording.h"
#include "Sources/WatchdogStatus/StatusTexts.h"

#include <algorithm>

namespace corvane {

using platform::counted;
using platform::join;
using platform::TextKey;
using platform::Time;
using namespace statusTexts;
using BackupHealth::Verdict;

namespace {

using Badge = WatchdogStatus::Badge;
using Action = WatchdogStatus::Action;
using Parts = std::vector<std::string>;

bool isPreferencesPermissionError(const std::string& message)
{
    return message.starts_with(WatchdogStatus::preferencesErrorPrefix) && WatchdogStatus::isPermissionError(message);
}

std::optional<std::string> joined(const Parts& parts)
{
    return parts.empty() ? std::nullopt : std::optional(join(parts, partSeparator));
}

WatchdogStatus header(std::string headline, std::optional<std::string> subtitle, Badge badge,
    std::optional<WatchdogStatus::PrimaryAction> action = {})
{
    return {.headline = std::move(headline),
        .subtitle = std::move(subtitle),
        .badge = badge,
        .primaryAction = std::move(action)};
}

WatchdogStatus::PrimaryAction settingsAction()
{
    // tr: Button in the popover header, and its More menu: opens Time Machine's settings.
    return {engineString("Open Time Machine Settings…"), {Action::Kind::openTimeMachineSettings}};
}

std::string backingUpHeadline()
{
    // tr: Popover/window headline (or subtitle) while a backup runs.
    return engineString("Backing up now");
}

std::string noBackupHeadline()
{
    // tr: Popover/window headline: no backup has ever completed.
    return engineString("No backup yet");
}

/// Chooses among the situations that the backups can be in and puts each into words.
class Builder {
public:
    Builder(const TimeMachineReading& reading, const BackupHealth::Report& report, const StatusFormatting& formatting)
        : reading_(reading), report_(report), formatting_(formatting)
    {
        if (!reading.destinations)
            return;
        const auto found = std::ranges::find_if(*reading.destinations,
            [&](const TMDestination& destination) { return destination.id == report.destinationID; });
        if (found != reading.destinations->end())
            destination_ = &*found;
        if (hasSeveralDestinations()) {
            for (const TMDestination& destination : *reading.destinations)
                lines_.push_back(destinationLine(destination, formatting));
        }
    }

    WatchdogStatus build() const
    {
        WatchdogStatus status = situation();
        status.verdict = report_.verdict;
        status.tone =
            BackupHealth::isProblem(report_.verdict) ? WatchdogStatus::Tone::attention : WatchdogStatus::Tone::normal;
        for (std::optional<std::string>* subtitle : {&status.subtitle, &status.popoverSubtitle}) {
            if (*subtitle)
                *subtitle = platform::capitalized(**subtitle, formatting_.locale);
        }
        status.destinationLines = lines_;
        status.errorDetails = errorDetails(status.needsFullDiskAccess);
        status.menuBarAccessibilityLabel = menuBarLabel();
        status.isBackingUp = reading_.isRunning() && !report_.stall;
        describeDestinations(status);
        return status;
    }

private:
    bool hasSeveralDestinations() const { return reading_.destinations && reading_.destinations->size() > 1; }
    std::optional<std::string> displayName() const { return destination_ ? destination_->displayName() : std::nullopt; }
    std::string destinationName() const { return WatchdogStatus::destinationName(displayName(), formatting_.locale); }

    WatchdogStatus situation() const
    {
        if (!reading_.destinations)
            return unreadable();
        if (report_.verdict == Verdict::unknown)
            return header(unknownHeadline(), {}, Badge::unknown);
        if (reading_.destinations->empty())
            return withoutDestination();
        if (!report_.latestBackup)
            return reading_.isRunning() ? firstBackup() : neverBackedUp();
        if (BackupHealth::isProblem(report_.verdict))
            return late();
        return reading_.isRunning() ? header(backingUpHeadline(), runningSubtitle(), Badge::inProgress) : backedUp();
    }

    static std::string unknownHeadline()
    {
        // tr: Popover/window headline when Time Machine's status can't be read.
        return engineString("Status unknown");
    }

    WatchdogStatus unreadable() const
    {
        if (std::ranges::none_of(reading_.errors, isPreferencesPermissionError))
            // tr: Header subtitle under “Status unknown”.
            return header(unknownHeadline(), engineString("Time Machine status could not be read"), Badge::unknown);
        // tr: Popover/window headline when Full Disk Access is missing.
        WatchdogStatus status = header(engineString("Quillmere can’t read Time Machine status"),
            // tr: Header subtitle under “Quillmere can’t read Time Machine status”.
            engineString("Full Disk Access is needed"), Badge::unknown,
            // tr: Button in the popover header: opens Privacy & Security > Full Disk Access.
            {{engineString("Open Privacy Settings…"), {Action::Kind::openPrivacySettings}}});
        // tr: Small hint under the “Open Privacy Settings…” button: how to grant Full Disk Access.
        status.actionHint = engineString("Drag Quillmere from Finder into the list, then turn it on");
        status.needsFullDiskAccess = true;
        return status;
    }

    static WatchdogStatus withoutDestination()
    {
        // tr: Popover/window headline: Time Machine has no backup destination.
        return header(engineString("No backup disk set up"),
            // tr: Header subtitle under “No backup disk set up”.
            engineString("Time Machine is not backing up this Mac"), Badge::attention,
            // tr: Button in the popover header: opens Time Machine's settings to add a backup disk.
            {{engineString("Set Up Time Machine…"), {Action::Kind::openTimeMachineSettings}}});
    }

    WatchdogStatus neverBackedUp() const
    {
        return advised(noBackupHeadline(),
            naming(displayName(),
                // tr: Header subtitle under “No backup yet”. %@ is the backup disk's name, such as “Studio NAS”.
                TextKey("Nothing has been backed up to %@ yet"),
                // tr: Header subtitle under “No backup yet”, when the backup disk's name isn't known.
                TextKey("Nothing has been backed up to the backup disk yet")));
    }

    WatchdogStatus firstBackup() const
    {
        if (report_.stall)
            // tr: Popover/window headline when the very first backup runs but its progress has stood still for hours.
            return stalled(engineString("First backup stalled"));
        if (report_.verdict == Verdict::ok)
            // tr: Popover/window headline while the very first backup runs.
            return header(engineString("First backup in progress"), runningSubtitle(), Badge::inProgress);
        return header(noBackupHeadline(), backingUpSubtitle(reading_), Badge::attention);
    }

    WatchdogStatus late() const
    {
        if (!reading_.isRunning())
            return advised(lateHeadline(), lateSubtitle());
        if (report_.stall)
            return stalled(lateHeadline());
        return header(lateHeadline(), backingUpSubtitle(reading_), Badge::attention);
    }

    WatchdogStatus stalled(std::string headline) const
    {
        return header(std::move(headline), stalledSubtitle(report_.stall->since, reading_.status, formatting_),
            Badge::attention, settingsAction());
    }

    WatchdogStatus advised(std::string headline, std::string subtitle) const
    {
        const Advice advice = connectionAdvice({std::move(subtitle), settingsAction()}, reading_, destination_,
            BackupHealth::attachedDestinations(reading_.infos, reading_.status));
        return header(std::move(headline), advice.subtitle, Badge::attention, advice.action);
    }

    double age() const { return std::max(0.0, formatting_.now - *report_.latestBackup); }

    std::string lateHeadline() const
    {
        if (report_.overdue)
            return overdueHeadline(age());
        if (report_.stall)
            // tr: Popover/window headline when a running backup's progress has stood still for hours (the last backup
            // is still recent).
            return engineString("Backup stalled");
        // tr: Popover/window headline when several backup attempts in a row didn't finish though the last backup is
        // recent. %lld is how many (3 or more).
        return engineString(
            {counted("%lld backup didn’t finish", "%lld backups didn’t finish"), report_.unfinishedAttempts});
    }

    std::string lateSubtitle() const
    {
        Parts parts{destinationName()};
        if (!report_.overdue)
            // tr: Part of the header subtitle (parts are joined with “ · ”) when backup attempts don't finish though
            // the last backup is recent. %@ is how long ago, such as “5 hours ago”.
            parts.push_back(engineString({"last backup %@", formatting_.howLongAgo(age())}));
        else if (report_.unfinishedAttempts > 0)
            // tr: Part of the header subtitle (parts are joined with “ · ”) when backups are overdue: how many backup
            // attempts since the last backup didn't finish. %lld is how many.
            parts.push_back(engineString(
                {counted("%lld attempt didn’t finish", "%lld attempts didn’t finish"), report_.unfinishedAttempts}));
        return join(parts, partSeparator);
    }

    std::string runningSubtitle() const
    {
        Parts parts;
        if (const TMDestination* destination = runningDestination(reading_))
            parts.push_back(WatchdogStatus::destinationName(destination->displayName(), formatting_.locale));
        parts.push_back(WatchdogStatus::progressText(*reading_.status));
        return join(parts, partSeparator);
    }

    WatchdogStatus backedUp() const
    {
        // tr: Popover/window headline when backups are fine.
        WatchdogStatus status = header(engineString("Backed up"), {}, Badge::protected_);
        Parts parts;
        if (lines_.empty())
            parts.push_back(destinationName());
        if (*report_.latestBackup - formatting_.now > 60) {
            // tr: Part of the header subtitle (parts are joined with “ · ”) when the last backup is dated in the future
            // (clock skew). %@ is a day and time, such as “today 14:10” or “Mon 09:00”.
            parts.push_back(
                engineString({"last backup dated %@", formatting_.dayAndTime(*report_.latestBackup, true)}));
            status.subtitle = status.popoverSubtitle = joined(parts);
            return status;
        }
        if (lines_.empty())
            parts.push_back(formatting_.howLongAgo(age()));
        if (reading_.schedule && reading_.schedule->automatic == false)
            // tr: Part of the header subtitle (parts are joined with “ · ”, the first is capitalized): Time Machine's
            // automatic backups are off.
            parts.push_back(engineString("automatic backups off"));
        status.popoverSubtitle = joined(parts);
        status.nextBackup =
            expectedNextBackup(*report_.latestBackup, reading_.schedule, reading_.onBattery, formatting_.now);
        if (status.nextBackup)
            parts.push_back(nextBackupPart(*status.nextBackup));
        status.subtitle = joined(parts);
        return status;
    }

    std::string nextBackupPart(const WatchdogStatus::NextBackup& next) const
    {
        if (!next.around)
            // tr: Last part of the window's header subtitle (parts are joined with “ · ”): automatic backups wait until
            // the Mac is on power.
            return engineString("next when on power");
        // tr: Last part of the window's header subtitle (parts are joined with “ · ”): when the next automatic backup
        // is expected. %@ is a time or a day and time, such as “15:10”, “tomorrow 09:00” or “Mon 09:00”.
        return engineString({"next around %@", formatting_.dayAndTime(*next.around)});
    }

    /// The errors that led to the missing access say nothing new beside it.
    Parts errorDetails(bool needsFullDiskAccess) const
    {
        Parts details;
        if (report_.verdict != Verdict::unknown)
            return details;
        for (const std::string& error : reading_.errors) {
            std::string text = platform::trimmed(error);
            if (!text.empty() && !(needsFullDiskAccess && isPreferencesPermissionError(error)))
                details.push_back(std::move(text));
        }
        return details;
    }

    std::string menuBarLabel() const
    {
        if (BackupHealth::isProblem(report_.verdict))
            // tr: VoiceOver label of the menu-bar icon when backups need attention.
            return engineString("Quillmere, needs attention");
        if (report_.verdict == Verdict::unknown)
            // tr: VoiceOver label of the menu-bar icon when Time Machine's status can't be read.
            return engineString("Quillmere, status unknown");
        if (reading_.isRunning())
            // tr: VoiceOver label of the menu-bar icon while a backup runs.
            return engineString("Quillmere, backing up");
        // tr: VoiceOver label of the menu-bar icon when backups are fine.
        return engineString("Quillmere, backed up");
    }

    void describeDestinations(WatchdogStatus& status) const
    {
        if (destination_) {
            status.backupSpan = BackupSpan::of(*destination_);
            if (hasSeveralDestinations())
                status.spanDestination = BackupSpan::Destination{displayName()};
        }
        if (!reading_.destinations)
            return;
        for (const TMDestination& destination : *reading_.destinations) {
            if (const std::optional<Time> newest = destination.latestBackupDate())
                status.newestBackups.emplace(destination.id, *newest);
            status.destinationNames.emplace(
                destination.id, WatchdogStatus::destinationName(destination.displayName(), formatting_.locale));
        }
    }

    const TimeMachineReading& reading_;
    const BackupHealth::Report& report_;
    const StatusFormatting& formatting_;
    const TMDestination* destination_ = nullptr; // the one that the report is about
    std::vector<WatchdogStatus::DestinationLine> lines_;
};

} // namespace

WatchdogStatus WatchdogStatus::make(
    const TimeMachineReading& reading, const BackupHealth::Report& report, const Formatting& formatting)
{
    return Builder(reading, report, formatting).build();
}

} // namespace corvane
