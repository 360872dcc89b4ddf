/*
 * Derives from the index's change entries alone which backups hold the item, and in which version.
 * StatePass goes from the oldest backup on: it carries the state over from the backup that the
 * changes are counted from, unless an entry changes it or begins a new Draft. An entry also tells
 * what the backup before it held, so settling a later backup may fill in or withdraw earlier
 * states. The facts must therefore be sorted oldest first. run moves the result out, so it serves
 * for one call.
 */
#include "Sources/Browse/PresenceStates.h"

#include <algorithm>
#include <unordered_map>

namespace corvane::PresenceTimeline {
namespace {

using Change = ChangeEntry::Change;
using Origin = FileVersion::Origin;

/// Takes the backups one by one, oldest first.
class StatePass {
public:
    explicit StatePass(const std::vector<Facts>& facts) : facts_(facts)
    {
        // If a key is repeated, try_emplace keeps its first place.
        for (std::size_t backup = 0; backup < facts.size(); ++backup)
            places_.try_emplace(facts[backup].key, backup);
        result_.states.resize(facts.size());
        result_.certainties.resize(facts.size(), Certainty::certain);
    }

    States run()
    {
        for (std::size_t backup = 0; backup < facts_.size(); ++backup)
            settle(backup);
        return std::move(result_);
    }

private:
    State& state(std::size_t backup) { return result_.states[backup]; }

    std::optional<std::size_t> older(std::size_t backup) const
    {
        const auto key = olderKey(facts_[backup]);
        const auto place = key ? places_.find(*key) : places_.end();
        return place == places_.end() ? std::nullopt : std::optional(place->second);
    }

    void settle(std::size_t backup);
    void settleByEntry(std::size_t backup, const Facts::Own& own);
    /// What an entry tells of the backup before it. True where that contradicts what was known.
    bool settleOlder(std::size_t backup, const Facts::Own& own, std::size_t older);
    void spreadAbsence(std::size_t backup);
    /// Gives backups of which nothing was known the version that the entry of `backup` proves to have been there, from
    /// `last` backwards. True where it can't be told which version that was.
    bool fillBack(std::size_t backup, std::size_t last, Certainty certainty);

    bool wasAbsentBefore(std::size_t backup) const;
    void setAbsent(std::size_t backup, Certainty certainty);
    void begin(Draft draft);

    const std::vector<Facts>& facts_;
    std::unordered_map<std::int64_t, std::size_t> places_;
    States result_;
};

void StatePass::settle(std::size_t backup)
{
    const Facts& facts = facts_[backup];
    // Without a usable older key there is nothing to count from, so the state stays unknown until
    // a later backup fills it in.
    if (!olderKey(facts))
        return;
    if (facts.own) {
        settleByEntry(backup, *facts.own);
    } else if (facts.ancestorAdded) {
        return; // with or without the item: an entry of its own would say so
    } else if (facts.ancestorRemoved) {
        setAbsent(backup, *facts.ancestorRemoved);
    } else if (const auto before = older(backup); before && !facts.ancestorReplaced) {
        // No entry touches the item or a folder above it, so it is as it was in the older backup.
        // A replaced ancestor rules that out and leaves the state unknown.
        state(backup) = state(*before);
    }
}

void StatePass::settleByEntry(std::size_t backup, const Facts::Own& own)
{
    const std::optional<std::size_t> olderBackup = older(backup);
    // This must come first, as it may rewrite the older state that is read next.
    const bool isDoubtful = olderBackup && settleOlder(backup, own, *olderBackup);
    const State before = olderBackup ? state(*olderBackup) : State();
    const BackupTrust trust = facts_[backup].trust;

    switch (own.change) {
    case Change::added:
    case Change::modified: {
        if (own.newer == ItemState::absent) {
            setAbsent(backup, own.certainty);
            return;
        }
        const bool isAdded = own.change == Change::added;
        // The state before can overrule the entry: an added item that was already present becomes
        // a modified one and is only inferred, while a modified item that was known to be absent
        // becomes an added one.
        const bool isNew = !isDoubtful && !before.isPresent() && (isAdded || before.isAbsent());
        const bool isGuess = isDoubtful || !own.newer || (isAdded && before.isPresent());
        begin({backup, isNew ? Origin::added : Origin::modified, trust, isGuess ? Certainty::inferred : own.certainty,
            own.movedFrom});
        return;
    }
    case Change::removed: {
        // A removal is lowered to inferred if the entry's newer state does not confirm the
        // absence.
        const bool isGuess = own.newer != ItemState::absent && own.certainty == Certainty::certain;
        setAbsent(backup, isGuess ? Certainty::inferred : own.certainty);
        return;
    }
    case Change::metadata:
        // A metadata change begins no new version where one is known. Otherwise the entry proves
        // that the item is there, but a version begins only if the last known state further back
        // is not a present one.
        if (before.isPresent())
            state(backup) = before;
        else if (own.newer && own.newer != ItemState::absent && wasAbsentBefore(backup))
            begin({backup, Origin::existedBefore, trust, own.certainty, std::nullopt});
        return;
    }
}

bool StatePass::settleOlder(std::size_t backup, const Facts::Own& own, std::size_t older)
{
    const State before = state(older);
    // The entry says that the item was not there. That fills in unknown states, but leaves a
    // present one as it is.
    if (own.older == ItemState::absent) {
        if (before.isUnknown())
            spreadAbsence(older);
        return false;
    }
    if (!own.older && own.change == Change::added)
        return false;
    if (before.isAbsent()) {
        // The state says absent and the entry says present, so neither is believed and the caller
        // treats its own version as inferred.
        state(older) = State();
        return true;
    }
    if (before.isUnknown())
        return fillBack(backup, older, own.older ? own.certainty : Certainty::inferred);
    Draft& draft = result_.drafts[before.draft];
    if (own.older && draft.certainty == Certainty::inferred)
        draft.certainty = own.certainty;
    return false;
}

void StatePass::spreadAbsence(std::size_t backup)
{
    std::optional<std::size_t> next = backup;
    while (next && state(*next).isUnknown()) {
        state(*next) = State::absent();
        // A backup that has an entry becomes absent too but ends the walk, since its entry may
        // mean that things were different before it.
        next = facts_[*next].hasEntry() ? std::nullopt : older(*next);
    }
}

bool StatePass::fillBack(std::size_t backup, std::size_t last, Certainty certainty)
{
    // Walks back over unknown backups until something tells where the version came from. Say
    // backups 0 to 2 are unknown, have no entries and follow one another, and 3 modifies the item:
    // the chain becomes 2, 1, 0, and a version that existed before begins in 0.
    std::vector<std::size_t> chain{last};
    const Facts::AncestorAdded* arrival = nullptr;
    bool isInReplacedFolder = false;
    while (true) {
        const Facts& facts = facts_[chain.back()];
        if (facts.own || facts.ancestorRemoved || !olderKey(facts))
            break;
        if (facts.ancestorAdded) {
            arrival = &*facts.ancestorAdded;
            break;
        }
        if (facts.ancestorReplaced) {
            isInReplacedFolder = true;
            break;
        }
        const std::optional<std::size_t> next = older(chain.back());
        if (!next || state(*next).isAbsent())
            break;
        if (state(*next).isPresent()) {
            // An unbroken chain leads to a known version, so its members share that one and need
            // no new draft.
            for (const std::size_t member : chain)
                state(member) = state(*next);
            return false;
        }
        chain.push_back(*next);
    }

    const std::size_t first = chain.back();
    // Something further back was present but is not linked to this chain, so the version can't be
    // named and the chain stays unknown.
    if (!isInReplacedFolder && !wasAbsentBefore(first))
        return arrival != nullptr;
    Draft draft{first, Origin::existedBefore, facts_[backup].trust, certainty, std::nullopt};
    if (arrival) {
        draft.origin = Origin::added;
        draft.movedFrom = arrival->movedFrom;
        draft.certainty = std::max(certainty, arrival->certainty);
    } else if (first > 0 && state(first - 1).isAbsent()) {
        draft.origin = Origin::added;
    } else if (isInReplacedFolder) {
        draft.origin = Origin::modified;
        draft.certainty = Certainty::inferred;
    }
    begin(std::move(draft));
    for (const std::size_t member : chain)
        state(member) = state(first);
    return false;
}

/// Whether the last thing known of the backups before is that the item was not there; also where nothing is known.
bool StatePass::wasAbsentBefore(std::size_t backup) const
{
    while (backup > 0) {
        const State& before = result_.states[--backup];
        if (!before.isUnknown())
            return before.isAbsent();
    }
    return true;
}

void StatePass::setAbsent(std::size_t backup, Certainty certainty)
{
    state(backup) = State::absent();
    result_.certainties[backup] = certainty;
}

void StatePass::begin(Draft draft)
{
    // The size before push_back is the index that the draft will get, and its fields are read
    // before it is moved from.
    state(draft.first) = State::present(result_.drafts.size());
    result_.certainties[draft.first] = draft.certainty;
    result_.drafts.push_back(std::move(draft));
}

} // namespace

States statesFromIndex(const std::vector<Facts>& facts) { return StatePass(facts).run(); }

std::optional<std::int64_t> olderKey(const Facts& facts)
{
    // For key 7, older keys 1 to 6 pass, while 0, 7 and 9 give nothing.
    return facts.olderKey && 1 <= *facts.olderKey && *facts.olderKey < facts.key ? facts.olderKey : std::nullopt;
}

} // namespace corvane::PresenceTimeline
