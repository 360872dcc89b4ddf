/*
 * Lays out a WatchdogStatus as one row: the icon on the left, then a column with the headline, an
 * optional subtitle and, if the status has a primary action, its button. The body assembles the
 * row from file-local helpers that keep no state. Pressing the button passes the action of the
 * status to the perform handler.
 */
#include "Corvane/Popover/VerdictHeader.h"

#include "Corvane/Shell/AttentionColors.h"
#include "Platform/Foundation/Text.h"
#include "Platform/Interface/Views.h"

using namespace platform::ui;

namespace corvane {
namespace {

Element verdictIcon(const WatchdogStatus& status)
{
    // The tone picks the colours and the badge picks the symbol, so the two vary independently.
    const bool needsAttention = status.tone == WatchdogStatus::Tone::attention;
    return Symbol(VerdictHeader::symbol(status.badge)) | font(15, Weight::medium) |
           foreground(needsAttention ? CorvaneAttention : Color::primary.opacity(0.8)) | frame(32, 32) |
           background(needsAttention ? CorvaneAttentionFill : Color::primary.opacity(0.08), Shape::circle()) |
           unspoken();
}

Element verdictNote(const std::string& text)
{
    return Text(text) | font(11) | foreground(Color::secondary) | idealHeight();
}

// Speech ignores the two texts and reads one label instead, which the status composes from the
// same subtitle that is shown.
Element verdictTexts(const WatchdogStatus& status, const std::optional<std::string>& subtitle)
{
    return VStack({.alignment = Horizontal::leading, .spacing = 2},
               {
                   Text(status.headline) | font(15, Weight::semibold) | idealHeight(),
                   when(subtitle, verdictNote),
               }) |
           speech({.label = status.headerAccessibilityLabel(subtitle),
               .children = Speech::Children::ignored,
               .isHeader = true}) |
           tooltip(platform::join(status.errorDetails, "\n"));
}

// A hint is used twice, as the spoken hint of the button and as a visible note. The note is
// unspoken so that it isn't read a second time.
Element verdictAction(const std::string& title, const std::optional<std::string>& hint, Handler<> perform)
{
    return VStack({.alignment = Horizontal::leading, .spacing = 6},
        {
            Button(title, std::move(perform)) | prominentButtons() | defaultAction() | speech({.hint = hint}),
            when(hint, verdictNote) | unspoken(),
        });
}

} // namespace

const char* VerdictHeader::symbol(WatchdogStatus::Badge badge)
{
    switch (badge) {
    case WatchdogStatus::Badge::protected_: return "checkmark.shield";
    case WatchdogStatus::Badge::inProgress: return "arrow.triangle.2.circlepath";
    case WatchdogStatus::Badge::attention: return "exclamationmark.triangle";
    // Leaves the switch for the question mark below. Without a default case, compilers can warn
    // when a new badge isn't handled.
    case WatchdogStatus::Badge::unknown: break;
    }
    return "questionmark";
}

Element VerdictHeader::body() const
{
    const auto actionButton = [this](const WatchdogStatus::PrimaryAction& primary) {
        return verdictAction(primary.title, status.actionHint, [this] { perform(status.primaryAction->action); });
    };
    // With a button the column grows tall, so the icon stays at the top beside the headline;
    // without one it is centred.
    return HStack({.alignment = status.primaryAction ? Vertical::top : Vertical::center, .spacing = 12},
               {
                   verdictIcon(status),
                   VStack({.alignment = Horizontal::leading, .spacing = 12},
                       {
                           verdictTexts(status, compact ? status.popoverSubtitle : status.subtitle),
                           when(status.primaryAction, actionButton),
                       }) |
                       fillWidth(Horizontal::leading),
               }) |
           padding(16);
}

} // namespace corvane
