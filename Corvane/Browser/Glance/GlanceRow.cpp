/*
 * Turns a GlanceItem into the list row that shows it, and draws the headers between sections.
 * title() and subtitle() pick the words by whether the item stands for a folder and by the open
 * folder around it, and body() combines them with icon, note and time. It prepares a wide and a
 * narrow arrangement and leaves the choice to the room at hand. timeWidthOf() has to run over the
 * page's items beforehand, as its result comes back in as timeWidth.
 */
#include "Corvane/Browser/Glance/GlanceRow.h"

#include "Corvane/Browser/Changes/FileIcon.h"
#include "Corvane/Browser/Changes/FolderRows.h"
#include "Corvane/Browser/Text/TextPieces.h"
#include "Platform/Foundation/Paths.h"
#include "Platform/Interface/Views.h"

#include <algorithm>

using namespace platform::ui;

namespace corvane {

namespace {

// Used both to measure the time and to draw the row. With two different fonts the reserved time
// column would no longer fit its text.
constexpr Font glanceRowFont{13};
constexpr double leastTimeWidth = 110;
// Counted from the left edge of a row that isn't indented; body() subtracts the indent of a
// member.
constexpr double leastWidthForColumns = 400;
constexpr double memberIndent = 22;

std::string backupTimeOf(const GlanceItem& item, const BrowserText& text)
{
    return text.dateAndTime(item.backup.date, BrowserText::DateForm::standalone);
}

Element glanceIcon(const GlanceItem& item)
{
    if (item.folder)
        return FileIcon{*item.folder, true, 24};
    // A deleted item keeps its icon but is drawn paler than one that still exists.
    const bool isDeleted = item.change.kind == BrowseChange::Kind::deleted;
    return FileIcon{item.change.path, item.change.isFolder, 24} | opacity(isDeleted ? 0.55 : 1);
}

} // namespace

double GlanceRow::timeWidthOf(const GlanceItem& item, const BrowserText& text)
{
    return textSize(backupTimeOf(item, text), glanceRowFont, true).width;
}

std::string GlanceRow::title() const
{
    // A folder row shows its name as a breadcrumb. A changed item that is itself a folder loses
    // its extension, while a document keeps its full name.
    if (item->folder)
        return BrowserText::breadcrumb(item->name());
    return item->change.isFolder ? nameWithoutExtension(item->change.path) : item->name();
}

// Says where the item lies, as briefly as the surrounding row allows. The cases run from the most
// specific to the full path, so their order matters.
std::string GlanceRow::subtitle() const
{
    const std::string where = platform::paths::parent(item->orderPath());
    // The home directory is left blank here, so that a folder directly in it doesn't repeat a
    // place that goes without saying.
    if (item->folder) {
        const std::string count = BrowserText::glanceFolderLine(std::ssize(item->members));
        return wording::parts({where == text.homeDirectory ? "" : text.pathDisplay(where), count});
    }
    // Without a parent this comparison is false, so a row at the top level falls through to the
    // full path.
    if (where == parent)
        return platform::paths::lastComponent(where);
    // Cuts off the part that the open row already shows: with the parent "/a/Work", the place
    // "/a/Work/Q1/Old" leaves "/Q1/Old" for the breadcrumb. Under the home directory the usual
    // path display is used instead.
    if (parent && *parent != text.homeDirectory && platform::paths::isInside(where, *parent))
        return BrowserText::breadcrumb(std::string_view(where).substr(parent->size()));
    return text.pathDisplay(where);
}

Element GlanceRow::body() const
{
    const Element name = VStack({.alignment = Horizontal::leading, .spacing = 1},
        {
            Text(title()) | truncated(Truncation::middle),
            Text(subtitle()) | font(11) | foreground(Color::secondary) | truncated(Truncation::head),
        });
    const std::string note = item->folder ? "" : text.glanceNote(*item);
    const std::string time = backupTimeOf(*item, text);
    // Note and time keep their ideal size, so a shortage of room falls on the name, which can be
    // truncated. A timeWidth of 0 still gives the time column 110.
    const Element columns = HStack({.spacing = 14},
        {
            name | fillWidth(Horizontal::leading),
            when(!note.empty(), [&] { return Text(note) | foreground(Color::secondary) | idealSize(); }),
            Text(time) | foreground(Color::secondary) | equalDigits() | idealSize() |
                frame({.minWidth = std::max(leastTimeWidth, timeWidth), .alignment = Alignment::trailing}),
        });
    // In a narrow list the columns would leave no room for the name.
    const Element lines = VStack({.alignment = Horizontal::leading, .spacing = 1},
        {name, Text(wording::parts({note, time})) | font(11) | foreground(Color::secondary) | idealHeight()});
    // Only the presence of a parent counts here, not how deep the item lies below it.
    const double indent = parent ? memberIndent : 0;
    // The fixed ideal width makes the choice independent of the length of the name; otherwise one
    // long title would switch its row alone to lines. A member needs 400 - 22 = 378, which
    // together with its indent is the same 400 as for other rows.
    const Element words = ViewThatFits(Axis::horizontal,
        {columns | frame({.idealWidth = leastWidthForColumns - indent}), lines | fillWidth(Horizontal::leading)});

    // What counts for the button is whether expanded has a value: a closed folder holds false and
    // still gets one. Rows without it pad the icon by 16 instead, to keep the icons in line.
    const Element row = HStack({.spacing = 10},
                            {
                                when(expanded,
                                    [&](bool isOpen) {
                                        return DisclosureButton{isOpen, toggle};
                                    }),
                                glanceIcon(*item) | padding({.leading = expanded ? -4.0 : 16.0}),
                                words,
                            }) |
                        font(glanceRowFont) | padding({.vertical = 3, .leading = indent}) |
                        tooltip(text.glanceRowHelp(*item).value_or(""));
    // A row that can't be opened is read as a single element; a folder's row also has to tell its
    // state and offer the toggle.
    return row | (expanded ? disclosureSpeech(*expanded, toggle) : speech({.children = Speech::Children::combined}));
}

Element GlanceSectionHeader::body() const
{
    return HStack({.spacing = 6}, {Symbol(icon) | foreground(Color::secondary) | unspoken(),
                                      Text(title) | foreground(Color::primary) | speech({.isHeader = true})}) |
           font(12, Weight::semibold) | padding({.top = 6});
}

} // namespace corvane
