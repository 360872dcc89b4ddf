#pragma once

#include "Corvane/Shell/FirstStart.h"

#include <optional>
#include <string>

/// Opens the application at login, and decides once, on the first start, whether to turn that on by itself. Main thread
/// only.
namespace corvane::LoginItem {

enum class State {
    enabled,
    disabled,
    requiresApproval, // registered, but switched off in the desktop's settings
    notFound,
};

/// As the desktop reports it now.
State state();
/// Whether the switch "Open at Login" shows this state as on.
constexpr bool isOn(State state) { return state == State::enabled || state == State::requiresApproval; }

/// Both give a note for the user where they fail.
std::optional<std::string> registerItem();
std::optional<std::string> unregisterItem();

/// Takes the user to where a login item is approved.
void openApprovalSettings();

/// Whether the application runs from a place where it will stay.
bool isInstalled();

/// Whether to call `registerAtFirstStart` once launching has finished.
bool decideAtFirstStart(const LaunchFacts& launch);
void registerAtFirstStart();
/// The user has used the switch: the first start decides nothing any more.
void markDecided();

} // namespace corvane::LoginItem
