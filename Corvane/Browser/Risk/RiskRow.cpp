/*
 * Builds one row of the risk list: an icon, the name above its folder, what became of the document
 * and when its copy goes. The width of the date column is measured once for a whole listing and
 * handed to each row. The row offers two layouts, columns and stacked lines, and the available
 * width decides between them.
 */
#include "Corvane/Browser/Risk/RiskRow.h"

#include "Corvane/Browser/Changes/FileIcon.h"
#include "Corvane/Shell/AttentionColors.h"
#include "Platform/Foundation/Paths.h"
#include "Platform/Interface/Views.h"

#include <algorithm>
#include <set>

using namespace platform::ui;

namespace corvane {

namespace {

constexpr Font riskRowFont{13};
constexpr double leastWhenWidth = 96;
constexpr double leastWidthForRiskColumns = 400;

} // namespace

double RiskRow::whenWidthFor(const RiskListing& listing, const BrowserText& text)
{
    double width = leastWhenWidth;
    std::set<std::optional<platform::Time>> measured; // many items share the date of their loss
    for (const RiskItem& each : listing.items) {
        // Items with the same loss date are measured once, and a missing date counts as one value
        // too. For 300 items with 4 different dates the text is measured 4 times. An empty listing
        // keeps the least width of 96.
        if (measured.insert(each.risk.lossDate()).second)
            width = std::max(width, textSize(text.riskWhen(each.risk), riskRowFont, true).width);
    }
    return width;
}

Element RiskRow::body() const
{
    const BrowseChange& change = item->change;
    const Element name = VStack({.alignment = Horizontal::leading, .spacing = 1},
        {
            Text(item->fileName()) | truncated(Truncation::middle),
            Text(text.pathDisplay(platform::paths::parent(change.path))) | font(11) | foreground(Color::secondary) |
                truncated(Truncation::head),
        });
    // Being only in the cloud takes precedence over the kind of change.
    const std::string kind =
        item->risk.isOnlyInCloud() ? BrowserText::cloudOnlyCaption(change.path) : BrowserText::changeKind(change);
    const std::string loss = text.riskWhen(item->risk);
    const Element columns =
        HStack({.spacing = 14}, {
                                    name | fillWidth(Horizontal::leading),
                                    Text(kind) | foreground(Color::secondary) | idealSize(),
                                    Text(loss) | foreground(CorvaneAttention) | equalDigits() | idealSize() |
                                        frame({.minWidth = whenWidth, .alignment = Alignment::trailing}),
                                });
    // In a narrow list the columns would leave no room for the name.
    const Element lines = VStack({.alignment = Horizontal::leading, .spacing = 1},
        {name, Text(StyledText(kind + " · ") + colored(loss, CorvaneAttention)) | font(11) |
                   foreground(Color::secondary) | idealHeight()});
    // The first layout that fits is used. The columns count as 400 wide whatever the length of the
    // name, so one long name does not switch its row to the stacked lines while its neighbours
    // keep their columns.
    const Element words = ViewThatFits(Axis::horizontal,
        {columns | frame({.idealWidth = leastWidthForRiskColumns}), lines | fillWidth(Horizontal::leading)});
    return HStack({.spacing = 10}, {FileIcon{change.path, change.isFolder, 24}, words}) | font(riskRowFont) |
           padding({.vertical = 3}) | speech({.children = Speech::Children::combined});
}

} // namespace corvane
