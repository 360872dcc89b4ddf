#pragma once

#include "Platform/Foundation/Time.h"
#include "Sources/Index/ChangeSetRecord.h"

#include <cstdint>
#include <map>
#include <optional>
#include <set>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

/// Plans the scan of older backups: which pairs of neighbouring backups lack a change set, in which order to compare
/// them, and the progress so far. Backups are named by their `epochKey`.
namespace corvane::BackfillPlan {

/// The older backup's key, then the newer one's.
using PairKeys = std::pair<std::int64_t, std::int64_t>;

struct Pair {
    std::int64_t olderKey = 0;
    std::int64_t newerKey = 0;
    std::vector<std::string> scopes; // those that still need a set, ascending

    PairKeys keys() const { return {olderKey, newerKey}; }

    friend bool operator==(const Pair&, const Pair&) = default;
};

struct Progress {
    std::int64_t scanned = 0; // backups
    std::int64_t total = 0;

    bool hasWorkLeft() const { return scanned < total; }

    /// As it is stored: "12/40".
    std::string text() const;
    static std::optional<Progress> parse(std::string_view text);

    friend bool operator==(const Progress&, const Progress&) = default;
};

/// What readers of the index have to know of the scan.
struct Context {
    double horizon = 0; // seconds
    std::vector<std::string> scopes;
    bool localDisk = false;
    bool severalDestinations = false;

    friend bool operator==(const Context&, const Context&) = default;
};

/// What to do next: compare `pair`, or wait for those that are held back, or nothing.
struct Step {
    enum class Kind { scan, waiting, idle };

    Kind kind = Kind::idle;
    std::optional<Pair> pair;
    std::set<PairKeys> heldBack;

    friend bool operator==(const Step&, const Step&) = default;
};

/// By scope, each in the order of the newer keys.
using RecordsByScope = std::map<std::string, std::vector<ChangeSetRecord>>;

/// The folders in ascending order, without duplicates and without those nested in another.
std::vector<std::string> normalizedScopes(const std::vector<std::string>& paths);

/// The pairs to compare, newest first. Backups after `horizonStart` are left to the change indexer, unless it gave up.
std::vector<Pair> pairs(const std::vector<std::int64_t>& keys, const RecordsByScope& records, std::int64_t horizonStart,
    platform::Time now);

/// Whether a backup lies inside of a complete set, one that was merged when backups between had gone.
bool hasCompleteSetSpanning(std::int64_t key, const std::vector<ChangeSetRecord>& records);

/// Whether a scope lacks the set between two neighbours. `record` is the one that it has for the newer backup, if any;
/// `records` are all of the scope's.
bool isUnbuilt(const ChangeSetRecord* record, PairKeys keys, std::int64_t horizonStart, platform::Time now,
    const std::vector<ChangeSetRecord>& records);

Step next(const std::vector<Pair>& pairs, const std::set<PairKeys>& heldBack);

Progress progress(const std::vector<Pair>& pairs, const std::vector<std::int64_t>& keys, const RecordsByScope& records);

} // namespace corvane::BackfillPlan
