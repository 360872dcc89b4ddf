/*
 * Supplies the building blocks of the inspectors: title, fact grid, note, link row and the
 * scrolling column around them. Two helpers turn a file's history into such parts, a note and a
 * list of facts, and return nothing where there is nothing to say, so callers can pass a null
 * history. Colour and symbols for attention are chosen here from a flag in the data.
 */
#include "Corvane/Browser/Changes/InspectorParts.h"

#include "Corvane/Browser/Changes/FileIcon.h"
#include "Corvane/Shell/AttentionColors.h"
#include "Platform/Foundation/Paths.h"
#include "Platform/Interface/Views.h"
#include "Sources/Base/UILanguage.h"
#include "Sources/Browse/FileHistory.h"

using namespace platform::ui;

namespace corvane {

// Name and folder take their ideal height, so that long ones can wrap. Top alignment then keeps
// the icon beside the first line.
Element InspectorTitle::body() const
{
    return HStack({.alignment = Vertical::top, .spacing = 10},
        {
            FileIcon{path, isFolder, 32},
            VStack({.alignment = Horizontal::leading, .spacing = 2},
                {
                    Text(platform::paths::lastComponent(path)) | font(15, Weight::semibold) | idealHeight() |
                        speech({.isHeader = true}),
                    Text(text.pathDisplay(platform::paths::parent(path))) | font(11) | foreground(Color::secondary) |
                        idealHeight(),
                }),
        });
}

// Rows are identified by their labels, so the facts in one grid need different labels.
Element FactGrid::body() const
{
    // A fact's help appears three ways: as the tooltip, as the spoken hint and as the info symbol.
    // The symbol is unspoken because the hint already carries the words.
    const auto row = [](const Fact& fact) {
        const Element value = HStack({.alignment = Vertical::firstTextBaseline, .spacing = 4},
            {
                Text(fact.value) | foreground(fact.attention ? CorvaneAttention : Color::primary) | idealHeight() |
                    speech({.hint = fact.help}),
                when(fact.help, [] { return Symbol("info.circle") | foreground(Color::tertiary) | unspoken(); }),
            });
        return GridRow({Text(fact.label) | foreground(Color::secondary) | textAlignment(Horizontal::trailing),
            value | tooltip(fact.help.value_or("")) | fillWidth(Horizontal::leading)});
    };
    return Grid({.columns = {Horizontal::trailing, Horizontal::leading}, .columnSpacing = 12, .rowSpacing = 6},
               {each(facts, &Fact::label, row)}) |
           font(12);
}

// With `attention` the symbol changes along with the colours, so the warning doesn't depend on
// colour alone. Title and message are read as one element.
Element NoteBox::body() const
{
    const Element words = VStack({.alignment = Horizontal::leading, .spacing = 2},
        {
            Text(title) | font(12, Weight::semibold) | foreground(attention ? CorvaneAttention : Color::primary) |
                idealHeight(),
            Text(message) | font(11) | foreground(Color::secondary) | idealHeight(),
        });
    return HStack({.alignment = Vertical::firstTextBaseline},
               {
                   Symbol(attention ? "exclamationmark.triangle" : "info.circle") |
                       foreground(attention ? CorvaneAttention : Color::secondary) | unspoken(),
                   words | fillWidth(Horizontal::leading),
               }) |
           padding(10) |
           background(attention ? CorvaneAttentionFill : Color::primary.opacity(0.05), Shape::roundedRectangle(8)) |
           speech({.children = Speech::Children::combined});
}

Element InspectorLink::body() const
{
    const Element chevron =
        Symbol("chevron.right") | font(11, Weight::semibold) | foreground(Color::tertiary) | unspoken();
    // The padding and background belong to the button's face, so the whole box is the button and
    // not just its words.
    const Element face = HStack({group(label), chevron}) | padding({.horizontal = 10, .vertical = 8}) |
                         background(Color::primary.opacity(0.05), Shape::roundedRectangle(8));
    return Button(face, action) | plainButtons();
}

// The stack fills the width at its leading edge before the padding is added, so short parts don't
// end up centred.
Element inspectorColumn(Elements parts)
{
    return ScrollView(
        {.takesFocus = true}, VStack({.alignment = Horizontal::leading, .spacing = 16}, std::move(parts)) |
                                  fillWidth(Horizontal::leading) | padding(16));
}

// A null history and an item without the created-and-deleted mark give the same empty result; a
// caller can't tell them apart by it. The note leaves `attention` off, since it only informs.
std::optional<NoteBox> noCopyNote(const FileHistory* history)
{
    if (!history || !history->createdAndDeletedBetweenBackups)
        return std::nullopt;
    // tr: The inspector's note title for an item no backup holds.
    std::string title = UILanguage::localized("No copy in any backup");
    // tr: The inspector's note under “No copy in any backup”.
    return NoteBox{std::move(title), UILanguage::localized("Created and deleted between two backups.")};
}

// Gives one fact or none. A history wins over an error: with both, the error isn't shown. An error
// alone gives “Can’t be read”, with the error's text as the fact's help.
std::vector<Fact> historyFacts(
    const FileHistory* history, const std::optional<std::string>& error, const BrowserText& text)
{
    if (history)
        return {text.onThisMac(history->onThisMac, history->path)};
    // Neither history nor error means there is no outcome to report, so the grid gets no History
    // row rather than a wrong one.
    if (!error)
        return {};
    // tr: A label in the inspector's facts: the item's versions in the backups.
    std::string label = UILanguage::localized("History");
    // tr: The inspector's History value when the versions can't be read.
    return {Fact{std::move(label), UILanguage::localized("Can’t be read"), false, error}};
}

} // namespace corvane
