/*
 * Shows a summary of one disk's leftovers, a button under it and, while that is switched on, a
 * grid of dates and folder names. `body` owns the one piece of state: it hands the state itself to
 * `datesToggle`, which flips it, and reads its value to decide whether `leftoverDates` is built.
 */
#include "Corvane/Browser/Health/LeftoversLine.h"

#include "Corvane/Browser/Text/Footnote.h"
#include "Platform/Interface/Views.h"
#include "Sources/Base/UILanguage.h"

namespace corvane {

using namespace platform::ui;

namespace {

Element leftoversSummary(const LeftoversLine& line)
{
    const auto day = [&](platform::Time date) { return line.text.shortDay(date); };
    const auto moment = [&](platform::Time date) { return line.text.dateInSentence(date); };
    // Combined for speech, so that the summary and its detail are read as one item, apart from the
    // button below.
    return VStack({.alignment = Horizontal::leading, .spacing = 2},
               {
                   Text(line.report.lineWithDiskName(day, line.destination)) | font(12) | idealHeight(),
                   footnote(line.report.detailText(line.latestBackup, moment)),
               }) |
           speech({.children = Speech::Children::combined});
}

Element datesToggle(const State<bool>& isOpen)
{
    // tr: Backup Health: hides the list of stuck backup leftovers' dates.
    const std::string title = *isOpen ? UILanguage::localized("Hide Dates")
                                      // tr: Backup Health: shows the dates (and folder names) of the stuck backup
                                      // leftovers.
                                      : UILanguage::localized("Show Dates");
    // The same symbol serves both states: turned by 90 degrees it points down at the open list. It
    // is unspoken because the button's speech value tells the state.
    const HStack label({.spacing = 3}, {
                                           Symbol("chevron.right") | font(8, Weight::semibold) |
                                               foreground(Color::tertiary) | rotated(*isOpen ? 90 : 0) | unspoken(),
                                           Text(title) | font(11) | foreground(Color::secondary),
                                       });
    // The handler captures the `State`, not the value read above, so a press flips what is current
    // then.
    return Button(label, [isOpen] { isOpen = !*isOpen; }) | plainButtons() |
           speech({.value = BrowserText::disclosureValue(*isOpen)});
}

Element leftoverDates(const LeftoversLine& line)
{
    const auto row = [&](const BackupLeftovers::Folder& folder) {
        return GridRow({
            Text(line.text.fullDateAndTime(folder.date)) | font(11) | equalDigits(),
            Text(folder.name) | font({.size = 10.5, .monospaced = true}) | foreground(Color::tertiary),
        });
    };
    // Rows are keyed by folder name, so names must differ within a report; dates may repeat.
    return Grid({.columnSpacing = 18, .rowSpacing = 2},
               {each(line.report.folders, &BackupLeftovers::Folder::name, row)}) |
           selectable() | padding({.top = 4});
}

} // namespace

Element LeftoversLine::body() const
{
    // Starting from false, the first press sets it to true and the grid appears below the button.
    const State<bool> showsDates = state(showsDatesAtFirst);
    return HStack({.alignment = Vertical::firstTextBaseline, .spacing = 6},
        {
            Symbol("info.circle") | font(11) | foreground(Color::secondary) | unspoken(),
            VStack({.alignment = Horizontal::leading, .spacing = 2},
                {
                    leftoversSummary(*this),
                    datesToggle(showsDates),
                    when(*showsDates, [this] { return leftoverDates(*this); }),
                }),
        });
}

} // namespace corvane
