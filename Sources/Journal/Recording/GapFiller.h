#pragma once

#include "Sources/Base/SamplingScheduler.h"
#include "Sources/Journal/Recording/GapFill.h"
#include "Sources/Journal/Recording/GapList.h"
#include "Sources/Journal/Recording/RecorderContext.h"

#include <condition_variable>
#include <cstdint>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <vector>

namespace corvane {

/// Keeps the journal's gaps and fills them from the event service's history, one at a time, the most recent first. The
/// list is saved with every change, so that the next launch goes on with it.
class GapFiller : public std::enable_shared_from_this<GapFiller> {
public:
    /// Fills write through `store` and run on `queue`.
    GapFiller(std::shared_ptr<RecorderContext> context, std::shared_ptr<JournalStore> store,
        std::shared_ptr<SamplingScheduler> queue);

    /// The gaps that the last run left in this event store. Throws when they can't be read.
    std::vector<EventRange> load(const std::optional<std::string>& storeUUID);
    /// Initialises this launch's list with these gaps of the loaded event store. Returns the gaps that it keeps.
    std::vector<EventRange> start(const std::vector<EventRange>& gaps);
    /// The volume has a new event store, so the old store's gaps can no longer be filled.
    void changeStore(const std::optional<std::string>& storeUUID);

    void add(const EventRange& gap);
    /// A loss that could not be recorded as a hole; this run does not try to fill it.
    void addUnrecordedHole(const EventRange& hole);
    /// Retries a failed save, and returns whether every gap is stored for the next launch.
    bool isSaved();

    /// Schedules the filling of gaps, no earlier than `delay` seconds from now.
    void scheduleFill(double delay = 0);
    bool fillsPending() const;
    void describe(RecorderState& state) const;

    /// Waits for a fill that is running.
    void waitUntilIdle(const MovingDeadline& deadline);

private:
    /// How a fill ended.
    struct Verdict {
        std::string message;
        PipelineLogLevel level;
        std::optional<std::uint64_t> brokeAt{}; // where the history broke off a gap that has no attempts left
    };
    struct Retry {
        std::string text{};
        bool isNothingLeft = false;
        std::optional<std::uint64_t> brokeAt{};
    };

    void fillNext();
    std::optional<Verdict> fill(const EventRange& gap, platform::Time start);
    MovingDeadline within(double seconds) const;
    bool liesBeforeHistory(const EventRange& gap) const;
    std::optional<std::uint64_t> oldestHistory() const;
    GapFillReport replay(const EventRange& gap);
    void noteBatch(const std::vector<ChangeEvent>& events, const EventRange& gap);
    Verdict settle(const EventRange& gap, const GapFill& fill, const std::string& time);
    Verdict settleRest(const EventRange& gap, const GapFill& fill, const std::string& time);
    void remove(const EventRange& gap);
    Retry tryAgain(const EventRange& gap, const EventRange& rest);
    void publish(const Verdict& verdict);
    void truncateLog();
    void countStuck(std::uint64_t lower);
    std::vector<EventRange> holes() const;
    bool save();

    const std::shared_ptr<RecorderContext> context_;
    const std::shared_ptr<JournalStore> store_;
    const std::shared_ptr<SamplingScheduler> queue_;

    mutable std::mutex lock_; // guards all below
    std::condition_variable idle_;
    GapList gaps_;
    std::optional<std::string> storeUUID_;
    std::vector<EventRange> unrecordedHoles_;
    std::optional<platform::Time> scheduledFor_; // the next fill
    std::optional<FillProgress> progress_;
    std::optional<std::string> lastFill_;
    std::optional<platform::Time> lastFillAt_;
    bool isSaved_ = true;
};

} // namespace corvane
