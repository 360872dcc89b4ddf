/*
 * Judges how current the backups are and puts the result in a sentence. evaluate settles
 * unreadable or empty destinations first, then takes the destination with the newest backup,
 * counts its unfinished attempts and passes them to verdict with the age and any stall. Where no
 * destination has a backup, neverBackedUp measures from the first attempt instead. The message is
 * chosen last, since it depends on the verdict and its cause.
 */
#include "Sources/Health/BackupHealth.h"

#include "Sources/Health/BackupHealthTexts.h"

#include <algorithm>
#include <utility>

namespace corvane::BackupHealth {

using platform::Time;

namespace {

using Name = std::optional<std::string>;

/// The overdue age counts whatever else is wrong.
bool isOverdue(double age, const Thresholds& thresholds)
{
    // A stall takes over the cause, so the cause can't tell this. Both limits are tested because
    // the fields can be set one by one, with the alert age below the warning age.
    return age >= thresholds.warnAfter || age >= thresholds.alertAfter;
}

const TMDestination* find(const std::vector<TMDestination>& destinations, const std::optional<std::string>& id)
{
    const auto found = std::find_if(destinations.begin(), destinations.end(),
        [&](const TMDestination& destination) { return destination.id == id; });
    return found == destinations.end() ? nullptr : &*found;
}

Name nameOfStalled(
    const BackupStall& stall, const std::vector<TMDestination>& destinations, const std::optional<TMStatus>& status)
{
    // The stall's own ID comes first, then that of the status. With neither, find matches nothing,
    // and a sole destination is taken below.
    const TMDestination* stalled =
        find(destinations, stall.destinationID || !status ? stall.destinationID : status->destinationID);
    if (!stalled && destinations.size() == 1)
        stalled = &destinations.front();
    return stalled ? stalled->displayName() : std::nullopt;
}

/// The one with the newest backup; the first of equals, and nothing where there are no backups.
const TMDestination* lastBackedUp(const std::vector<TMDestination>& destinations, Time now)
{
    // The flag is compared first, so a date far ahead of the clock loses to a plausible one,
    // however new it looks. A destination without a date ranks last.
    const auto rank = [&](const TMDestination& destination) {
        const std::optional<Time> last = destination.lastBackupDate(now);
        return std::pair(last && !platform::isFarAhead(*last, now), last);
    };
    const auto isOlder = [&](const TMDestination& a, const TMDestination& b) { return rank(a) < rank(b); };
    const auto latest = std::max_element(destinations.begin(), destinations.end(), isOlder);
    // Relies on a list that isn't empty, which evaluate has checked.
    return latest->backupDates.empty() ? nullptr : &*latest;
}

std::optional<Time> earliest(const std::vector<Time>& times)
{
    const auto first = std::min_element(times.begin(), times.end());
    return first == times.end() ? std::nullopt : std::optional(*first);
}

Report neverBackedUp(const std::vector<TMDestination>& destinations, const std::optional<TMStatus>& status, Time now,
    const Thresholds& thresholds, const std::optional<BackupStall>& stall)
{
    const bool running = status && status->running;
    const TMDestination* backingUp = running ? find(destinations, status->destinationID) : nullptr;
    // A running backup whose destination is unknown or not listed is put down to the first in the
    // list.
    const TMDestination& target = backingUp ? *backingUp : destinations.front();
    // overdue takes its default from the verdict at this point, still unknown, so it starts false
    // and must be set on both ways below.
    Report report{.destinationID = target.id,
        .unfinishedAttempts = countUnfinishedAttempts(target, status, now),
        .stall = stall,
        .firstAttempt = earliest(target.attemptDates)};
    if (!running) {
        report.verdict = Verdict::alert;
        report.message = texts::neverCompleted(target.displayName());
        report.overdue = true;
        return report;
    }
    // The first attempt stands in for the missing backup. Two days ago is 172800 s, above the
    // default 86400 but below 259200: a warning and, without a stall, the text that it takes long.
    const double age = report.firstAttempt ? std::max(0.0, now - *report.firstAttempt) : 0;
    const Judgement judgement = verdict(report.unfinishedAttempts, thresholds, stall, age);
    report.verdict = judgement.verdict;
    report.cause = judgement.cause;
    report.overdue = isOverdue(age, thresholds);
    if (stall)
        report.message = stallMessage(*stall, nameOfStalled(*stall, destinations, status), now);
    else if (judgement.verdict == Verdict::ok || !report.firstAttempt)
        report.message = texts::firstIsRunning(target.displayName());
    else
        report.message = texts::firstTakesLong(target.displayName(), agoText(age));
    return report;
}

/// What to say of backups that were made, with no stall.
std::string ageMessage(const Report& report, const TMDestination& destination, bool running, const Attached& attached,
    const std::string& ago)
{
    const Name name = destination.displayName();
    if (report.cause == Cause::unfinishedAttempts)
        return texts::attemptsFailed(report.unfinishedAttempts, name, ago);
    if (report.verdict == Verdict::ok)
        return texts::lastBackup(ago, name);
    if (running)
        return texts::lastBackupWhileRunning(ago, name);
    const auto known = attached.find(destination.id);
    // Only an entry of false counts as away. Without an entry nothing is known, and the message
    // leaves the connection out.
    const bool isAway = known != attached.end() && !known->second;
    return isAway ? texts::lastBackupNotConnected(ago, name) : texts::lastBackup(ago, name);
}

} // namespace

Report evaluate(const std::optional<std::vector<TMDestination>>& destinations, const std::optional<TMStatus>& status,
    const Attached& attached, Time now, const Thresholds& thresholds, const std::optional<BackupStall>& anyStall)
{
    if (!destinations)
        return {.verdict = Verdict::unknown, .message = texts::unreadable()};
    // overdue is true here by its default, for an alert whose cause is age.
    if (destinations->empty())
        return {.verdict = Verdict::alert, .message = texts::noDestination()};

    const bool running = status && status->running;
    const std::optional<BackupStall> stall = running ? anyStall : std::nullopt;
    const TMDestination* destination = lastBackedUp(*destinations, now);
    if (!destination)
        return neverBackedUp(*destinations, status, now, thresholds, stall);

    const Time latest = *destination->lastBackupDate(now);
    // A last backup slightly ahead of the clock gives age 0, not a negative one.
    const double age = std::max(0.0, now - latest);
    const std::int64_t attempts = countUnfinishedAttempts(*destination, status, now);
    const Judgement judgement = verdict(attempts, thresholds, stall, age);
    Report report{.verdict = judgement.verdict,
        .latestBackup = latest,
        .destinationID = destination->id,
        .cause = judgement.cause,
        .unfinishedAttempts = attempts,
        .stall = stall,
        .overdue = isOverdue(age, thresholds)};
    report.message = stall ? stallMessage(*stall, nameOfStalled(*stall, *destinations, status), now)
                           : ageMessage(report, *destination, running, attached, agoText(age));
    return report;
}

// The order of the tests settles which cause is reported. A stall gives at least a warning, even
// at age 0. With the default limits and no stall, three unfinished attempts at 100000 s warn for
// age, at 30000 s for the attempts, and at 20000 s give ok.
Judgement verdict(
    std::int64_t unfinishedAttempts, const Thresholds& thresholds, const std::optional<BackupStall>& stall, double age)
{
    if (stall)
        return {age >= thresholds.alertAfter ? Verdict::alert : Verdict::warning, Cause::stalled};
    if (age >= thresholds.alertAfter)
        return {Verdict::alert, Cause::age};
    if (age >= thresholds.warnAfter)
        return {Verdict::warning, Cause::age};
    if (unfinishedAttempts >= thresholds.unfinishedAttempts && age >= thresholds.unfinishedAttemptsMinAge)
        return {Verdict::warning, Cause::unfinishedAttempts};
    return {Verdict::ok, Cause::age};
}

std::int64_t countUnfinishedAttempts(const TMDestination& destination, const std::optional<TMStatus>& status, Time now)
{
    // Without a status it can't be told whether one of the attempts is still running.
    if (!status)
        return 0;
    const std::optional<Time> latest = destination.lastBackupDate(now); // nothing lies before every attempt
    const std::int64_t count = std::count_if(destination.attemptDates.begin(), destination.attemptDates.end(),
        [&](Time attempt) { return attempt > latest && !platform::isFarAhead(attempt, now); });
    const bool oneIsRunning = status->running && (!status->destinationID || status->destinationID == destination.id);
    // Three attempts with one running count as 2, below the default limit. The lower bound covers
    // a run that isn't among the attempts yet, where the count may be 0.
    return oneIsRunning ? std::max<std::int64_t>(0, count - 1) : count;
}

Attached attachedDestinations(const std::vector<TMDestinationInfo>& infos, const std::optional<TMStatus>& status)
{
    Attached attached;
    for (const TMDestinationInfo& info : infos) {
        // A server's volume is mounted only while it is needed: without a mount point nothing is known of it.
        if (info.mountPoint || (info.kind && info.kind->isLocal()))
            attached[info.id] = info.mountPoint.has_value();
    }
    // Comes after the loop, so that the mount point of a running backup overrides an entry of
    // false.
    if (status && status->running && status->destinationID && status->destinationMountPoint)
        attached[*status->destinationID] = true;
    return attached;
}

} // namespace corvane::BackupHealth
