#pragma once

#include "Platform/Foundation/Time.h"
#include "Sources/Base/EngineLog.h"
#include "Sources/Indexer/DestinationRun.h"
#include "Sources/Pipeline/IndexRunner.h"

#include <cstddef>
#include <cstdint>
#include <functional>
#include <map>
#include <optional>
#include <set>
#include <string>
#include <vector>

namespace corvane {

struct IndexRunResult {
    std::vector<LogText> errors;
    bool listReplaced = false; // every error refused a replaced backup list
    bool listEndsEarly = false;
    std::optional<std::string> signature; // of the backup list, as the index has accepted it
    std::optional<MergedBackupList> list; // nothing where a single plain list is followed
    std::int64_t heldDestinations = 0;
    std::vector<HeldDisk> heldDisks;
    std::set<std::int64_t> listedKeys;
    std::int64_t completeBackups = 0;
    std::optional<platform::Time> behindSince;
    LogText summary;

    std::string errorText() const;
};

/// One run of the indexer over every scope. A failure in one scope doesn't stop the others.
class IndexRun {
public:
    using Progress = std::function<void(std::int64_t done, std::int64_t total)>;

    /// The scopes are the configured ones and all that the index has.
    IndexRun(const IndexRunner::Services& services, platform::Time start, Progress progress);

    const std::vector<std::string>& scopes() const { return scopes_; }

    /// Throws where the backup list can't be read or judged; then nothing was indexed.
    IndexRunResult perform(const std::optional<std::string>& signature);

private:
    void readBackups();
    void countPairs();
    void updateScope(const std::string& scope, std::int64_t done);
    void addStats(const ChangeIndexer::UpdateStats& stats);
    void logDestinations() const;
    void acceptDestinations();
    void findHeldDisks();
    void findBehindSince();
    void addError(LogText error) { result_.errors.push_back(std::move(error)); }
    LogText summary() const;

    const IndexRunner::Services& services_;
    const platform::Time start_;
    const Progress progress_;
    std::vector<std::string> scopes_;

    std::optional<IndexRunner::Run> tools_;
    std::vector<BackupPoint> backups_;
    std::optional<DestinationRun> destinations_;
    std::optional<std::int64_t> horizonPairs_;
    std::int64_t pairsPerScope_ = 0;

    std::size_t replacedLists_ = 0;
    std::size_t shortLists_ = 0;
    ChangeIndexer::UpdateStats stats_;
    std::set<std::int64_t> complete_;
    std::vector<LogText> lines_; // one for each scope
    IndexRunResult result_;
};

} // namespace corvane
