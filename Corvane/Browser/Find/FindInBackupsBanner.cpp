#include "Corvane/Browser/Find/FindInBackupsBanner.h"

#include "Platform/Interface/Views.h"
#include "Sources/Base/UILanguage.h"

using namespace platform::ui;

namespace corvane {

namespace {

Element offerSymbol(double size)
{
    return Symbol("folder.badge.questionmark") | font(size) | foreground(Color::accent) | unspoken();
}

Element onOfferPlate(Element content)
{
    const Shape shape = Shape::roundedRectangle(10);
    return std::move(content) | background(Color::accent.opacity(0.06), shape) |
           border(Color::accent.opacity(0.2), shape);
}

} // namespace

std::string findInBackupsButtonTitle()
{
    // tr: Button that opens the sheet which lists a folder straight from the backups.
    return UILanguage::localized("Find in Backups…");
}

Element FindInBackupsBanner::body() const
{
    const Element words = VStack({.alignment = Horizontal::leading, .spacing = 3},
        {
            Text(BrowserText::findBannerTitle(hint, hasResults)) | weight(Weight::semibold),
            Text(text.findBannerDetail(hint)) | font(12) | foreground(Color::secondary) | lineLimit(6),
        });
    const Element column = words | idealHeight() | fillWidth(Horizontal::leading);
    const Element button = Button(findInBackupsButtonTitle(), open) | idealSize();
    const Element offer = ViewThatFits(Axis::horizontal,
        {
            HStack({.alignment = Vertical::top, .spacing = 12}, {column | frame({.idealWidth = 240}), button}),
            VStack({.alignment = Horizontal::leading}, {column, button}),
        });
    return HStack({.alignment = Vertical::top, .spacing = 12}, {offerSymbol(20), offer}) | padding(12) | onOfferPlate |
           padding({.horizontal = 12, .top = 12});
}

Element FindInBackupsFootnote::body() const
{
    // tr: Under search results; the link “Find in Backups…” follows on the same line.
    const Element question = Text(UILanguage::localized("Not found? If you know which folder the file was in,")) |
                             foreground(Color::secondary);
    const Element link = Button(findInBackupsButtonTitle(), open) | linkButtons() | idealSize();
    return ViewThatFits(Axis::horizontal,
               {HStack({.spacing = 4}, {question, link}),
                   VStack({.spacing = 2}, {question | idealHeight() | textAlignment(Horizontal::center), link})}) |
           font(12) | padding(8);
}

Element FindInBackupsCard::body() const
{
    const Element words = VStack({.alignment = Horizontal::leading, .spacing = 6},
        {
            // tr: Title of the card that offers Find in Backups while backups are not indexed.
            Text(UILanguage::localized("Need a file back now?")) | font(Font::headline),
            // tr: Under “Need a file back now?”.
            Text(UILanguage::localized("If you know which folder the file was in, Quillmere can find every copy in "
                                       "your backups, without waiting for the index.")) |
                foreground(Color::secondary) | idealHeight(),
            // tr: Button that opens the folder dialog of Find in Backups.
            Button(UILanguage::localized("Choose Folder…"), choose) | idealSize() | padding({.top = 4}),
        });
    // Narrower than 460 only where the page is.
    return HStack(
               {.alignment = Vertical::top, .spacing = 14}, {offerSymbol(24), words | fillWidth(Horizontal::leading)}) |
           textAlignment(Horizontal::leading) | padding(16) | frame({.idealWidth = 460, .maxWidth = 460}) |
           onOfferPlate;
}

} // namespace corvane
