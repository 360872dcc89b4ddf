/*
 * Carries out one pass of the indexer: it reads the backup list, updates the change sets scope by
 * scope and gathers counts, progress and errors in one result. The constructor settles the scopes,
 * and perform() then takes its steps in a fixed order, because the later ones read the backups,
 * the pair counts and the destinations that the earlier ones stored. Errors of a scope or of
 * accepting the destinations are collected as text, so the rest still runs, whereas a failure to
 * read the backups leaves perform() as an exception. The result is moved out at the end, so one
 * object serves for one run.
 */
#include "Sources/Pipeline/IndexRun.h"

#include "Sources/Base/LogSeconds.h"

#include <algorithm>
#include <exception>
#include <iterator>

namespace corvane {

using platform::Private;
using platform::Time;

namespace {

LogText joined(const std::vector<LogText>& texts)
{
    LogText all;
    for (const LogText& text : texts)
        all = all.pieces().empty() ? text : LogText(all, "; ", text);
    return all;
}

} // namespace

std::string IndexRunResult::errorText() const { return joined(errors).text(); }

IndexRun::IndexRun(const IndexRunner::Services& services, Time start, Progress progress)
    : services_(services), start_(start), progress_(std::move(progress))
{
    // The set drops duplicates and sorts, and a scope that is no longer configured is still
    // updated while the store names it.
    std::set<std::string> scopes(services.scopes.begin(), services.scopes.end());
    try {
        for (const std::string& scope : services.store->checkedScopes())
            scopes.insert(scope);
    } catch (const ChangeIndexStore::StoreError& error) {
        // The configured scopes still run, but the recorded error keeps the run from being
        // accepted.
        addError({"scopes: ", error.what()});
    }
    scopes_.assign(scopes.begin(), scopes.end());
}

IndexRunResult IndexRun::perform(const std::optional<std::string>& signature)
{
    result_.signature = signature;
    tools_ = services_.makeRun();
    readBackups();
    countPairs();
    // With 3 scopes of 10 pairs the total is 30, and after the second scope `done` is 20, even if
    // the indexer reported fewer pairs.
    const std::int64_t total = static_cast<std::int64_t>(scopes_.size()) * pairsPerScope_;
    std::int64_t done = 0;
    progress_(done, total);
    for (const std::string& scope : scopes_) {
        updateScope(scope, done);
        done += pairsPerScope_;
        progress_(done, total);
    }
    if (destinations_) {
        logDestinations();
        // One failed scope is enough to leave the destinations unaccepted; the signature then
        // stays the one passed in.
        if (result_.errors.empty())
            acceptDestinations();
        findHeldDisks();
        result_.list = destinations_->list;
        result_.heldDestinations = static_cast<std::int64_t>(destinations_->heldDestinations.size());
    }
    if (!result_.errors.empty())
        findBehindSince();
    // Equal numbers mean that no other kind of error occurred. One replaced list and one store
    // error give 1 against 2, hence false.
    result_.listReplaced = !result_.errors.empty() && replacedLists_ == result_.errors.size();
    result_.listEndsEarly = !result_.errors.empty() && shortLists_ == result_.errors.size();
    result_.completeBackups = static_cast<std::int64_t>(complete_.size());
    result_.summary = summary();
    // A member isn't moved implicitly on return, so without the move the whole result would be
    // copied.
    return std::move(result_);
}

void IndexRun::readBackups()
{
    backups_ = tools_->indexer.recordBackupList(*tools_->catalog, services_.localSnapshots.get());
    // Without a merged list `destinations_` stays empty, and perform() skips all that concerns
    // destinations.
    if (const std::optional<MergedBackupList> list = tools_->catalog->lastList())
        destinations_ = DestinationRun::run(*list, backups_, scopes_, tools_->indexer, start_, services_.log);
}

void IndexRun::countPairs()
{
    std::vector<Time> dates;
    for (const BackupPoint& backup : backups_) {
        if (backup.date) {
            dates.push_back(*backup.date);
            result_.listedKeys.insert(*backup.indexKey());
        }
    }
    std::ranges::sort(dates);
    // Four dated backups form three pairs of neighbours. The lower bound keeps an empty list at 0
    // instead of -1.
    pairsPerScope_ = std::max<std::int64_t>(static_cast<std::int64_t>(dates.size()) - 1, 0);
    if (!services_.horizon)
        return;
    const Time cutOff = start_ - *services_.horizon;
    // A pair counts by its newer end, so the oldest date is left out. With dates on days 1, 5, 8
    // and 9 and the cut-off on day 6, two pairs count: 5 to 8 and 8 to 9. The test for an empty
    // list is needed because `begin() + 1` would be invalid there.
    const auto newerEnds = dates.empty() ? dates.end() : dates.begin() + 1;
    horizonPairs_ = std::count_if(newerEnds, dates.end(), [cutOff](Time date) { return date >= cutOff; });
    pairsPerScope_ = std::min(pairsPerScope_, *horizonPairs_);
}

void IndexRun::updateScope(const std::string& scope, std::int64_t done)
{
    const std::int64_t total = static_cast<std::int64_t>(scopes_.size()) * pairsPerScope_;
    ChangeIndexer::UpdateOptions options{.horizonPairs = horizonPairs_};
    options.progress = [&](std::int64_t pairs, std::int64_t) {
        // The indexer counts from the start of its scope, so `done` is added. The cap keeps a
        // scope from reporting more than its share of the total.
        progress_(done + std::min(pairs, pairsPerScope_), total);
    };
    if (destinations_) {
        options.notJudged = destinations_->notJudged;
        options.stats = [this](const ChangeIndexer::UpdateStats& stats) { addStats(stats); };
    }
    try {
        std::int64_t complete = 0;
        const std::vector<ChangeSetRecord> sets = tools_->indexer.update(scope, backups_, options);
        for (const ChangeSetRecord& set : sets) {
            if (set.status != ChangeSetRecord::Status::complete)
                continue;
            // A set of keys, so a backup that is complete in several scopes counts once in the
            // result.
            complete_.insert(set.newerKey);
            ++complete;
        }
        lines_.push_back({Private{scope}, ": ", sets.size(), " set(s) built or marked, ", complete, " complete"});
    } catch (const ChangeIndexer::IndexError& error) {
        // These counters must grow along with the list of errors, because perform() compares the
        // two.
        replacedLists_ += error.listReplaced;
        shortLists_ += error.listEndsEarly;
        addError({Private{scope}, ": ", error.what()});
    } catch (const std::exception& error) {
        addError({Private{scope}, ": ", error.what()});
    }
}

void IndexRun::addStats(const ChangeIndexer::UpdateStats& stats)
{
    stats_.spanningKept += stats.spanningKept;
    stats_.split += stats.split;
    for (const auto& [destination, keys] : stats.mergedWalkOnly) {
        std::vector<std::int64_t>& all = stats_.mergedWalkOnly[destination];
        // The union needs sorted inputs and an output apart from them, hence the extra vector.
        // Keys 3, 5 from one scope and 5, 9 from the next give 3, 5, 9.
        std::vector<std::int64_t> united;
        std::ranges::set_union(all, keys, std::back_inserter(united));
        all = std::move(united);
    }
}

void IndexRun::logDestinations() const
{
    services_.log(
        PipelineLogLevel::info, {"index: merged list: ", destinations_->list.destinationCount, " destination(s), ",
                                    destinations_->list.points.size(), " points, ", destinations_->inserted,
                                    " inserted, ", stats_.spanningKept, " spanning, ", stats_.split, " split"});
    for (const auto& [destination, keys] : stats_.mergedWalkOnly)
        services_.log(PipelineLogLevel::notice,
            {"index: destination ", MergedBackupList::shortTag(destination), ": ", keys.size(),
                " missing backup(s) accepted as thinned on the merged chain only (its own chain would refuse them)"});
}

void IndexRun::acceptDestinations()
{
    try {
        // The given signature is kept only if nothing changed and no destination is newly held.
        // Otherwise it is derived again after the acceptance, and where that yields nothing, the
        // old one stays.
        const bool haveChanged = destinations_->accept(backups_, *services_.store, start_);
        if (!haveChanged && !destinations_->newlyHeld && result_.signature)
            return;
        if (auto signature = destinations_->listSignature(*services_.store, start_))
            result_.signature = std::move(signature);
    } catch (const std::exception& error) {
        addError({"destinations: ", error.what()});
    }
}

void IndexRun::findHeldDisks()
{
    // The list rebuilt from the store goes first; the one read at the start of the run stands in
    // where there is none.
    const std::optional<MergedBackupList> rebuilt = destinations_->rebuiltList(*services_.store, start_);
    for (const MergedBackupList::Destination& destination : (rebuilt ? *rebuilt : destinations_->list).destinations) {
        if (!destination.heldSince)
            continue;
        // An empty name is passed on as absent, so readers need to test for one case only.
        const bool hasName = destination.volumeName && !destination.volumeName->empty();
        result_.heldDisks.push_back({hasName ? destination.volumeName : std::nullopt, *destination.heldSince});
    }
}

void IndexRun::findBehindSince()
{
    std::vector<const BackupPoint*> dated;
    for (const BackupPoint& backup : backups_) {
        if (backup.date)
            dated.push_back(&backup);
    }
    // Sorted by key, so that the first match below is the oldest backup that the scope lacks.
    std::ranges::stable_sort(dated, {}, [](const BackupPoint* backup) { return *backup->indexKey(); });
    for (const std::string& scope : scopes_) {
        const std::vector<ChangeSetRecord> sets = services_.store->changeSets(scope);
        if (sets.empty())
            continue;
        // The last set marks how far the scope reaches: if it ends at key 20, of the backups 10,
        // 20 and 30 the last is found. The earliest date over the scopes wins.
        const auto missing = std::ranges::find_if(
            dated, [&](const BackupPoint* backup) { return *backup->indexKey() > sets.back().newerKey; });
        if (missing != dated.end())
            result_.behindSince = std::min(result_.behindSince.value_or(*(*missing)->date), *(*missing)->date);
    }
}

LogText IndexRun::summary() const
{
    const auto isExact = [](const BackupPoint& backup) { return backup.hasAttributeBoundary(); };
    const auto isEstimated = [](const BackupPoint& backup) { return backup.boundaryEstimate.has_value(); };
    // The bracket stays open here so that the horizon can still be put in; the return closes it,
    // as in "12 backups (5 exact, 4 estimated, newest 3 pair(s) built): ".
    LogText counts(backups_.size(), " backups (", std::ranges::count_if(backups_, isExact), " exact, ",
        std::ranges::count_if(backups_, isEstimated), " estimated");
    if (horizonPairs_)
        counts = LogText(counts, ", newest ", *horizonPairs_, " pair(s) built");
    return {counts, "): ", joined(lines_), " (", logSeconds(services_.now() - start_), ")"};
}

} // namespace corvane
