/*
 * Builds an item's version history from the index and from reads of the backups. Versions turns
 * the facts into states and then into pieces, groups the backups that hold the same version into
 * runs by way of link, and makes one FileVersion of each run. The result lists these by id and
 * ties each backup to its version, to an absence or to an unknown. The steps share
 * pieces_.disagrees, which checkAbsentReads and link fill and version reads, so the order of calls
 * in Versions::result matters.
 */
#include "Sources/Browse/PresenceTimeline.h"

#include "Sources/Browse/PresencePieces.h"

#include <algorithm>
#include <numeric>
#include <utility>

namespace corvane::PresenceTimeline {
namespace {

using Origin = FileVersion::Origin;
using Source = BackupObservation::Source;
using Signature = std::optional<VersionSignature>;

/// How two backups that hold the item relate.
struct Link {
    enum class Kind { same, changed, unknown };

    Kind kind = Kind::unknown;
    // Set where two signatures were compared; setEnd then takes a replacement as certain.
    bool isByRead = false;
};

/// The backups of one version.
struct Run {
    std::vector<std::size_t> backups; // ascending, never empty
    bool isChange = false;            // the backup right before it holds another version
};

/// A stretch in which the backups may have had only a cloud placeholder to copy.
struct CloudStretch {
    bool isOnlyInCloud = false;
    // Of the step into the cloud or, where there was none, of the deletion.
    Certainty certainty = Certainty::certain;
    std::optional<std::size_t> deletedIn; // after it was only in the cloud
    Certainty deletionCertainty = Certainty::certain;
};

bool hasSameContent(const VersionSignature& a, const VersionSignature& b)
{
    // Only size and mtimeNs decide here, while link compares signatures with their own operator.
    return a.size == b.size && a.mtimeNs == b.mtimeNs;
}

class Versions {
public:
    Versions(const std::vector<Facts>& facts, const MakeBackup& backupForKey,
        const std::optional<std::set<std::int64_t>>& existing, bool isPackage)
        : facts_(facts),
          states_(statesFromIndex(facts)),
          pieces_(piecesFromReads(facts, states_)),
          existing_(existing),
          isPackage_(isPackage)
    {
        for (const Facts& each : facts)
            backups_.push_back(backupForKey(each.key));
    }

    Result result();

private:
    const Piece& piece(std::size_t backup) const { return pieces_.pieces[backup]; }
    std::size_t count() const { return facts_.size(); }
    bool isRead(std::size_t backup) const { return piece(backup).read != nullptr; }
    bool startsFromPrevious(std::size_t backup) const
    {
        // An unusable older key compares unequal to any key, so a damaged row gives false.
        return backup > 0 && olderKey(facts_[backup]) == facts_[backup - 1].key;
    }

    Link link(std::size_t a, std::size_t b);
    Link linkByIndex(std::size_t a, std::size_t b) const;
    CloudStretch cloudStretch(std::size_t start, const Signature& signature) const;
    /// Whether the item was deleted there, rather than still missing or not told.
    bool showsDeletion(std::size_t backup) const;

    void checkAbsentReads();
    std::vector<Run> runs();

    FileVersion version(const Run& run);
    Origin origin(const Run& run) const;
    Origin originAfterCloud(std::size_t first, const Run& run) const;
    const Draft* draftFrom(std::size_t backup) const;
    std::optional<std::size_t> nextAfter(std::size_t last) const;
    void setEnd(FileVersion& version, std::size_t last, std::size_t next);
    std::optional<bool> isHeld(const Run& run, Origin origin, std::optional<std::size_t> next) const;
    void addReads(FileVersion& version, const Run& run) const;
    bool disagrees(const Run& run, std::optional<std::size_t> next) const;

    const std::vector<Facts>& facts_;
    // Must stay declared before pieces_, which is built from it, since members are initialized in
    // the order of declaration.
    const States states_;
    // Not const, since link and checkAbsentReads add to its disagrees.
    Pieces pieces_;
    const std::optional<std::set<std::int64_t>>& existing_;
    const bool isPackage_;
    std::vector<BrowseBackup> backups_;
};

// MARK: Which backups hold the same version

Link Versions::link(std::size_t a, std::size_t b)
{
    const BackupObservation* before = piece(a).read;
    const BackupObservation* after = piece(b).read;
    // Signatures decide only between neighbours that were both read as present. Across a gap, or
    // with a read that is not comparable, the index has the say.
    const bool isComparable = b == a + 1 && before && after && before->signature && after->signature &&
                              before->state == BackupObservation::State::present &&
                              after->state == BackupObservation::State::present;
    if (!isComparable)
        return linkByIndex(a, b);
    const bool isSame = before->signature == after->signature;
    const auto draftBefore = piece(a).draft;
    const auto draftAfter = piece(b).draft;
    // The two can be held against each other only if the index counted the changes between just
    // these backups and has a version for both. If it has one version in backups 3 and 4 but their
    // signatures differ, 4 is marked, except for a package.
    if (startsFromPrevious(b) && draftBefore && draftAfter) {
        const bool isSameInIndex = draftBefore == draftAfter;
        // The index does not follow what changes inside a package.
        const bool isExpected = isPackage_ && isSameInIndex;
        if (isSameInIndex != isSame && !isExpected && before->isReadAtPath() && after->isReadAtPath())
            pieces_.disagrees[b] = true;
    }
    return {isSame ? Link::Kind::same : Link::Kind::changed, true};
}

Link Versions::linkByIndex(std::size_t a, std::size_t b) const
{
    const auto before = piece(a).draft;
    const auto after = piece(b).draft;
    // One shared draft means one version even across a gap of unknown backups, so this comes
    // before the test for neighbours.
    if (before && before == after)
        return {Link::Kind::same};
    if (b != a + 1 || !startsFromPrevious(b) || !after)
        return {Link::Kind::unknown};
    if (before)
        return {Link::Kind::changed};
    // Only a read vouches for the item in a, so the draft of b has to tell. It can do so only if
    // it begins in b: a version that existed before is then the one in a, while an added or
    // modified one replaces it.
    const Draft& draft = states_.drafts[*after];
    if (draft.first != b)
        return {Link::Kind::unknown};
    return {draft.origin == Origin::existedBefore ? Link::Kind::same : Link::Kind::changed};
}

std::vector<Run> Versions::runs()
{
    std::vector<Run> runs;
    std::optional<std::size_t> previous; // nothing after an absence
    for (std::size_t backup = 0; backup < count(); ++backup) {
        if (piece(backup).isUnknown())
            continue; // it does not end a version
        if (!piece(backup).isPresent()) {
            // An item that comes back after an absence or a placeholder is a new version. Present,
            // absent, present gives two runs; present, unknown, present gives one if both have the
            // same draft.
            previous.reset();
            continue;
        }
        const Link::Kind kind = previous ? link(*previous, backup).kind : Link::Kind::unknown;
        if (kind == Link::Kind::same)
            runs.back().backups.push_back(backup);
        else
            runs.push_back({{backup}, kind == Link::Kind::changed && *previous + 1 == backup});
        previous = backup;
    }
    return runs;
}

// MARK: Cloud placeholders

bool Versions::showsDeletion(std::size_t backup) const
{
    if (!piece(backup).isAbsent())
        return false;
    // Among reads, only one of a local snapshot proves a deletion, as other backups may have had
    // just a placeholder to copy.
    if (isRead(backup))
        return piece(backup).read->source == Source::localSnapshot;
    // If the index had no item in the backup before either, it is still missing here rather than
    // deleted here.
    const bool wasAbsent = backup > 0 && states_.states[backup - 1].isAbsent();
    return !wasAbsent && piece(backup).certainty == Certainty::certain;
}

CloudStretch Versions::cloudStretch(std::size_t start, const Signature& signature) const
{
    // The stretch reaches to the next backup that holds the item, or to the end of the list.
    std::size_t end = start;
    while (end < count() && !piece(end).isPresent())
        ++end;
    std::size_t cloud = start;
    while (cloud < end && !piece(cloud).isOnlyInCloud())
        ++cloud;
    // The answer if there is no placeholder, or if a deletion shows before it.
    const CloudStretch deleted{
        false, start < end && piece(start).isAbsent() ? piece(start).certainty : Certainty::certain};
    if (cloud == end)
        return deleted;

    // Pieces that are only in the cloud come from reads alone, so read is not null here.
    const Signature& placeholder = piece(cloud).read->signature;
    const bool isSame = signature && placeholder && hasSameContent(*signature, *placeholder);
    CloudStretch stretch{true, isSame ? Certainty::certain : Certainty::inferred};
    // An unknown backup on the way to the placeholder leaves open what happened in between, so the
    // step into the cloud is then only inferred.
    for (std::size_t backup = start; backup < cloud; ++backup) {
        if (piece(backup).isUnknown())
            stretch.certainty = Certainty::inferred;
        else if (showsDeletion(backup))
            return deleted;
    }
    // With the placeholder in 5, nothing known of 6 and a deletion shown in 7, deletedIn is 7 and
    // its certainty is inferred, since the item may have gone in 6.
    for (std::size_t backup = cloud + 1; backup < end; ++backup) {
        if (piece(backup).isUnknown()) {
            stretch.deletionCertainty = Certainty::inferred;
        } else if (showsDeletion(backup)) {
            stretch.deletedIn = backup;
            break;
        }
    }
    // Unknown backups say nothing against a deletion that was not found, so the default returns.
    if (!stretch.deletedIn)
        stretch.deletionCertainty = Certainty::certain;
    return stretch;
}

/// A read that finds nothing after the item went to the cloud, and before it was deleted, contradicts nobody.
void Versions::checkAbsentReads()
{
    for (const std::size_t backup : pieces_.absentReads) {
        std::size_t start = backup;
        // Goes back to the first backup after the item was last present, as the placeholder may
        // stand before or after this read.
        while (start > 0 && !piece(start - 1).isPresent())
            --start;
        // The signature affects only the certainty, which is not used here, so none is passed.
        const CloudStretch stretch = cloudStretch(start, std::nullopt);
        // With a placeholder in 4 and a deletion in 7, an absent read in 5 contradicts nobody,
        // while one in 8 does.
        if (!stretch.isOnlyInCloud || (stretch.deletedIn && *stretch.deletedIn <= backup))
            pieces_.disagrees[backup] = true;
    }
}

// MARK: One version

const Draft* Versions::draftFrom(std::size_t backup) const
{
    const auto draft = piece(backup).draft;
    // Null if the version began in an earlier backup, since such a draft does not tell how the
    // item came to be in this one.
    return draft && states_.drafts[*draft].first == backup ? &states_.drafts[*draft] : nullptr;
}

Origin Versions::origin(const Run& run) const
{
    const std::size_t first = run.backups.front();
    const Draft* draft = draftFrom(first);
    // A read in the first backup or right before it outranks the draft's origin, unless the draft
    // records a move, which a read can't show.
    const bool isStartRead = isRead(first) || (first > 0 && isRead(first - 1));
    if (draft && (!isStartRead || draft->movedFrom))
        return draft->origin;
    if (first == 0)
        return Origin::existedBefore;
    switch (piece(first - 1).kind) {
    case Piece::Kind::absent: return Origin::added;
    case Piece::Kind::present: return run.isChange ? Origin::modified : Origin::existedBefore;
    case Piece::Kind::onlyInCloud: return originAfterCloud(first, run);
    case Piece::Kind::unknown: break;
    }
    return Origin::existedBefore;
}

Origin Versions::originAfterCloud(std::size_t first, const Run& run) const
{
    // Compares the run's first read with the placeholder right before the run. Without a signature
    // in that read the index decides; without one in the placeholder no change can be shown, and
    // the version counts as having existed before.
    const auto read = std::find_if(run.backups.begin(), run.backups.end(), [&](auto backup) { return isRead(backup); });
    if (read == run.backups.end() || !piece(*read).read->signature) {
        const Draft* draft = draftFrom(first);
        return draft ? draft->origin : Origin::existedBefore;
    }
    const Signature& placeholder = piece(first - 1).read->signature;
    return !placeholder || placeholder == piece(*read).read->signature ? Origin::existedBefore : Origin::modified;
}

/// The backup that tells how a version ended: the one whose changes are counted from the version's last backup, else
/// the next one.
std::optional<std::size_t> Versions::nextAfter(std::size_t last) const
{
    // If the version ends in 2, 3 is unknown and 4 counts its changes from 2, then 4 is the
    // answer. The walk goes no further than the first backup that is not unknown.
    for (std::size_t backup = last + 1; backup < count(); ++backup) {
        if (olderKey(facts_[backup]) == facts_[last].key)
            return backup;
        if (!piece(backup).isUnknown())
            break;
    }
    return last + 1 < count() ? std::optional(last + 1) : std::nullopt;
}

void Versions::setEnd(FileVersion& version, std::size_t last, std::size_t next)
{
    const Piece& after = piece(next);
    if (after.isUnknown()) {
        version.end = FileVersion::Unknown{backups_[next]};
        return;
    }
    if (after.isPresent()) {
        // nextAfter picks a backup further on only if its changes are counted from the last one.
        // As it was not joined to this run, it counts as another version.
        const Link between = next == last + 1 ? link(last, next) : Link{Link::Kind::changed};
        if (between.kind == Link::Kind::unknown) {
            version.end = FileVersion::Unknown{backups_[next]};
            return;
        }
        version.end = FileVersion::Replaced{backups_[next]};
        // Two compared signatures settle the replacement; otherwise it is as certain as the
        // index's draft in the next backup.
        version.endCertainty = between.isByRead ? Certainty::certain : states_.certainties[next];
        return;
    }
    // The placeholder is compared with the version's signature, so addReads must have set that
    // before.
    const CloudStretch stretch = cloudStretch(next, version.signature);
    version.endCertainty = stretch.certainty;
    if (!stretch.isOnlyInCloud) {
        version.end = FileVersion::Deleted{backups_[next], std::nullopt};
        return;
    }
    version.end = FileVersion::OnlyInCloud{backups_[next]};
    if (stretch.deletedIn) {
        version.deletedAfterOnlyInCloud = backups_[*stretch.deletedIn];
        version.deletedAfterOnlyInCloudCertainty = stretch.deletionCertainty;
    }
}

std::optional<bool> Versions::isHeld(const Run& run, Origin origin, std::optional<std::size_t> next) const
{
    if (!existing_)
        return std::nullopt;
    if (std::any_of(run.backups.begin(), run.backups.end(),
            [&](std::size_t backup) { return existing_->contains(facts_[backup].key); }))
        return true;
    // A version that existed before may also lie in backups from before its first one, and one
    // without a known end may go on, so its loss can't be claimed.
    if (origin == Origin::existedBefore || !next || piece(*next).isUnknown())
        return std::nullopt;
    // A backup in between of which nothing is known may hold it.
    const auto between = existing_->lower_bound(facts_[run.backups.front()].key);
    // With 10 as the first key and 15 as the next one, an existing backup 13 leaves the answer
    // open, while 8 and 20 alone lead to false.
    if (between != existing_->end() && *between < facts_[*next].key)
        return std::nullopt;
    return false;
}

void Versions::addReads(FileVersion& version, const Run& run) const
{
    bool isInIndex = false;
    bool wasRead = false;
    for (const std::size_t backup : run.backups) {
        isInIndex = isInIndex || piece(backup).draft;
        const BackupObservation* read = piece(backup).read;
        if (!read)
            continue;
        wasRead = true;
        // The last signature of the run wins, whereas readUnder keeps the first other path.
        if (read->signature)
            version.signature = read->signature;
        if (!read->isReadAtPath() && !version.readUnder)
            version.readUnder = read->readPath;
        // Assumed backups are only counted. They stay out of readBackups, which would make the
        // version certain.
        if (read->source == Source::assumed)
            ++version.assumedBackups;
        else if (read->state == BackupObservation::State::present)
            version.readBackups.push_back({backups_[backup], read->source,
                read->isReadAtPath() ? std::nullopt : std::optional<std::string>(read->readPath)});
    }
    version.provenance = !wasRead     ? FileVersion::Provenance::index
                         : !isInIndex ? FileVersion::Provenance::backupRead
                                      : FileVersion::Provenance::both;
}

bool Versions::disagrees(const Run& run, std::optional<std::size_t> next) const
{
    const std::size_t first = run.backups.front();
    // The neighbours matter too, as a contradiction there puts in doubt where the version begins
    // or ends.
    return (first > 0 && pieces_.disagrees[first - 1]) || (next && pieces_.disagrees[*next]) ||
           std::any_of(
               run.backups.begin(), run.backups.end(), [&](std::size_t backup) { return pieces_.disagrees[backup]; });
}

FileVersion Versions::version(const Run& run)
{
    const std::size_t last = run.backups.back();
    const std::optional<std::size_t> next = nextAfter(last);
    FileVersion version(backups_[run.backups.front()], backups_[last]);
    addReads(version, run);
    version.origin = origin(run);
    if (next)
        setEnd(version, last, *next);

    const Draft* draft = nullptr;
    for (const std::size_t backup : run.backups) {
        if (!piece(backup).draft)
            continue;
        // The run's first draft sets trust and certainty, while movedFrom comes from the first
        // draft that has one.
        const Draft& each = states_.drafts[*piece(backup).draft];
        if (!draft)
            draft = &each;
        if (!version.movedFrom)
            version.movedFrom = each.movedFrom;
    }
    version.trust = draft ? draft->trust : BackupTrust::exact;
    // Without a draft, the version is certain only if a backup was read as present and not just
    // assumed.
    version.certainty = !version.readBackups.empty() ? Certainty::certain
                        : draft                      ? draft->certainty
                                                     : Certainty::inferred;
    version.isHeld = isHeld(run, version.origin, next);
    // Comes after setEnd, whose call of link may still mark the next backup.
    version.disagreesWithIndex = disagrees(run, next);
    return version;
}

// MARK: All of them

Result Versions::result()
{
    checkAbsentReads();
    const std::vector<Run> runs = this->runs();
    std::vector<FileVersion> versions;
    for (const Run& run : runs)
        versions.push_back(version(run));

    // Sorting positions instead of the versions keeps each version matched with its run. Versions
    // with equal ids stay in the order of their backups.
    std::vector<std::size_t> order(versions.size());
    std::iota(order.begin(), order.end(), 0);
    std::stable_sort(
        order.begin(), order.end(), [&](std::size_t a, std::size_t b) { return versions[a].id() < versions[b].id(); });

    Result result;
    for (std::size_t backup = 0; backup < count(); ++backup) {
        FileHistory::Presence& presence = result.presence.emplace_back();
        presence.backup = backups_[backup];
        presence.observation = facts_[backup].observed;
        // A backup with only a placeholder is listed as absent as well.
        if (piece(backup).isUnknown())
            result.unknown.push_back(facts_[backup].key);
        else
            presence.kind = FileHistory::Presence::Kind::absent; // the versions' backups follow
    }
    for (const std::size_t each : order) {
        for (const std::size_t backup : runs[each].backups) {
            result.presence[backup].kind = FileHistory::Presence::Kind::present;
            // The size before push_back is the index that this version is about to get, so all
            // backups of the run point to it.
            result.presence[backup].version = result.versions.size();
        }
        result.versions.push_back(std::move(versions[each]));
    }
    return result;
}

} // namespace

Result result(const std::vector<Facts>& facts, const MakeBackup& backupForKey,
    const std::optional<std::set<std::int64_t>>& existing, bool isPackage)
{
    // Versions keeps references to facts and existing, so it lives only for this one call.
    return Versions(facts, backupForKey, existing, isPackage).result();
}

Result resultWithObservations(
    const std::vector<Facts>& facts, const std::optional<std::set<std::int64_t>>& existing, bool isPackage)
{
    return result(
        facts, [](std::int64_t key) { return BrowseBackup::forKey(key); }, existing, isPackage);
}

} // namespace corvane::PresenceTimeline
