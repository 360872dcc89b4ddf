/*
 * Draws the popover, the settings, tracking and update views and the menu bar icon in a fixed set
 * of states and compares them as pictures, once for each language and colour scheme. Two functions
 * list the views, sheetOf lays a list out in columns on one sheet, and the test hands the sheet to
 * the picture check under a name made of language and scheme. The samples read the current locale
 * while they are built, so the lists are made anew inside the loop, after the language override is
 * in place.
 */
#include "Corvane/Popover/MenuBarIcon.h"
#include "Corvane/Settings/SettingsView.h"
#include "Corvane/Shell/TrackingSection.h"
#include "Corvane/Shell/Updates/UpdateView.h"
#include "Platform/Foundation/Text.h"
#include "Platform/Interface/Shown.h"
#include "Platform/Interface/Views.h"
#include "Sources/Pipeline/PipelineStatus.h"
#include "Tests/Corvane/Popover/SamplePopovers.h"
#include "Tests/Support/PictureCheck.h"

#include <gtest/gtest.h>

using namespace corvane;
using namespace platform::durations;
using namespace platform::ui;
using platform::updates::UpdateError;
using samples::backedUp;
using samples::now;

namespace {

// Shared by the popover line and the tracking section, so both sheets tell of the same failure,
// one hour before the samples' fixed time.
const TrackingStatus::StoreProblem storeProblem{"database or disk is full", now - hour};

// A function and not a constant, because it reads the current locale at each call. A constant
// would be made before the test sets its first language.
TrackingStatus::Phrases phrases()
{
    return TrackingStatus::Phrases::standard(now, platform::Calendar::current(), UILanguage::currentLocale());
}

// Puts as many lines as possible into one popover. samples::popover fills only the next line, so
// the others are set by hand afterwards.
StatusPopover withEveryLine()
{
    // Three destinations in one reading: A copied 12 minutes ago, B three days ago, and C without
    // a backup date and with a name long enough to strain the layout.
    TimeMachineReading reading = backedUp(12 * minute);
    reading.destinations->push_back({.id = "B", .volumeName = "Travel SSD", .backupDates = {now - 3 * day}});
    reading.destinations->push_back({.id = "C", .volumeName = "The old disk in the cupboard under the stairs"});
    StatusPopover popover = samples::popover(reading);
    popover.lines.tracking = TrackingStatus::popoverLine(std::nullopt, storeProblem, phrases());
    popover.lines.pending = popover.status.pendingLine(PendingSummary{now - 12 * minute, {12, 2}}, now - 12 * minute,
        now, now, platform::Calendar::current(), UILanguage::currentLocale());
    popover.lines.risk = WatchdogStatus::atRiskText(2, now, now);
    popover.lines.update = "1.0.1";
    popover.loginNeedsApproval = true;
    return popover;
}

// The order is part of the pictures: sheetOf fills its columns in this order, so a state inserted
// in the middle moves all that follow it.
Elements popovers()
{
    StatusPopover beta = samples::popover(backedUp(12 * minute));
    beta.lines.feedback = true;
    // The running backup names destination A, the id that backedUp gives its only destination, so
    // the status and the reading belong together.
    TimeMachineReading running = backedUp(hour);
    running.status = {.running = true, .backupPhase = "Copying", .destinationID = "A", .percent = 0.42};
    TimeMachineReading detached = backedUp(4 * day);
    // Without a mount point the disk counts as known but not attached. The index 0 is valid
    // because backedUp fills in exactly one info.
    detached.infos[0].mountPoint.reset();
    // Ten states. The one with an empty destinations vector differs from the two with errors:
    // there the list is present and empty, here it is not set at all.
    return {
        StatusPopover{.status = WatchdogStatus::checking(), .isChecking = true},
        beta,
        samples::popover(running),
        withEveryLine(),
        samples::popover(backedUp(26 * hour)),
        samples::popover(detached),
        samples::popover(running, BackupStall{now - 3 * hour}),
        samples::popover({.destinations = std::vector<TMDestination>(), .status = TMStatus()}),
        samples::popover({.errors = {"Preferences: Permission denied"}}),
        samples::popover({.errors = {"Preferences: damaged"}}),
    };
}

Elements windows()
{
    const Binding<bool> on = Binding<bool>::constant(true);
    const platform::updates::Release release{"1.1.0", 12, "Restores are faster.\nThe widget shows stalled backups."};
    TrackingStatus tracking = TrackingStatus::make({std::nullopt, storeProblem}, phrases());
    // Added by hand because the store problem alone yields no such row: one with a count, a button
    // and a note about the connection.
    tracking.rows.push_back({"Older backups", "3 of 31 scanned", TrackingStatus::Tone::normal, {{.title = "Scan Now"}},
        TrackingStatus::connectsUntilDoneLine("Studio NAS"), 9});
    const auto icon = [](bool dot) {
        return Canvas([dot](Drawing& drawing, Size size) { MenuBarIcon::draw(drawing, size, dot); }) | frame(28, 28);
    };
    // Eight views, which make two full columns of four. The update view appears without an
    // outcome, with a release, with an empty outcome and with a failed signature.
    return {
        SettingsView{Binding<bool>::constant(false)},
        SettingsView{on, true,
            UILanguage::localized({"Could not disable launch at login: %@",
                "cannot remove /home/me/.config/autostart: Permission denied"}),
            {}, on},
        TrackingSection{tracking} | padding(16) | frame({.width = 460}),
        HStack({icon(false), icon(true)}),
        UpdateView{std::nullopt, "1.0"},
        UpdateView{{{.update = release}}, "1.0"},
        UpdateView{platform::updates::Updater::Outcome(), "1.0"},
        UpdateView{{{.failure = UpdateError::Kind::signature}}, "1.0"},
    };
}

// Splits the views into columns from top to bottom. Ten views at four per column start columns at
// 0, 4 and 8, and the last holds two. perColumn must not be 0, or the loop would not advance.
Element sheetOf(const Elements& views, std::size_t perColumn)
{
    Elements columns;
    for (std::size_t first = 0; first < views.size(); first += perColumn) {
        Elements column;
        // The minimum ends a short last column at the last view: for first = 8 it is min(10, 12) =
        // 10.
        for (std::size_t index = first; index < std::min(views.size(), first + perColumn); ++index)
            column.push_back(views[index] | idealSize() | background(Color::windowBackground));
        columns.push_back(VStack({.spacing = 12}, column));
    }
    return HStack({.alignment = Vertical::top, .spacing = 12}, columns) | padding(12) |
           background(Color(0.5, 0.5, 0.5));
}

TEST(ShellPictures, EveryStateIsDrawn)
{
    for (const std::string& language : pictures::languages()) {
        // Must stand before the sheets are built and live until both are checked, since the texts
        // are made from the current locale.
        const UILanguage::Override inLanguage(language);
        for (const ColorScheme scheme : pictures::schemes()) {
            // The language goes in here as well: the override serves the texts made by the
            // samples, the environment serves the views while they are shown.
            const Environment environment{.locale = language, .colorScheme = scheme, .scale = 2};
            const std::string name = platform::concat(language, scheme == ColorScheme::dark ? "-dark" : "-light");
            Shown popoverSheet(sheetOf(popovers(), 4), {}, environment);
            pictures::check(popoverSheet, "popover-" + name);
            Shown windowSheet(sheetOf(windows(), 4), {}, environment);
            pictures::check(windowSheet, "windows-" + name);
        }
    }
}

} // namespace
