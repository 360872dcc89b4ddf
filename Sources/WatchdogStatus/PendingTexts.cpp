#include "Sources/WatchdogStatus/StatusTexts.h"

namespace corvane {

using platform::counted;
using platform::Time;
using namespace statusTexts;

namespace {

constexpr double freshPending = 1800;
constexpr double freshRisk = 86400;
constexpr double dateSlack = 60;

std::string pendingCounts(const GlancePending& pending, const platform::Locale& locale)
{
    const std::string documents =
        // tr: Count inside the line “… changed since …” of what is not backed up yet, alone or joined with projects.
        UILanguage::engineString({counted("%lld document", "%lld documents"), pending.documents}, locale);
    const std::string projects =
        // tr: Count of project folders (a folder with .git, Package.swift and the like) inside the line “… changed
        // since …” of what is not backed up yet.
        UILanguage::engineString({counted("%lld project", "%lld projects"), pending.projects}, locale);
    if (pending.documents < 1)
        return projects;
    if (pending.projects < 1)
        return documents;
    // tr: Two counts joined inside the line “… changed since …”. %1$@: the documents; %2$@: the projects.
    return engineString({"%@ and %@", documents, projects});
}

} // namespace

std::optional<std::string> statusTexts::pendingText(const PendingSummary& summary, const StatusFormatting& formatting)
{
    const GlancePending& pending = summary.pending;
    if (pending.documents < 1 && pending.projects < 1)
        return std::nullopt;
    const std::string when = formatting.dayAndTime(summary.backup);
    const std::string counts = pendingCounts(pending, formatting.locale);
    if (pending.mayBeIncomplete)
        // tr: Popover and widget: what is not backed up yet, when there may be more. %1$@: the counts, such as “12
        // documents and 1 project”; %2$@: the last backup's time, or day and time.
        return engineString({"At least %@ changed since %@", counts, when});
    // tr: Popover and widget: what is not backed up yet. %1$@: the counts, such as “12 documents and 1 project”; %2$@:
    // the last backup's time, or day and time.
    return engineString({"%@ changed since %@", counts, when});
}

bool statusTexts::isPendingCurrent(const WatchdogStatus& status, const std::optional<PendingSummary>& summary,
    const std::optional<Time>& latestBackup, const std::optional<Time>& confirmedAt, Time now)
{
    return summary && latestBackup && confirmedAt && status.isReadableGiven(latestBackup) &&
           status.badge != WatchdogStatus::Badge::inProgress && now - *confirmedAt <= freshPending &&
           *latestBackup - summary->backup <= dateSlack;
}

std::optional<std::string> WatchdogStatus::pendingLine(const std::optional<PendingSummary>& summary,
    const std::optional<Time>& latestBackup, const std::optional<Time>& confirmedAt, Time now,
    const platform::Calendar& calendar, const platform::Locale& locale) const
{
    if (!isPendingCurrent(*this, summary, latestBackup, confirmedAt, now))
        return std::nullopt;
    return pendingText(*summary, {now, calendar, locale});
}

std::optional<std::string> WatchdogStatus::atRiskText(
    const std::optional<std::int64_t>& count, const std::optional<Time>& countedAt, Time now)
{
    if (count.value_or(0) <= 0 || !countedAt || now - *countedAt >= freshRisk)
        return std::nullopt;
    // tr: Popover and widget: documents no longer on this Mac whose last backed-up copy Time Machine will remove.
    return engineString({counted("Last copy of %lld document at risk", "Last copy of %lld documents at risk"), *count});
}

} // namespace corvane
