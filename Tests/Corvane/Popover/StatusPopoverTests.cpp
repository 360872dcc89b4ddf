/*
 * Checks the popover and the settings view by what a user can reach: the order of the lines, the
 * pages they open, the keys, the menu and the switches. The tests start from a sample popover,
 * change its public fields, and either ask it for its links or show it and press controls by name.
 * Closures put in as actions or bindings record what arrives, and the expectations compare these
 * records.
 */
#include "Corvane/Settings/SettingsView.h"
#include "CorvaneAppModel/BrowserDestination.h"
#include "Platform/Interface/Menus.h"
#include "Platform/Interface/Shown.h"
#include "Tests/Corvane/Popover/SamplePopovers.h"

#include <gmock/gmock.h>

using namespace corvane;
using namespace platform::ui;
using testing::Contains;
using testing::ElementsAre;
using testing::Not;

namespace {

std::vector<std::string> linkIDs(const StatusPopover& popover)
{
    std::vector<std::string> ids;
    for (const PopoverLink::Model& link : popover.links())
        ids.push_back(link.id);
    return ids;
}

// Shows the popover anew at each call, so a change made between two calls takes effect. Entries
// without a title come back as empty strings, which stand between the groups in the expected
// lists.
std::vector<std::string> menuTitles(const StatusPopover& popover)
{
    std::vector<std::string> titles;
    for (const MenuItem& item : Shown(popover).menu("More"))
        titles.push_back(item.title);
    return titles;
}

TEST(StatusPopover, ItsLinesStandInTheOrderOfTheirUrgency)
{
    StatusPopover popover = samples::popover(samples::backedUp(600));
    // Filled by position: next, tracking, pending, risk, update, feedback. The update stays empty
    // here and the feedback is switched on.
    popover.lines = {"next", {{"tracking", {}, TrackingStatus::Tone::note}}, "pending", "risk", {}, true};
    // With the tone note, tracking stands behind the risk line; the tone attention below moves it
    // to the front.
    EXPECT_THAT(linkIDs(popover), ElementsAre("next", "pending", "risk", "tracking", "feedback"));

    popover.loginNeedsApproval = true;
    // The feedback line gives way while the login item waits for approval, although its flag is
    // still set.
    EXPECT_THAT(linkIDs(popover), Not(Contains("feedback")));
    popover.loginNeedsApproval = false;

    popover.lines.tracking->tone = TrackingStatus::Tone::attention;
    // A tracking line that asks for attention also drives out the feedback line, whose flag has
    // not changed.
    EXPECT_THAT(linkIDs(popover), ElementsAre("tracking", "next", "pending", "risk"));

    popover.lines.update = "1.0.1";
    // Only the status is replaced, so the lines set above remain. With a last backup 30 hours old
    // the tracking line is left out, and the update comes last without an accent.
    popover.status = samples::popover(samples::backedUp(30 * 3600)).status;
    EXPECT_THAT(linkIDs(popover), ElementsAre("next", "pending", "risk", "update"));
    EXPECT_FALSE(popover.links().back().accentSymbol);
}

TEST(StatusPopover, ItsLinesAndButtonsLeadWhereTheySay)
{
    // An empty optional means that the browser was opened without a particular page, which is what
    // the shortcut at the end does.
    std::vector<std::optional<BrowserDestination>> opened;
    StatusPopover popover = samples::popover(samples::backedUp(600));
    popover.lines = {
        "Next at\u00A015:10", {{"Not recording", "why", TrackingStatus::Tone::attention}}, "12", "2 at risk"};
    popover.actions.openBrowser = [&](std::optional<BrowserDestination> page) { opened.push_back(page); };

    Shown shown(popover);
    for (const char* name : {"Warning: Not recording, why", "Next at 15:10", "12, not backed up yet", "2 at risk"})
        shown.press(name);
    shown.type({{"o"}, true});

    using enum BrowserDestination;
    // Five entries for four presses and one shortcut: the tracking warning and the next backup
    // both lead to the health page.
    EXPECT_THAT(opened, ElementsAre(health, health, notBackedUpYet, lastCopyAtRisk, std::nullopt));
    EXPECT_EQ(shown.size().width, 344);
}

TEST(StatusPopover, ReturnPerformsThePrimaryActionAndRefreshWaitsForARunningCheck)
{
    std::vector<WatchdogStatus::Action::Kind> performed;
    int refreshes = 0;
    // A reading that failed for lack of permission makes opening the privacy settings the primary
    // action, which is what Return must perform.
    StatusPopover popover = samples::popover({.errors = {"Preferences: Permission denied"}});
    popover.actions.perform = [&](const WatchdogStatus::Action& action) { performed.push_back(action.kind); };
    popover.actions.refresh = [&] { ++refreshes; };

    Shown shown(popover);
    shown.type({Key::enter});
    shown.type({{"r"}, true});
    // The changed popover has to be shown again before the second "r". That key press then does
    // nothing, so the count stays at 1.
    popover.isChecking = true;
    shown.show(popover);
    shown.type({{"r"}, true});

    EXPECT_THAT(performed, ElementsAre(WatchdogStatus::Action::Kind::openPrivacySettings));
    EXPECT_EQ(refreshes, 1);
    EXPECT_TRUE(shown.hasText("Checking…"));
}

TEST(StatusPopover, TheMoreMenuHoldsOnlyWhatApplies)
{
    StatusPopover popover = samples::popover(samples::backedUp(600));
    EXPECT_THAT(menuTitles(popover), ElementsAre("Refresh Now", "", "Open Time Machine Settings…", "Open at Login", "",
                                         "About Quillmere", "Settings…", "Send Feedback…", "", "Quit Quillmere"));

    popover.loginNeedsApproval = true;
    popover.updates = {Binding<bool>::constant(true), true};
    popover.actions.checkForUpdates = [] {};
    // The first detail is too long and has a line break, which becomes a space. It keeps 9 + 80 =
    // 89 characters and the ellipsis, 90 in all; the second has exactly 90 and stays whole.
    popover.status.errorDetails = {"two\nlines" + std::string(100, 'x'), std::string(90, 'y')};
    EXPECT_THAT(
        menuTitles(popover), ElementsAre("Refresh Now", "", "Open Time Machine Settings…", "Open at Login",
                                 "Allow in Login Items…", "Check for Updates Automatically", "", "About Quillmere",
                                 "Settings…", "Update Available…", "Send Feedback…", "", "Details",
                                 "two lines" + std::string(80, 'x') + "…", std::string(90, 'y'), "", "Quit Quillmere"));
}

TEST(SettingsView, ItsControlsReachTheirOwnersAndALongNoteWraps)
{
    std::vector<std::string> calls;
    // Makes a binding that reads as on whatever is written, so each press of a switch writes off.
    // The name is captured by value because the setter runs after this call has returned, when a
    // reference to the parameter would dangle.
    const auto recording = [&](std::string name) {
        return Binding<bool>(
            [] { return true; }, [&calls, name](bool isOn) { calls.push_back(name + (isOn ? " on" : " off")); });
    };
    // The note is 300 letters without a space, so it can only fit the fixed width by breaking
    // inside the word.
    Shown pane(SettingsView{
        recording("login"), true, std::string(300, 'n'), [&] { calls.push_back("approve"); }, recording("updates")});
    for (const char* name : {"Open at Login", "Allow in Login Items…", "Check for Updates Automatically"})
        pane.press(name);
    EXPECT_THAT(calls, ElementsAre("login off", "approve", "updates off"));
    EXPECT_EQ(pane.size().width, 460);
}

} // namespace
