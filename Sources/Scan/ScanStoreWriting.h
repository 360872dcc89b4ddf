#pragma once

#include "Sources/Scan/BackupScanStore.h"

namespace corvane {

/// Holds the store's lock and a write transaction, which is rolled back unless it is committed.
class BackupScanStore::Writing {
public:
    explicit Writing(BackupScanStore& store) : lock_(store.lock_), transaction_(store.database_) {}

    void commit() { transaction_.commit(); }

private:
    std::unique_lock<std::recursive_mutex> lock_;
    platform::Transaction transaction_;
};

} // namespace corvane
