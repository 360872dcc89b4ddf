/*
 * Matches the journal's events with the entries of a backup comparison and counts, in both
 * directions, what the other side confirms. `validate` builds a `Check`, whose constructor does
 * all the work: `JournalSide` merges the events by path, then the entries are tallied, then the
 * journal's paths, and last `explain` gives each unmatched path a reason. This order is needed,
 * since the journal's paths are looked up in the sets that the entries fill. The rates are derived
 * from the finished counts and lists.
 */
#include "Sources/Journal/Validation.h"

#include "Sources/Base/JournalPath.h"
#include "Sources/Base/ParentPaths.h"

#include <algorithm>
#include <unordered_map>
#include <unordered_set>

namespace corvane::Validation {

using Kind = ChangeEvent::Kind;
using Change = CompareEntry::Change;

namespace {

// A folder with one of these kinds speaks for all that lies below it; one that was merely modified
// does not.
constexpr Kind structural = Kind::created | Kind::removed | Kind::renamed | Kind::mustScan;

std::optional<double> share(std::int64_t part, std::int64_t whole)
{
    // 3 of 4 gives 0.75. A whole of 0 gives nothing instead of a division by zero.
    return whole > 0 ? std::optional(static_cast<double>(part) / static_cast<double>(whole)) : std::nullopt;
}

template <class Category>
std::int64_t countOf(const std::map<Category, std::vector<std::string>>& lists, Category category)
{
    const auto list = lists.find(category);
    return list == lists.end() ? 0 : static_cast<std::int64_t>(list->second.size());
}

/// What the journal saw, by path.
class JournalSide {
public:
    explicit JournalSide(const std::vector<ChangeEvent>& events)
    {
        // The kinds of all events of a path are merged: an item that was created and later removed
        // carries both bits, and their order is lost.
        for (const ChangeEvent& event : events)
            kinds_[event.path] |= event.kind;
        for (const auto& [path, kind] : kinds_) {
            const bool isFolder = containsAny(kind, Kind::directory);
            // An event for /a/b/c touches the folder /a/b, and /a/b/c as well if that is a folder
            // itself.
            if (const std::optional<std::string> parent = parentUnlessRoot(path))
                touchedFolders_.insert(*parent);
            if (isFolder)
                touchedFolders_.insert(path);
            // `mustScan` counts even without the directory bit. The other structural kinds need
            // it, as a removed file has nothing below it.
            if (containsAny(kind, Kind::mustScan) || (isFolder && containsAny(kind, structural)))
                structuralFolders_.insert(path);
        }
    }

    const std::map<std::string, Kind>& kinds() const { return kinds_; }
    bool hasEvents(const std::string& path) const { return kinds_.contains(path); }
    bool isTouchedFolder(const std::string& path) const { return touchedFolders_.contains(path); }
    bool isBelowStructuralFolder(const std::string& path) const
    {
        return std::ranges::any_of(JournalPath::ancestors(path),
            [&](const std::string& folder) { return structuralFolders_.contains(folder); });
    }

private:
    std::map<std::string, Kind> kinds_;
    std::unordered_set<std::string> touchedFolders_;
    std::unordered_set<std::string> structuralFolders_;
};

// `report` is complete once the constructor returns. The facts are only borrowed and must outlive
// the object.
class Check {
public:
    Check(const std::vector<ChangeEvent>& events, const std::vector<CompareEntry>& entries, const Facts& facts)
        : journal_(events), facts_(facts)
    {
        for (const CompareEntry& entry : entries)
            addEntry(entry);
        for (const auto& [path, kind] : journal_.kinds())
            addJournalPath(path, kind);
        explain();
    }

    Report report;

private:
    void addEntry(const CompareEntry& entry)
    {
        // Noted before the early returns, so that changed folders and metadata entries, too, can
        // match a path of the journal.
        compared_.insert(entry.path);
        // A removed item exists only in the older backup, so its state is looked up there.
        const ItemState state =
            entry.change == Change::removed ? facts_.olderState(entry.path) : facts_.newerState(entry.path);
        if (state == ItemState::directory) {
            if (entry.change == Change::changed) {
                ++report.compareIgnoredDirChanges;
                return;
            }
            // Such a folder stands for its whole contents, so journal paths below it count as
            // matched. Folders that merely changed have returned above, as they say nothing about
            // other items in them.
            comparedFolders_.insert(entry.path);
        }

        const bool hasEvents = journal_.hasEvents(entry.path);
        // If the journal saw only the renaming of the folder /a/b, the entry /a/b/c has no events
        // of its own but is covered, and also counts as covered by an ancestor.
        const bool isCovered = hasEvents || journal_.isBelowStructuralFolder(entry.path);
        if (entry.isMetadataOnly()) {
            ++report.compareMetadataOnly;
            report.compareMetadataCovered += isCovered;
            // These paths don't go to `uncovered_` and so never get a reason.
            if (!isCovered)
                report.compareOnlyMetadata.push_back(entry.path);
            return;
        }
        ++report.compareContent;
        report.compareCovered += isCovered;
        report.compareCoveredByAncestor += isCovered && !hasEvents;
        if (!isCovered)
            uncovered_.push_back(entry.path);
    }

    void addJournalPath(const std::string& path, Kind kind)
    {
        // Only the directory bit and the structural ones are compared. A folder that was just
        // modified is left with the directory bit alone and is ignored; a created folder keeps two
        // bits and counts, and a file is never ignored here.
        if ((kind & (Kind::directory | structural)) == Kind::directory) {
            ++report.journalIgnoredDirEvents;
            return;
        }
        ++report.journalPaths;
        const bool isMatched = compared_.contains(path) ||
                               std::ranges::any_of(JournalPath::ancestors(path),
                                   [&](const std::string& folder) { return comparedFolders_.contains(folder); });
        report.journalMatched += isMatched;
        if (!isMatched)
            unmatched_.emplace_back(path, kind);
    }

    /// Sorts the paths that only one side has by the reason.
    void explain()
    {
        // Entries come in any order, but the report's lists are ascending. `unmatched_` needs no
        // sorting, as it was filled from an ordered map.
        std::ranges::sort(uncovered_);
        std::set<std::string> open(uncovered_.begin(), uncovered_.end());
        for (const auto& [path, kind] : unmatched_)
            open.insert(path);
        // Asked once for the paths of both sides, and before any call of `reasonOf`, which relies
        // on the answer.
        excluded_ = facts_.excluded(open);
        for (const auto& [path, kind] : unmatched_)
            report.journalOnly[reasonOf(path, kind)].push_back(path);
        for (const std::string& path : uncovered_)
            report.compareOnly[reasonOf(path)].push_back(path);
    }

    // The first reason that fits wins, so the order of the tests matters: a file created and
    // removed between the backups is transient, although its kinds would also pass the later
    // tests.
    JournalOnly reasonOf(const std::string& path, Kind kind) const
    {
        const auto isExcluded = [&](const std::string& one) { return excluded_.contains(one); };
        if (isExcluded(path) || std::ranges::any_of(JournalPath::ancestors(path), isExcluded))
            return JournalOnly::excluded;
        const bool wasThere = facts_.olderState(path) != ItemState::absent;
        const bool isThere = facts_.newerState(path) != ItemState::absent;
        if (!wasThere && !isThere)
            return JournalOnly::transient;
        if (!containsAny(kind, Kind::modified | structural))
            return JournalOnly::metadataOnly;
        // In both backups, with a change of contents in the journal, yet not matched by the
        // comparison. An item that only one backup has ends up as `other`.
        return wasThere && isThere ? JournalOnly::unchangedInBackup : JournalOnly::other;
    }

    CompareOnly reasonOf(const std::string& path) const
    {
        if (excluded_.contains(path))
            return CompareOnly::excluded;
        if (facts_.touchedInAdjacentInterval(path))
            return CompareOnly::boundary;
        const std::optional<std::string> parent = parentUnlessRoot(path);
        // If /a/b/c is uncovered but the journal has an event for /a/b/d, the folder /a/b is
        // touched, and the reason is `parentTouched`.
        return parent && journal_.isTouchedFolder(*parent) ? CompareOnly::parentTouched : CompareOnly::missed;
    }

    const JournalSide journal_;
    const Facts& facts_;
    std::unordered_set<std::string> compared_;
    std::unordered_set<std::string> comparedFolders_;
    std::vector<std::string> uncovered_;
    std::vector<std::pair<std::string, Kind>> unmatched_; // ascending
    std::set<std::string> excluded_;
};

} // namespace

std::optional<double> Report::journalMatchRate() const { return share(journalMatched, journalPaths); }

std::optional<double> Report::journalMatchRateExplained() const
{
    // With 100 paths, 80 matched, 12 excluded and 3 transient, the rate is 80 / 85, about 0.94.
    // Matched paths are in neither list, so the denominator can't fall below the numerator.
    const std::int64_t explained =
        countOf(journalOnly, JournalOnly::excluded) + countOf(journalOnly, JournalOnly::transient);
    return share(journalMatched, journalPaths - explained);
}

std::optional<double> Report::compareCoverage() const { return share(compareCovered, compareContent); }

std::optional<double> Report::compareCoverageWithParents() const
{
    // 150 covered and 30 with a touched parent out of 200 give 0.9. The list holds only uncovered
    // content entries, so nothing counts twice.
    return share(compareCovered + countOf(compareOnly, CompareOnly::parentTouched), compareContent);
}

std::optional<double> Report::overallCoverage() const
{
    // The counts are added before dividing: 90 of 100 and 10 of 20 give 100 / 120, about 0.83, not
    // the mean of both rates.
    return share(compareCovered + compareMetadataCovered, compareContent + compareMetadataOnly);
}

Report validate(const std::vector<ChangeEvent>& events, const std::vector<CompareEntry>& entries, const Facts& facts)
{
    return Check(events, entries, facts).report;
}

} // namespace corvane::Validation
