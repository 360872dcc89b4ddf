#pragma once

#include "Sources/Browse/BrowseBackup.h"
#include "Sources/Browse/BrowseChange.h"
#include "Sources/Index/BackupObservation.h"

#include <cstdint>
#include <optional>
#include <string>
#include <utility>
#include <variant>
#include <vector>

namespace corvane {

/// One version of an item and the run of backups that hold it.
struct FileVersion {
    enum class Origin {
        existedBefore, // it was there before the first backup in which it is known
        added,
        modified,
    };
    friend constexpr auto caseNames(Origin)
    {
        return std::to_array<std::string_view>({"existedBefore", "added", "modified"});
    }

    /// How it ends.
    struct Replaced {
        BrowseBackup in;
        friend bool operator==(const Replaced&, const Replaced&) = default;
    };
    struct Deleted {
        std::optional<BrowseBackup> in; // absent while the deletion is not backed up yet
        std::optional<platform::Time> at;
        friend bool operator==(const Deleted&, const Deleted&) = default;
    };
    struct Unknown {
        BrowseBackup from;
        friend bool operator==(const Unknown&, const Unknown&) = default;
    };
    struct OnlyInCloud {
        BrowseBackup since; // from then on only a placeholder was there to back up
        friend bool operator==(const OnlyInCloud&, const OnlyInCloud&) = default;
    };
    using End = std::variant<Replaced, Deleted, Unknown, OnlyInCloud>;

    /// Where its facts come from.
    enum class Provenance { index, backupRead, both };
    friend constexpr auto caseNames(Provenance)
    {
        return std::to_array<std::string_view>({"index", "backupRead", "both"});
    }

    /// A backup that was read and holds it.
    struct ReadBackup {
        BrowseBackup backup;
        BackupObservation::Source source = BackupObservation::Source::backupDisk;
        std::optional<std::string> readPath;

        friend bool operator==(const ReadBackup&, const ReadBackup&) = default;
    };

    BrowseBackup firstBackup;
    BrowseBackup lastBackup;
    Origin origin = Origin::existedBefore;
    std::optional<End> end; // absent while it is the current version
    BrowseChange::Certainty endCertainty = BrowseChange::Certainty::certain;
    BackupTrust trust = BackupTrust::unknown; // of the changes of the backup in which it begins
    BrowseChange::Certainty certainty = BrowseChange::Certainty::certain; // of its beginning
    std::optional<bool> isHeld; // by a backup that still exists; absent when not worked out
    std::optional<std::string> movedFrom;
    Provenance provenance = Provenance::index;
    std::optional<VersionSignature> signature;
    std::vector<ReadBackup> readBackups;
    std::int64_t assumedBackups = 0;                     // not read, since those before and after them hold the same
    std::optional<std::string> readUnder;                // the older path under which it was read
    bool disagreesWithIndex = false;                     // the history shows what the backups hold
    std::optional<BrowseBackup> deletedAfterOnlyInCloud; // of a version that ended only in the cloud
    BrowseChange::Certainty deletedAfterOnlyInCloudCertainty = BrowseChange::Certainty::certain;

    FileVersion() = default;
    explicit FileVersion(BrowseBackup only) : firstBackup(std::move(only)), lastBackup(firstBackup) {}
    FileVersion(BrowseBackup first, BrowseBackup last) : firstBackup(std::move(first)), lastBackup(std::move(last)) {}

    std::int64_t id() const { return firstBackup.id; }

    /// The end, where it is of this kind: `version.ended<FileVersion::Deleted>()`.
    template <class Kind>
    const Kind* ended() const
    {
        return end ? std::get_if<Kind>(&*end) : nullptr;
    }

    friend bool operator==(const FileVersion&, const FileVersion&) = default;
};

} // namespace corvane
