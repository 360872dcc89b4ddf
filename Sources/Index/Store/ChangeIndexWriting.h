#pragma once

#include "Sources/Index/Store/ChangeIndexStore.h"

namespace corvane {

/// The scope of one write: the store's lock and a write transaction. What isn't committed by its end never happened.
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

/// Made before a `Writing`: when that has ended, in whatever way, unused paths are collected. The write's outcome
/// stands if that fails.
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
