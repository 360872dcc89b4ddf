/*
 * Turns the changes of several backups into the At a Glance page. Records takes the inputs one by
 * one, merges each package's changes into one, and keeps for each path its newest change along
 * with the moves that explain a disappearance. Once all inputs are taken, changed and deleted pick
 * the documents to show, and build makes the sections and both sets of bars from them. Inputs from
 * before the window contribute moves and tallies but no documents. The inputs must come newest
 * first, and the records point into them.
 */
#include "Sources/Browse/Glance/GlanceBuilder.h"

#include "Sources/Base/FolderMoves.h"
#include "Sources/Browse/Glance/GlanceFolders.h"
#include "Sources/Browse/Glance/GlanceSections.h"
#include "Sources/Browse/Glance/GlanceTallies.h"
#include "Sources/Browse/Trash.h"

#include <algorithm>
#include <deque>
#include <unordered_map>
#include <utility>

namespace corvane::GlanceBuilder {
namespace {

using Kind = BrowseChange::Kind;
using platform::Time;

/// What the window's backups say about one path.
struct PathRecord {
    const BrowseChange* newest = nullptr;
    const BrowseBackup* backup = nullptr; // that holds it
    std::int64_t changeCount = 0;
    std::int64_t backupCount = 0;               // in which it was added or modified
    const GlanceBackupInput* counted = nullptr; // the last of these
    Kind kind = Kind::metadata;                 // of the newest one
    bool isDocument = false;
};

// The latest move in the window that took an item to a hidden place. Its weight is kept because
// such a move gets no record of its own.
struct HiddenMove {
    Time date;
    std::string_view path; // where the document went
    std::int64_t weight = 0;
};

// Dates may arrive in any order. The map keeps only a view of the path, so the string must outlive
// it.
void keepLatest(std::unordered_map<std::string_view, Time>& dates, std::string_view path, Time date)
{
    const auto [entry, isNew] = dates.try_emplace(path, date);
    if (!isNew)
        entry->second = std::max(entry->second, date);
}

/// Whether the map has that path with this date or a later one.
bool isSince(const std::unordered_map<std::string_view, Time>& dates, std::string_view path, Time date)
{
    const auto found = dates.find(path);
    // An equal date counts, since one backup can show both the deletion at the old path and the
    // move that explains it.
    return found != dates.end() && found->second >= date;
}

/// The changes of all inputs, by path. It points into the inputs.
class Records {
public:
    // The test is kept by reference and must live as long as the records.
    Records(const std::string& home, const HiddenTest& isHidden) : trash_(home), isHidden_(isHidden) {}

    void take(const GlanceBackupInput& input);

    std::vector<GlanceDocument> changed() const;
    std::vector<GlanceDocument> deleted(const PathLookup& lookup) const;

    const std::vector<GlanceTallyInput>& tallies() const { return tallies_; }
    const MovedDocuments& moved() const { return moved_; }
    /// Changes of the window's backups that are shown.
    std::int64_t shownCount() const { return shownCount_; }

private:
    void takePackages(const GlanceBackupInput& input);
    void record(const BrowseChange& change, std::int64_t weight);
    /// Whether the latest backup lists the path as added or changed. Where it went since then, the next one will tell.
    bool isInLatestBackup(std::string_view path) const;
    /// Whether the move ends there, so that its new place is not listed.
    bool isMoveOutOfList(const BrowseChange& change, std::int64_t weight);

    Trash trash_;
    const HiddenTest& isHidden_;
    const GlanceBackupInput* input_ = nullptr; // that is being taken
    // Appending to a deque leaves its elements in place. The records keep pointers to these
    // changes and views of their paths, which a growing vector would break.
    std::deque<BrowseChange> packages_;        // each stands for all that changed in one
    std::unordered_map<std::string_view, PathRecord> records_;
    std::unordered_map<std::string_view, HiddenMove> outOfSight_; // by the old path
    std::unordered_map<std::string_view, Time> putBack_;          // from the Trash, by the new path
    MovedDocuments moved_;                                        // by the old path
    FolderMoves trails_; // of folders and of documents, by the backup that first shows a move
    std::vector<GlanceTallyInput> tallies_;
    std::int64_t shownCount_ = 0;
};

void Records::take(const GlanceBackupInput& input)
{
    input_ = &input;
    // This comes before the packages are taken, because record notes changes in the last tally.
    // The first tally belongs to the first input taken, which isInLatestBackup regards as the
    // latest backup.
    tallies_.push_back({&input, {}, hasFolderChange(input.shown, isHidden_)});
    takePackages(input);
}

/// A package counts as one item with all the changes in it.
void Records::takePackages(const GlanceBackupInput& input)
{
    struct Package {
        std::int64_t changes = 0;
        bool isCounted = false; // its row knows the number
        const BrowseChange* own = nullptr;
    };
    std::unordered_map<std::string_view, Package> packages;
    for (const FolderRow& row : input.packages) {
        // Several rows for one package add up.
        packages[row.path].changes += row.counts.total();
        packages[row.path].isCounted = true;
    }
    // All packages must be known before any change is assigned, since a change of the package
    // itself may come before those inside it.
    for (const BrowseChange& change : input.shown) {
        if (change.isInsidePackage())
            packages.try_emplace(*change.package);
    }
    for (const BrowseChange& change : input.shown) {
        const auto around = change.package ? packages.find(*change.package) : packages.end();
        // Not part of a package that has a row or a change inside it, so it counts for itself.
        if (around == packages.end()) {
            record(change, 1);
            continue;
        }
        if (change.path == around->first)
            around->second.own = &change;
        // A row's number already covers the shown changes. With a row of 12 and three shown
        // changes the package weighs 12; without a row it weighs 3.
        if (!around->second.isCounted)
            ++around->second.changes;
    }
    for (const auto& [path, package] : packages) {
        BrowseChange& unit = packages_.emplace_back();
        if (package.own) {
            // The package's own change keeps its details, such as a move; otherwise there is only
            // the path and the backup to go by.
            unit = *package.own;
        } else {
            unit.path = path;
            unit.backupID = input.backup.id;
        }
        unit.isFolder = true;
        unit.package = unit.path;
        // Records of kind metadata are not listed, which would hide the changes inside the
        // package.
        if (unit.kind == Kind::metadata)
            unit.kind = Kind::modified;
        record(unit, package.changes);
    }
}

void Records::record(const BrowseChange& change, std::int64_t weight)
{
    const bool isInWindow = !input_->beforeWindow;
    const BrowseBackup& backup = input_->backup;
    if (isInWindow)
        shownCount_ += weight;
    // The check also notes where the item went, so it has to run for each move, even one from
    // before the window.
    if (change.isMove() && isMoveOutOfList(change, weight))
        return;
    if (change.isMove())
        trails_.add(*change.movedFrom, change.path, static_cast<std::uint64_t>(backup.id));
    const bool isDocument = change.contentKind() == ContentKind::document;
    if (isInWindow) {
        PathRecord& record = records_[change.path];
        // The newest change decides what the path is shown as. On equal dates the one taken first
        // stays.
        if (!record.newest || backup.date > record.backup->date) {
            record.newest = &change;
            record.backup = &backup;
            record.kind = change.kind;
            record.isDocument = isDocument;
        }
        record.changeCount += weight;
        const bool isContent = change.kind == Kind::added || change.kind == Kind::modified;
        // Inputs are taken one after another, so comparing with the last one counted is enough:
        // two content changes of a path in one backup raise `changeCount` twice but `backupCount`
        // once.
        if (isContent && std::exchange(record.counted, input_) != input_)
            ++record.backupCount;
    }
    // An inferred deletion is left out of the bars, though its record above remains.
    const bool isGuess = change.kind == Kind::deleted && change.certainty == BrowseChange::Certainty::inferred;
    if (isDocument && change.kind != Kind::metadata && !isGuess)
        tallies_.back().changes.note(change.path, change.kind);
}

bool Records::isMoveOutOfList(const BrowseChange& change, std::int64_t weight)
{
    const bool isInWindow = !input_->beforeWindow;
    const Time date = input_->backup.date;
    const std::string_view from = *change.movedFrom;
    if (isHidden_(change.path, change.isFolder)) {
        if (isInWindow) {
            HiddenMove& move = outOfSight_[from];
            // An empty path means that the entry was just created; otherwise only a later move
            // replaces it.
            if (move.path.empty() || move.date < date)
                move = {date, change.path, weight};
        }
        // The new place is hidden, so in the bars the document counts as deleted from its old one.
        if (change.contentKind() == ContentKind::document)
            tallies_.back().changes.note(from, Kind::deleted);
        return true;
    }
    // A document that comes back from the Trash is not a change to list. The date kept here lets
    // deleted leave out an earlier deletion of that path.
    if (trash_.contains(from)) {
        if (isInWindow)
            keepLatest(putBack_, change.path, date);
        return true;
    }
    // This move stays in the list: the caller goes on to record the new path, and the old one is
    // remembered as moved away.
    keepLatest(moved_, from, date);
    return false;
}

bool Records::isInLatestBackup(std::string_view path) const
{
    const auto record = records_.find(path);
    return record != records_.end() && record->second.kind != Kind::deleted &&
           record->second.backup == &tallies_.front().backup->backup;
}

GlanceDocument document(const PathRecord& record)
{
    return {record.newest, record.backup, record.backupCount, record.changeCount, std::nullopt, std::nullopt};
}

std::vector<GlanceDocument> Records::changed() const
{
    std::vector<GlanceDocument> documents;
    for (const auto& [path, record] : records_) {
        // Judged by the newest change alone: a document that was modified and later deleted
        // appears only among the deleted ones.
        if (record.isDocument && (record.kind == Kind::added || record.kind == Kind::modified))
            documents.push_back(document(record));
    }
    return documents;
}

std::vector<GlanceDocument> Records::deleted(const PathLookup& lookup) const
{
    std::vector<GlanceDocument> documents;
    for (const auto& [path, record] : records_) {
        if (!record.isDocument || record.kind != Kind::deleted)
            continue;
        const Time date = record.backup->date;
        // A move or return from before the deletion doesn't explain it, so the document stays.
        // These checks come first and spare a lookup.
        if (isSince(moved_, path, date) || isSince(putBack_, path, date))
            continue; // it is elsewhere, or back
        const FileLookup now = lookup(std::string(path));
        if (now.kind() == FileLookup::Kind::found)
            continue;
        const std::string place =
            trails_.lastPath(std::string(path), static_cast<std::uint64_t>(record.backup->id) - 1, true);
        // If the moves lead from /a/x.txt to /b/x.txt, the document is left out when the latest
        // backup lists it there or the Mac has it there.
        if (place != path && (isInLatestBackup(place) || lookup(place).kind() == FileLookup::Kind::found))
            continue; // it was restored to where its folder was moved, and may have moved on from there
        GlanceDocument& gone = documents.emplace_back(document(record));
        gone.existsOnMac = now.exists();
        // A hidden move no older than the deletion tells where the document went. Its weight is
        // added because record returned before counting it: a deletion of 1 and a move of 1 give
        // 2, as they do in `shownCount_`.
        if (const auto move = outOfSight_.find(path); move != outOfSight_.end() && move->second.date >= date) {
            gone.movedTo = move->second.path;
            gone.changeCount += move->second.weight;
        }
    }
    return documents;
}

// Covers only the entries that the section holds; changes of documents without an entry remain for
// `otherVisible`.
std::int64_t changesOf(const GlanceSection& section)
{
    std::int64_t count = 0;
    for (const GlanceItem& item : section.items)
        count += item.changeCount;
    return count;
}

} // namespace

Glance build(const GlanceQuery& query, const std::optional<GlanceWindow>& window,
    const std::vector<GlanceBackupInput>& inputs, const std::optional<BrowseBackup>& newest, const std::string& home,
    const HiddenTest& isHidden, const PathLookup& lookup, const FolderTest& isProjectFolder)
{
    const GlanceWindow span = window.value_or(query.defaultWindow());
    Glance glance;
    glance.since = span.since;
    glance.days = span.days;
    glance.isExtended = span.isExtended;
    glance.newestBackup = newest;

    Records records(home, isHidden);
    for (const GlanceBackupInput& input : inputs) {
        // Inputs from before the window are taken as well, for their moves and bars, but are not
        // listed and don't add to the hidden count.
        records.take(input);
        if (input.beforeWindow)
            continue;
        // Keeps the order of the inputs, and the page expects its backups newest first.
        glance.backups.push_back(input.backup);
        glance.hidden += input.hidden;
    }

    GlanceFolders folders(home, isProjectFolder);
    // Both sections share `folders`, and the two arguments may be evaluated in either order, so
    // neither section may rely on the other being made first.
    glance.setSections(glanceSection(records.deleted(lookup), GlanceGrouping::deleted(), query.deletedLimit, folders),
        glanceSection(records.changed(), GlanceGrouping::changed(), query.changedLimit, folders));
    // Of 20 shown changes, entries with 5 deleted and 9 changed ones leave 6. The total never goes
    // below 0, even if the entries account for more than was shown.
    glance.otherVisible =
        std::max<std::int64_t>(records.shownCount() - changesOf(glance.deleted()) - changesOf(glance.changed()), 0);

    const Time today = query.calendar.startOfDay(query.now);
    // The same records give both sets of bars; passing today's start instead of no date makes the
    // second one go by days.
    glance.tallies = glanceTallies(records.tallies(), records.moved(), folders, std::nullopt, query.calendar);
    glance.dayTallies = glanceTallies(records.tallies(), records.moved(), folders, today, query.calendar);
    return glance;
}

} // namespace corvane::GlanceBuilder
