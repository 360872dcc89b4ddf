/*
 * Concludes what became of one path since the backup, from its event summary, a lookup of what is
 * there now and, where it was made, a lookup in the backup. `conclude` sets aside irrelevant
 * events and the file's own placeholder, works out the states before and now, lets `verdict` turn
 * the pair into a kind of change and `item` fill in the result. Without an answer from the backup
 * the state before is guessed from the first event, and `needsFact` reports a guess that is too
 * weak. An empty `State` means unknown, which is not the same as absent.
 */
#include "Sources/Pending/PendingInference.h"

#include "Platform/Foundation/Paths.h"
#include "Sources/Base/FileExtension.h"
#include "Sources/Indexer/ChangeSetBuilder.h"

namespace corvane {
namespace {

using Event = ChangeEvent::Kind;
using Kind = BrowseChange::Kind;
using Certainty = BrowseChange::Certainty;
using State = std::optional<ItemState>; // nothing: unknown

ItemState itemStateOf(Event kind)
{
    return containsAny(kind, Event::directory) ? ItemState::directory : ItemState::file;
}

Kind kindOf(ChangeEntry::Change change)
{
    switch (change) {
    case ChangeEntry::Change::added: return Kind::added;
    case ChangeEntry::Change::removed: return Kind::deleted;
    case ChangeEntry::Change::modified: return Kind::modified;
    case ChangeEntry::Change::metadata: break;
    }
    return Kind::metadata;
}

class Inference {
public:
    // `isReplaced_` is computed through `has`, which reads `events_`, so that member must stay
    // declared before it. The arguments are held by reference and must outlive the object.
    Inference(const PendingEvidence& evidence, const PendingBoundary& boundary,
        const SharedOptional<BrowseBackup>& newest, const EventTimeMap& clock)
        : evidence_(evidence),
          events_(evidence.events),
          boundary_(boundary),
          newest_(newest),
          clock_(clock),
          isReplaced_(has(Event::renamed) && events_.minFileID && events_.maxFileID != events_.minFileID)
    {}

    PendingConclusion conclude();

private:
    /// What was there at the backup.
    struct Older {
        State state;
        // False where the state was read from a rename: the fact is then asked for, and until it
        // is known the verdict is only inferred.
        bool isTrusted = true;
        bool movedHere = false; // what is there now came from elsewhere
    };
    struct Verdict {
        Kind kind;
        Certainty certainty;
        bool isWhole = false; // one item has taken the place of another, and one of them is a folder
    };

    bool has(Event kinds) const { return containsAny(events_.kinds, kinds); }
    bool isAnswered() const { return evidence_.inBackup.has_value(); }
    bool startsNearBoundary() const { return boundary_.isNear(events_.firstID); }
    bool startsWithRename() const
    {
        // A later rename does not count: a path created at ID 5 and renamed at ID 9 starts with
        // its creation.
        return events_.firstRenameID == events_.firstID && containsAny(events_.firstKind, Event::renamed);
    }
    /// The first thing that happened here is that an item was moved here.
    bool hasArrived() const { return startsWithRename() && evidence_.rename && !evidence_.rename->isSource; }
    bool isRelevant() const;
    /// The file here is only a placeholder now, but the same file.
    bool isOwnPlaceholder() const;
    std::optional<PendingItem> arrivalOfPlaceholder() const;

    Older older() const;
    Older olderByEvents() const;
    State present() const;
    std::optional<Verdict> verdict(const Older& older, State now, bool isFolder) const;
    PendingItem item(const Older& older, const Verdict& verdict, bool isFolder) const;

    const PendingEvidence& evidence_;
    const PathSummary& events_;
    const PendingBoundary& boundary_;
    const SharedOptional<BrowseBackup>& newest_;
    const EventTimeMap& clock_;
    const bool isReplaced_;             // more than one file has been at this path
    bool isForeignPlaceholder_ = false; // what is here now is another file's placeholder
};

bool Inference::isRelevant() const
{
    const Event comingAndGoing = Event::created | Event::removed | Event::renamed;
    // Modified or metadata events alone count for files only; a path that was ever a folder needs
    // a creation, a removal or a rename.
    return has(has(Event::directory) ? comingAndGoing : comingAndGoing | Event::modified | Event::metadata);
}

bool Inference::isOwnPlaceholder() const
{
    // Dereferences the lookup, so it may be called only once something was found. The last file ID
    // must be that of the placeholder, and no other file may have been at the path.
    return events_.fileID == evidence_.now.stat()->inode &&
           (!events_.minFileID || events_.minFileID == events_.maxFileID);
}

std::optional<PendingItem> Inference::arrivalOfPlaceholder() const
{
    if (!hasArrived() || events_.firstRenameFileID != events_.fileID)
        return std::nullopt; // its content was moved to the cloud, which is no change
    // Serves the pairing of moves: `listPendingChanges` does not list a placeholder, but it drops
    // the places its file has left.
    PendingItem item;
    item.change.path = events_.path;
    item.change.kind = Kind::added;
    item.change.certainty = Certainty::inferred;
    item.change.olderBackup = newest_;
    item.arrived = true;
    item.renameInode = events_.fileID;
    item.renameID = events_.firstRenameID;
    item.isPlaceholder = true;
    return item;
}

Inference::Older Inference::older() const
{
    if (isAnswered()) {
        const std::optional<FileStat>& held = *evidence_.inBackup;
        // An answer without a stat means that the backup lacks the path. A placeholder in the
        // backup counts as absent too.
        return {held && !held->isDatalessFile() ? held->state : ItemState::absent};
    }
    Older older = olderByEvents();
    // The placeholder took the place of something that was here.
    if (!older.state && isForeignPlaceholder_ && !older.movedHere)
        older.state = itemStateOf(events_.kinds);
    return older;
}

Inference::Older Inference::olderByEvents() const
{
    // The first event may already be in the backup, or may concern another file than the later
    // ones, so it tells nothing.
    if (startsNearBoundary() || isReplaced_)
        return {};
    const Event first = events_.firstKind;
    const bool wasCreated = containsAny(first, Event::created);
    const bool wasRemoved = containsAny(first, Event::removed);
    // With `isInsideCreated`, the unclear cases below count as absent.
    const State unknown = evidence_.isInsideCreated ? State(ItemState::absent) : std::nullopt;
    if (startsWithRename() && evidence_.rename) {
        // What was moved here says nothing about what it may have displaced.
        if (!evidence_.rename->isSource)
            return {std::nullopt, false, true};
        // An item that was moved away was there at the backup, unless the same event also tells of
        // a creation without a removal.
        return {wasCreated && !wasRemoved ? unknown : itemStateOf(events_.kinds), false};
    }
    if (containsAny(first, Event::renamed))
        return {unknown};
    // A creation alone means that nothing was there. Together with a removal in one event, their
    // order is unknown.
    if (wasCreated)
        return {wasRemoved ? unknown : ItemState::absent};
    // Each of these needs an item that existed before the event.
    if (containsAny(first, Event::modified | Event::removed | Event::metadata))
        return {itemStateOf(first)};
    return {unknown};
}

State Inference::present() const
{
    switch (evidence_.now.kind()) {
    case FileLookup::Kind::found: return isForeignPlaceholder_ ? ItemState::absent : evidence_.now.stat()->state;
    case FileLookup::Kind::missing: return ItemState::absent;
    case FileLookup::Kind::unknown: break;
    }
    // Without a lookup the last event decides, as far as its flags are clear. A rename may have
    // brought the item or taken it away, and a creation with a removal leaves the order open.
    const Event last = events_.lastKind;
    if (containsAny(last, Event::renamed))
        return std::nullopt;
    if (containsAny(last, Event::removed))
        return containsAny(last, Event::created) ? std::nullopt : State(ItemState::absent);
    if (containsAny(last, Event::created | Event::modified | Event::metadata))
        return itemStateOf(last);
    return std::nullopt;
}

std::optional<Inference::Verdict> Inference::verdict(const Older& older, State now, bool isFolder) const
{
    // Several files have been here and the backup was not asked, so a replacement is the best
    // guess; `conclude` asks for the fact as well.
    if (!isAnswered() && isReplaced_ && now != ItemState::absent)
        return Verdict{Kind::modified, Certainty::inferred};
    if (!older.state && now == ItemState::absent && (has(Event::created) || older.movedHere))
        return std::nullopt; // it came and went
    const auto change = ChangeSetBuilder::classifyChange(older.state, now, events_.kinds);
    if (!change)
        return std::nullopt;
    Kind kind = kindOf(change->change);
    if (kind == Kind::added && !older.state && startsNearBoundary())
        kind = Kind::modified; // the backup may have it already

    // The rule of the change sets: a folder that stays is told only if it was replaced by a move.
    bool isWhole = isPresent(older.state) && isPresent(now) && older.state != now;
    if (isFolder && !isWhole && (kind == Kind::modified || kind == Kind::metadata)) {
        // A folder whose first event tells of both creation and removal can have an unknown older
        // state; if it is there now, it may be new and is then told as an inferred addition.
        const bool mayBeNew = !older.state && has(Event::created) && !startsNearBoundary();
        if (!(has(Event::renamed) || evidence_.isReplaced || mayBeNew) || now == ItemState::absent)
            return std::nullopt; // its contents are listed by themselves
        // A replaced package does not count as whole.
        isWhole = !isPackageExtension(platform::paths::lastComponent(events_.path));
        if (isWhole && !older.state)
            return Verdict{Kind::added, Certainty::inferred};
    }
    // An answer from the backup removes the doubts about the older state, but not those about the
    // present: a failed lookup or a foreign placeholder still makes a guess.
    const bool isGuess = !change->certain || evidence_.now.kind() == FileLookup::Kind::unknown ||
                         (!isAnswered() && (!older.isTrusted || evidence_.isInsideMoved)) || isForeignPlaceholder_;
    return Verdict{kind, isGuess ? Certainty::inferred : Certainty::certain, isWhole};
}

PendingItem Inference::item(const Older& older, const Verdict& verdict, bool isFolder) const
{
    PendingItem item;
    BrowseChange& change = item.change;
    change.path = events_.path;
    change.kind = verdict.kind;
    // The last event decides. With a boundary from 100 to 120, a last ID of 110 gives
    // `nearBoundary`, while 121 keeps the verdict's certainty.
    change.certainty = boundary_.isNear(events_.lastID) ? Certainty::nearBoundary : verdict.certainty;
    change.isFolder = isFolder;
    change.isUnit = verdict.isWhole || (isFolder && (verdict.kind == Kind::added || verdict.kind == Kind::deleted));
    // Without a time for the event, both fields keep their defaults.
    if (const auto time = clock_.changeTime(events_.lastID, events_.lastObservedAt, events_.lastSource)) {
        change.changedAt = time->date;
        change.changedAtIsApproximate = time->isApproximate;
    }
    change.olderBackup = newest_;
    item.olderUnknown = !older.state && !isAnswered();
    // Marks a possible destination for `pairMoves`: either the events begin with a move to here,
    // or nothing was here before and a rename took place.
    item.arrived = (hasArrived() && !isAnswered()) || (older.state == ItemState::absent && has(Event::renamed));
    item.renameInode = events_.firstRenameFileID;
    item.renameID = events_.firstRenameID;
    return item;
}

PendingConclusion Inference::conclude()
{
    if (!isRelevant())
        return {};
    if (evidence_.now.stat() && evidence_.now.stat()->isDatalessFile()) {
        if (isOwnPlaceholder())
            return {arrivalOfPlaceholder()};
        // Must be set before `older` and `present` are called, as both read it.
        isForeignPlaceholder_ = true;
    }
    PendingConclusion conclusion;
    if (!isAnswered()) {
        // The plain guess is judged here, as `older` may fill in a state for a foreign placeholder
        // and so hide that it was unknown.
        const Older told = olderByEvents();
        conclusion.needsFact = !told.state || !told.isTrusted || isReplaced_ || evidence_.isInsideMoved;
    }
    const Older before = older();
    const State now = present();
    // What is there now decides, then what was there before, and the events' flags only if both
    // are absent or unknown. A deleted file is thus no folder, even if a folder was at its path in
    // between.
    const State last = isPresent(now) ? now : before.state; // a path may have been a folder for a while
    const bool isFolder = isPresent(last) ? last == ItemState::directory : has(Event::directory);
    // Without a verdict there is no item, but `needsFact` still reaches the caller.
    if (const auto verdict = this->verdict(before, now, isFolder))
        conclusion.item = item(before, *verdict, isFolder);
    return conclusion;
}

} // namespace

PendingConclusion concludePending(const PendingEvidence& evidence, const PendingBoundary& boundary,
    const SharedOptional<BrowseBackup>& newest, const EventTimeMap& clock)
{
    return Inference(evidence, boundary, newest, clock).conclude();
}

} // namespace corvane
