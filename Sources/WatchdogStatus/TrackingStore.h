#pragma once

#include "Platform/Foundation/Time.h"
#include "Sources/Base/EventRange.h"
#include "Sources/Health/BackupLeftovers.h"
#include "Sources/Health/BackupSpan.h"
#include "Sources/Index/ChangeSetRecord.h"

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <vector>

namespace platform {
class Database;
}

namespace corvane {

/// A consistent snapshot of the facts about recording and index that only the store file has.
struct TrackingStore {
    struct SetRow {
        std::string scope;
        platform::Time older;
        platform::Time newer;
        ChangeSetRecord::Status status = ChangeSetRecord::Status::failed;
        friend bool operator==(const SetRow&, const SetRow&) = default;
    };
    enum class HoleKind {
        kernelDrop, // the system lost these events
        givenUpGap, // refilling failed too often
    };
    /// A stretch of the recording that is lost, between the closest moments around it whose events are known.
    struct Hole {
        EventRange range; // up to `EventRange::open` where its end isn't known
        HoleKind kind = HoleKind::kernelDrop;
        std::optional<platform::Time> after = {};
        std::optional<platform::Time> before = {};
        friend bool operator==(const Hole&, const Hole&) = default;
    };

    std::optional<std::int64_t> fileBytes;
    /// The newest set of every scope; where it is complete and others before it are too, also the first of them.
    std::vector<SetRow> sets;
    std::vector<Hole> holes;
    std::vector<EventRange> keptGaps; // those still to be refilled
    std::vector<BackupSpan::Move> oldestMoves;
    std::vector<BackupLeftovers::Result> leftovers;

    friend bool operator==(const TrackingStore&, const TrackingStore&) = default;

    class Reader;
};

/// Reads the facts repeatedly over its own connection, without blocking the engine. One read at a time.
class TrackingStore::Reader {
public:
    explicit Reader(std::string path);
    ~Reader();
    Reader(const Reader&) = delete;
    Reader& operator=(const Reader&) = delete;

    /// Nothing where there is no file, or where it can't be read now. A gap counts as given up after the given number
    /// of failed refills; holes that ended more than `holeWindow` seconds ago are left out.
    std::optional<TrackingStore> read(
        platform::Time now, std::int64_t maxGapAttempts = 3, double holeWindow = 30 * 86400);

private:
    const std::string path_;
    std::unique_ptr<platform::Database> database_;
};

} // namespace corvane
