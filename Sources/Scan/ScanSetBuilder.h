#pragma once

#include "Sources/Index/ChangeEntry.h"
#include "Sources/Scan/BackupScanStore.h"
#include "Sources/Scan/ScanRow.h"

#include <cstdint>
#include <functional>
#include <optional>
#include <string>
#include <vector>

namespace corvane {

/// Turns what a scan of two backups found into the entries of a change set.
namespace ScanSetBuilder {

/// Takes some of the entries; it may throw.
using EntryConsumer = std::function<void(std::vector<ChangeEntry>)>;

/// Hands over the entries of a finished pair at and below `scope`, in the order of their paths, a page at a time:
/// `pageSize` is how many rows of the scan are in memory at once. The store is unlocked while the consumer runs; only
/// one call may run on a store at a time. Throws what the store or the consumer throws.
void loadEntries(BackupScanStore& store, BackupScanStore::PairKeys keys, const std::string& scope,
    std::int64_t pageSize, const EntryConsumer& consumer);

/// Like `loadEntries`, from rows in memory.
std::vector<ChangeEntry> entries(const std::vector<ScanRow>& rows, bool targetIsOlder, const std::string& root);

/// Nothing for a row that tells of no change by itself.
std::optional<ChangeEntry> entryForRow(const ScanRow& row, bool targetIsOlder);

} // namespace ScanSetBuilder
} // namespace corvane
