#include "Sources/WatchdogStatus/WidgetContentBuilder.h"

#include "Platform/Language/Wording.h"
#include "Sources/WatchdogStatus/StatusTexts.h"
#include "Sources/WatchdogStatus/WatchdogStatus.h"

#include <algorithm>

namespace corvane {

using platform::counted;
using platform::Time;

namespace {

/// Only the destination that the report is about, where there are several: the widget has room for one. A backup that
/// runs may go to any of them.
TimeMachineReading focused(TimeMachineReading reading, const BackupHealth::Report& report)
{
    if (reading.isRunning() || !reading.destinations || !report.destinationID)
        return reading;
    const auto found = std::ranges::find(*reading.destinations, *report.destinationID, &TMDestination::id);
    if (found != reading.destinations->end())
        reading.destinations = {TMDestination(*found)};
    return reading;
}

WidgetContent::Badge badgeOf(const WatchdogStatus& status)
{
    switch (status.badge) {
    case WatchdogStatus::Badge::protected_: return WidgetContent::Badge::protected_;
    case WatchdogStatus::Badge::inProgress: return WidgetContent::Badge::inProgress;
    case WatchdogStatus::Badge::attention: return WidgetContent::Badge::attention;
    case WatchdogStatus::Badge::unknown: break;
    }
    return WidgetContent::Badge::unknown;
}

/// One content in the making.
class ContentBuilder {
public:
    ContentBuilder(
        const WidgetInputs& inputs, Time now, const platform::Calendar& calendar, const platform::Locale& locale)
        : inputs_(inputs),
          formatting_{now, calendar, locale},
          report_(BackupHealth::evaluate(inputs.timeMachine.destinations, inputs.timeMachine.status,
              BackupHealth::attachedDestinations(inputs.timeMachine.infos, inputs.timeMachine.status), now, {},
              inputs.stall)),
          status_(WatchdogStatus::make(focused(inputs.timeMachine, report_), report_,
              {now, calendar, locale, std::string(WidgetElapsed::marker)}))
    {}

    WidgetContent build() const
    {
        WidgetContent content;
        content.badge = badgeOf(status_);
        content.attention = status_.tone == WatchdogStatus::Tone::attention;
        content.headline = status_.headline;
        content.subtitle = subtitle(status_.popoverSubtitle);
        content.wideSubtitle = subtitle(status_.subtitle);
        addLines(content);
        addStrip(content);
        addFacts(content);
        // tr: Large widget's footer: when Quillmere last read Time Machine's status. %@: a time of day, such as
        // “14:22”.
        content.checked = engineString({"Checked %@", formatting_.dayAndTime(inputs_.checkedAt)});
        content.link = content.attention || status_.badge == WatchdogStatus::Badge::unknown ? WidgetLink::health
                                                                                            : WidgetLink::glance;
        content.accessibilityLabel = status_.popoverHeaderLabel();
        content.firstBackup =
            hasDestinations() && std::ranges::all_of(*inputs_.timeMachine.destinations,
                                     [](const TMDestination& destination) { return destination.backupDates.empty(); });
        if (report_.latestBackup && (countsOn(status_.subtitle) || countsOn(status_.popoverSubtitle)))
            content.elapsed = WidgetElapsed{*report_.latestBackup, formatting_.locale.identifier()};
        return content;
    }

private:
    bool hasDestinations() const
    {
        return inputs_.timeMachine.destinations && !inputs_.timeMachine.destinations->empty();
    }

    static bool countsOn(const std::optional<std::string>& subtitle)
    {
        return subtitle && subtitle->find(WidgetElapsed::marker) != std::string::npos;
    }

    std::optional<WidgetText> subtitle(const std::optional<std::string>& text) const
    {
        if (!text)
            return std::nullopt;
        std::vector<std::string> names;
        if (hasDestinations()) {
            for (const TMDestination& destination : *inputs_.timeMachine.destinations)
                names.push_back(WatchdogStatus::destinationName(destination.displayName(), formatting_.locale));
        }
        return WidgetContentBuilder::subtitleText(*text, std::move(names));
    }

    void addLines(WidgetContent& content) const
    {
        const auto phrases =
            TrackingStatus::Phrases::standard(formatting_.now, formatting_.calendar, formatting_.locale);
        const auto tracking = TrackingStatus::popoverLine(inputs_.pipeline, inputs_.storeProblem, phrases);
        const bool warns = tracking && tracking->tone == TrackingStatus::Tone::attention;
        std::optional<WidgetLine> trackingLine;
        if (tracking)
            trackingLine = WidgetLine{"tracking", warns ? "exclamationmark.triangle.fill" : "info.circle",
                tracking->text, warns, WidgetLink::health};

        if (warns)
            content.lines.push_back(*trackingLine);
        if (statusTexts::isPendingCurrent(
                status_, inputs_.pending, report_.latestBackup, inputs_.pendingConfirmedAt, formatting_.now)) {
            if (const auto text = statusTexts::pendingText(*inputs_.pending, formatting_))
                content.lines.push_back({"pending", "doc.badge.clock", *text, false, WidgetLink::notBackedUpYet});
        }
        if (const auto text = WatchdogStatus::atRiskText(inputs_.riskCount, inputs_.riskCountedAt, formatting_.now))
            content.lines.push_back({"risk", "exclamationmark.triangle", *text, false, WidgetLink::lastCopyAtRisk});
        if (trackingLine && !warns)
            content.lines.push_back(*trackingLine);

        if (warns)
            content.footLine = trackingLine;
        else if (const auto text = status_.nextBackupText(formatting_.now, formatting_.calendar, formatting_.locale))
            content.footLine = WidgetLine{"next", "clock", *text, false, WidgetLink::health};
    }

    void addStrip(WidgetContent& content) const
    {
        if (status_.needsFullDiskAccess) {
            // tr: Widget, in place of the backups strip when Quillmere can't read Time Machine's status (Full Disk
            // Access missing).
            const std::string note = engineString("Needs Full Disk Access");
            if (status_.subtitle != note && status_.popoverSubtitle != note)
                content.stripNote = note;
        } else if (hasDestinations()) {
            content.strip = WidgetContentBuilder::strip(
                inputs_, report_, formatting_.now, formatting_.calendar, formatting_.locale);
        }
    }

    void addFacts(WidgetContent& content) const
    {
        if (report_.latestBackup && status_.backupSpan)
            content.facts.push_back({"span",
                // tr: Large widget: label of how far back the backups go; the value (“3 Sep (35 days)”) is right of it.
                engineString("Backups go back to"), spanText(*status_.backupSpan), WidgetLink::health});
        else if (!report_.latestBackup && report_.firstAttempt)
            content.facts.push_back({"trying",
                // tr: Large widget: label of when the first backup was first tried; the value (“today 09:40”) is right
                // of it.
                engineString("Trying since"), formatting_.dayAndTime(*report_.firstAttempt, true), WidgetLink::health});
    }

    std::string spanText(const BackupSpan& span) const
    {
        const platform::Calendar& calendar = formatting_.calendar;
        const std::int64_t days = span.daysSinceOldest(formatting_.now, calendar);
        if (days < 1)
            // tr: Large widget: how far back the backups go, when the oldest one is from today (after “Backups go back
            // to”).
            return engineString("today");
        const bool isThisYear = calendar.fields(span.oldest).year == calendar.fields(formatting_.now).year;
        const std::string day = formatting_.dateText(span.oldest, isThisYear ? "dMMM" : "dMMMy");
        // tr: Large widget: how far back the backups go, after “Backups go back to”. %1$@: the oldest backup's day,
        // such as “3 Sep”; %2$lld: how many days ago.
        return engineString({counted("%@ (%lld day)", "%@ (%lld days)"), day, days});
    }

    const WidgetInputs& inputs_;
    const StatusFormatting formatting_;
    const BackupHealth::Report report_;
    const WatchdogStatus status_;
};

WidgetContent standing(
    WidgetContent::Kind kind, WidgetContent::Badge badge, const std::string& headline, const std::string& subtitle)
{
    WidgetContent content;
    content.kind = kind;
    content.badge = badge;
    content.headline = headline;
    content.subtitle = content.wideSubtitle = WidgetText{subtitle, std::nullopt, std::nullopt};
    content.link = WidgetLink::health;
    content.accessibilityLabel = platform::concat(statusTexts::replacing(headline, "\u00A0", " "), ", ", subtitle);
    return content;
}

} // namespace

WidgetContent WidgetContentBuilder::content(
    const WidgetInputs& inputs, Time now, const platform::Calendar& calendar, const platform::Locale& locale)
{
    return ContentBuilder(inputs, now, calendar, locale).build();
}

WidgetContent WidgetContentBuilder::notRunning()
{
    return standing(WidgetContent::Kind::notRunning, WidgetContent::Badge::notRunning,
        // tr: Widget headline after Quillmere was quit.
        engineString("Quillmere isn’t running"),
        // tr: Widget subtitle under “Quillmere isn’t running”.
        engineString("Open it to keep watching your backups"));
}

WidgetContent WidgetContentBuilder::stale(
    Time checkedAt, Time now, const platform::Calendar& calendar, const platform::Locale& locale)
{
    const std::string when = WatchdogStatus::dayAndTimePhrase(checkedAt, now, calendar, locale);
    return standing(WidgetContent::Kind::stale, WidgetContent::Badge::stale,
        // tr: Widget headline when Quillmere hasn't checked the backups for 20 minutes (it crashed or hangs). %@: a
        // time, or a day and time, such as “11:40” or “yesterday 11:40”.
        engineString({"Not checked since %@", when}),
        // tr: Widget subtitle under “Not checked since 11:40”.
        engineString("Open Quillmere to check backups"));
}

WidgetText WidgetContentBuilder::subtitleText(const std::string& text, std::vector<std::string> names)
{
    constexpr std::int64_t longestName = 24;
    std::ranges::stable_sort(names, std::greater(), platform::characterCount); // a name may begin with another one
    for (const std::string& name : names) {
        const std::string beginning = platform::concat(name, statusTexts::partSeparator);
        if (text.starts_with(beginning))
            return {text, name, text.substr(beginning.size())};
    }
    for (const std::string& name : names) {
        if (platform::characterCount(name) > longestName && text.find(name) != std::string::npos)
            return {statusTexts::replacing(text, name, platform::truncatedInMiddle(name, longestName)), {}, {}};
    }
    return {text, std::nullopt, std::nullopt};
}

} // namespace corvane
