#pragma once

#include "Platform/Foundation/Time.h"
#include "Sources/Index/ChangeSetRecord.h"
#include "Sources/Scan/BackupScanStore.h"
#include "Sources/Scan/BackupTree.h"
#include "Sources/Scanner/Disks/ScanMounting.h"

#include <memory>
#include <string>

namespace corvane {

/// Two neighbouring backups.
struct ScanPair {
    ScanBackupRef older;
    ScanBackupRef newer;

    BackupScanStore::PairKeys keys() const { return {older.key, newer.key}; }
    /// How log lines name it.
    std::string label() const { return older.name + " → " + newer.name; }
};

/// A pair's backups, opened.
struct PairTrees {
    std::shared_ptr<const BackupTree> older;
    std::shared_ptr<const BackupTree> newer;
};

/// What every change set of a scanned pair has in common; the caller fills in the outcome.
ChangeSetRecord scannedSet(const ScanPair& pair, std::string scope, platform::Time builtAt);

} // namespace corvane
