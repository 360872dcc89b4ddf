/*
 * Builds a status popover, 344 wide, from fixed example data: a header, two backup destinations, a
 * list of lines in the form of buttons, and a footer with a button and a menu. statusPopover()
 * sets the order and the outer paddings, while the small structs above it lay out their own part
 * in body(). The paddings in both places add up to shared edges, so a change to one of them needs
 * the matching change in the others.
 */
#include "Examples/Showpiece/Samples.h"
#include "Platform/Interface/Desktop/Application.h"
#include "Platform/Interface/Views.h"

using namespace platform::ui;

namespace showpiece {
namespace {

constexpr Color attention{{0.70, 0.36, 0.0}, {1.0, 0.62, 0.27}};

struct Line {
    std::string id;
    std::string symbol;
    std::string text;
    bool isAttention = false;
};

struct LineRow {
    Line line;
    Handler<> open;

    Element body() const
    {
        const Color color = line.isAttention ? attention : Color::secondary;
        // The fixed symbol column keeps the texts of the rows in line: 8 of the list's padding, 8
        // of this row's, 32 for the symbol and 12 before the text put it at 60 from the popover's
        // edge.
        return Button(HStack({.alignment = Vertical::firstTextBaseline, .spacing = 0},
                          {
                              Symbol(line.symbol) | frame({.width = 32}),
                              Text(line.text) | lineLimit(2) | idealHeight() | padding({.leading = 12}),
                              Spacer(8),
                              Symbol("chevron.right") | font(9, Weight::semibold) | foreground(Color::tertiary),
                          }) |
                          font(11, line.isAttention ? Weight::medium : Weight::regular) | foreground(color) |
                          padding({.horizontal = 8, .vertical = 4}),
                   open) |
               buttonStyle([](const ButtonLook& look) {
                   // Pressed is asked first, because a pressed button is usually hovered too. At
                   // rest the strength is 0, so the background is there but fully transparent.
                   const double strength = look.isPressed ? 0.1 : look.isHovered ? 0.05 : 0;
                   return look.label | background(Color::primary.opacity(strength), Shape::roundedRectangle(6));
               });
    }
};

struct Header {
    Element body() const
    {
        // The symbol is kept out of speech and the two texts are spoken as one. Padding 16, symbol
        // 32 and spacing 12 put the texts at 60, in line with the rows below.
        return HStack({.spacing = 12},
                   {
                       Symbol("checkmark.shield") | font(16, Weight::medium) | foreground(Color::primary.opacity(0.8)) |
                           frame(32, 32) | background(Color::primary.opacity(0.08), Shape::circle()) | unspoken(),
                       VStack({.alignment = Horizontal::leading, .spacing = 2},
                           {
                               Text("Backed up") | font(15, Weight::semibold),
                               Text("Studio NAS, 12 min ago") | font(11) | foreground(Color::secondary),
                           }) |
                           speech({.children = Speech::Children::combined}),
                       Spacer(0),
                   }) |
               padding(16);
    }
};

struct Destination {
    std::string name;
    std::string detail;

    Element body() const
    {
        // The detail has the higher layout priority, so a long name is cut in the middle while a
        // text such as "12 min ago" keeps its width.
        return HStack(
            {.spacing = 8}, {
                                Text(name) | truncated(Truncation::middle),
                                Spacer(8),
                                Text(detail) | foreground(Color::secondary) | equalDigits() | layoutPriority(1),
                            });
    }
};

} // namespace

namespace {

MenuItems moreMenu()
{
    // The true in a KeyPress stands for the Command key: statusPopover() gives its button {{"o"},
    // true} and names it ⌘O in the tooltip.
    return {{.title = "Refresh Now", .shortcut = KeyPress{{"r"}, true}}, separator(),
        {.title = "Open Time Machine Settings…"}, {.title = "Open at Login", .isOn = true}, separator(),
        {.title = "About Quillmere"}, {.title = "Settings…", .shortcut = KeyPress{{","}, true}}, separator(),
        heading("Details"), menuText("The disk “A & B” can’t be reached."), separator(),
        {.title = "Quit Quillmere", .action = [] { Application::shared().quit(); }, .shortcut = KeyPress{{"q"}, true}}};
}

} // namespace

Element statusPopover()
{
    const std::vector<Line> lines{
        {"tracking", "exclamationmark.triangle.fill", "New backups’ changes don’t appear", true},
        {"next", "clock", "Next backup around 15:10"},
        {"pending", "doc.badge.clock", "12 documents changed since 07:11, in Documents, Desktop and Pictures"},
        {"risk", "exclamationmark.triangle", "Last copy of 2 documents at risk"},
        {"update", "arrow.down.circle", "Update available: 1.0.1 · Install…"},
    };
    // The destinations' leading 60 is the text edge of Header and LineRow, and their trailing 16
    // is the list's 8 plus the row's 8. The top of -4 pulls them up into the header's bottom
    // padding of 16, which leaves 12.
    return VStack({.spacing = 0},
               {
                   Header{},
                   VStack({.spacing = 4},
                       {Destination{"Studio NAS", "12 min ago"}, Destination{"Travel SSD", "3 days ago"}}) |
                       font(11) | padding({.top = -4, .leading = 60, .bottom = 8, .trailing = 16}),
                   VStack({.alignment = Horizontal::leading, .spacing = 0},
                       {each(lines, &Line::id, [](const Line& line) { return LineRow{line}; })}) |
                       padding({.horizontal = 8, .bottom = 8}),
                   Divider() | padding({.horizontal = 16}),
                   HStack({.spacing = 8},
                       {
                           Text("Checked 14:22") | font(11) | foreground(Color::secondary),
                           Spacer(0),
                           Button("Open Quillmere", nullptr) | controlSize(ControlSize::small) |
                               shortcut({{"o"}, true}) | tooltip("Open the Quillmere window (⌘O)"),
                           Menu(Symbol("ellipsis"), moreMenu) | borderlessButtons() | tint(Color::secondary) |
                               speech({.label = "More"}) | frame(28, 28),
                       }) |
                       padding({.horizontal = 16, .vertical = 12}),
               }) |
           frame({.width = 344});
}

} // namespace showpiece
