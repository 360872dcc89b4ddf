/*
 * Lists backups from `tmutil listbackups` and checks them against the merged list of the
 * preferences and the index. Listed folders are paired with merged points by date, and the pairs
 * take over the merged date and destination. A merged backup that has no partner makes the call
 * fail, unless it is held; held ones are added at the end. The merged list is kept for `lastList`
 * only after this check has passed.
 */
#include "Sources/Index/ListBackupsCatalog.h"

#include "Sources/Backups/Disks/MountedBackups.h"

#include <algorithm>
#include <cmath>
#include <tuple>

namespace corvane {

using platform::concat;
using Missing = ListBackupsCatalog::NotListed::Missing;
using Points = std::vector<MergedBackupList::Point>;

namespace {

/// For each listed backup the index of its point in the merged list. Of several that could belong together the nearest
/// do, one to one.
std::vector<std::optional<std::size_t>> match(const std::vector<BackupPoint>& listed, const Points& merged)
{
    // In seconds, and exclusive: two dates exactly 2 seconds apart don't belong together.
    constexpr double tolerance = 2;
    std::vector<std::tuple<double, std::size_t, std::size_t>> candidates; // distance, merged, listed
    for (std::size_t i = 0; i < listed.size(); ++i) {
        // A listed backup without a date gets no candidates and so stays unmatched.
        for (std::size_t j = 0; listed[i].date && j < merged.size(); ++j) {
            const double distance = std::fabs(*listed[i].date - merged[j].date);
            if (distance < tolerance)
                candidates.emplace_back(distance, j, i);
        }
    }
    // Nearest pairs come first. Equal distances are ordered by the merged and then the listed
    // index, so the result doesn't depend on chance.
    std::ranges::sort(candidates);

    std::vector<std::optional<std::size_t>> matches(listed.size());
    std::vector<bool> isTaken(merged.size());
    // Each pair is accepted only if both sides are still free. With merged dates 100 and 101 and
    // listed dates 101 and 101.5, the pair at distance 0 takes merged 101. Those at 0.5 and 1 are
    // then skipped, and the pair at 1.5 joins 101.5 to 100.
    for (const auto& [distance, j, i] : candidates) {
        if (matches[i] || isTaken[j])
            continue;
        matches[i] = j;
        isTaken[j] = true;
    }
    return matches;
}

std::string nameOf(const std::string& destinationID, const MergedBackupList& merged)
{
    const auto known = std::ranges::find(merged.destinations, destinationID, &MergedBackupList::Destination::id);
    const bool isNamed = known != merged.destinations.end() && known->volumeName;
    return isNamed ? *known->volumeName : "destination " + MergedBackupList::shortTag(destinationID);
}

/// By destination, in the order of their first missing backups.
std::vector<Missing> describe(const Points& missing, const MergedBackupList& merged)
{
    std::vector<Missing> destinations;
    for (const MergedBackupList::Point& point : missing) {
        auto known = std::ranges::find(destinations, point.destinationID, &Missing::destinationID);
        // Inserting can move the vector's elements, so `known` is set anew from what `insert`
        // returns.
        if (known == destinations.end())
            known = destinations.insert(known, {point.destinationID, nameOf(point.destinationID, merged)});
        ++known->missing;
    }
    for (Missing& destination : destinations) {
        // Held backups are left out here because they aren't among the missing ones either. With
        // three ordinary backups and one held, three missing ones mean that none is listed;
        // counting the held one would hide that.
        const std::int64_t all = std::ranges::count_if(merged.points, [&](const MergedBackupList::Point& point) {
            return !point.held && point.destinationID == destination.destinationID;
        });
        destination.noneListed = destination.missing == all;
    }
    return destinations;
}

std::string describe(const std::vector<Missing>& destinations)
{
    std::vector<std::string> texts;
    std::ranges::transform(destinations, std::back_inserter(texts), &Missing::text);
    return concat("tmutil listbackups doesn't list every backup of the merged list: ", platform::join(texts, "; "),
        ". Attach every backup disk and run again; nothing was indexed");
}

} // namespace

std::string Missing::text() const
{
    return noneListed ? concat(name, " isn't attached (none of its ", missing, " backups listed)")
                      : concat(name, ": ", missing, " of its backups not listed");
}

// The base class is initialised first, so the message is made from `missing` before the vector is
// moved into `destinations`.
ListBackupsCatalog::NotListed::NotListed(std::vector<Missing> missing)
    : std::runtime_error(describe(missing)), destinations(std::move(missing))
{}

std::vector<BackupPoint> ListBackupsCatalog::list()
{
    const MergedBackupList merged =
        MergedBackupList::fromPreferencesFile(options_.preferencesPath, options_.index.get(), options_.now(), false);
    // Cleared before the listing, so that a failure from here on doesn't leave an earlier list in
    // `lastList`.
    lastList_.setValue(std::nullopt);
    std::vector<BackupPoint> listed;
    for (const std::string& folder : options_.listBackups(options_.timeout))
        listed.push_back(BackupPoint::read(folder, options_.preferredStoreUUID));

    std::vector<BackupPoint> points;
    std::vector<bool> isListed(merged.points.size());
    const std::vector<std::optional<std::size_t>> matches = match(listed, merged.points);
    for (std::size_t i = 0; i < listed.size(); ++i) {
        if (!matches[i])
            continue;
        // Matches are one to one, so each listed backup is moved from at most once. `listed` keeps
        // its size, which the count below needs.
        BackupPoint& point = points.emplace_back(std::move(listed[i]));
        // The folder's date may differ by up to the tolerance. Taking the merged date keeps the
        // result in agreement with the merged list.
        point.date = merged.points[*matches[i]].date;
        point.destinationID = merged.points[*matches[i]].destinationID;
        isListed[*matches[i]] = true;
    }
    // This must come before the held backups are added, as `points` has only the matched ones
    // until then.
    if (points.size() < listed.size())
        options_.log(PipelineLogLevel::notice, {"index: ", listed.size() - points.size(),
                                                   " backup(s) tmutil listbackups listed aren't in the merged list; "
                                                   "left out"});

    Points held;
    Points missing;
    for (std::size_t j = 0; j < merged.points.size(); ++j)
        if (!isListed[j])
            (merged.points[j].held ? held : missing).push_back(merged.points[j]);
    if (!missing.empty())
        throw NotListed(describe(missing, merged));
    lastList_.setValue(merged);
    // Held backups have no listed folder, so they are made from the merged points alone, with no
    // mounted backups to match. They follow the listed ones, whatever their dates.
    std::ranges::move(MountedBackups::points(held, {}, options_.timeZone), std::back_inserter(points));
    return points;
}

} // namespace corvane
