/*
 * Compares what the index, the journal and the scan store hold with the merged list of backups,
 * and reports where they disagree. `check` builds a `Check`, which takes one snapshot of the index
 * at the start, so that the rules on sets, reads and tags judge the same state. Each rule raises
 * its own counters in the shared report and adds lines of text for the log. States that the next
 * accepted run may settle are counted apart from real findings.
 */
#include "Sources/Pipeline/IndexInvariants.h"

#include "Platform/Foundation/Text.h"
#include "Platform/Threads/MainLoop.h"
#include "Sources/Base/EpochKey.h"
#include "Sources/Index/Store/ChangeIndexStore.h"
#include "Sources/Indexer/ChangeIndexer.h"
#include "Sources/Pipeline/JournalAccounting.h"
#include "Sources/Retention/JournalRetention.h"
#include "Sources/Scan/BackupScanStore.h"
#include "Sources/Scanner/BackupScannerConfiguration.h"

#include <algorithm>

namespace corvane::IndexInvariants {

using platform::concat;
using platform::Time;

namespace {

using Sets = std::vector<ChangeSetRecord>;
using Destination = MergedBackupList::Destination;

constexpr double acceptancePatience = 7 * 86'400; // with a list that the indexer refuses
// Seconds: an accepted run must come at least a day after a destination went missing before its
// leftover row counts as a problem.
constexpr double missingGrace = 86'400;

std::string listText(const Keys& keys)
{
    std::vector<std::string> texts;
    for (const std::int64_t key : keys)
        texts.push_back(concat(key));
    return concat("[", platform::join(texts, ", "), "]");
}

std::string listText(const std::vector<std::string>& names)
{
    std::vector<std::string> texts;
    for (const std::string& name : names)
        texts.push_back(concat('"', name, '"'));
    return concat("[", platform::join(texts, ", "), "]");
}

// `set_difference` needs both inputs sorted, which the ordered `Keys` provide. {1, 2, 5} without
// {2, 3} gives {1, 5}.
Keys without(const Keys& keys, const Keys& others)
{
    Keys left;
    std::ranges::set_difference(keys, others, std::inserter(left, left.end()));
    return left;
}

/// Rules have the names under which their findings are logged.
class Check {
public:
    explicit Check(const Inputs& inputs)
        : inputs_(inputs),
          list_(inputs.list),
          snapshot_(inputs.store.invariantsSnapshot()),
          listedInOrder_(MergedBackupList::keys(list_.points)),
          listed_(listedInOrder_.begin(), listedInOrder_.end())
    {
        report_.checkedAt = inputs.now;
    }

    // To be called once, since the report is moved out at the end. The journal's accounting comes
    // last and is handed the same snapshot and report.
    Report run()
    {
        for (const auto& [scope, sets] : snapshot_.sets) {
            checkEnds(scope, sets);
            checkOverlaps(scope, sets);
            checkSpanning(scope, sets);
        }
        checkReads();
        checkTags();
        checkBackupRows();
        checkScans();
        JournalAccounting(inputs_, snapshot_, report_).run();
        return std::move(report_);
    }

private:
    template <class... Pieces>
    void add(const Pieces&... pieces)
    {
        report_.details.push_back(concat(pieces...));
    }

    // An end shared by two sets appears once: 10→20 and 20→30 give 10, 20 and 30. R1 therefore
    // counts backups within a scope, not sets.
    static Keys ends(const Sets& sets)
    {
        Keys keys;
        for (const ChangeSetRecord& set : sets) {
            keys.insert(set.olderKey);
            keys.insert(set.newerKey);
        }
        return keys;
    }

    // MARK: R1: every end of a set is a listed backup

    void checkEnds(const std::string& scope, const Sets& sets)
    {
        const Keys unlisted = without(ends(sets), listed_);
        if (unlisted.empty())
            return;
        const auto count = static_cast<std::int64_t>(unlisted.size());
        // Unlisted ends are an error only if the indexer had its chance to drop them. With fewer
        // than two backups there is no pair to index, and a list that the indexer refuses leaves
        // the old sets in place, which is tolerated until `isOverdue`. `sets` can't be empty here,
        // because an unlisted end came from one of them.
        if (list_.points.size() < 2) {
            report_.awaitingAcceptance += count;
            add("R1 ", scope, ": ", count,
                " unlisted end(s) kept: fewer than two listed backups, nothing is paired yet");
        } else if (isListHeldBack(sets) && !isOverdue(sets.back().newerKey)) {
            report_.awaitingAcceptance += count;
            add("R1 ", scope, ": ", count, " unlisted end(s) awaiting acceptance");
        } else {
            report_.unlistedEnds += count;
            add("R1 ", scope, ": unlisted set ends ", listText(unlisted));
        }
    }

    /// Whether the indexer would refuse the list for these sets.
    bool isListHeldBack(const Sets& sets) const
    {
        // Without tags from the index there is nothing to compare by destination, so the list is
        // judged as a whole.
        if (!snapshot_.listed)
            return ChangeIndexer::refusal(sets, listedInOrder_).has_value();
        ChangeIndexer::DestinationOfKey listed;
        for (const MergedBackupList::Point& point : list_.points)
            listed.emplace(point.key(), point.destinationID);
        ChangeIndexer::DestinationOfKey indexed;
        for (const ListedBackup& backup : *snapshot_.listed)
            indexed.emplace(backup.key, backup.destination);
        // Held destinations are left out: their own list is not the one in use, so it can't be a
        // reason for a refusal.
        std::set<std::string> judged;
        for (const Destination& destination : list_.destinations) {
            if (!destination.held)
                judged.insert(destination.id);
        }
        return !ChangeIndexer::destinationRefusals(sets, listedInOrder_, listed, indexed, judged).empty();
    }

    /// Whether the list has gone on long ago.
    bool isOverdue(std::int64_t newestEnd) const
    {
        // The patience runs from the first listed backup after the newest end, not from that end.
        // If the end is of day 0 and the next backup of day 1, the sets are overdue from day 8.
        // With no later backup they never are. This relies on the points being in ascending order.
        const auto later = std::ranges::find_if(
            list_.points, [newestEnd](const MergedBackupList::Point& point) { return point.key() > newestEnd; });
        return later != list_.points.end() && inputs_.now - later->date >= acceptancePatience;
    }

    // MARK: R2: a scope's sets don't overlap

    void checkOverlaps(const std::string& scope, const Sets& sets)
    {
        for (std::size_t index = 1; index < sets.size(); ++index) {
            const ChangeSetRecord& before = sets[index - 1];
            const ChangeSetRecord& set = sets[index];
            // Sets may touch: 20→30 after 10→20 is fine, while 15→30 is an overlap. Each set is
            // compared only with the one before it, so the sets must come in order.
            if (set.olderKey >= before.newerKey)
                continue;
            ++report_.overlaps;
            add("R2 ", scope, ": ", set.olderKey, "→", set.newerKey, " overlaps ", before.olderKey, "→",
                before.newerKey);
        }
    }

    // MARK: R3: a set over several listed backups is complete and alone

    void checkSpanning(const std::string& scope, const Sets& sets)
    {
        for (const ChangeSetRecord& set : sets) {
            const auto older = std::ranges::find(listedInOrder_, set.olderKey);
            const auto newer = std::ranges::find(listedInOrder_, set.newerKey);
            // Positions in the list tell what lies between the ends. In 10, 20, 30 the set 10→30
            // has a distance of 2 and spans one backup; 10→20 has 1 and is an ordinary pair. Sets
            // with an unlisted end are left to R1.
            if (older == listedInOrder_.end() || newer == listedInOrder_.end() || newer - older < 2)
                continue;
            // Looks for a set that ends strictly inside this one: 10→20 does so in 10→30. The set
            // itself never matches, as its newer end is not below itself. One that starts inside
            // but ends later, such as 20→40, is not counted here.
            const bool isAlone = std::ranges::none_of(sets, [&set](const ChangeSetRecord& other) {
                return set.olderKey < other.newerKey && other.newerKey < set.newerKey;
            });
            if (isAlone && set.status == ChangeSetRecord::Status::complete) {
                ++report_.spanning;
                // A complete set that is alone is allowed, but still counted, so that the report
                // shows how many there are.
                continue;
            }
            ++report_.badSpanning;
            add("R3 ", scope, ": ", set.olderKey, "→", set.newerKey, " spans ", newer - older - 1,
                " listed backup(s) but is ", isAlone ? caseName(set.status) : "not alone (a set ends inside it)");
        }
    }

    // MARK: R4: items were read in listed backups

    void checkReads()
    {
        const Keys unlisted = without(snapshot_.readKeys, listed_);
        report_.unlistedReads = static_cast<std::int64_t>(unlisted.size());
        if (!unlisted.empty())
            add("R4: backup reads of unlisted backups ", listText(unlisted));
    }

    // MARK: R6: the destinations' tags agree with sets, list and destinations

    void checkTags()
    {
        // Without a list of tags in the snapshot, every set end would look untagged.
        if (!snapshot_.listed)
            return;
        Keys allEnds;
        for (const auto& [scope, sets] : snapshot_.sets)
            allEnds.merge(ends(sets));
        Keys tagged;
        std::set<std::string> unknown; // destinations without a row
        std::set<std::string> withTags;
        for (const ListedBackup& backup : *snapshot_.listed) {
            tagged.insert(backup.key);
            withTags.insert(backup.destination);
            if (!row(backup.destination))
                unknown.insert(backup.destination);
            // Such a tag is only counted. It gets no line and is not part of `tagProblems`.
            if (!backup.accepted && !allEnds.contains(backup.key) && !listed_.contains(backup.key))
                ++report_.unacceptedTags;
        }
        const Keys untagged = without(allEnds, tagged);
        // This may already add lines and raise `awaitingRun`, so those lines come before the ones
        // added below.
        const std::vector<std::string> heldProblems = findHeldProblems();
        const std::vector<std::string> leftRows = findLeftRows(withTags);
        report_.tagProblems =
            static_cast<std::int64_t>(untagged.size() + unknown.size() + leftRows.size() + heldProblems.size());

        if (!untagged.empty())
            add("R6: set ends without a tag ", listText(untagged));
        if (!unknown.empty())
            add("R6: tags of destinations without a row ",
                listText(std::vector<std::string>(unknown.begin(), unknown.end())));
        if (!leftRows.empty())
            add("R6: rows of removed destinations an accepted run left ", listText(leftRows));
        for (const std::string& problem : heldProblems)
            add("R6: ", problem);
    }

    // Null both without tags in the snapshot and without a row for the destination. The pointer
    // leads into `snapshot_` and is valid as long as this object.
    const DestinationTags::Row* row(const std::string& destination) const
    {
        if (!snapshot_.tags)
            return nullptr;
        const auto found = snapshot_.tags->destinations.find(destination);
        return found == snapshot_.tags->destinations.end() ? nullptr : &found->second;
    }

    /// A destination that does not move is held exactly when its own list is not to be trusted.
    std::vector<std::string> findHeldProblems()
    {
        std::vector<std::string> problems;
        for (const Destination& destination : list_.destinations) {
            if (destination.state != MergedBackupList::State::notMoving)
                continue;
            const DestinationTags::Row* tags = row(destination.id);
            // A row with `heldSince` is wrong only if the list doesn't hold the destination.
            // Without it, or without a row, the destination's own list must still contain its held
            // keys. If it doesn't, the last accepted run decides: a run that saw these very dates
            // should have held the destination, while dates that are new since then wait for the
            // next run.
            if (tags && tags->heldSince) {
                if (!destination.held)
                    problems.push_back(destination.id + " held but its own list stands in");
            } else if (listsAccepted(destination)) {
                continue;
            } else if (wasAcceptedAsItIs(destination)) {
                problems.push_back(destination.id + " not held, its accepted backups gone from its list");
            } else {
                ++report_.awaitingRun;
                add("R6: ", destination.id, "'s list changed since the last accepted run; the next run judges it");
            }
        }
        return problems;
    }

    // Whether the destination's own list still has each of its held keys. Extra dates don't
    // matter: held keys 10 and 20 are found in 10, 20, 30, but not in 20, 30. Without held keys
    // the answer is true.
    static bool listsAccepted(const Destination& destination)
    {
        Keys current;
        for (const Time date : destination.currentDates)
            current.insert(epochKey(date));
        return std::ranges::all_of(
            destination.heldKeys, [&current](std::int64_t key) { return current.contains(key); });
    }

    // False if no list was accepted yet, so a changed destination then counts as awaiting a run,
    // not as a problem.
    bool wasAcceptedAsItIs(const Destination& destination) const
    {
        const SharedOptional<MergedBackupList>& accepted = inputs_.indexRunner.lastAcceptedList;
        return accepted && std::ranges::any_of(accepted->destinations, [&destination](const Destination& before) {
            return before.id == destination.id && before.currentDates == destination.currentDates;
        });
    }

    std::vector<std::string> findLeftRows(const std::set<std::string>& withTags) const
    {
        std::vector<std::string> left;
        for (const Destination& destination : list_.destinations) {
            const DestinationTags::Row* tags = row(destination.id);
            // The row may stay while backups are still tagged with the destination, or until a run
            // was accepted a day or more after it went missing. Missing since noon on Monday, it
            // is reported only if the last accepted run was at noon on Tuesday or later.
            if (destination.state == MergedBackupList::State::removed && tags && tags->missingSince &&
                inputs_.indexRunner.lastAcceptedRun >= *tags->missingSince + missingGrace &&
                !withTags.contains(destination.id))
                left.push_back(destination.id);
        }
        return left;
    }

    // MARK: R5: the clean-up of backups left none that nothing needs

    void checkBackupRows()
    {
        const RetentionRunnerState& retention = inputs_.retention;
        // The rule repeats the clean-up's decision with the list and the time that the clean-up
        // had. With today's values, rows that became unneeded since then would be reported
        // although no clean-up has seen them.
        if (!retention.lastBackupsCleanup || !retention.lastBackupsCleanupListed)
            return;
        const auto stale = JournalRetention::staleBackupRows(
            inputs_.journal, inputs_.store, *retention.lastBackupsCleanupListed, *retention.lastBackupsCleanup);
        if (!stale || stale->empty())
            return;
        report_.staleBackupRows = static_cast<std::int64_t>(stale->size());
        add("R5: backup rows the cleanup would delete ", listText(Keys(stale->begin(), stale->end())));
    }

    // MARK: R7: the scanner's old checks are gone, and its destination is known

    void checkScans()
    {
        if (!inputs_.scanStore)
            return;
        double cleanedAt = 0;
        const std::optional<std::string> cleaned = inputs_.scanStore->metaValue("checksCleanedAt");
        // Age is measured from the last clean-up, not from now, so checks that grew old after it
        // are no finding. Without a readable time or the clean-up's own input, the count is
        // skipped.
        if (cleaned && inputs_.checksCleanup && platform::parseNumber(*cleaned, cleanedAt)) {
            report_.scanProblems = inputs_.scanStore->countOldChecks(Time{cleanedAt} - BackupScanStore::checkRetention,
                *inputs_.checksCleanup, BackupScannerConfiguration().pairCheckRelaxAfter);
            if (report_.scanProblems > 0)
                add("R7: ", report_.scanProblems, " check(s) older than 90 days kept");
        }
        if (!inputs_.store.tagTablesExist())
            return;
        const std::optional<std::string> destination = inputs_.scanStore->metaValue("destination");
        if (destination &&
            std::ranges::find(list_.destinations, *destination, &Destination::id) == list_.destinations.end()) {
            // Added to the count of old checks, which was assigned above; that assignment must
            // stay first or it would overwrite this.
            ++report_.scanProblems;
            add("R7: the scans' destination is neither in the preferences nor known to the index");
        }
    }

    // Both references lead into the caller's inputs, which must outlive this object.
    const Inputs& inputs_;
    const MergedBackupList& list_;
    const IndexSnapshot snapshot_;
    // Must be declared before `listed_`, which is built from it: members are initialized in the
    // order of declaration. The vector gives positions for R3, the set quick lookups and
    // differences.
    const std::vector<std::int64_t> listedInOrder_;
    const Keys listed_;
    Report report_;
};

} // namespace

// Throws on the main thread before the store is touched, since the constructor of `Check` already
// reads the snapshot.
Report check(const Inputs& inputs)
{
    if (platform::MainLoop::shared().isCurrent())
        throw OnMainThread();
    return Check(inputs).run();
}

} // namespace corvane::IndexInvariants
