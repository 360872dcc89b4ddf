/*
 * Keeps two counts up to date for the interface: the pending documents, and the documents whose
 * last copy is at risk. A timer and `noteOverridesChanged` lead to `tick`, which asks
 * `PendingCountSchedule` whether a count is due and starts at most one task at a time, guarded by
 * `counting_`. The task reads the store through `BlockingWork`, then publishes its results and
 * records what the next decision needs. A risk count runs along with a pending count when both are
 * due, or else by itself.
 */
#include "Corvane/Shell/PendingCountMonitor.h"

#include "Platform/Foundation/Log.h"
#include "Platform/Foundation/Text.h"
#include "Sources/Base/BlockingWork.h"

#include <charconv>
#include <exception>

namespace corvane {

using platform::concat;
using platform::Quality;
using platform::Task;
using platform::Time;

namespace {

const platform::Log pendingCountLog("pending-count");

constexpr std::int64_t riskListingLimit = 500;

std::string withTwoDecimals(double number)
{
    char text[320]; // holds any double
    // `to_chars` writes no terminating zero, so the string's end is the pointer it returns. The
    // largest double takes 313 characters here: a sign, 309 digits, the point and two decimals.
    return {text, std::to_chars(text, std::end(text), number, std::chars_format::fixed, 2).ptr};
}

std::string summaryText(const std::optional<PendingSummary>& summary)
{
    return summary ? concat(summary->pending.documents, " documents, ", summary->pending.projects, " projects")
                   : "none";
}

} // namespace

// With neither field set, the count is simply not known, which is no error.
struct PendingCountMonitor::RiskResult {
    std::optional<std::int64_t> count;
    std::optional<std::string> error;

    /// Blocks.
    static RiskResult read(const Source& source, const FolderOverrides& overrides, Time now)
    {
        try {
            const RiskListing listing = source.lastCopyAtRisk({now, overrides, riskListingLimit});
            if (listing.noBackupList || listing.severalDestinations)
                return {};
            return {.count = listing.countSum()};
        } catch (const std::exception& error) {
            return {.error = error.what()};
        }
    }
};

struct PendingCountMonitor::PendingResult {
    std::optional<PendingSummary> summary;
    std::optional<std::string> error;
    double cost = 0; // seconds, without the at-risk count
    std::optional<RiskResult> risk;

    /// Blocks.
    static PendingResult read(const Inputs& inputs, const FolderOverrides& overrides, bool includesRisk)
    {
        PendingResult result;
        // The cost includes opening the source, and is measured for a failed count too.
        const Time start = inputs.now();
        const Source source = inputs.openSource(Count::pending);
        try {
            result.summary = source.pendingSummary(overrides);
        } catch (const std::exception& failure) {
            result.error = failure.what();
        }
        result.cost = inputs.now() - start;
        // Reuses the source that is already open. A failed pending count doesn't prevent this one,
        // and each keeps its own error.
        if (includesRisk)
            result.risk = RiskResult::read(source, overrides, inputs.now());
        return result;
    }
};

void PendingCountMonitor::start(Inputs inputs)
{
    inputs_ = std::move(inputs);
    timer_ = platform::RepeatingTimer(60, 10, [this] { tick(inputs_.now()); });
}

void PendingCountMonitor::noteOverridesChanged()
{
    // There are two flags because each count clears its own. They are set before `tick`, which
    // returns at once while a count runs; the change is then still on record for a later tick.
    overridesChanged_ = true;
    riskOverridesChanged_ = true;
    tick(inputs_.now());
}

void PendingCountMonitor::tick(Time now)
{
    if (counting_ || !inputs_.openSource)
        return;
    const std::optional<PipelineStatus> status = inputs_.pipelineStatus();
    if (!status)
        return;
    const Key key = Key::of(*status);

    using Reason = PendingCountSchedule::Reason;
    // An empty result means that a pending count is due; otherwise it holds the reason to wait.
    const std::optional<Reason> wait = PendingCountSchedule::decide(status, context(), now);
    if (!wait) {
        counting_ = true;
        // Cleared before the count, together with copying the overrides: a change made while it
        // runs sets the flag again, and `countPending` sees that at its end.
        overridesChanged_ = false;
        tasks_.start([this, key, overrides = inputs_.overrides(), includesRisk = claimRiskCountIfDue(key)] {
            return countPending(key, overrides, includesRisk);
        });
        return;
    }
    // The count shown still holds, so only its time moves on. Without a summary there is nothing
    // to confirm.
    if (wait == Reason::unchanged && summary.get())
        confirmedAt = now;
    // The reason must be tested first, since a successful claim already clears the flag and
    // commits to counting.
    if ((wait == Reason::unchanged || wait == Reason::notDue) && claimRiskCountIfDue(key)) {
        counting_ = true;
        tasks_.start([this, overrides = inputs_.overrides()] { return countRisk(overrides); });
    }
}

PendingCountSchedule::Context PendingCountMonitor::context() const
{
    return {
        .timeMachineReadable = timeMachineReadable,
        .windowOpen = windowOpen,
        .lastKey = lastKey_,
        .lastCount = lastCount_,
        .lastCost = lastCost_,
        .shownMayBeIncomplete = summary.get() && summary.get()->pending.hasGap,
        .overridesChanged = overridesChanged_,
    };
}

/// True obliges the caller to count the documents at risk.
bool PendingCountMonitor::claimRiskCountIfDue(const Key& key)
{
    // Stays empty until a risk count has been applied, as `riskIndexRun_` alone doesn't tell
    // whether there was one.
    std::optional<PendingCountSchedule::RiskCount> last;
    if (riskCountedAt.get())
        last = {*riskCountedAt.get(), riskIndexRun_};
    if (!PendingCountSchedule::riskCountDue(last, key.indexRun, riskOverridesChanged_, inputs_.now()))
        return false;
    // Recorded at the claim and not at the end, so that a change of overrides or a new index run
    // during the count makes another one due.
    riskOverridesChanged_ = false;
    riskIndexRun_ = key.indexRun;
    return true;
}

Task<> PendingCountMonitor::countPending(Key key, FolderOverrides overrides, bool includesRisk)
{
    // Works on copies, so the blocking part doesn't touch the monitor's members. The coroutine
    // takes its parameters by value for a similar reason: references could dangle once it is
    // suspended.
    const auto count = [inputs = inputs_, overrides, includesRisk] {
        return PendingResult::read(inputs, overrides, includesRisk);
    };
    const PendingResult result = co_await BlockingWork::run("Pending count", Quality::utility, count);

    if (result.risk)
        apply(*result.risk);
    counting_ = false;
    // This is the key from before the count. If the index moves on meanwhile, the next tick sees a
    // different key.
    lastKey_ = key;
    lastCount_ = inputs_.now();
    lastCost_ = result.cost;
    confirmedAt = lastCount_;
    // After a failure this is empty and replaces the earlier summary.
    summary = result.summary;
    if (result.error)
        pendingCountLog.info("pending count failed in ", withTwoDecimals(result.cost), " s: ", *result.error);
    else
        pendingCountLog.info(
            "pending count: ", summaryText(result.summary), " in ", withTwoDecimals(result.cost), " s");

    // The result rests on outdated overrides, so count again without waiting for the timer.
    // `counting_` has to be false by now, or `tick` would return at once.
    if (overridesChanged_)
        tick(inputs_.now());
}

Task<> PendingCountMonitor::countRisk(FolderOverrides overrides)
{
    const auto count = [inputs = inputs_, overrides] {
        return RiskResult::read(inputs.openSource(Count::riskOnly), overrides, inputs.now());
    };
    const RiskResult result = co_await BlockingWork::run("Last Copy at Risk count", Quality::utility, count);
    apply(result);
    counting_ = false;
}

void PendingCountMonitor::apply(const RiskResult& result)
{
    // A failed or unknown result clears the earlier number. The time is set in that case too, so
    // the schedule treats the attempt as a count made.
    riskCount = result.count;
    riskCountedAt = inputs_.now();
    if (result.error)
        pendingCountLog.info("last copy at risk failed: ", *result.error);
    else
        pendingCountLog.info("last copy at risk: ", result.count ? concat(*result.count) : "not known");
}

} // namespace corvane
