/*
 * Keeps the mounted backups of the current pair in `open_`, so that further steps over that pair,
 * or a next pair that shares a backup with it, need not mount again. The public `open` first
 * releases what lies outside the pair, then sends each side through the private `open`, which
 * reuses an entry, reports a gate or mounts. Whatever enters `open_` is released when it is
 * dropped from there, and `closeAll` ends with handing back the turn at the disk.
 */
#include "Sources/Scanner/Disks/OpenBackups.h"

#include <algorithm>
#include <utility>

namespace corvane {

using Phase = OpenBackups::Phase;

OpenBackups::Result OpenBackups::open(const ScanPair& pair)
{
    if (context_.configuration.manualOnly &&
        context_.state.status().manual.state != ManualScanStatus::State::connected) {
        closeAll();
        const ScanMountError error(ScanMountError::Kind::notAttached);
        return Failure{Failure::Kind::notAttached, pair.older, errorText(error)};
    }
    closeOthers(pair);
    PairTrees trees;
    // If the second backup meets a gate or fails, the first stays in `open_`, and the next call
    // for this pair finds it there.
    for (const auto& [backup, tree] : {std::pair(&pair.older, &trees.older), std::pair(&pair.newer, &trees.newer)}) {
        auto opened = open(*backup);
        if (const Phase* const gate = std::get_if<Phase>(&opened))
            return *gate;
        if (Failure* const failure = std::get_if<Failure>(&opened))
            return std::move(*failure);
        *tree = std::get<0>(std::move(opened));
    }
    return trees;
}

void OpenBackups::closeOthers(const ScanPair& pair)
{
    std::erase_if(open_, [&](const auto& entry) {
        if (entry.first == pair.older.key || entry.first == pair.newer.key)
            return false;
        entry.second.release();
        return true;
    });
}

std::optional<Phase> OpenBackups::reasonToWait() const
{
    if (const std::optional<Phase> gate = context_.currentGate())
        return gate;
    if (context_.waitsForAutomaticStart())
        return Phase::starting;
    // Asked last, so that the turn is not requested while another gate holds the scanner back
    // anyway.
    if (context_.services.diskTurns && !context_.services.diskTurns->backfillTryHold())
        return Phase::pausedForReads;
    return std::nullopt;
}

std::variant<std::shared_ptr<const BackupTree>, Phase, OpenBackups::Failure> OpenBackups::open(
    const ScanBackupRef& backup)
{
    if (const auto known = open_.find(backup.key); known != open_.end()) {
        if (known->second.tree->isStillMounted() && known->second.stillWanted())
            return known->second.tree;
        // Taken out of the map before the release, so that no released entry can be found or
        // released again.
        const OpenedBackup old = std::move(known->second);
        open_.erase(known);
        old.release();
    }
    if (const std::optional<Phase> gate = reasonToWait())
        return *gate;
    OpenedBackup opened;
    try {
        opened = context_.services.mounter->open(backup);
    } catch (const ScanMountError& error) {
        const bool isAttached = error.kind() != ScanMountError::Kind::notAttached;
        return Failure{!isAttached           ? Failure::Kind::notAttached
                       : error.isPermanent() ? Failure::Kind::permanent
                                             : Failure::Kind::passing,
            backup, errorText(error)};
    } catch (const std::exception& error) {
        return Failure{Failure::Kind::passing, backup, errorText(error)};
    }
    // The backup is not in `open_` yet, so `closeAll` would miss it: it has to be released here.
    if (const std::optional<Phase> gate = context_.currentGate()) { // mounting may take minutes
        opened.release();
        return *gate;
    }
    return open_.emplace(backup.key, std::move(opened)).first->second.tree;
}

void OpenBackups::closeAll()
{
    // The map is emptied first and the leftovers go after the releases, as `removeLeftoverMounts`
    // requires.
    for (const auto& [key, backup] : std::exchange(open_, {}))
        backup.release();
    context_.services.mounter->removeLeftoverMounts();
    if (context_.services.diskTurns)
        context_.services.diskTurns->backfillRelease();
}

bool OpenBackups::areStillWanted() const
{
    // True when nothing is open.
    return std::ranges::all_of(open_, [](const auto& entry) { return entry.second.stillWanted(); });
}

bool OpenBackups::takeKept(BackupScanStore::PairKeys keys) { return std::exchange(kept_, std::nullopt) == keys; }

} // namespace corvane
