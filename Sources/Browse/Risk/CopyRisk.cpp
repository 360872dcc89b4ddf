/*
 * Judges whether the last version in an item's history is gone from this Mac and about to vanish
 * from the backups too. `assess` first finds out how the version went, then collects the backups
 * that hold or may hold it, and lets the thinning rules say how those copies go. Where one of
 * these steps yields nothing, there is no risk to report. `holders` takes a version's index, so
 * the loss dates of older versions are built on it as well.
 */
#include "Sources/Browse/Risk/CopyRisk.h"

#include "Sources/Browse/FileHistory.h"
#include "Sources/Browse/Risk/LastCopyLoss.h"

#include <utility>

namespace corvane {
namespace {

using Presence = FileHistory::Presence;

/// How a document came to be missing from this Mac.
struct Disappearance {
    CopyRisk::Kind kind;
    BrowseBackup since; // the backup that shows it first
    BrowseBackup end;   // in which the last version ended
};

// Needs at least one version in the history, which `assess` checks before the call.
std::optional<Disappearance> disappearance(const FileHistory& history)
{
    const FileVersion& last = history.versions.back();
    const bool isMissing = history.onThisMac.kind() == FileLookup::Kind::missing;
    if (const auto* deleted = last.ended<FileVersion::Deleted>()) {
        if (isMissing && deleted->in)
            return Disappearance{CopyRisk::Kind::deleted, *deleted->in, *deleted->in};
    } else if (const auto* cloud = last.ended<FileVersion::OnlyInCloud>()) {
        // A version that was first only in the cloud and deleted later counts as deleted. `since`
        // is then the backup that shows the deletion, while `end` stays the earlier one where the
        // cloud state began, as `end` bounds the search for copies.
        if (last.deletedAfterOnlyInCloud) {
            if (isMissing)
                return Disappearance{CopyRisk::Kind::deleted, *last.deletedAfterOnlyInCloud, cloud->since};
        } else if (history.isOnlyInCloudOnThisMac()) {
            return Disappearance{CopyRisk::Kind::onlyInCloud, cloud->since, cloud->since};
        }
    }
    return std::nullopt;
}

} // namespace

std::optional<CopyRisk> CopyRisk::assess(
    const FileHistory& history, const ThinningRules& rules, const std::optional<OldestDeletions>& deletions)
{
    if (history.versions.empty() || history.versions.back().isHeld == false)
        return std::nullopt;
    std::optional<Disappearance> gone = disappearance(history);
    if (!gone)
        return std::nullopt;
    std::optional<Holders> holders = CopyRisk::holders(history, history.versions.size() - 1, gone->end);
    if (!holders)
        return std::nullopt;
    const std::optional<ThinningRules::Loss> loss = lossOfCopies(holders->heldBy, rules, deletions);
    if (!loss)
        return std::nullopt;
    return CopyRisk{gone->kind, std::move(gone->since), *loss, std::move(holders->lastCopy), std::move(holders->heldBy),
        history.versions.back()};
}

std::optional<CopyRisk::Holders> CopyRisk::holders(
    const FileHistory& history, std::size_t version, const BrowseBackup& end)
{
    const std::vector<Presence>& presence = history.presence;
    const auto holds = [&](const Presence& entry) {
        return entry.kind == Presence::Kind::present && entry.version == version;
    };
    const auto isUnknown = [](const Presence& entry) { return entry.kind == Presence::Kind::unknown; };

    std::size_t first = 0;
    while (first < presence.size() && !holds(presence[first]))
        ++first;
    if (first == presence.size())
        return std::nullopt;
    // Needs no lower bound: the entry at `first` holds the version, so the loop stops there at the
    // latest.
    std::size_t last = presence.size() - 1;
    while (!holds(presence[last]))
        --last;
    // Backups of which nothing is known may hold it too.
    while (first > 0 && isUnknown(presence[first - 1]))
        --first;

    Holders holders;
    bool hasCopy = false;
    const auto add = [&](const BrowseBackup& backup) {
        if (!backup.isThinned)
            holders.heldBy.push_back(backup);
    };
    for (std::size_t place = first; place <= last; ++place) {
        const Presence& entry = presence[place];
        if (holds(entry) || isUnknown(entry))
            add(entry.backup);
        // Each newer copy overwrites the one before, so the newest remains. An unknown backup
        // joins `heldBy` but never becomes the last copy, and unknown backups alone yield nothing.
        if (holds(entry) && !entry.backup.isThinned) {
            holders.lastCopy = entry.backup;
            hasCopy = true;
        }
    }
    if (!hasCopy)
        return std::nullopt;
    // With copies up to backup 20, unknown backups 30 and 40 and `end` at 40, this adds 30 and
    // stops at 40. A backup whose state is known stops it too, since the version was already gone
    // there.
    for (std::size_t place = last + 1; place < presence.size(); ++place) {
        if (!isUnknown(presence[place]) || presence[place].backup.id >= end.id)
            break;
        add(presence[place].backup);
    }
    // Where the end is not certain, the version may still be in that backup. The loop above stops
    // short of it, so adding it here neither repeats it nor breaks the order.
    if (history.versions[version].endCertainty != BrowseChange::Certainty::certain)
        add(end);
    return holders;
}

std::optional<platform::Time> CopyRisk::lossDate() const
{
    return loss.kind == ThinningRules::Loss::Kind::byRule ? std::optional(loss.at) : std::nullopt;
}

} // namespace corvane
