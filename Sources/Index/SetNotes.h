#pragma once

#include <string_view>

/// Texts in the notes of change sets. Notes are stored, and readers match these texts to learn why a set has no
/// entries.
namespace corvane::SetNotes {

inline constexpr std::string_view boundaryUnknown = "FSEvents boundary unknown (not mounted, no samples): ";
inline constexpr std::string_view otherEventStore = "FSEvents store UUID changed or unknown";
inline constexpr std::string_view backwards = "event IDs go backwards";
inline constexpr std::string_view historyTooShort = "FSEvents history doesn't reach this window";
inline constexpr std::string_view kernelDrop = "FSEvents kernel drop: the journal can't be complete over ";
inline constexpr std::string_view outsideHorizon = "not built: a backup between was thinned, outside the index horizon";
inline constexpr std::string_view givenUp = "given up: boundary still unknown";
inline constexpr std::string_view givenUpWhenPruned =
    "given up: boundary still unknown when the journal was pruned; its changes stay unknown";
inline constexpr std::string_view keptEstimated =
    "journal pruned: kept with estimated boundaries, can't be rebuilt if exact ones are read later";
inline constexpr std::string_view noCompareRunner = "no compare runner";
/// The note of a pending set whose entries are still being saved; no other set has it.
inline constexpr std::string_view beingSaved = "backup scan being saved";

} // namespace corvane::SetNotes
