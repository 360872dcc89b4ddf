#pragma once

#include "Sources/Browse/BackupTrust.h"
#include "Sources/Browse/FileHistory.h"
#include "Sources/Index/BackupObservation.h"
#include "Sources/Index/ChangeEntry.h"

#include <cstdint>
#include <functional>
#include <optional>
#include <set>
#include <string>
#include <vector>

namespace corvane {

/// Derives an item's versions from what is known of it in each backup: the index's changes, and direct reads of the
/// backup.
namespace PresenceTimeline {

using Certainty = BrowseChange::Certainty;

/// What is known of the path in one backup.
struct Facts {
    /// The path's own entry in the backup's change set.
    struct Own {
        ChangeEntry::Change change = ChangeEntry::Change::modified;
        std::optional<ItemState> older; // where the entry says it
        std::optional<ItemState> newer;
        Certainty certainty = Certainty::certain;
        std::optional<std::string> movedFrom;

        friend bool operator==(const Own&, const Own&) = default;
    };
    /// A folder around the path was added as a whole.
    struct AncestorAdded {
        std::optional<std::string> movedFrom; // the path's own older place, where the folder was moved
        Certainty certainty = Certainty::certain;

        friend bool operator==(const AncestorAdded&, const AncestorAdded&) = default;
    };

    std::int64_t key = 0;
    std::optional<std::int64_t> olderKey;     // the backup that the change set starts from; absent without a set
    BackupTrust trust = BackupTrust::unknown; // of the change set
    std::optional<Own> own;
    std::optional<AncestorAdded> ancestorAdded;
    std::optional<Certainty> ancestorRemoved;  // a folder around the path was removed as a whole
    std::optional<BackupObservation> observed; // what a read of the backup found
    /// Another folder took the place of one around the path. It may hold the same version, another one or none.
    bool ancestorReplaced = false;

    /// Whether the change set has an entry for the path or for a folder around it.
    bool hasEntry() const { return own || ancestorAdded || ancestorRemoved || ancestorReplaced; }

    friend bool operator==(const Facts&, const Facts&) = default;
};

struct Result {
    std::vector<FileVersion> versions;           // by their first backups
    std::vector<std::int64_t> unknown;           // the backups whose state is unknown, oldest first
    std::vector<FileHistory::Presence> presence; // one for each of the facts

    friend bool operator==(const Result&, const Result&) = default;
};

using MakeBackup = std::function<BrowseBackup(std::int64_t key)>;

/// `facts`: one for each backup, oldest first. `existing`: the backups that Time Machine still holds; nothing where
/// that is not known.
Result result(const std::vector<Facts>& facts, const MakeBackup& backupForKey,
    const std::optional<std::set<std::int64_t>>& existing, bool isPackage);

/// Like `result`, for backups of which only the keys are known.
Result resultWithObservations(
    const std::vector<Facts>& facts, const std::optional<std::set<std::int64_t>>& existing, bool isPackage);

} // namespace PresenceTimeline
} // namespace corvane
