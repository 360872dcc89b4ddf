/*
 * Puts each path that the scan or the index reports as changed into one category, and keeps
 * samples of the categories other than full agreement. Both lists first go into one map by path,
 * while each side's units and the folders that hold its changes are noted. Only then are the paths
 * judged, because a path that one side lacks may be explained by a unit above it or by items
 * inside it on that side. Some paths that stay unexplained are looked up in the backups. The
 * verdict and the sums are derived from the counts alone.
 */
#include "Sources/Scan/ScanIndexComparison.h"

#include "Platform/Foundation/Text.h"
#include "Sources/Base/PathSets.h"

#include <array>
#include <numeric>
#include <string_view>

namespace corvane {

using platform::concat;
using Category = ScanIndexComparison::Category;
using Evidence = ChangeEntry::Evidence;
using Lookup = ScanIndexComparison::Lookup;

namespace {

// Whatever is neither added nor removed counts as modified. Paths are judged by this coarser
// change, while `describe` still shows the index's own word.
ScanChange changeOf(const ChangeEntry& entry)
{
    switch (entry.change) {
    case ChangeEntry::Change::added: return ScanChange::added;
    case ChangeEntry::Change::removed: return ScanChange::removed;
    default: return ScanChange::modified;
    }
}

bool isOneSided(ScanChange change) { return change == ScanChange::added || change == ScanChange::removed; }

/// What one of the two, the scan or the index, says of folders.
class Folders {
public:
    struct Unit {
        std::string_view path;
        ScanChange change;
    };

    // Notes the folders above the path under this change. The walk up ends at the first folder
    // already noted: after "/a/b/x", adding "/a/b/y" with the same change stops at "/a/b".
    void add(const std::string& path, ScanChange change)
    {
        anyFolderAbove(path, [&](std::string_view folder) {
            // Whoever has a folder has those above it, too.
            return !holding_[static_cast<std::size_t>(change)].emplace(folder).second;
        });
    }
    // A path keeps the change it was first given; a second call for it has no effect.
    void addUnit(const std::string& path, ScanChange change) { units_.emplace(path, change); }

    /// Whether it lists something inside of the folder, with this change or with any.
    bool hold(const std::string& folder, ScanChange change) const
    {
        return holding_[static_cast<std::size_t>(change)].contains(folder);
    }
    bool hold(const std::string& folder) const
    {
        return hold(folder, ScanChange::added) || hold(folder, ScanChange::removed) ||
               hold(folder, ScanChange::modified);
    }

    /// The nearest unit around the path whose change explains that of an item in it.
    std::optional<Unit> unitAround(const std::string& path, ScanChange change) const
    {
        // A modified unit explains any change inside it. An added item is also explained by an
        // added unit, but a removed one is passed over and the search goes on.
        return findUnit(path, [&](ScanChange unit) { return unit == change || unit == ScanChange::modified; });
    }
    std::optional<Unit> oneSidedUnitAround(const std::string& path) const { return findUnit(path, isOneSided); }

private:
    // Tests the units above the path and stops at the first that meets the condition. The result
    // holds a view of the folder, not a copy, so it must not outlive the path that was searched.
    template <class Condition>
    std::optional<Unit> findUnit(const std::string& path, const Condition& condition) const
    {
        std::optional<Unit> found;
        anyFolderAbove(path, [&](std::string_view folder) {
            if (const auto unit = units_.find(folder); unit != units_.end() && condition(unit->second))
                found = {folder, unit->second};
            return found.has_value();
        });
        return found;
    }

    PathMap<ScanChange> units_;
    // The enum's value is the index, so a `ScanChange` of 4 or more would reach past the end.
    std::array<PathSet, 4> holding_; // by `ScanChange`
};

// MARK: Words

bool isHidden(const std::string& path) { return path.find("/.") != std::string::npos; }

std::string describe(const ChangeEntry& entry)
{
    std::string text = concat(caseName(entry.change), entry.isUnit ? " (folder)" : "");
    const auto add = [&](bool applies, const char* words) {
        if (applies)
            text += concat(", ", words);
    };
    add(!entry.certain, "uncertain");
    add(containsAny(entry.evidence, Evidence::nearBoundary), "near a boundary");
    add(containsAny(entry.evidence, Evidence::rename), entry.movedFrom ? "moved" : "renamed");
    add(containsAny(entry.evidence, Evidence::merged), "merged");
    // Both bits are masked but only one is compared, so "rescan" appears only where the journal
    // gave no evidence as well.
    add((entry.evidence & (Evidence::journal | Evidence::rescan)) == Evidence::rescan, "rescan");
    return text;
}

std::string describe(const Lookup& lookup)
{
    if (const auto* const item = std::get_if<ScanItem>(&lookup))
        return concat(caseName(item->kind), " ino ", item->inode, " size ", item->size);
    return std::holds_alternative<ScanIndexComparison::Absent>(lookup) ? "absent" : "unreadable";
}

// MARK: The comparison

class Comparer {
public:
    // Keeps references to the result, the neighbour paths and the lookup, so these must outlive
    // the comparer. The unreached folders are copied into a set that can be searched by path.
    Comparer(ScanIndexComparison& result, const std::set<std::string>& neighbourPaths, std::int64_t samplesPerCategory,
        const std::vector<std::string>& unreached, const ScanIndexComparison::PairLookup& lookup)
        : result_(result),
          neighbourPaths_(neighbourPaths),
          samplesPerCategory_(samplesPerCategory),
          unreached_(unreached.begin(), unreached.end()),
          lookup_(lookup)
    {}

    void compare(const std::vector<ScanRow>& rows, const std::vector<ChangeEntry>& entries)
    {
        struct Listed {
            const ScanRow* row = nullptr;
            const ChangeEntry* entry = nullptr;
        };
        // The keys are views of the paths in `rows` and `entries`, which therefore must not change
        // before the loop at the end is done. If a list names a path twice, the later item is the
        // one judged.
        std::map<std::string_view, Listed> paths;
        for (const ScanRow& row : rows) {
            // A row that is merely present is no change. If it were entered, a path that only the
            // index reports would pass for one that both list.
            if (row.change == ScanChange::present)
                continue;
            paths[row.path].row = &row;
            scan_.add(row.path, row.change);
            if (row.isUnit)
                scan_.addUnit(row.path, row.change);
        }
        for (const ChangeEntry& entry : entries) {
            paths[entry.path].entry = &entry;
            const ScanChange change = changeOf(entry);
            index_.add(entry.path, change);
            // Modified units of the index are left out, unlike those of the scan, so they never
            // explain a row inside them. For a modified row, `index_.unitAround` thus finds
            // nothing, and only the later test for one-sided units can cover it.
            if (entry.isUnit && isOneSided(change))
                index_.addUnit(entry.path, change);
        }
        // The map yields the paths in byte order, so the samples kept for a category are its first
        // paths in that order.
        for (const auto& [path, listed] : paths) {
            if (listed.row && listed.entry)
                judgeBoth(*listed.row, *listed.entry);
            else if (listed.row)
                judgeRow(*listed.row);
            else
                judgeEntry(*listed.entry);
        }
    }

private:
    void judgeBoth(const ScanRow& row, const ChangeEntry& entry)
    {
        const ScanChange change = changeOf(entry);
        if (row.change == change)
            return add(Category::both, row.path, "");
        // Equal changes have returned already, so two one-sided ones must be added against
        // removed.
        const bool isOpposite = isOneSided(row.change) && isOneSided(change);
        add(isOpposite ? Category::bothOpposite : Category::bothOtherKind, row.path,
            concat("scan ", caseName(row.change), ", index ", describe(entry)));
    }

    /// What only the scan lists.
    void judgeRow(const ScanRow& row)
    {
        const std::string& path = row.path;
        const std::string text = concat("scan ", caseName(row.change));
        const bool isModified = row.change == ScanChange::modified;

        // The order of the tests decides the category, as the first match returns. Explanations by
        // a unit with a fitting change come first, then those with another change, then the
        // neighbouring sets; the backups are asked last.
        if (const auto unit = index_.unitAround(path, row.change))
            return add(Category::coveredByUnit, path, concat(text, ", inside the index's unit ", unit->path));
        // A modified folder is explained by any change that the index lists inside it, an added or
        // removed one only by the same change.
        if (row.isUnit && (isModified ? index_.hold(path) : index_.hold(path, row.change)))
            return add(Category::coveredByUnit, path, concat(text, " (folder), the index lists what is inside"));
        // For example, the scan has "/a" as a removed unit and the index lists "/a/x" as modified:
        // the place agrees, but the kind of change doesn't.
        if (row.isUnit && !isModified && index_.hold(path, ScanChange::modified))
            return add(Category::coveredByUnitOtherKind, path,
                concat(text, " (folder), the index lists what is inside with another change"));
        // Applies to modified rows only. An added row inside a removed unit of the index is a
        // contradiction rather than an explanation, so it goes on to the tests below.
        if (const auto unit = isModified ? index_.oneSidedUnitAround(path) : std::nullopt)
            return add(Category::coveredByUnitOtherKind, path,
                concat(text, ", inside the index's ", caseName(unit->change), " unit ", unit->path));

        if (neighbourPaths_.contains(path))
            return add(Category::onlyScanInNeighbourSet, path, text);
        // Folders are excluded before the lookup, so the backups are asked about modified items of
        // other kinds only.
        if (isModified && row.item.kind != ScanItem::Kind::directory && hasSameSizeAndDate(path))
            return add(Category::onlyScanSameSizeAndDate, path, "scan modified: new inode, same size and date");
        add(Category::onlyScan, path, concat(text, row.isUnit ? " (folder)" : ""));
    }

    /// What only the index lists.
    void judgeEntry(const ChangeEntry& entry)
    {
        const std::string& path = entry.path;
        const std::string text = concat("index ", describe(entry));
        const ScanChange change = changeOf(entry);

        // Unlike the index's units, the scan's may be modified, and such a unit covers an entry
        // with any change.
        if (const auto unit = scan_.unitAround(path, change))
            return add(Category::coveredByUnit, path, concat(text, ", inside the scan's unit ", unit->path));
        if (entry.isUnit && scan_.hold(path, change))
            return add(Category::coveredByUnit, path, concat(text, ", the scan lists what is inside"));
        if (const auto unit = isOneSided(change) ? std::nullopt : scan_.oneSidedUnitAround(path))
            return add(Category::coveredByUnitOtherKind, path,
                concat(text, ", inside the scan's ", caseName(unit->change), " unit ", unit->path));
        if (entry.isUnit && isOneSided(change) && scan_.hold(path, ScanChange::modified))
            return add(Category::coveredByUnitOtherKind, path,
                concat(text, ", the scan lists what is inside with another change"));
        // Comes before the lookup, because a scan that never got to the path can't be said to have
        // missed it. It comes after the tests for units, so an entry that one of them explains
        // still counts as covered.
        if (isUnreached(path))
            return add(Category::notReached, path, text);

        const auto [older, newer] = lookup_(path);
        const Category category = categoryOf(older, newer);
        add(category, path,
            category == Category::onlyIndexMissedByScan
                ? concat(text, "; older ", describe(older), ", newer ", describe(newer))
                : text);
    }

    // One unreadable side settles the matter, since nothing can be concluded from the other alone.
    // Two folders count as unchanged even if their states differ. An item that only one backup has
    // is neither absent from both nor unchanged, so it ends as missed by the scan.
    static Category categoryOf(const Lookup& older, const Lookup& newer)
    {
        using Absent = ScanIndexComparison::Absent;
        using Unreadable = ScanIndexComparison::Unreadable;
        if (std::holds_alternative<Unreadable>(older) || std::holds_alternative<Unreadable>(newer))
            return Category::onlyIndexUnreadable;
        if (std::holds_alternative<Absent>(older) && std::holds_alternative<Absent>(newer))
            return Category::onlyIndexNotInBackups;
        const auto* const before = std::get_if<ScanItem>(&older);
        const auto* const after = std::get_if<ScanItem>(&newer);
        const auto isFolder = [](const ScanItem& item) { return item.kind == ScanItem::Kind::directory; };
        const bool isUnchanged =
            before && after && (before->sameState(*after) || (isFolder(*before) && isFolder(*after)));
        return isUnchanged ? Category::onlyIndexUnchanged : Category::onlyIndexMissedByScan;
    }

    // The unreached folder itself counts, too, not just what is below it.
    bool isUnreached(const std::string& path) const
    {
        return unreached_.contains(path) ||
               anyFolderAbove(path, [&](std::string_view folder) { return unreached_.contains(folder); });
    }

    // False if either backup lacks the item or can't read it, so the row then stays a plain
    // `onlyScan`.
    bool hasSameSizeAndDate(const std::string& path) const
    {
        const auto [older, newer] = lookup_(path);
        const auto* const before = std::get_if<ScanItem>(&older);
        const auto* const after = std::get_if<ScanItem>(&newer);
        return before && after && before->kind == after->kind && before->size == after->size &&
               before->mtimeNS == after->mtimeNS;
    }

    void add(Category category, const std::string& path, std::string detail)
    {
        // Counting goes on after the samples are full: with a limit of 2, the third path raises
        // the count to 3 but leaves no sample. A key is created only here, so no category is ever
        // stored with a count of 0.
        const std::int64_t count = ++result_.counts[category];
        if (category == Category::both || count > samplesPerCategory_)
            return;
        if (isHidden(path))
            detail += detail.empty() ? "hidden" : ", hidden";
        result_.samples.push_back({std::string(caseName(category)), path, std::move(detail)});
    }

    ScanIndexComparison& result_;
    const std::set<std::string>& neighbourPaths_;
    const std::int64_t samplesPerCategory_;
    const PathSet unreached_;
    const ScanIndexComparison::PairLookup& lookup_;
    Folders scan_;
    Folders index_;
};

} // namespace

ScanIndexComparison ScanIndexComparison::compare(const std::vector<ScanRow>& rows,
    const std::vector<ChangeEntry>& entries, const std::set<std::string>& neighbourPaths,
    std::int64_t samplesPerCategory, const std::vector<std::string>& unreached, const PairLookup& lookup)
{
    ScanIndexComparison result;
    Comparer(result, neighbourPaths, samplesPerCategory, unreached, lookup).compare(rows, entries);
    return result;
}

// MARK: Verdict

bool ScanIndexComparison::hasMissedByScan() const { return counts.contains(Category::onlyIndexMissedByScan); }
// Looking for the key is enough, as a category gets one only with its first path.
bool ScanIndexComparison::disagrees() const { return hasMissedByScan() || counts.contains(Category::bothOpposite); }

// Sums a range of categories, both ends included, in the order in which the enum declares them. A
// category that is moved or inserted there changes the sums below. With 5 `both`, 2
// `coveredByUnit` and 1 `onlyScan`, the range up to `coveredByUnitOtherKind` gives 7.
std::int64_t ScanIndexComparison::countBetween(Category first, Category last) const
{
    // The start value sets the type of the sum; a plain 0 would narrow it to `int`.
    return std::accumulate(counts.lower_bound(first), counts.upper_bound(last), std::int64_t(0),
        [](std::int64_t sum, const auto& count) { return sum + count.second; });
}

// Includes `bothOpposite`, so a count above 0 here doesn't rule out that `disagrees` is true.
std::int64_t ScanIndexComparison::agreedCount() const
{
    return countBetween(Category::both, Category::coveredByUnitOtherKind);
}

std::int64_t ScanIndexComparison::scanOnlyCount() const
{
    return countBetween(Category::onlyScanInNeighbourSet, Category::onlyScan);
}

// Leaves out `notReached`, which lies beyond the range and belongs to none of the three sums.
std::int64_t ScanIndexComparison::indexOnlyCount() const
{
    return countBetween(Category::onlyIndexNotInBackups, Category::onlyIndexUnreadable);
}

// Categories without a path are missing from the result rather than listed as 0.
std::map<std::string, std::int64_t> ScanIndexComparison::countsByName() const
{
    std::map<std::string, std::int64_t> named;
    for (const auto& [category, count] : counts)
        named.emplace(caseName(category), count);
    return named;
}

} // namespace corvane
