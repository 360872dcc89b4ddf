#pragma once

#include "Platform/Foundation/Time.h"
#include "Platform/Language/Calendar.h"
#include "Sources/Health/OldestDeletions.h"

#include <cstdint>
#include <optional>
#include <vector>

namespace corvane {

/// Predicts what thinning will do with each backup of one destination, and so when a copy that they hold is lost.
/// Backups are named by their `epochKey`.
///
/// The thinning itself is `thinnedBackups` (Platform/Machine/Thinning.h), which has fewer rules. It counts weeks from
/// the oldest backup, and which one that will be isn't known in advance. So the forecast counts weeks in several ways,
/// and announces a loss only where none of them keeps the backup.
class ThinningRules {
public:
    struct Fate {
        enum class Kind {
            thinned,   // at the time `at`
            unsettled, // too recent to tell
            kept,
            mayStay, // would be kept, but its time has not come yet
        };

        Kind kind = Kind::kept;
        platform::Time at; // for `thinned`

        friend bool operator==(const Fate&, const Fate&) = default;
    };

    struct Loss {
        enum class Kind {
            byRule,        // the last backup that has the copy is thinned at the time `at`
            oldestDeleted, // thinning spares it, but the deletion of the oldest backups gets there within a week
        };

        Kind kind = Kind::byRule;
        platform::Time at; // for `byRule`

        friend bool operator==(const Loss&, const Loss&) = default;
    };

    ThinningRules(const std::vector<platform::Time>& backups, platform::Time now, const platform::Calendar& calendar);

    /// Ascending.
    const std::vector<std::int64_t>& keys() const { return keys_; }
    /// Nothing for a backup that is not among them.
    std::optional<Fate> fate(std::int64_t key) const;
    /// How a copy that these backups hold will be lost; nothing where no loss can be predicted.
    std::optional<Loss> loss(
        const std::vector<std::int64_t>& heldBy, const std::optional<OldestDeletions>& deletions) const;

    /// The same moment a calendar month later: from then on a backup is due for thinning.
    static platform::Time monthMark(platform::Time date, const platform::Calendar& calendar);

private:
    std::vector<std::int64_t> keys_;
    std::vector<Fate> fates_; // of `keys_`
};

} // namespace corvane
