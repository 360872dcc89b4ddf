#pragma once

#include "Sources/Index/Store/ChangeIndexStore.h"

namespace corvane {

/// Holds the store's lock and a write transaction, which is rolled back unless it is committed.
class ChangeIndexStore::Writing {
public:
    explicit Writing(ChangeIndexStore& store) : lock_(store.lock_), transaction_(store.database_)
    {
        store.tree_.checkGeneration();
    }

    void commit() { transaction_.commit(); }

private:
    std::unique_lock<std::recursive_mutex> lock_;
    platform::Transaction transaction_;
};

/// A scope guard that collects unused paths. Declare it before a `Writing`, so that it runs after the write, successful
/// or not. A failed collection doesn't affect the write.
class ChangeIndexStore::CollectionAfterwards {
public:
    explicit CollectionAfterwards(ChangeIndexStore& store) : store_(store) {}
    CollectionAfterwards(const CollectionAfterwards&) = delete;
    CollectionAfterwards& operator=(const CollectionAfterwards&) = delete;
    ~CollectionAfterwards()
    {
        if (!store_.collectsPathsAfterWrites)
            return;
        try {
            store_.collectUnusedPaths();
        } catch (const StoreError&) {
            // The candidates are kept for the next collection.
        }
    }

private:
    ChangeIndexStore& store_;
};

} // namespace corvane
