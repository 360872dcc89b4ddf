/*
 * Merges the changes of successive backups into bars and counts the rows of each. The backups are
 * walked from oldest to newest; an open bar takes in each one until a backup ends it, and closing
 * it groups the paths by the same folder rules as the lists. The bars refer to paths by views into
 * the inputs, which must stay alive throughout.
 */
#include "Sources/Browse/Glance/GlanceTallies.h"

#include "Sources/Browse/Glance/GlanceSections.h"

#include <algorithm>
#include <cstddef>
#include <map>
#include <string>

namespace corvane {
namespace {

using Kind = BrowseChange::Kind;
using platform::Time;

/// The backups of one bar.
class Bar {
public:
    // Must be called from the oldest backup to the newest, because a run added later replaces the
    // last change of a path but leaves its first.
    void take(const GlanceTallyInput& input, const MovedDocuments& moved)
    {
        const BrowseBackup& backup = input.backup->backup;
        if (input.backup->previousKept)
            tally_.since = input.backup->previousKept;
        for (const auto& [path, run] : input.changes.runs()) {
            // A deletion is dropped if the newest move of that path is in the same backup or a
            // later one. With a move on day 10, deletions on days 8 and 10 are dropped and one on
            // day 12 counts. Forgetting the path also discards what the bar noted for it earlier.
            const auto move = run.last == Kind::deleted ? moved.find(path) : moved.end();
            if (move != moved.end() && move->second >= backup.date)
                changes_.forget(path); // it lives on elsewhere
            else
                changes_.add(path, run);
        }
        tally_.hasFolderChange |= input.hasFolderChange;
        isKnown_ |= backup.trust != BackupTrust::unknown;
        isPartial_ |= !isReliable(backup.trust) || input.backup->incomplete;
    }
    void fold() { ++tally_.folded; }
    void continueDay() { ++tally_.backups; }

    GlanceBackupTally close(const BrowseBackup& newest, GlanceFolders& folders)
    {
        std::vector<std::string_view> changed;
        std::vector<std::string_view> deleted;
        // Only the two ends of a run matter: modified then deleted counts as deleted, deleted then
        // added as changed.
        for (const auto& [path, run] : changes_.runs()) {
            if (run.last != Kind::deleted)
                changed.push_back(path);
            else if (run.first != Kind::added) // what came and went counts nowhere
                deleted.push_back(path);
        }
        tally_.backup = newest;
        tally_.isKnown = isKnown_;
        tally_.isPartial = isKnown_ && isPartial_;
        tally_.changed = countRows(changed, GlanceGrouping::changed().minimum, false, folders);
        tally_.deleted = countRows(deleted, GlanceGrouping::deleted().minimum, true, folders);
        // A folder can appear once as changed and once as deleted. If both have the same count,
        // the stable sort keeps the changed one first, as it was appended first.
        std::stable_sort(tally_.folders.begin(), tally_.folders.end(), [](const auto& a, const auto& b) {
            return a.documents != b.documents ? a.documents > b.documents : a.path < b.path;
        });
        return std::move(tally_);
    }

private:
    /// As the lists would show them; the folders among them are kept.
    std::int64_t countRows(
        const std::vector<std::string_view>& paths, std::size_t minimum, bool areDeleted, GlanceFolders& folders)
    {
        std::map<std::string_view, std::int64_t> documents;
        std::int64_t rows = 0;
        for (const std::string_view folder : folders.group(paths, minimum)) {
            // Each single document makes a row, a folder only at its first document: five
            // documents, three of them in one folder, make 3 rows.
            if (folder.empty() || ++documents[folder] == 1)
                ++rows;
        }
        for (const auto& [folder, count] : documents)
            tally_.folders.push_back({std::string(folder), count, areDeleted});
        return rows;
    }

    DocumentChanges changes_;
    bool isKnown_ = false;
    bool isPartial_ = false;
    GlanceBackupTally tally_;
};

} // namespace

std::vector<GlanceBackupTally> glanceTallies(const std::vector<GlanceTallyInput>& inputs, const MovedDocuments& moved,
    GlanceFolders& folders, std::optional<Time> startDay, const platform::Calendar& calendar)
{
    std::vector<const GlanceTallyInput*> sorted;
    for (const GlanceTallyInput& input : inputs)
        sorted.push_back(&input);
    std::stable_sort(sorted.begin(), sorted.end(),
        [](const auto* a, const auto* b) { return a->backup->backup.date < b->backup->backup.date; });

    std::size_t keptEnd = 0;             // after the newest backup that Time Machine keeps
    std::map<Time, std::size_t> dayEnds; // the same of each day before the start day
    for (std::size_t index = 0; index < sorted.size(); ++index) {
        const BrowseBackup& backup = sorted[index]->backup->backup;
        if (backup.isThinned)
            continue;
        keptEnd = index + 1;
        if (startDay && backup.date < *startDay)
            dayEnds[calendar.startOfDay(backup.date)] = index + 1;
    }

    std::vector<GlanceBackupTally> tallies;
    Bar bar;
    for (std::size_t index = 0; index < sorted.size(); ++index) {
        const BrowseBackup& backup = sorted[index]->backup->backup;
        bar.take(*sorted[index], moved);
        // Removed backups newer than the last kept one have nothing to fold into, so each of them
        // closes a bar.
        if (backup.isThinned && index + 1 < keptEnd) {
            bar.fold();
            continue;
        }
        // Before the start day, only the last kept backup of a day closes the bar. Kept at 9:00,
        // removed at 11:00 and kept at 15:00 give one bar with `backups` 2 and `folded` 1.
        if (startDay && backup.date < *startDay) {
            const auto dayEnd = dayEnds.find(calendar.startOfDay(backup.date));
            if (dayEnd != dayEnds.end() && index + 1 < dayEnd->second) {
                bar.continueDay();
                continue;
            }
        }
        // Neither end index exceeds the number of inputs, so the last backup always gets here and
        // no bar is left open.
        tallies.push_back(bar.close(backup, folders));
        bar = Bar();
    }
    return tallies;
}

} // namespace corvane
