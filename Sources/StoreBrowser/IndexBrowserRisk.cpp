/*
 * Answers a query for items at risk from the cache, or runs a search over the index and keeps the
 * answer. Coverage, cache key and search share one consistent read. The live file system is asked
 * again only after that read, so even a kept answer drops items that have come back. Ranking and
 * the query's limit come last.
 */
#include "Sources/StoreBrowser/IndexBrowser.h"
#include "Sources/StoreBrowser/RiskSearch.h"

#include "Platform/Foundation/Placeholders.h"
#include "Sources/Backups/Ports/FileSystemProbe.h"
#include "Sources/Base/BlockingWork.h"

// Last Copy at Risk.

namespace corvane {

RiskListing IndexBrowser::lastCopyAtRisk(const RiskQuery& query)
{
    const BrowseBackupList list = inputs_.backupList();
    // Only one flag is set: a missing backup list wins over several destinations.
    if (list.dates.empty() || list.destinations.count > 1) {
        RiskListing listing;
        listing.noBackupList = list.dates.empty();
        listing.severalDestinations = !listing.noBackupList;
        return listing;
    }
    const std::optional<PlaceholderScan::Result> scan = inputs_.placeholders();

    const RiskCache::SharedAnswer answer = reader_.consistently([&] {
        const IndexCoverage coverage = readCoverage(list);
        // The time counts by the hour: 7199 / 3600 and 3600 / 3600 both give 1, while 7200 starts
        // a new key. The query's limit is not part of the key, because the answer is kept at full
        // length.
        RiskCache::Key key{coverage.sets(), list.keys(), query.overrides, epochKey(query.now) / 3600,
            scan ? std::optional(scan->scannedAt) : std::nullopt};
        if (RiskCache::SharedAnswer kept = riskCache_.answer(key, query.now))
            return kept;

        const Context context = cache_.context(query.overrides);
        RiskSearch search(reader_, coverage, context.classifier, *inputs_.fileSystem, list.dates, query.now);
        RiskSearch::Result found = scan ? search.run(scan->placeholders) : search.run({});
        // Either source can make the answer incomplete: the search itself or the placeholder scan.
        const bool isPartial = found.isPartial || (scan && scan->isPartial);
        auto made = std::make_shared<const RiskCache::Answer>(
            RiskCache::Answer{std::move(key), std::move(found.items), isPartial, query.now});
        riskCache_.keep(made);
        return made;
    });

    // A kept answer may name a document that has been restored since.
    const platform::files::RefusingPlaceholders refusing;
    // The comparison with true means that an unclear lookup does not count as existing, so the
    // item stays listed.
    const auto exists = [this](const std::string& path) { return inputs_.fileSystem->lookup(path).exists() == true; };
    // The answer is shared and constant, so the items are copied before any are erased.
    std::vector<RiskItem> items = answer->items;
    std::erase_if(items, [&](const RiskItem& item) {
        BlockingWork::checkCancellation();
        // Items that are only in the cloud stay whatever the lookups say; others go once either
        // path exists.
        return !item.risk.isOnlyInCloud() && (exists(item.change.path) || exists(item.place));
    });
    return RiskListing::ranked(std::move(items), query.limit, query.now, false, answer->isPartial);
}

} // namespace corvane
