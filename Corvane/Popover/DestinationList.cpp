#include "Corvane/Popover/DestinationList.h"

#include "Platform/Interface/Views.h"

using namespace platform::ui;

namespace corvane {
namespace {

Element destinationRow(const WatchdogStatus::DestinationLine& line, std::size_t)
{
    return HStack({
               Text(line.name) | lineLimit(1),
               Spacer(8),
               Text(line.detail) | foreground(Color::secondary) | textAlignment(Horizontal::trailing),
           }) |
           speech({.label = line.name + ", " + line.detail, .children = Speech::Children::ignored});
}

} // namespace

Element DestinationList::body() const
{
    // By position: two destinations may have the same name, and a row has no state.
    return VStack({.alignment = Horizontal::leading, .spacing = 4}, {eachIndexed(lines, destinationRow)}) | font(11) |
           padding({.top = -4, .leading = 60, .bottom = 12, .trailing = 16});
}

} // namespace corvane
