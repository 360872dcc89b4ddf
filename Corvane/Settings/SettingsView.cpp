/*
 * Builds the Settings pane and connects it to the application. SettingsRoot reads the model and
 * the update controller into a plain SettingsView, which lays out a login section and, where
 * automatic checks can be switched, an updates section. Switches write through bindings, and the
 * approval button calls the model.
 */
#include "Corvane/Settings/SettingsView.h"

#include "Corvane/Shell/Updates/UpdateController.h"
#include "Corvane/Shell/WatchdogModel.h"
#include "Platform/Interface/Desktop/Application.h"
#include "Platform/Interface/Views.h"
#include "Sources/Base/UILanguage.h"

using namespace platform::ui;

namespace corvane {
namespace {

Element settingsNote(const std::string& text)
{
    return Text(text) | font(11) | foreground(Color::secondary) | idealHeight();
}

// The explanation is visible under the title and also serves as the spoken hint, so speech gives
// the title alone as the name of the switch.
Element settingsSwitch(const std::string& title, const std::string& explanation, const Binding<bool>& isOn)
{
    const Element label =
        VStack({.alignment = Horizontal::leading, .spacing = 2}, {Text(title), settingsNote(explanation)});
    return Toggle(label, isOn) | speech({.label = title, .hint = explanation});
}

Element loginApprovalRow(const Handler<>& approve)
{
    return HStack({
        settingsNote(UILanguage::localized("Open at Login needs approval in System Settings.")) |
            fillWidth(Horizontal::leading),
        Button(UILanguage::localized("Allow in Login Items…"), approve) | idealSize(),
    });
}

// The approval row and the failure note are independent of each other: either, both or neither can
// follow the switch.
Element loginSection(const SettingsView& view)
{
    return FormSection({
        settingsSwitch(UILanguage::localized("Open at Login"),
            // tr: Settings, under “Open at Login”.
            UILanguage::localized("Quillmere starts when you log in, so it keeps watching your backups."),
            view.openAtLogin),
        when(view.loginNeedsApproval, [&] { return loginApprovalRow(view.approveLoginItem); }),
        when(view.loginNote, settingsNote),
    });
}

Element updatesSection(const Binding<bool>& automaticChecks)
{
    return FormSection({settingsSwitch(UILanguage::localized("Check for Updates Automatically"),
        // tr: Settings, under “Check for Updates Automatically”.
        UILanguage::localized("Quillmere looks for a new version once a day and asks before installing it."),
        automaticChecks)});
}

} // namespace

Element SettingsView::body() const
{
    return VStack({.spacing = 12}, {loginSection(*this), when(automaticUpdateChecks, updatesSection)}) | padding(20) |
           frame({.width = 460});
}

Element SettingsRoot::body() const
{
    const SettingsView pane{
        .openAtLogin = openAtLoginBinding(model),
        .loginNeedsApproval = *model->loginItemState == LoginItem::State::requiresApproval,
        .loginNote = *model->loginItemError,
        .approveLoginItem = [this] { model->approveLoginItem(); },
        .automaticUpdateChecks = UpdateController::shared().automaticChecksBinding(),
    };
    // The test for an application comes first because shared() is reached only if one exists;
    // without one the pane counts as inactive.
    const bool isActive = Application::exists() && Application::shared().isActive();
    // The handler ignores the new value, so the state is read again both on gaining and on losing
    // activity, and once at the start because the first value is included.
    return pane | onChange(
                      isActive, [this](bool) { model->refreshLoginItemState(); }, First::included);
}

Binding<bool> openAtLoginBinding(const std::shared_ptr<WatchdogModel>& model)
{
    // The binding stores no value. Its getter reads the login item's state from the model, so a
    // switch shows that state and not merely what was last asked for. Both closures hold the model
    // by shared pointer.
    return {[model] { return LoginItem::isOn(model->loginItemState); },
        [model](bool isOn) { model->setOpenAtLogin(isOn); }};
}

} // namespace corvane
