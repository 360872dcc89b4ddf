#pragma once

#include "Sources/Backups/Ports/LocalSnapshotSource.h"

#include <stdexcept>
#include <utility>
#include <vector>

namespace corvane {

/// A source that lists the local snapshots that the test gives it.
struct FakeSnapshots : LocalSnapshotSource {
    explicit FakeSnapshots(std::vector<LocalSnapshot> listed = {}) : known(std::move(listed)) {}

    std::vector<LocalSnapshot> known;
    bool fails = false; // both calls throw "no snapshots"
    int calls = 0;      // of either kind, failed ones included

    std::vector<LocalSnapshot> snapshots() override
    {
        ++calls;
        if (fails)
            throw std::runtime_error("no snapshots");
        return known;
    }
    std::vector<platform::Time> dates() override
    {
        std::vector<platform::Time> dates;
        for (const LocalSnapshot& snapshot : snapshots())
            dates.push_back(snapshot.date);
        return dates;
    }
};

} // namespace corvane
