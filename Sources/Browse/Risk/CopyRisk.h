#pragma once

#include "Sources/Browse/BrowseBackup.h"
#include "Sources/Browse/FileVersion.h"
#include "Sources/Health/ThinningRules.h"

#include <cstddef>
#include <optional>
#include <vector>

namespace corvane {

struct FileHistory;

/// Why the last backed-up copy of a document is about to go.
struct CopyRisk {
    enum class Kind {
        deleted,     // from this Mac; the backup `since` shows it first
        onlyInCloud, // this Mac has only a placeholder, as have the backups from `since` on
    };

    Kind kind = Kind::deleted;
    BrowseBackup since;
    ThinningRules::Loss loss;
    BrowseBackup lastCopy;            // the newest backup that holds the document's last version
    std::vector<BrowseBackup> heldBy; // every backup that holds or may hold it, oldest first; never empty
    FileVersion version;              // the last one

    /// Nothing where the document is on this Mac, or no loss can be predicted.
    static std::optional<CopyRisk> assess(
        const FileHistory& history, const ThinningRules& rules, const std::optional<OldestDeletions>& deletions);

    /// The backups that hold or may hold one of the history's versions; `end` is the backup in which it ended. Nothing
    /// where Time Machine has removed them all.
    struct Holders {
        std::vector<BrowseBackup> heldBy; // oldest first
        BrowseBackup lastCopy;            // the newest backup that certainly holds it
    };
    static std::optional<Holders> holders(const FileHistory& history, std::size_t version, const BrowseBackup& end);

    bool isOnlyInCloud() const { return kind == Kind::onlyInCloud; }
    /// Nothing for a loss that no rule dates.
    std::optional<platform::Time> lossDate() const;
    bool isLostBy(platform::Time date) const { return lossDate() && *lossDate() <= date; }

    friend bool operator==(const CopyRisk&, const CopyRisk&) = default;
};

} // namespace corvane
