#pragma once

#include "Sources/Backups/BackupPoint.h"
#include "Sources/Base/EventRange.h"
#include "Sources/Index/ChangeSetRecord.h"

#include <cstdint>
#include <map>
#include <optional>
#include <set>
#include <string>
#include <vector>

/// Rules for chains of change sets whose ends are no longer the listed backups: backups are thinned away, and lists of
/// several destinations are merged. Sets and backups go by their keys.
namespace corvane {

/// A scope's sets by the newer backup.
using SetsByNewer = std::map<std::int64_t, ChangeSetRecord>;

/// The backup before each backup, as the sets have it. A set whose older key is not below its newer key is ignored.
class PredecessorMap {
public:
    explicit PredecessorMap(const std::vector<ChangeSetRecord>& sets);

    std::optional<std::int64_t> before(std::int64_t key) const;
    /// The first listed backup that the chain from `key` meets.
    std::optional<std::int64_t> listedBefore(std::int64_t key, const std::set<std::int64_t>& listed) const;

private:
    std::map<std::int64_t, std::int64_t> older_;
};

/// A missing backup counts as thinned if a listed one lies within this many seconds before it.
inline constexpr std::int64_t nearness = 7'200;
/// The keys less than a day older than `newest`, with some slack.
std::set<std::int64_t> recentKeys(const std::set<std::int64_t>& keys, std::int64_t newest);

/// A stretch between two listed backups that sets cover as a whole although other listed backups lie in it.
struct SetSegment {
    std::int64_t a = 0;
    std::int64_t b = 0;
    std::vector<ChangeSetRecord> pieces; // oldest first
    std::vector<std::int64_t> inner;

    friend bool operator==(const SetSegment&, const SetSegment&) = default;
};
std::vector<SetSegment> spanningSegments(const SetsByNewer& sets, const std::vector<std::int64_t>& listed);

/// Whether consecutive sets that begin at the backup `start` can be replaced by other sets: all of them stored and
/// complete, and none made from events that the journal has lost since.
bool canSplit(
    const std::vector<ChangeSetRecord>& pieces, const BackupPoint& start, const std::vector<EventRange>& holes);

ChangeSetRecord::Method mergedMethod(const std::vector<ChangeSetRecord>& pieces);
std::string mergedNote(const std::vector<ChangeSetRecord>& pieces);

/// By destination: recent backups that are missing from the list and count as thinned only because a backup of another
/// destination lies right before them.
std::map<std::string, std::vector<std::int64_t>> mergedWalkOnly(const std::vector<ChangeSetRecord>& sets,
    const std::vector<std::int64_t>& listed, const std::map<std::int64_t, std::string>& listedDestinations,
    const std::map<std::int64_t, std::string>& recordedDestinations, const std::set<std::string>& destinations);

} // namespace corvane
