/*
 * Builds element trees that show the layer's symbols, controls and file icons, and lists them as
 * named samples with sizes. samples() calls the three sheet builders anew each time, and gallery()
 * takes the elements from that list and stacks them under a window bar, so a sheet added to the
 * list turns up in the gallery as well. The symbol and icon sheets are fixed trees; the control
 * sheet alone keeps state, for its toggles and its count of presses.
 */
#include "Examples/Showpiece/Samples.h"
#include "Platform/Interface/Desktop/MainMenu.h"
#include "Platform/Interface/FilePictures.h"
#include "Platform/Interface/Views.h"

using namespace platform::ui;

namespace showpiece {

Element symbolSheet()
{
    const auto names = Symbol::names();
    Elements rows;
    constexpr std::size_t columns = 3;
    for (std::size_t row = 0; row < names.size(); row += columns) {
        Elements cells;
        // The last row may be short: with 7 names the rows start at 0, 3 and 6, and the row at 6
        // ends at min(7, 9) = 7, so it holds one cell.
        for (std::size_t index = row; index < std::min(names.size(), row + columns); ++index)
            cells.push_back(
                HStack({.spacing = 8}, {
                                           Symbol(names[index]) | font(24) | frame({.width = 40}),
                                           Symbol(names[index]) | frame({.width = 20}),
                                           Symbol(names[index]) | font(11, Weight::semibold) | frame({.width = 18}),
                                           Text(names[index]) | font(10) | foreground(Color::secondary),
                                       }));
        rows.push_back(GridRow(std::move(cells)));
    }
    return Grid({.alignment = Vertical::center, .columnSpacing = 18, .rowSpacing = 12}, std::move(rows)) | padding(20);
}

namespace {

Element fileIconSheet()
{
    Elements icons;
    for (const char* name : {"Folder/", "Tool.app/", "Offer.pages/", "a.pdf", "a.docx", "a.xlsx", "a.key", "a.png",
             "a.mp3", "a.mov", "a.zip", "a.cpp", "a.txt", "a"}) {
        // The trailing slash marks a folder, so "Tool.app/" is asked for as one, while "a.pdf" and
        // the bare "a" are files. The slash stays in the name that goes to fileIcon() and in the
        // label.
        const bool isFolder = std::string_view(name).ends_with('/');
        const auto icon = [&](double size) { return Image(fileIcon(name, isFolder, size, 2)) | frame(size, size); };
        icons.push_back(VStack({icon(48), icon(24), icon(16), Text(name) | font(10)}));
    }
    return HStack(std::move(icons)) | padding(20);
}

struct Controls {
    Element body() const
    {
        auto first = state(true);
        auto second = state(false);
        auto presses = state(0);
        // Captures by value, since the buttons run it after body() has returned. The captured copy
        // of presses is const in here, so the assignment writes through it to the state that the
        // text below reads.
        const auto count = [=] { presses = presses + 1; };
        // Applies size last, to each button by itself, so the three rows below differ in nothing
        // but the control size. It is called only within body(), so capturing by reference is
        // enough.
        const auto sizes = [&](const Modifier& size) {
            return HStack({
                Button("Choose…", count) | size,
                Button("Done", count) | defaultAction() | size,
                Button("Restore…", count) | prominentButtons() | size,
                Button("Not now", count) | disabled() | size,
                Button("Show in All Changes", count) | linkButtons() | size,
            });
        };
        return VStack({.alignment = Horizontal::leading, .spacing = 14},
                   {
                       sizes(controlSize(ControlSize::small)),
                       sizes(controlSize(ControlSize::regular)),
                       sizes(controlSize(ControlSize::large)),
                       Toggle("Open at login", first),
                       Toggle("Check for updates automatically", second),
                       HStack({Spinner() | controlSize(ControlSize::small), ProgressBar(0.37) | frame({.width = 200}),
                           ProgressBar({}) | frame({.width = 200})}),
                       Text("Pressed " + std::to_string(presses) + " times") | equalDigits(),
                       Text("Listed with the backup of " + linked("Monday, 14:10", "corvane-backup://12") +
                            ", and a text that wraps in the width that it gets, without being cut."),
                       Text("~/Documents/Invoices 2024/Landlord/November/receipt.pdf") | truncated(Truncation::head) |
                           frame({.width = 220}) | border(Color::separator, Shape::rectangle()),
                       Text("~/Documents/Invoices 2024/Landlord/November/receipt.pdf") | truncated(Truncation::middle) |
                           frame({.width = 220}) | border(Color::separator, Shape::rectangle()),
                       Text("Two lines at most of a text that goes on and on, though nobody reads it to its end, since "
                            "it ends with an ellipsis") |
                           lineLimit(2) | frame({.width = 220}) | border(Color::separator, Shape::rectangle()),
                       VStack({.alignment = Horizontal::trailing, .spacing = 0},
                           {Text("11:11") | equalDigits(), Text("20:48") | equalDigits(),
                               Text("09:17") | equalDigits()}),
                   }) |
               padding(20);
    }
};

} // namespace

Element controlSheet() { return Controls{}; }

std::vector<Sample> samples()
{
    // The name becomes part of the picture's file name in main.cpp, so two samples with one name
    // would write to the same files.
    return {
        {"symbols", 900, 0, symbolSheet()}, {"controls", 560, 0, controlSheet()}, {"icons", 900, 0, fileIconSheet()}};
}

Element gallery()
{
    Elements sheets;
    for (const Sample& sample : samples())
        sheets.push_back(sample.element);
    return ScrollView(VStack({.alignment = Horizontal::leading}, std::move(sheets))) |
           topInset(WindowBar({.title = "Showpiece", .trailing = {MainMenuButton{}}}));
}

} // namespace showpiece
