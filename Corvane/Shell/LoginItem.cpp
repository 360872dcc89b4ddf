/*
 * Wraps the desktop's login item service and carries out the first start's decision.
 * `decideAtFirstStart` gathers the situation, lets `OpenAtLoginDefault::decide` choose and stores
 * what must outlast the process; if it returns true, `registerAtFirstStart` is due later. The two
 * work together through a pair of flags in `appPreferences`, one for "decided" and one for
 * "deferred", and `markDecided` ends the matter for good.
 */
#include "Corvane/Shell/LoginItem.h"

#include "Corvane/Shell/AppPreferences.h"
#include "Corvane/Shell/PipelineService.h"
#include "Platform/Foundation/Log.h"
#include "Platform/Foundation/SystemError.h"
#include "Platform/Services/Installation.h"
#include "Platform/Services/LoginItem.h"
#include "Sources/Base/ExistingAncestor.h"
#include "Sources/Base/UILanguage.h"

namespace corvane::LoginItem {

namespace service = platform::loginitem;

namespace {

const platform::Log log("login-item");

const char* nameOf(State state)
{
    switch (state) {
    case State::enabled: return "enabled";
    case State::disabled: return "disabled";
    case State::requiresApproval: return "requiresApproval";
    case State::notFound: return "notFound";
    }
    // Reached only by a value outside the enumeration.
    return "";
}

} // namespace

State state()
{
    // An entry that isn't registered and one that can't be read both end in `State::disabled`, so
    // callers need not handle an error.
    try {
        switch (service::status(service::mainApplication())) {
        case service::Status::enabled: return State::enabled;
        case service::Status::requiresApproval: return State::requiresApproval;
        case service::Status::notFound: return State::notFound;
        case service::Status::notRegistered: break;
        }
    } catch (const platform::SystemError&) {
        // The desktop can't start an entry that can't be read.
    }
    return State::disabled;
}

std::optional<std::string> registerItem()
{
    // An empty result means success; a failure comes back as localized text and not as an
    // exception.
    try {
        service::enable(service::mainApplication());
        return std::nullopt;
    } catch (const platform::SystemError& error) {
        // tr: Shown in the popover footer and the Settings window when turning Open at Login on failed. %@: the
        // system's error message.
        return UILanguage::localized({"Could not enable launch at login: %@", error.what()});
    }
}

std::optional<std::string> unregisterItem()
{
    try {
        service::disable(service::mainApplication());
        return std::nullopt;
    } catch (const platform::SystemError& error) {
        // tr: Shown in the popover footer and the Settings window when turning Open at Login off failed. %@: the
        // system's error message.
        return UILanguage::localized({"Could not disable launch at login: %@", error.what()});
    }
}

void openApprovalSettings() { service::openSettings(service::mainApplication()); }

bool isInstalled()
{
    std::vector<std::string> folders = platform::installation::applicationFolders();
    // The bundle's path and the folders are resolved in the same way, because
    // `OpenAtLoginDefault::isInstalled` compares plain prefixes: a link on one side alone would
    // hide a match.
    for (std::string& folder : folders)
        folder = resolvingExistingAncestor(folder);
    return OpenAtLoginDefault::isInstalled(resolvingExistingAncestor(platform::Bundle::main()->folder()), folders);
}

bool decideAtFirstStart(const LaunchFacts& launch)
{
    using Decision = OpenAtLoginDefault::Decision;
    platform::Defaults& preferences = appPreferences();
    // Over a scratch store, or once the question is decided, this yields `ignore`; none of the
    // branches below then applies, and nothing is written.
    const Decision decision = OpenAtLoginDefault::decide(
        {
            .isScratchStore = PipelineService::isScratchStore(),
            .decided = preferences.boolean(OpenAtLoginDefault::decidedKey),
            .deferred = preferences.boolean(OpenAtLoginDefault::deferredKey),
            .installed = isInstalled(),
        },
        launch);
    if (decision == Decision::settle)
        markDecided();
    // Also before registering: if the process ends first, the next launch still knows that registering is due.
    if (decision == Decision::deferUntilInstalled || decision == Decision::register_)
        preferences.set(OpenAtLoginDefault::deferredKey, true);
    if (decision == Decision::deferUntilInstalled) {
        log.notice("login item: first start outside an Applications folder, not registered yet (",
            platform::Private{platform::Bundle::main()->folder()}, ")");
    }
    // Nothing is registered yet. The deferred flag set above stays until `markDecided` removes it.
    return decision == Decision::register_;
}

void registerAtFirstStart()
{
    // The flag is read again, since the user may have used the switch after `decideAtFirstStart`
    // returned true. Their choice must not be overridden.
    const bool decided = appPreferences().boolean(OpenAtLoginDefault::decidedKey);
    if (!OpenAtLoginDefault::mayRegister(PipelineService::isScratchStore(), decided))
        return;
    if (const std::optional<std::string> note = registerItem())
        log.error("login item: first start, not registered: ", *note);
    else
        log.notice("login item: first start, registered (", nameOf(state()), ")");
    // Also after a failure: the application tries by itself only once, and from then on the switch
    // is the user's.
    markDecided();
}

void markDecided()
{
    // The decided flag goes first. If the process ends between the two lines, the deferred flag
    // left behind has no effect, because `decide` looks at the decided flag before anything else.
    appPreferences().set(OpenAtLoginDefault::decidedKey, true);
    appPreferences().remove(OpenAtLoginDefault::deferredKey);
}

} // namespace corvane::LoginItem
