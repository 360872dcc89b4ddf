#pragma once

#include "Sources/Browse/Glance/GlanceTally.h"

#include <cstdint>
#include <set>
#include <vector>

namespace corvane {

/// One cell of the week strip: the bar of one tally, or a run of two or more tallies whose changes are not known.
struct GlanceStripSlot {
    std::vector<GlanceBackupTally> tallies; // oldest first; never empty

    bool isUnknownRun() const { return tallies.size() > 1; }
    /// The tally of a slot that is no run.
    const GlanceBackupTally& tally() const { return tallies.back(); }

    /// The slot's identity.
    std::int64_t lastBackupID() const { return tallies.back().id(); }
    platform::Time firstDate() const { return tallies.front().date(); }
    platform::Time lastDate() const { return tallies.back().date(); }
    std::int64_t backupCount() const;

    /// Whether the slot's changes are known at least in part. Those of a run never are.
    bool isKnown() const { return tally().isKnown; }
    /// Its changes are in the bar of a later backup.
    bool isListedWithLater() const { return !isUnknownRun() && !isKnown() && tally().backup.listedWith; }
    /// Whether its changes are unknown and every one of its backups is among those that get scanned unasked.
    bool fillsInByItself(const std::set<std::int64_t>& scannedUnasked) const;

    friend bool operator==(const GlanceStripSlot&, const GlanceStripSlot&) = default;
};

} // namespace corvane
