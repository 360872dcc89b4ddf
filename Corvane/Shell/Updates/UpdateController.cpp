/*
 * Runs the updater and decides what its window shows. Two paths fill outcome_: announce, for a
 * release that the updater reports through its callback, and checkNow, for a check the user asked
 * for. content builds the view from outcome_, and showWindow opens the window or refreshes the
 * open one. Until start has created the updater, checks and the switch have no effect.
 */
#include "Corvane/Shell/Updates/UpdateController.h"

#include "Corvane/Shell/AppPreferences.h"
#include "Corvane/Shell/Feedback/Website.h"
#include "Corvane/Shell/Updates/UpdateView.h"
#include "Platform/Foundation/Log.h"
#include "Platform/Foundation/Text.h"
#include "Platform/Interface/Desktop/Application.h"
#include "Platform/Interface/Desktop/Opening.h"
#include "Platform/Interface/Desktop/Window.h"
#include "Sources/Base/CaseNames.h"
#include "Sources/Base/UILanguage.h"

namespace corvane {

using platform::Bundle;
using platform::ui::Window;
using platform::updates::Release;
using platform::updates::Updater;

namespace {

const platform::Log updatesLog("updates");

} // namespace

UpdateController& UpdateController::shared()
{
    // Allocated and never deleted, so the controller stays valid for whatever still uses it while
    // the process exits.
    static auto& controller = *new UpdateController(UpdateConfiguration::read(UpdateConfiguration::Run::current()));
    return controller;
}

UpdateController::UpdateController(UpdateConfiguration updateConfiguration)
    : configuration(std::move(updateConfiguration))
{}

// Defined here because the header only declares Window, and unique_ptr needs the complete type to
// delete it.
UpdateController::~UpdateController() = default;

void UpdateController::start(Updater::Options options)
{
    if (updater_)
        return;
    if (configuration.disabled)
        return updatesLog.notice("updates: off in this run (", caseName(*configuration.disabled), ")");
    options.feed = configuration.feed;
    options.publicKey = configuration.publicKey;
    platform::parseNumber(Bundle::main()->info("build").value_or("0"), options.runningBuild);
    if (!options.preferences)
        options.preferences = &appPreferences();
    updater_ = std::make_unique<Updater>(std::move(options), [this](const Release& release) { announce(release); });
    automaticallyChecks = updater_->automaticallyChecks();
    updatesLog.notice("updates: started, feed ", configuration.feed);
}

void UpdateController::setAutomaticallyChecks(bool isOn)
{
    if (!updater_)
        return;
    updater_->setAutomaticallyChecks(isOn);
    // Read back from the updater, so the switch shows what the updater holds and not merely what
    // was asked for.
    automaticallyChecks = updater_->automaticallyChecks();
}

std::optional<platform::ui::Binding<bool>> UpdateController::automaticChecksBinding()
{
    // Asks the configuration and not updater_, so the switch exists even before start.
    if (!configuration.isEnabled())
        return std::nullopt;
    return platform::ui::Binding<bool>(
        [this] { return automaticallyChecks.get(); }, [this](bool isOn) { setAutomaticallyChecks(isOn); });
}

std::string UpdateController::menuTitle(bool isUpdateAvailable)
{
    if (isUpdateAvailable)
        // tr: Menu item that opens the update window once a scheduled check has found an update.
        return UILanguage::localized("Update Available…");
    // tr: Menu item that opens the update window and checks for an update.
    return UILanguage::localized("Check for Updates…");
}

void UpdateController::announce(const Release& release)
{
    outcome_ = {.update = release};
    // In the background only the version is published. outcome_ is kept either way, so
    // checkForUpdates can show this release later without a new check.
    if (window_ || platform::ui::Application::shared().isActive())
        showWindow();
    else
        availableVersion = release.version;
}

void UpdateController::checkForUpdates()
{
    if (!updater_)
        return;
    if (!availableVersion.get()) {
        outcome_.reset();
        // A check that outlived a cancelled window may still be running; it will fill the new
        // window, so no second one starts beside it.
        if (check_.isFinished())
            check_ = tasks_.start([this] { return checkNow(); });
    }
    showWindow();
}

platform::Task<> UpdateController::checkNow()
{
    const Updater::Outcome outcome = co_await updater_->check();
    if (!window_) // the user has cancelled
        co_return;
    outcome_ = outcome;
    window_->setContent(content());
}

platform::ui::Element UpdateController::content()
{
    return UpdateView{
        .outcome = outcome_,
        .runningVersion = Bundle::main()->info("version").value_or(""),
        .install = [this] { install(); },
        .close = [this] { window_->close(); },
    };
}

void UpdateController::showWindow()
{
    // Once the window shows, the update is no longer announced, so the next checkForUpdates asks
    // for a new check.
    availableVersion = std::nullopt;
    if (window_) {
        window_->setContent(content());
    } else {
        // tr: Title of the update window.
        const std::string title = UILanguage::localized("Software Update");
        window_ = std::make_unique<Window>(content(), Window::Options{.title = title});
        // window_ is set only while the window is open; announce, checkNow and showWindow rely on
        // this.
        window_->setEvents({.closed = [this] { window_.reset(); }});
    }
    window_->show();
}

// Called from the button that UpdateView shows only with an update, so outcome_->update is
// present.
void UpdateController::install()
{
    platform::ui::openURL(Website::releases(outcome_->update->version, UILanguage::currentLanguage()));
    window_->close();
}

} // namespace corvane
