#pragma once

#include "Platform/Foundation/Time.h"
#include "Platform/Threads/Semaphore.h"
#include "Sources/Base/EngineLog.h"
#include "Sources/Base/SamplingScheduler.h"
#include "Sources/Journal/Recording/EventSource.h"
#include "Sources/Journal/Recording/RecorderState.h"
#include "Sources/Journal/Store/JournalStore.h"

#include <cstdint>
#include <functional>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <thread>
#include <vector>

namespace corvane {

class GapFiller;
class LiveSegment;
class RecorderContext;

/// Brings every event of the watched paths into the journal.
///
/// The live stream is recorded in segments. When a segment ends, the range that it delivered without loss is recorded
/// as coverage; the rest becomes a gap, which is filled from the event service's history, or a hole where the service
/// itself lost something. So an event is in the journal, or it is known that it may be missing: across crashes, full
/// disks and streams that break or hang.
///
/// One recorder works on a store at a time: its owner holds the store's recorder lock from before `start` until `stop`
/// has returned. Owned by a shared pointer, since scheduled work holds it weakly.
class JournalRecorder : public std::enable_shared_from_this<JournalRecorder> {
public:
    using Configuration = RecorderConfiguration;
    using State = RecorderState;

    /// Live recording writes through `store`, gap filling through `fillStore` (null: the same connection). Checkpoints
    /// and restarts run on `control`, gap fills on `filler`; both run one thing at a time.
    JournalRecorder(std::shared_ptr<JournalStore> store, std::shared_ptr<JournalStore> fillStore,
        std::shared_ptr<const EventSource> source, Configuration configuration,
        std::shared_ptr<SamplingScheduler> control, std::shared_ptr<SamplingScheduler> filler, platform::Clock now,
        EngineLog log);
    /// Waits for a `stop` that timed out. If `stop` was never called, the next start recovers as after a crash.
    ~JournalRecorder();
    JournalRecorder(const JournalRecorder&) = delete;
    JournalRecorder& operator=(const JournalRecorder&) = delete;

    /// Starts recording, once. `startPoint` returns the event ID after which events are needed, or nothing for
    /// "from now on".
    void start(const std::function<std::optional<std::uint64_t>()>& startPoint);

    /// Ends the segment, so that coverage reaches up to now, and begins the next one.
    void rollOver();

    /// Ends the recording for good, within `timeout` seconds however the event stream hangs; only a write that waits
    /// for another connection to the store may take longer. Once it has returned nothing is written any more. What
    /// could not be closed in time is a gap for the next start.
    void stop(double timeout);

    State status() const;
    /// Whether the journal still waits for events from the history.
    bool fillsPending() const;

    /// The ID up to which all `paths` are covered in an event store, going by each path's highest coverage row. Nothing
    /// if a path has no row.
    static std::optional<std::uint64_t> coverageHead(const std::vector<JournalCoverage>& rows,
        const std::vector<std::string>& paths, const std::optional<std::string>& storeUUID);

private:
    // All with the control lock held.
    void begin();
    struct LastRun;
    LastRun readLastRun();
    void registerStore(std::uint64_t head);
    std::int64_t closeOpenHoles(std::uint64_t head);
    void listGaps(std::uint64_t head, LastRun last);
    void openSegment(std::uint64_t start);
    void writeMarker(const std::string& value);
    void noteStreamFailure(const std::string& error);
    void beginNextSegment();
    std::uint64_t closeSegment(double timeout);
    std::uint64_t claim(LiveSegment& segment, std::uint64_t end);
    void recordHole(const EventRange& hole);
    std::uint64_t changeStore(
        const std::optional<std::string>& storeUUID, const LiveSegment& segment, std::uint64_t end);

    void scheduleCheckpoint();
    void close(double timeout);

    const std::shared_ptr<RecorderContext> context_;
    const std::shared_ptr<GapFiller> gaps_;
    const std::shared_ptr<SamplingScheduler> control_;

    std::mutex controlLock_; // guards all below; the stream's handlers never take it
    bool isStarted_ = false;
    bool hasBegun_ = false; // false after the start while the event service or the journal can't be reached
    bool isStopped_ = false;
    std::optional<std::uint64_t> startPoint_;
    std::optional<std::string> storeUUID_; // the event store that is recorded
    std::function<bool()> endSegmentSoon_; // both schedule a roll-over; false if one is already scheduled
    std::function<bool()> restartSoon_;
    std::shared_ptr<LiveSegment> segment_;
    std::shared_ptr<LiveEventStream> stream_; // of the segment

    std::mutex closingLock_;
    std::thread closing_;
    platform::Semaphore closed_;
};

} // namespace corvane
