/*
 * Turns the current state of the model and the update controller into a StatusPopover, and wires
 * its buttons back to them. Each call of body() takes a new snapshot of status, lines and login
 * item, while actions and bindings reach the live objects. Appearing and disappearing are reported
 * to the model as a pair.
 */
#include "Corvane/Popover/WatchdogPopover.h"

#include "Corvane/Popover/StatusPopover.h"
#include "Corvane/Settings/SettingsView.h"
#include "Corvane/Settings/SettingsWindowController.h"
#include "Corvane/Shell/AboutPanel.h"
#include "Corvane/Shell/Feedback/Feedback.h"
#include "Corvane/Shell/Updates/UpdateController.h"
#include "Corvane/Shell/WatchdogModel.h"
#include "Platform/Interface/Views.h"

using namespace platform::ui;

namespace corvane {
namespace {

PopoverLines popoverLinesOf(const WatchdogModel& model)
{
    return {
        .next = model.nextLine(),
        .tracking = *model.trackingLine,
        .pending = model.pendingLine(),
        .risk = model.riskLine(),
        .update = *UpdateController::shared().availableVersion,
        .feedback = isPreReleaseBuild(),
    };
}

// Refreshing and approving the login item leave the popover open, so the user can see the result
// there. The other actions close it first.
PopoverActions popoverActionsOf(const WatchdogPopover& host)
{
    // The dismiss function is fetched while the view is being built and copied into each handler.
    // The wrapper forwards whatever arguments the action takes, such as the destination for
    // openBrowser, and dismisses before it acts.
    const auto afterClosing = [dismiss = environment().dismiss](auto action) {
        return [dismiss, action](auto... arguments) {
            dismiss();
            action(arguments...);
        };
    };
    // The handlers below capture this by copy, so they share ownership of the model and don't
    // depend on the host.
    const std::shared_ptr<WatchdogModel>& model = host.model;
    PopoverActions actions{
        .refresh = [model] { model->refresh(); },
        .perform = afterClosing(&StatusPopover::perform),
        .quit = afterClosing(&StatusPopover::quit),
        .approveLoginItem = [model] { model->approveLoginItem(); },
        .openBrowser = afterClosing(host.openBrowser),
        .openSettings = afterClosing([model] { SettingsWindowController::shared().show(model); }),
        .sendFeedback = afterClosing(host.sendFeedback),
        .showAbout = afterClosing(&showAboutPanel),
    };
    // With updates disabled the action stays unset.
    if (UpdateController::shared().configuration.isEnabled())
        actions.checkForUpdates = afterClosing([] { UpdateController::shared().checkForUpdates(); });
    return actions;
}

// Gives nothing when the controller has no binding for automatic checks; otherwise pairs that
// binding with whether a newer version is known.
std::optional<UpdateToggle> currentUpdateToggle()
{
    UpdateController& updates = UpdateController::shared();
    if (const std::optional<Binding<bool>> isOn = updates.automaticChecksBinding())
        return UpdateToggle{*isOn, updates.availableVersion->has_value()};
    return std::nullopt;
}

} // namespace

Element WatchdogPopover::body() const
{
    const StatusPopover popover{
        .status = *model->status,
        .lastChecked = *model->lastChecked,
        .isChecking = model->isRefreshing,
        .openAtLogin = openAtLoginBinding(model),
        .loginNeedsApproval = *model->loginItemState == LoginItem::State::requiresApproval,
        .loginNote = *model->loginItemError,
        .lines = popoverLinesOf(*model),
        .actions = popoverActionsOf(*this),
        .updates = currentUpdateToggle(),
    };
    const auto appear = [this] {
        model->refreshLoginItemState();
        model->setPopoverVisible(true);
        model->checkFullDiskAccess();
    };
    return popover | onAppear(appear) | onDisappear([this] { model->setPopoverVisible(false); });
}

} // namespace corvane
