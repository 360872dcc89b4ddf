/*
 * Merges, backup by backup, what the index says with what a read of the backup found. A read wins,
 * unless it was made under another path and the index already has an answer. The result also marks
 * where the two contradict each other, and sets aside the absent reads that can only be judged
 * from neighbouring backups. The states must belong to the same facts, index for index.
 */
#include "Sources/Browse/PresencePieces.h"

namespace corvane::PresenceTimeline {
namespace {

using Read = BackupObservation::State;

Piece pieceFromIndex(const State& state, Certainty certainty)
{
    switch (state.kind) {
    case State::Kind::present: return {Piece::Kind::present, Certainty::certain, state.draft, nullptr};
    case State::Kind::absent: return {Piece::Kind::absent, certainty, std::nullopt, nullptr};
    case State::Kind::unknown: break;
    }
    return {};
}

Piece pieceFromRead(const BackupObservation& read, const State& state)
{
    switch (read.state) {
    case Read::absent: return {Piece::Kind::absent, Certainty::certain, std::nullopt, &read};
    case Read::dataless: return {Piece::Kind::onlyInCloud, Certainty::certain, std::nullopt, &read};
    // A copy that can't be compared is still a copy, so it counts as present.
    case Read::present:
    case Read::notComparable: break;
    }
    const std::optional<std::size_t> draft = state.isPresent() ? std::optional(state.draft) : std::nullopt;
    return {Piece::Kind::present, Certainty::certain, draft, &read};
}

} // namespace

Pieces piecesFromReads(const std::vector<Facts>& facts, const States& states)
{
    Pieces result;
    result.disagrees.resize(facts.size());
    for (std::size_t backup = 0; backup < facts.size(); ++backup) {
        const State& state = states.states[backup];
        const std::optional<BackupObservation>& read = facts[backup].observed;
        // What was found under another path says nothing against the index.
        if (!read || (!read->isReadAtPath() && !state.isUnknown())) {
            result.pieces.push_back(pieceFromIndex(state, states.certainties[backup]));
            continue;
        }
        result.pieces.push_back(pieceFromRead(*read, state));
        // A local snapshot without the item contradicts the index at once. Another backup may have
        // had only a cloud placeholder to copy, so its absence waits for checkAbsentReads.
        if (read->state == Read::absent && state.isPresent()) {
            if (read->source == BackupObservation::Source::localSnapshot)
                result.disagrees[backup] = true;
            else
                result.absentReads.push_back(backup);
        } else if (result.pieces.back().isPresent() && state.isAbsent()) {
            result.disagrees[backup] = true;
        }
    }
    return result;
}

} // namespace corvane::PresenceTimeline
