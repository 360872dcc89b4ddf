#pragma once

#include "Sources/Backups/FileLookup.h"
#include "Sources/Browse/FileVersion.h"

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

namespace corvane {

/// What became of one path across the backups.
struct FileHistory {
    /// The path in one backup.
    struct Presence {
        enum class Kind { present, unknown, absent };

        BrowseBackup backup;
        Kind kind = Kind::unknown;
        std::size_t version = 0; // `present` alone: which of the history's versions the backup holds
        std::optional<BackupObservation> observation; // the read of that backup

        friend bool operator==(const Presence&, const Presence&) = default;
    };

    /// The listed backups that hold the path.
    struct HeldSpan {
        std::int64_t backups = 0;
        BrowseBackup first;
        BrowseBackup last;
        bool firstIsOldest = false; // of all listed backups
        std::optional<BrowseBackup> goneSince;
        std::int64_t versions = 0;
        std::int64_t assumed = 0; // backups that were not read

        friend bool operator==(const HeldSpan&, const HeldSpan&) = default;
    };

    /// How the newest version was deleted.
    struct Deletion {
        std::optional<BrowseBackup> in;
        std::optional<platform::Time> at;
        FileVersion version;

        friend bool operator==(const Deletion&, const Deletion&) = default;
    };

    std::string path; // now
    bool isFolder = false;
    std::vector<FileVersion> versions;        // oldest first
    std::vector<BrowseBackup> unknownBackups; // whose state for the path is not known
    bool createdAndDeletedBetweenBackups = false;
    std::optional<platform::Time> pendingDeletionAt; // a deletion that no backup holds yet
    bool pendingDeletionIsApproximate = false;
    FileLookup onThisMac = FileLookup::unknown();
    std::optional<bool> changedSinceLastBackup;
    std::vector<Presence> presence;               // one for each listed backup, oldest first
    std::optional<BrowseBackup> notIndexedBefore; // the index's start, where the path's state before it is not known
    std::optional<BrowseBackup> indexStart;       // the first backup that the index covers
    std::optional<BrowseBackup> oldestBackup;     // of the listed ones
    bool severalDestinations = false;

    /// The history that backup reads alone give, where the index can't be read. `listed`: the dates of Time Machine's
    /// list. Reads of other paths are left out.
    static FileHistory fromBackupReads(
        std::string path, const std::vector<platform::Time>& listed, const std::vector<BackupObservation>& reads);

    std::string name() const;
    bool isComplete() const { return unknownBackups.empty(); }
    bool isOnlyInCloudOnThisMac() const;
    /// The backups that a full history would still have to read.
    std::vector<BrowseBackup> unreadBackups() const;
    bool readBeforeIndexStart() const;
    bool hasUncomparableRead() const;
    bool existedBeforeOldestBackup() const;
    /// The path that the item had in that backup.
    std::string pathInBackup(std::int64_t key) const;
    std::optional<Deletion> deletion() const;
    std::optional<HeldSpan> heldSpan() const;

    /// The last steps of building a history; call them in this order.
    void markNotIndexedBefore(const std::optional<BrowseBackup>& start);
    void markOnlyInCloud();
    void markPendingDeletion(std::optional<platform::Time> at, bool isApproximate, BrowseChange::Certainty certainty);

    friend bool operator==(const FileHistory&, const FileHistory&) = default;
};

} // namespace corvane
