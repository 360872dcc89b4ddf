/*
 * Stacks the verdict, the span of the backups, leftovers, destinations, errors, a settings link
 * and change tracking in one scrolling column. Helpers for blocks that may have nothing to show
 * return an empty element, so `body` can list them all and fixes little more than their order.
 * They read the view's values and change none of them; what the user does leaves through
 * `perform`, which the header and the settings link share, or through `trackingAction`.
 */
#include "Corvane/Browser/Health/BackupHealthView.h"

#include "Corvane/Browser/Health/LeftoversLine.h"
#include "Corvane/Browser/Text/Footnote.h"
#include "Corvane/Popover/VerdictHeader.h"
#include "Corvane/Shell/AttentionColors.h"
#include "Corvane/Shell/TrackingSection.h"
#include "Platform/Interface/Views.h"
#include "Sources/Base/UILanguage.h"

namespace corvane {

using namespace platform::ui;

namespace {

Element healthColumn(double spacing, Elements members)
{
    return VStack({.alignment = Horizontal::leading, .spacing = spacing}, std::move(members));
}

Element deletionWarning(const BackupSpan::Jump& jump, const BackupSpan::TimeText& moment)
{
    // The symbol is left out of speech and the two texts are combined, so that a screen reader
    // meets the warning and its notice as one item.
    return HStack({.alignment = Vertical::firstTextBaseline, .spacing = 6},
               {
                   Symbol("exclamationmark.triangle.fill") | unspoken(),
                   healthColumn(2, {Text(jump.warningText()) | idealHeight(), footnote(jump.noticedText(moment))}),
               }) |
           font(12, Weight::semibold) | foreground(CorvaneAttention) | tooltip(BackupSpan::deletedHelp()) |
           speech({.children = Speech::Children::combined});
}

Element spanBlock(const BackupHealthView& view, const BackupSpan& span)
{
    const BrowserText& text = view.text;
    // Both lambdas word a date through the same `text`: `day` in its short form, `moment` as it
    // reads within a sentence. The span's texts take them as arguments.
    const auto day = [&](platform::Time date) { return text.shortDay(date); };
    const auto moment = [&](platform::Time date) { return text.dateInSentence(date); };
    const Element reach = healthColumn(
        2, {
               Text(span.goesBackText(text.now, text.calendar, day)) | font(12),
               when(view.moved && !view.jump, [&] { return footnote(view.moved->earlierText(moment, day)); }),
           });
    // A jump takes the place of the footnote about the move: with both set, the warning alone
    // follows the line on how far back the backups go.
    return healthColumn(8, {reach, when(view.jump, [&] { return deletionWarning(*view.jump, moment); })});
}

Element leftoversLine(const BackupHealthView& view, const BackupLeftovers::Report& report)
{
    // The fields are filled by position, so this must follow their order in `LeftoversLine`. The
    // two empty ones are the latest backup and the disk's name, set below where they apply.
    LeftoversLine line{report, view.text, std::nullopt, std::nullopt, view.leftoverDatesShown};
    const WatchdogStatus& status = view.status;
    // A disk without an entry keeps an empty `latestBackup`, which the line passes on to the
    // report's `detailText`.
    if (const auto newest = status.newestBackups.find(report.destinationID); newest != status.newestBackups.end())
        line.latestBackup = newest->second;
    // With a single report the name stays empty. With two, both lines get one, and a disk that
    // `destinationNames` doesn't list gets the name made for an unknown destination.
    if (view.leftovers.size() > 1) {
        const auto name = status.destinationNames.find(report.destinationID);
        line.destination = name != status.destinationNames.end()
                               ? name->second
                               : WatchdogStatus::destinationName(std::nullopt, view.text.locale);
    }
    return line;
}

Element spanAndLeftovers(const BackupHealthView& view)
{
    // Without this check, a page with neither a span nor leftovers would get a column with no
    // content instead of an empty element.
    if (!view.status.backupSpan && view.leftovers.empty())
        return {};
    return healthColumn(
        8, {
               when(view.status.backupSpan, [&](const BackupSpan& span) { return spanBlock(view, span); }),
               each(view.leftovers, &BackupLeftovers::Report::destinationID,
                   [&](const BackupLeftovers::Report& report) { return leftoversLine(view, report); }),
           });
}

/// Nothing without rows.
Element titledGrid(const std::string& title, Elements rows)
{
    if (rows.empty())
        return {};
    return healthColumn(
        8, {
               Text(title) | font(11, Weight::semibold) | foreground(Color::secondary) | speech({.isHeader = true}),
               Grid({.columnSpacing = 16, .rowSpacing = 6}, std::move(rows)) | font(12),
           });
}

Element destinationsBlock(const WatchdogStatus& status)
{
    Elements rows;
    // Each line gives two cells, so the names share one column of the grid and the details the
    // other.
    for (const WatchdogStatus::DestinationLine& line : status.destinationLines)
        rows.push_back(GridRow({Text(line.name), Text(line.detail) | foreground(Color::secondary)}));
    // tr: Backup Health: title of the list of backup disks.
    return titledGrid(UILanguage::localized("Destinations"), std::move(rows));
}

Element detailsBlock(const WatchdogStatus& status)
{
    Elements rows;
    // An error takes a single cell, and its text can be selected, for instance to copy it.
    for (const std::string& detail : status.errorDetails)
        rows.push_back(GridRow({Text(detail) | foreground(Color::secondary) | selectable()}));
    // tr: Backup Health: title of the errors met while reading Time Machine's state.
    return titledGrid(UILanguage::localized("Details"), std::move(rows));
}

/// Nothing where the header's button does the same.
Element settingsLink(const BackupHealthView& view)
{
    // Serves twice: to compare with the header's action, and as what the link performs. Without a
    // primary action the link is shown.
    const WatchdogStatus::Action openSettings{WatchdogStatus::Action::Kind::openTimeMachineSettings};
    if (view.status.primaryAction && view.status.primaryAction->action == openSettings)
        return {};
    // tr: Backup Health: link to the system's settings.
    return Button(UILanguage::localized("Open Time Machine Settings…"),
               [perform = view.perform, openSettings] { perform(openSettings); }) |
           linkButtons() | font(12);
}

} // namespace

Element BackupHealthView::body() const
{
    const Element blocks =
        healthColumn(18, {
                             // The header's own padding lies outside the column, except below it.
                             VerdictHeader{status, false, perform} | padding({.horizontal = -16, .top = -16}),
                             spanAndLeftovers(*this),
                             destinationsBlock(status),
                             detailsBlock(status),
                             settingsLink(*this),
                             when(tracking,
                                 [this](const TrackingStatus& shown) {
                                     // The divider is grouped with the section, so that neither
                                     // appears without a tracking status.
                                     return group({Divider(), TrackingSection{shown, trackingAction}});
                                 }),
                         });
    // The width is capped before the padding is added: the blocks get at most 520, or 576 with 28
    // on both sides, and stay at the left of a wider page.
    return ScrollView({.takesFocus = true}, blocks | frame({.maxWidth = 520, .alignment = Alignment::leading}) |
                                                padding(28) | fillWidth(Horizontal::leading));
}

} // namespace corvane
