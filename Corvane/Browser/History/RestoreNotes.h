#pragma once

#include "Sources/Versions/RestorePlanning.h"

#include <optional>
#include <string>

namespace corvane {

struct BrowserText;

/// What the restore controls say about the versions on offer.
namespace RestoreNotes {

/// The Restore button's tooltip.
std::string helpText(const RestoreChoice& choice);
std::string menuTitle(const RestoreChoice& choice, const BrowserText& text);
/// What the button restores, and from where. `span`: the stretch of backups within which the change is known.
std::string noteText(
    const RestoreChoice& choice, const std::optional<SpanningSet>& span, bool readsBackupDisk, const BrowserText& text);
/// Why nothing of the offer can be restored: it has no choices, or the backups of all of them are gone.
std::string unavailableText(const RestoreOffer& offer, const BrowserText& text);

} // namespace RestoreNotes
} // namespace corvane
