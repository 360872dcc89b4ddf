/*
 * Gives the symbol a fixed width of 20, so that titles start at the same place in each row, and
 * leaves it unspoken.
 */
#include "Corvane/Browser/Window/SidebarLabel.h"

#include "Platform/Interface/Views.h"

using namespace platform::ui;

namespace corvane {

Element sidebarLabel(Element title, std::string symbol, Color symbolColor)
{
    return HStack(
               {.spacing = 7}, {Symbol(std::move(symbol)) | foreground(symbolColor) | frame({.width = 20}) | unspoken(),
                                   std::move(title)}) |
           lineLimit(1) | fillWidth(Horizontal::leading);
}

} // namespace corvane
