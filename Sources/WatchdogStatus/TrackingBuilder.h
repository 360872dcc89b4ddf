/*
 * Turns the facts about recording and indexing into rows of text and a list of problems. The add
 * methods append to rows_ and problems_, while the const helpers work out wording, tones and times
 * from the facts without changing the builder.
 */
#pragma once

#include "Sources/Pipeline/PipelineStatus.h"
#include "Sources/WatchdogStatus/TrackingStatus.h"
#include "Sources/WatchdogStatus/TrackingStore.h"

#include <optional>
#include <string>
#include <vector>

namespace corvane {

/// Puts the section about the tracking of changes together, row by row. The order in which problems are found decides
/// which of several equal ones gives the headline.
class TrackingBuilder {
public:
    // Keeps references to all three arguments, so they must outlive the builder.
    TrackingBuilder(const TrackingStatus::Facts& facts, const TrackingStatus::Phrases& phrases,
        const TrackingThresholds& thresholds)
        : facts_(facts), now_(phrases.now), phrases_(phrases), thresholds_(thresholds)
    {}

    TrackingStatus build();

private:
    using Tone = TrackingStatus::Tone;
    using Row = TrackingStatus::Row;
    using SidebarLine = TrackingStatus::SidebarLine;

    struct Problem {
        std::string headline;
        Tone tone;
        // Empty for a problem that stays out of the sidebar, such as failed index runs below the
        // threshold.
        std::optional<SidebarLine> sidebar;
    };

    // Recording
    void addRecording();
    void addStoreProblem(const TrackingStatus::StoreProblem& problem);
    void addStopped(const RecorderState& recorder);
    std::string recordingText(const PipelineStatus& status) const;

    // Indexing
    void addIndexing(const IndexRunnerState& index);
    void addIndexingRow(const IndexRunnerState& index);
    void addWaiting(const PipelineStatus& status);
    // Dereferences index.latestBackup unless the list was replaced, so addWaiting checks it first.
    void addBehind(const IndexRunnerState& index);
    void addHeldDisks(const IndexRunnerState& index);
    std::string waitingText(const PipelineStatus& status) const;
    std::string nextCheckText(const PipelineStatus& status, const std::string& backup) const;
    Tone indexTone(const IndexRunnerState& index) const;

    // What is known and what was lost
    void addCatchingUp(const RecorderState& recorder);
    void addCoverage(const TrackingStore& store);
    // Unless a scope's newest set is incomplete, the latest start among the scopes counts: with
    // one complete since Monday and another since Wednesday, the row says Wednesday.
    Row coverageRow(const TrackingStore& store, const std::vector<TrackingStore::Hole>& holes) const;
    std::vector<TrackingStore::Hole> listedHoles(const TrackingStore& store) const;
    // Without an end, a hole is not dropped for its age by listedHoles, sorts last there and
    // doesn't count as recent.
    std::optional<platform::Time> endOf(const TrackingStore::Hole& hole) const;
    bool isRecent(const TrackingStore::Hole& hole) const;
    std::string timeSpan(const TrackingStore::Hole& hole) const;

    void addLastError(Tone tone);
    Tone worstTone() const;
    std::string headline(Tone tone) const;
    std::optional<SidebarLine> sidebar() const;

    std::string dayAndTime(platform::Time date) const { return phrases_.texts.dayAndTime(date); }
    std::string timeOfDay(platform::Time date) const { return phrases_.texts.time(date); }

    const TrackingStatus::Facts& facts_;
    const platform::Time now_;
    const TrackingStatus::Phrases& phrases_;
    const TrackingThresholds& thresholds_;
    std::vector<Row> rows_;
    std::vector<Problem> problems_;
    std::vector<std::string> shownErrors_; // errors that a row already shows
};

} // namespace corvane
