#pragma once

#include "Sources/Base/CaseNames.h"
#include "Sources/Index/ChangeEntry.h"
#include "Sources/Scan/BackupScanStore.h"
#include "Sources/Scan/ScanRow.h"

#include <cstdint>
#include <functional>
#include <map>
#include <optional>
#include <set>
#include <string>
#include <utility>
#include <variant>
#include <vector>

namespace corvane {

/// How well a scan of two backups and the index's change set of the same two agree. Every path that either lists falls
/// into one category.
struct ScanIndexComparison {
    enum class Category {
        both, // this and the following: the two agree
        bothOtherKind,
        bothOpposite, // added in one, removed in the other
        coveredByUnit,
        coveredByUnitOtherKind,
        onlyScanInNeighbourSet, // this and the following: only in the scan
        onlyScanSameSizeAndDate,
        onlyScan,
        onlyIndexNotInBackups, // this and the following: only in the index
        onlyIndexUnchanged,
        onlyIndexMissedByScan,
        onlyIndexUnreadable,
        notReached // the scan was truncated before this path
    };
    friend constexpr auto caseNames(Category)
    {
        return std::to_array<std::string_view>(
            {"both", "bothOtherKind", "bothOpposite", "coveredByUnit", "coveredByUnitOtherKind",
                "onlyScanInNeighbourSet", "onlyScanSameSizeAndDate", "onlyScan", "onlyIndexNotInBackups",
                "onlyIndexUnchanged", "onlyIndexMissedByScan", "onlyIndexUnreadable", "notReached"});
    }

    std::map<Category, std::int64_t> counts;
    std::vector<BackupScanStore::Sample> samples;

    /// What a backup holds at a path.
    struct Absent {
        friend bool operator==(Absent, Absent) = default;
    };
    struct Unreadable {
        friend bool operator==(Unreadable, Unreadable) = default;
    };
    using Lookup = std::variant<ScanItem, Absent, Unreadable>;
    /// The older backup's answer, then the newer one's.
    using PairLookup = std::function<std::pair<Lookup, Lookup>(const std::string& path)>;

    /// `neighbourPaths` are those of the sets before and after; `unreached` are folders that the scan left out. The
    /// backups are only asked about paths that nothing else explains.
    static ScanIndexComparison compare(const std::vector<ScanRow>& rows, const std::vector<ChangeEntry>& entries,
        const std::set<std::string>& neighbourPaths, std::int64_t samplesPerCategory,
        const std::vector<std::string>& unreached, const PairLookup& lookup);

    /// Whether one of the two must be wrong.
    bool disagrees() const;
    bool hasMissedByScan() const;

    std::int64_t agreedCount() const;
    std::int64_t scanOnlyCount() const;
    std::int64_t indexOnlyCount() const;
    std::map<std::string, std::int64_t> countsByName() const;

    friend bool operator==(const ScanIndexComparison&, const ScanIndexComparison&) = default;

private:
    std::int64_t countBetween(Category first, Category last) const;
};

} // namespace corvane
