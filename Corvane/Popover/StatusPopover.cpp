#include "Corvane/Popover/StatusPopover.h"

#include "Corvane/Popover/DestinationList.h"
#include "Corvane/Popover/VerdictHeader.h"
#include "Corvane/Shell/Updates/UpdateController.h"
#include "Platform/Interface/Desktop/Application.h"
#include "Platform/Interface/Desktop/Opening.h"
#include "Platform/Interface/Views.h"
#include "Platform/Language/Characters.h"
#include "Sources/Base/UILanguage.h"

#include <algorithm>

using namespace platform::ui;

namespace corvane {
namespace {

constexpr double popoverWidth = 344;
constexpr std::size_t longestDetailLine = 90;

KeyPress commandAnd(const char* key) { return {.key = {key}, .command = true}; }

MenuItems errorDetailItems(const std::vector<std::string>& details)
{
    if (details.empty())
        return {};
    MenuItems items{separator(), heading(UILanguage::localized("Details"))};
    for (std::string detail : details) {
        std::ranges::replace(detail, '\n', ' ');
        items.push_back(menuText(platform::abbreviated(detail, longestDetailLine)));
    }
    return items;
}

MenuItems moreMenuItems(const StatusPopover& popover)
{
    const PopoverActions& actions = popover.actions;
    MenuItems items{
        // tr: Item of the popover's More menu that reads Time Machine's status again.
        {.title = UILanguage::localized("Refresh Now"),
            .action = actions.refresh,
            .shortcut = commandAnd("r"),
            .isEnabled = !popover.isChecking},
        separator(),
        {.title = UILanguage::localized("Open Time Machine Settings…"),
            .action = [perform =
                              actions.perform] { perform({WatchdogStatus::Action::Kind::openTimeMachineSettings}); }},
        // tr: Switch in the popover's More menu and in Settings.
        menuSwitch(UILanguage::localized("Open at Login"), popover.openAtLogin),
    };
    if (popover.loginNeedsApproval)
        // tr: Menu item and button that open the system's settings to approve the login item.
        items.push_back({.title = UILanguage::localized("Allow in Login Items…"), .action = actions.approveLoginItem});
    if (popover.updates)
        // tr: Switch in the popover's More menu and in Settings.
        items.push_back(menuSwitch(UILanguage::localized("Check for Updates Automatically"), popover.updates->isOn));

    items.push_back(separator());
    items.push_back({.title = UILanguage::localized("About Quillmere"), .action = actions.showAbout});
    items.push_back(
        {.title = UILanguage::localized("Settings…"), .action = actions.openSettings, .shortcut = commandAnd(",")});
    if (actions.checkForUpdates) {
        items.push_back({.title = UpdateController::menuTitle(popover.updates && popover.updates->updateAvailable),
            .action = actions.checkForUpdates});
    }
    items.push_back({.title = UILanguage::localized("Send Feedback…"), .action = actions.sendFeedback});
    append(items, errorDetailItems(popover.status.errorDetails));

    items.push_back(separator());
    items.push_back(
        {.title = UILanguage::localized("Quit Quillmere"), .action = actions.quit, .shortcut = commandAnd("q")});
    return items;
}

Element popoverLinkRows(const StatusPopover& popover)
{
    const std::vector<PopoverLink::Model> links = popover.links();
    if (links.empty())
        return {};
    const auto row = [&](const PopoverLink::Model& link) {
        return PopoverLink{link, [link, &popover] { StatusPopover::handle(link, popover.actions); }};
    };
    const double above = popover.status.destinationLines.empty() ? -6 : 0;
    return VStack({.alignment = Horizontal::leading, .spacing = 0}, {each(links, &PopoverLink::Model::id, row)}) |
           padding({.horizontal = 8, .top = above, .bottom = 8});
}

Element popoverFooterTexts(const StatusPopover& popover)
{
    return VStack({.alignment = Horizontal::leading, .spacing = 2},
               {
                   when(popover.footerText(), [](const std::string& text) { return Text(text); }),
                   when(popover.footerNote(),
                       [](const std::string& note) {
                           return Text(note) | lineLimit(2) | idealHeight() | tooltip(note);
                       }),
               }) |
           font(11) | foreground(Color::secondary) | speech({.children = Speech::Children::combined});
}

Element popoverFooter(const StatusPopover& popover)
{
    // tr: Tooltip and screen reader name of the popover's menu button.
    const std::string more = UILanguage::localized("More");
    return HStack({.spacing = 8},
               {
                   popoverFooterTexts(popover) | fillWidth(Horizontal::leading),
                   // tr: The popover's button that opens the window.
                   Button(UILanguage::localized("Open Quillmere"),
                       [&popover] { popover.actions.openBrowser(std::nullopt); }) |
                       controlSize(ControlSize::small) | shortcut(commandAnd("o")) | idealSize() |
                       // tr: Tooltip of the popover's button “Open Quillmere”.
                       tooltip(UILanguage::localized("Open the Quillmere window (⌘O)")),
                   Menu(Symbol("ellipsis") | frame(28, 28), [&popover] { return moreMenuItems(popover); }) |
                       borderlessButtons() | tint(Color::secondary) | speech({.label = more}) | tooltip(more),
               }) |
           padding({.horizontal = 16, .vertical = 12});
}

} // namespace

Element StatusPopover::body() const
{
    return VStack({.spacing = 0},
               {
                   VerdictHeader{status, /*compact=*/true, actions.perform},
                   when(!status.destinationLines.empty(), [&] { return DestinationList{status.destinationLines}; }),
                   popoverLinkRows(*this),
                   Divider() | padding({.horizontal = 16}),
                   popoverFooter(*this),
               }) |
           frame({.width = popoverWidth});
}

std::optional<std::string> StatusPopover::footerText() const
{
    if (isChecking) {
        // tr: Popover footer while Time Machine's status is being read.
        return UILanguage::localized("Checking…");
    }
    if (!lastChecked)
        return std::nullopt;
    const std::string time = WatchdogStatus::dayAndTimePhraseAtDate(
        *lastChecked, platform::Calendar::current(), UILanguage::currentLocale());
    // tr: Popover footer: when the status was last read. %@: a time of day, such as “14:22”.
    return UILanguage::localized({"Checked %@", time});
}

std::optional<std::string> StatusPopover::footerNote() const
{
    if (loginNote || !loginNeedsApproval)
        return loginNote;
    // tr: Popover footer note when the login item waits for the user's approval. “Open at Login” is the More menu's
    // toggle.
    return UILanguage::localized("Open at Login needs approval in System Settings.");
}

void StatusPopover::perform(const WatchdogStatus::Action& action) { openURL(action.url()); }

void StatusPopover::quit() { Application::shared().quit(); }

} // namespace corvane
