/*
 * Compares one skipped folder in the two opened backups and keeps the result in the scan store. A
 * check is run, then recorded, and only after that counted in the scanner's status and logged. A
 * check that throws or can't be stored therefore changes no counter and reads as "not different".
 * Folder and file paths enter the log wrapped in `Private`.
 */
#include "Sources/Scanner/Pairs/SkippedFolders.h"

#include "Platform/Foundation/Text.h"
#include "Sources/Base/JournalPath.h"

#include <algorithm>

namespace corvane {

using platform::concat;
using platform::Private;

namespace {

constexpr std::size_t shownMismatches = 3;

// Joins up to three mismatches with "; ". Each round puts the text so far in front of the new
// parts.
LogText examples(const SkippedFolderCheck& check)
{
    LogText text;
    for (std::size_t index = 0; index < std::min(check.mismatches.size(), shownMismatches); ++index) {
        const SkippedFolderCheck::Mismatch& mismatch = check.mismatches[index];
        text = {text, index == 0 ? "" : "; ", Private{mismatch.path}, ": ", mismatch.category, " ", mismatch.detail};
    }
    return text;
}

} // namespace

bool SkippedFolders::isDifferent(
    const std::string& folder, const ScanPair& pair, const PairTrees& trees, std::int64_t endedAtStart)
{
    const BackupScannerConfiguration& configuration = context_.configuration;
    // Taken before the comparison, since `record` derives the check's duration from it.
    const platform::Time start = context_.now();
    std::optional<SkippedFolderCheck> check;
    try {
        check = SkippedFolderCheck::run(folder, *trees.older, *trees.newer, configuration.skippedCheckMaxEntries,
            configuration.samplesPerCategory, [&] { return context_.mustStop(endedAtStart); });
        // Without a result there is nothing to record or count.
        if (!check)
            return false;
        // Inside the `try`, so that a store that throws is handled like a comparison that throws.
        record(*check, pair, start);
    } catch (const std::exception& error) {
        context_.log(PipelineLogLevel::notice,
            {"backfill check of the skipped folder ", Private{folder}, ": ", errorText(error)});
        return false;
    }

    // The count decides; the list of mismatches only supplies examples and samples.
    const bool differs = check->mismatchCount > 0;
    context_.state.update([&](ScannerState::Fields& fields) {
        ++fields.status.checks;
        fields.status.mismatches += differs ? 1 : 0;
    });
    if (!differs) {
        context_.log(PipelineLogLevel::info,
            {"backfill check: the skipped folder ", Private{folder}, " is the same in both backups (", check->entries,
                " items", check->isPartial ? ", stopped early" : "", ")"});
        return false;
    }
    context_.log(PipelineLogLevel::error,
        {"backfill check: the skipped folder ", Private{folder}, " DIFFERS between the backups (", check->mismatchCount,
            " items, e.g. ", examples(*check), ")"});
    context_.recordError("a skipped folder differs between two backups");
    return true;
}

void SkippedFolders::record(const SkippedFolderCheck& check, const ScanPair& pair, platform::Time start) const
{
    BackupScanStore::Check record;
    record.kind = BackupScanStore::Check::Kind::skipped;
    record.scope = scopeOf(check.path);
    record.olderKey = pair.older.key;
    record.newerKey = pair.newer.key;
    record.path = check.path;
    record.checkedAt = context_.now();
    // A mismatch outranks an early stop: a check that stopped after finding 2 differences is a
    // "mismatch", and only its note tells of the stop. "partial" means that nothing differed up to
    // there.
    record.outcome = check.mismatchCount > 0 ? "mismatch" : check.isPartial ? "partial" : "ok";
    record.counts = check.categoryCounts;
    // These totals share the map with the categories, so a category of the same name would be
    // overwritten.
    record.counts["entries"] = check.entries;
    record.counts["mismatches"] = check.mismatchCount;
    record.counts["unreadableFolders"] = check.errors;
    record.visited = check.entries;
    record.seconds = record.checkedAt - start;
    if (check.isPartial)
        record.note = concat("stopped after ", check.entries, " items");
    std::vector<BackupScanStore::Sample> samples;
    for (const SkippedFolderCheck::Mismatch& mismatch : check.mismatches)
        samples.push_back({mismatch.category, mismatch.path, mismatch.detail});
    context_.services.store->recordCheck(record, samples);
}

std::string SkippedFolders::scopeOf(const std::string& path) const
{
    const std::vector<std::string>& scopes = context_.configuration.scopes;
    // The first match in configured order wins: with "/Users" before "/Users/Shared", a path below
    // both belongs to "/Users". A path outside all scopes falls back to the first one, as a check
    // needs some scope.
    const auto holder =
        std::ranges::find_if(scopes, [&](const std::string& scope) { return JournalPath::isDescendant(path, scope); });
    if (holder != scopes.end())
        return *holder;
    return scopes.empty() ? "/" : scopes.front();
}

} // namespace corvane
