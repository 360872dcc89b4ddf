#pragma once

#include "Platform/Foundation/Time.h"
#include "Sources/Backups/BackupPoint.h"
#include "Sources/Base/CaseNames.h"

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

namespace corvane {

/// One change set: what one backup of a scope holds that the backup before it did not. The enumerations' texts are
/// stored.
struct ChangeSetRecord {
    enum class Method { journal, compare, scan };
    friend constexpr auto caseNames(Method) { return std::to_array<std::string_view>({"journal", "compare", "scan"}); }

    enum class Status { complete, pending, needsFallback, failed }; // pending: its entries are still being saved
    friend constexpr auto caseNames(Status)
    {
        return std::to_array<std::string_view>({"complete", "pending", "needsFallback", "failed"});
    }

    /// The outcome of listing the folders that the journal marked as `mustScan`.
    enum class Rescan { current, historical, truncated, none };
    friend constexpr auto caseNames(Rescan)
    {
        return std::to_array<std::string_view>({"current", "historical", "truncated", "none"});
    }

    enum class Boundary { exact, estimated };
    friend constexpr auto caseNames(Boundary) { return std::to_array<std::string_view>({"exact", "estimated"}); }

    enum class Trust { exact, estimatedBoundary, incomplete };
    friend constexpr auto caseNames(Trust)
    {
        return std::to_array<std::string_view>({"exact", "estimatedBoundary", "incomplete"});
    }

    std::optional<std::int64_t> id; // absent until the set is stored
    std::string scope;
    std::int64_t olderKey = 0;
    std::int64_t newerKey = 0;
    std::string older;
    std::string newer;
    std::optional<platform::Time> newerDate;
    std::optional<std::uint64_t> lowerID; // exclusive
    std::optional<std::uint64_t> upperID; // inclusive
    Boundary boundary = Boundary::estimated;
    std::optional<Method> method;
    Status status = Status::failed;
    Rescan rescan = Rescan::none;
    platform::Time builtAt;
    std::optional<std::string> note;
    std::int64_t entryCount = 0;

    /// The keys, names and dates of a set between two backups; a backup without a date has the key 0. The caller fills
    /// in the other fields.
    static ChangeSetRecord between(std::string scope, const BackupPoint& older, const BackupPoint& newer);

    Trust trust() const;

    friend bool operator==(const ChangeSetRecord&, const ChangeSetRecord&) = default;
};

/// The rescan kind of a set that is merged from these consecutive ones: the worst of those that say something about it.
ChangeSetRecord::Rescan mergedRescan(const std::vector<ChangeSetRecord>& sets);

} // namespace corvane
