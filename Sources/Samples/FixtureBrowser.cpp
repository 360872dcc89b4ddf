/*
 * Answers the browser's queries from sample data that the constructor builds, without a store
 * behind it. Records are narrowed to the newest for each path, turned into changes and marked by a
 * classifier made for the query's folder overrides. The listings, folder levels and glance then
 * hand these changes to the grouping, arranging and glance builders. Search and the risk listing
 * start from the same newest records but add each path's history. Much of this counts on the
 * sample backups being ordered newest first.
 */
#include "Sources/Samples/FixtureBrowser.h"

#include "Platform/Foundation/Text.h"
#include "Sources/Base/JournalPath.h"
#include "Sources/Browse/BrowseSearch.h"
#include "Sources/Browse/ChangeArrangement.h"
#include "Sources/Browse/Glance/GlanceBuilder.h"
#include "Sources/Browse/Risk/RiskListing.h"
#include "Sources/Browse/Visibility/ChangeClassifier.h"
#include "Sources/Pending/PendingChanges.h"
#include "Sources/Samples/SampleDisk.h"
#include "Sources/Samples/SampleHistory.h"

#include <algorithm>
#include <iterator>

namespace corvane {
namespace {

/// As in the store, the times of changes are known only for recent backups.
constexpr double changeTimeRetention = 3 * 86'400;

// A given location stands alone; without one, all sample locations count.
std::vector<std::string> sampleScopes(const SampleData& data, const std::optional<std::string>& location)
{
    return location ? std::vector{*location} : data.locationPaths;
}

BrowseChange sampleChange(const SampleData& data, const SampleRecord& record)
{
    BrowseChange change;
    change.path = record.path;
    change.kind = record.kind;
    change.isFolder = record.isFolder;
    change.isUnit = record.isUnit;
    change.movedFrom = record.movedFrom;
    change.certainty = record.certainty;
    change.backupID = record.backupKey;

    const std::optional<std::int64_t>& key = record.backupKey;
    // The first backup with a smaller key is the next older one only because backups run from
    // newest to oldest. With keys 300, 200 and 100, a record of 200 gets 100, a record of 100 gets
    // none, and a record not backed up yet gets 300.
    const auto older = std::ranges::find_if(data.backups, [&](auto& backup) { return !key || backup.key < *key; });
    if (older != data.backups.end())
        change.olderBackup = BrowseBackup::forKey(older->key, older->trustIn(data.locationPaths));
    // The backup at the scan limit itself is not counted as scanned, and neither is a change
    // without a backup.
    change.foundByScan = key && data.scannedBefore && *key < *data.scannedBefore;
    // Three days are 259,200 seconds: at 1,000,000 a backup with key 740,800 still has its times,
    // one with 740,799 doesn't. Changes not backed up yet keep theirs, and changes found by a scan
    // have none.
    if (!change.foundByScan && (!key || data.now.seconds - changeTimeRetention <= static_cast<double>(*key))) {
        change.changedAt = record.changedAt;
        change.changedAtIsApproximate = record.approximate;
    }
    return change;
}

/// The newest of each path's records that `matches` accepts, by path.
template <class Predicate>
std::map<std::string, const SampleRecord*> newestRecords(const SampleData& data, Predicate matches)
{
    // The pointers lead into data.records, so the result must not outlive the data.
    std::map<std::string, const SampleRecord*> newest;
    for (const SampleRecord& record : data.records) {
        if (!matches(record))
            continue;
        // A reference into the map, so assigning to it updates the entry. A new path starts with a
        // null pointer, and of two records with the same time the earlier in the list stays.
        const SampleRecord*& held = newest[record.path];
        if (!held || record.changedAt > held->changedAt)
            held = &record;
    }
    return newest;
}

/// The changes of one backup, or without a key those not backed up yet. Newest first.
std::vector<BrowseChange> sampleChanges(const SampleData& data, std::optional<std::int64_t> key,
    const ChangeQuery& query, const ChangeClassifier& classifier)
{
    const std::vector<std::string> scopes = sampleScopes(data, query.location);
    const auto inScope = [&](const SampleRecord& record) {
        // Two empty keys are equal, which is how a call without a key picks the records not backed
        // up yet.
        return record.backupKey == key &&
               std::ranges::any_of(scopes, [&](auto& scope) { return JournalPath::isDescendant(record.path, scope); });
    };
    std::vector<const SampleRecord*> records;
    for (const auto& [path, record] : newestRecords(data, inScope)) {
        // Filtered only after the newest record is chosen: a path deleted and then made again
        // within one backup doesn't show up among the deleted ones.
        if ((query.filter != ChangeFilter::deleted || record->isDeletion()) &&
            (query.includeMetadata || record->kind != BrowseChange::Kind::metadata))
            records.push_back(record);
    }
    // The records come in path order from the map, and the stable sort keeps that order for equal
    // times.
    std::ranges::stable_sort(records, std::greater<>(), &SampleRecord::changedAt);

    std::vector<BrowseChange> changes;
    for (const SampleRecord* record : records)
        changes.push_back(classifier.apply(sampleChange(data, *record)));
    return changes;
}

// Serves both the shown and the hidden side of a group; `hidden` picks the side and the matching
// prefix. The changes are built anew from the header and the query, so the caller needn't hold on
// to an earlier listing.
ChangeLevel sampleLevel(const SampleData& data, const ChangeClassifier& classifier, const ChangeGroup::Header& header,
    const ChangeQuery& query, const std::optional<std::string>& folder, std::int64_t limit, bool hidden)
{
    if (query.filter == ChangeFilter::lastCopyAtRisk || std::holds_alternative<UnindexedBackups>(header))
        return {};
    // A header without a backup leads to an empty key, and so to the changes not backed up yet.
    const BrowseBackup* backup = newestBackup(header);
    auto changes = sampleChanges(data, backup ? std::optional(backup->id) : std::nullopt, query, classifier);
    // Drops the other side's changes and those outside the folder; without a folder the root
    // stands in.
    std::erase_if(changes, [&](const BrowseChange& change) {
        return change.isHidden() != hidden || !JournalPath::isDescendant(change.path, folder.value_or("/"));
    });
    return ChangeArrangement::level(changes, folder, SampleData::home, std::max<std::int64_t>(limit, 0),
        hidden ? ChangeArrangement::hiddenPrefix : ChangeArrangement::shownPrefix);
}

bool isNewestBackupEstimated(const SampleData& data)
{
    // Looks at the newest backup alone, where one estimated location is enough. The check for no
    // backups must come first, as front() needs an element.
    return !data.backups.empty() && std::ranges::any_of(data.backups.front().trust,
                                        [](const auto& entry) { return entry.second == BackupTrust::estimated; });
}

std::vector<UnknownReason> sampleUnknownReasons(const SampleBackup& backup, const std::vector<std::string>& scopes)
{
    // The set drops reasons shared by several locations and gives them a fixed order. Locations
    // without a reason are passed over.
    std::set<UnknownReason> reasons;
    for (const std::string& scope : scopes) {
        if (backup.reasons.contains(scope))
            reasons.insert(backup.reasons.at(scope));
    }
    return {reasons.begin(), reasons.end()};
}

} // namespace

FixtureBrowser::FixtureBrowser(
    Scenario scenario, std::optional<platform::Time> now, const platform::Calendar& calendar, FixtureNames names)
    : data_(scenario, now, calendar, std::move(names))
{}

std::vector<BrowseLocation> FixtureBrowser::locations()
{
    std::vector<BrowseLocation> locations;
    for (const std::string& path : data_.locationPaths)
        locations.push_back(BrowseLocation::named(path, SampleData::home));
    return locations;
}

// Keeps the order of the sample backups and leaves none out. changes() relies on this when it uses
// one index for both lists.
std::vector<BrowseBackup> FixtureBrowser::backups(const std::optional<std::string>& location)
{
    const std::vector<std::string> scopes = sampleScopes(data_, location);
    std::vector<BrowseBackup> backups;
    for (const SampleBackup& backup : data_.backups)
        backups.push_back(BrowseBackup::forKey(backup.key, backup.trustIn(scopes)));
    return backups;
}

ChangeListing FixtureBrowser::changes(const ChangeQuery& query)
{
    if (query.filter == ChangeFilter::lastCopyAtRisk)
        return {};
    const ChangeClassifier placing = classifier(query.overrides);
    ChangeListing listing;
    std::int64_t remaining = std::max<std::int64_t>(query.limit, 0);

    // What is not backed up yet may take half of the limit, so that backups are always listed too.
    const std::int64_t pendingShare = std::min(remaining, query.limit < 2 ? 1 : query.limit / 2);
    std::int64_t pendingLeft = pendingShare;
    if (auto pending = PendingChanges::group(NotBackedUpYet{},
            isNewestBackupEstimated(data_) ? BackupTrust::estimated : BackupTrust::exact,
            sampleChanges(data_, std::nullopt, query, placing), pendingLeft)) {
        pending->mayBeIncomplete = data_.scenario == Scenario::needsAttention;
        listing.isTruncated = pending->isCut;
        listing.groups.push_back(std::move(*pending));
        // Only what was used is taken off: with a limit of 100, a share of 50 and 20 left over, 30
        // are gone and the backups get 70.
        remaining -= pendingShare - pendingLeft;
    }

    const std::vector<BrowseBackup> all = backups(query.location);
    // With 5 backups and a maximum of 3, 3 are gone through and 2 are reported as older. A
    // negative maximum lists none.
    const std::int64_t listed = std::clamp<std::int64_t>(query.maxBackups, 0, std::ssize(all));
    listing.olderBackups = std::ssize(all) - listed;
    for (std::size_t index = 0; index < static_cast<std::size_t>(listed); ++index) {
        const BrowseBackup& backup = all[index];
        auto group =
            PendingChanges::group(backup, backup.trust, sampleChanges(data_, backup.id, query, placing), remaining);
        if (!group)
            continue;
        // The reasons come from the sample backup at the same index, so the two lists must stay in
        // step.
        if (backup.trust == BackupTrust::unknown)
            group->unknownReasons = sampleUnknownReasons(data_.backups[index], sampleScopes(data_, query.location));
        listing.groups.push_back(std::move(*group));
        // Read from the list because `group` has been moved from. A cut backup group ends the
        // listing and resets the older count to 0, whereas a cut pending group only marks the
        // listing as truncated and lets the backups follow.
        if (listing.groups.back().isCut) {
            listing.isTruncated = true;
            listing.olderBackups = 0;
            break;
        }
    }
    // Folded last, because the loop above works on one group for each backup.
    listing.groups = ChangeGroup::foldUnindexed(std::move(listing.groups));
    return listing;
}

ChangeLevel FixtureBrowser::hiddenLevel(const ChangeGroup::Header& header, const ChangeQuery& query,
    const std::optional<std::string>& folder, std::int64_t limit)
{
    return sampleLevel(data_, classifier(query.overrides), header, query, folder, limit, true);
}

// Differs from hiddenLevel in the side it asks for and in always needing a folder.
ChangeLevel FixtureBrowser::level(
    const ChangeGroup::Header& header, const ChangeQuery& query, const std::string& folder, std::int64_t limit)
{
    return sampleLevel(data_, classifier(query.overrides), header, query, folder, limit, false);
}

SearchListing FixtureBrowser::search(const std::string& text, std::int64_t limit, const FolderOverrides& overrides,
    std::optional<std::int64_t> hiddenLimit)
{
    // Text of nothing but spaces is empty after trimming and finds nothing, instead of being
    // matched against each path.
    const std::string name = platform::trimmed(text);
    if (name.empty() || limit <= 0)
        return {};
    const ChangeClassifier placing = classifier(overrides);

    std::vector<SearchResult> shown;
    std::vector<SearchResult> hidden;
    const auto matches = [&](const SampleRecord& record) { return BrowseSearch::matches(record.path, name); };
    // Looks across all backups and the pending changes at once, so a path gives one result however
    // many records it has.
    for (const auto& [path, record] : newestRecords(data_, matches)) {
        const Placement placement = placing.placement(path, record->isFolder);
        const FileHistory versions = history(path);
        // The reference points into one of the two vectors and holds only until the next
        // emplace_back, so the result is filled within this turn.
        SearchResult& result = (placement.hidden ? hidden : shown).emplace_back();
        result.path = path;
        result.isFolder = versions.isFolder;
        result.lastChange = sampleChange(data_, *record);
        result.hidden = result.lastChange->hidden = placement.hidden;
        result.package = result.lastChange->package = placement.package;
        result.versionCount = std::ssize(versions.versions);
        result.versionCountIsMinimum = !versions.isComplete();
        result.existsOnMac = versions.onThisMac.exists();
    }
    // Puts results outside packages first, so that the limit cuts those inside packages before
    // them. Within both parts the path order stays.
    std::ranges::stable_partition(shown, [](auto& result) { return !result.lastChange->isInsidePackage(); });

    const std::int64_t shownCount = std::min<std::int64_t>(limit, std::ssize(shown));
    // Without a limit of their own, hidden results fill the room that is left: a limit of 10 with
    // 7 shown leaves 3. With 12 shown, 10 are listed and no hidden ones. Hidden results left out
    // are counted in moreHidden and don't set isTruncated.
    const auto hiddenCount = std::clamp<std::int64_t>(hiddenLimit.value_or(limit - shownCount), 0, std::ssize(hidden));
    SearchListing listing;
    listing.results.assign(shown.begin(), shown.begin() + shownCount);
    listing.results.insert(listing.results.end(), hidden.begin(), hidden.begin() + hiddenCount);
    listing.isTruncated = std::ssize(shown) > limit;
    listing.moreHidden = std::ssize(hidden) - hiddenCount;
    return listing;
}

FileHistory FixtureBrowser::history(const std::string& path, const std::vector<BackupObservation>& observations)
{
    return sampleHistory(data_, path, observations);
}

Glance FixtureBrowser::glance(const GlanceQuery& query)
{
    const ChangeClassifier placing = classifier(query.overrides);
    const std::vector<BrowseBackup> all = backups(std::nullopt);
    const GlanceWindow window = GlanceBuilder::window(all, query);

    std::vector<GlanceBackupInput> inputs = GlanceBuilder::windowBackups(all, window.since);
    for (GlanceBackupInput& input : inputs) {
        // For a backup of unknown trust no changes are looked up, so its input goes on as
        // windowBackups made it.
        if (input.backup.trust == BackupTrust::unknown)
            continue;
        input.shown = sampleChanges(data_, input.backup.id, {}, placing);
        // erase_if returns how many it removed, so one step splits the list: 10 changes with 3
        // hidden leave 7 shown and a count of 3.
        input.hidden = static_cast<std::int64_t>(std::erase_if(input.shown, std::mem_fn(&BrowseChange::isHidden)));
    }

    const auto isHidden = [&](const std::string& path, bool isFolder) { return placing.isHidden(path, isFolder); };
    const auto isProject = [&](const std::string& folder) {
        return folder == data_.path("Projects/corvane") || folder == data_.path("Projects/web-app");
    };
    const auto lookup = [&](const std::string& path) {
        // Placeholders are reported as found but dataless, with a time in the distant past. Other
        // paths take the ordinary sample lookup.
        if (!data_.placeholders.contains(path))
            return sampleLookup(data_, path);
        FileStat placeholder;
        placeholder.mtime = platform::Time::distantPast();
        placeholder.isDataless = true;
        return FileLookup::found(placeholder);
    };
    const auto newest = all.empty() ? std::nullopt : std::optional(all.front());
    Glance glance = GlanceBuilder::build(query, window, inputs, newest, SampleData::home, isHidden, lookup, isProject);
    // Without a backup there is nothing for changes to be pending against, so that part is left
    // out.
    if (newest) {
        glance.pending = GlanceBuilder::pending(sampleChanges(data_, std::nullopt, {}, placing), isHidden,
            SampleData::home, isProject, data_.scenario == Scenario::needsAttention);
    }
    glance.olderKnownBackup = GlanceBuilder::lastKnownBackupBefore(all, window.since);
    return glance;
}

RiskListing FixtureBrowser::lastCopyAtRisk(const RiskQuery& query)
{
    if (data_.backups.empty())
        return {};
    std::vector<platform::Time> dates;
    std::ranges::transform(data_.backups, std::back_inserter(dates), &SampleBackup::date);
    const ThinningRules rules(dates, query.now, platform::Calendar::current());
    const ChangeClassifier placing = classifier(query.overrides);

    std::vector<RiskItem> items;
    // Only backed-up records take part. A deletion that no backup has seen yet doesn't count, and
    // the path is judged by its newest record from a backup.
    for (const auto& [path, record] : newestRecords(data_, [](auto& each) { return each.backupKey.has_value(); })) {
        // The newest record must be a deletion, so a document that came back in a later backup is
        // not listed. These checks also spare the history lookup for paths that drop out anyway.
        if (!record->isDeletion() || contentKind(path, record->isFolder) != ContentKind::document ||
            placing.isHidden(path, record->isFolder))
            continue;
        const FileHistory versions = history(path);
        std::optional<CopyRisk> risk = CopyRisk::assess(versions, rules, std::nullopt);
        if (!risk)
            continue;
        std::optional<BrowseChange> change;
        // A placeholder's item is built without a change; the risk itself is assessed in the same
        // way.
        if (!data_.placeholders.contains(path))
            change = placing.apply(sampleChange(data_, *record));
        items.push_back(RiskItem::build(versions, std::move(*risk), std::move(change)));
    }
    return RiskListing::ranked(std::move(items), query.limit, query.now, false, false);
}

// Made anew for each call because the overrides belong to the query. Callers build one before
// their loops and reuse it, so that each path of a query is judged by the same rules.
ChangeClassifier FixtureBrowser::classifier(const FolderOverrides& overrides)
{
    return {SampleData::home, overrides,
        std::make_shared<FinderVisibility>(SampleData::home, std::make_shared<SampleDisk>())};
}

} // namespace corvane
