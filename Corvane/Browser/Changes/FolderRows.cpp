/*
 * Draws the change list's rows that open and close: one for a folder, one for a group's hidden
 * changes. Both put the same chevron in front and pass one toggle handler to it and to their
 * speech modifier, so a click and a screen reader action do the same thing. The rows hold no state
 * of their own; whether they are open comes in from outside.
 */
#include "Corvane/Browser/Changes/FolderRows.h"

#include "Corvane/Browser/Changes/FileIcon.h"
#include "Corvane/Browser/Text/BrowserText.h"
#include "Platform/Interface/Views.h"
#include "Sources/Base/UILanguage.h"

using namespace platform::ui;

namespace corvane {

// The negative padding after the tap handler takes back what the padding before it added. Layout
// still sees 10 by 16 points, while clicks land in 10 + 10 + 6 = 26 by 16 + 8 + 8 = 32. The
// handler has to stay between the two.
Element DisclosureButton::body() const
{
    // Closed, the chevron isn't turned. Open, it turns a quarter so that it points down; a chevron
    // mirrored to point left gets there by turning the other way, hence -90 in right-to-left
    // layouts.
    const Element chevron = Symbol("chevron.right") | font(10, Weight::semibold) | foreground(Color::secondary) |
                            rotated(!expanded                     ? 0
                                    : environment().isRightToLeft ? -90
                                                                  : 90) |
                            frame(10, 16);
    // A tap target rather than a button: the keyboard opens rows through the list, so this needs no Tab stop.
    return chevron | padding({.vertical = 8, .leading = 10, .trailing = 6}) | onTap(toggle) |
           padding({.vertical = -8, .leading = -10, .trailing = -6}) | unspoken();
}

// The chevron is unspoken, so this action is how a screen reader opens the row. Both the value and
// the action's name follow `expanded`.
Modifier disclosureSpeech(bool expanded, Handler<> toggle)
{
    return speech({.value = BrowserText::disclosureValue(expanded),
        .children = Speech::Children::combined,
        .actions = {{BrowserText::disclosureAction(expanded), std::move(toggle)}}});
}

// The same `atLeast` goes to the breakdown, the total and the tooltip, so that none of them words
// a lower bound as exact. The title is cut at its head, which keeps the end of a long path
// readable. The icon's -4 narrows the gap after the chevron from 10 to 6 points.
Element FolderRowView::body() const
{
    return HStack({.spacing = 10},
               {
                   DisclosureButton{expanded, toggle},
                   FileIcon{row->path, true, 24} | padding({.leading = -4}),
                   VStack({.alignment = Horizontal::leading, .spacing = 1},
                       {
                           Text(title) | truncated(Truncation::head),
                           Text(BrowserText::breakdown(row->counts, atLeast)) | font(11) |
                               foreground(Color::secondary) | lineLimit(1),
                       }) |
                       fillWidth(Horizontal::leading),
                   Text(BrowserText::changeCount(row->counts.total(), atLeast)) | foreground(Color::secondary) |
                       equalDigits() | idealSize() | padding({.leading = 2}),
               }) |
           font(13) | padding({.vertical = 3}) | tooltip(BrowserText::folderRowHelp(*row, atLeast)) |
           disclosureSpeech(expanded, toggle);
}

// Passes false where a folder row passes `atLeast`, so these counts are worded as exact.
Element HiddenHeaderRow::body() const
{
    // tr: The change list's row that holds what Finder hides. %@: a count, “12 changes”.
    const std::string label = UILanguage::localized({"Hidden · %@", BrowserText::changeCount(counts.total(), false)});
    // tr: Help on the Hidden row of a backup group.
    const std::string help =
        UILanguage::localized("Changes Finder doesn’t show: items whose names start with a dot, and what is inside "
                              "folders Finder hides, such as Library. Nothing is left out: expand to see them. "
                              "Control-click a change or folder to show it with the visible files.");
    // The label's priority of 1 beats the breakdown's 0.5: in a narrow row the label gets its
    // width first, and the breakdown gives way to the empty text.
    return HStack({
               DisclosureButton{expanded, toggle},
               Text(label) | font(12, Weight::medium) | layoutPriority(1),
               Spacer(12),
               // Left out where it doesn't fit: a cut list of counts would mislead.
               ViewThatFits(Axis::horizontal, {Text(BrowserText::breakdown(counts, false)), Text("")}) | font(11) |
                   foreground(Color::tertiary) | layoutPriority(0.5),
           }) |
           foreground(Color::secondary) | lineLimit(1) | padding({.vertical = 4}) | tooltip(help) |
           disclosureSpeech(expanded, toggle);
}

} // namespace corvane
