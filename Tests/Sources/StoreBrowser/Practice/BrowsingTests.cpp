/*
 * Runs a simulated user through 14 daily backups and holds the browser's answers against trees
 * read straight from the disk. The constructor alternates work, backup and indexing, keeps each
 * backup's tree, and ends with work that no backup holds. The check methods then derive the
 * expected listing, search results, histories, glance and last copies from those trees alone,
 * without the index. They only read, so they can share one machine.
 */
#include "Examples/PracticeMachine/Indexed/IndexedMachine.h"
#include "Platform/Foundation/Paths.h"
#include "Platform/Foundation/Text.h"
#include "Sources/Backups/Disks/LiveFileSystem.h"
#include "Sources/Backups/TimeMachine/TMPreferences.h"
#include "Sources/Base/StoreLocation.h"
#include "Sources/Browse/ChangeArrangement.h"
#include "Sources/StoreBrowser/StoreBrowser.h"

#include <gmock/gmock.h>

#include <filesystem>
#include <random>

// Somebody works between real backups. Every answer of the browser is compared with a plain look at the trees.

namespace corvane {
namespace {

using platform::concat;
using platform::Time;
using Tree = std::map<std::string, std::string>;    // the files' contents, by their paths from the home folder on
using Changes = std::map<std::string, std::string>; // "added", "deleted" or "modified", by path

// Takes only regular .txt files, so folders and other files never enter a comparison. The root
// must come without a trailing slash, since one character beyond its length is cut off.
Tree readTree(const std::string& root)
{
    Tree tree;
    for (const auto& item : std::filesystem::recursive_directory_iterator(root)) {
        if (item.is_regular_file() && item.path().extension() == ".txt")
            tree.emplace(item.path().string().substr(root.size() + 1), platform::files::read(item.path()));
    }
    return tree;
}

// The first pass finds what was deleted or modified, the second what was added; equal files are
// left out. A renamed file therefore appears twice, as "deleted" under its old path and "added"
// under the new one.
Changes difference(const Tree& older, const Tree& newer)
{
    Changes changes;
    for (const auto& [file, contents] : older) {
        if (const auto kept = newer.find(file); kept == newer.end() || kept->second != contents)
            changes[file] = kept == newer.end() ? "deleted" : "modified";
    }
    for (const auto& entry : newer) {
        if (!older.contains(entry.first))
            changes[entry.first] = "added";
    }
    return changes;
}

// Looks at the first character of the whole path only. That suffices because .scratch, the one
// hidden folder here, lies directly in the home folder.
bool isHiddenName(const std::string& file) { return file.starts_with('.'); }

Changes oneSide(Changes changes, bool isHidden)
{
    std::erase_if(changes, [&](const auto& change) { return isHiddenName(change.first) != isHidden; });
    return changes;
}

// Keeps the machine, its backups and the tree of each. Positions in `backups` and `trees` match,
// and the checks rely on that to name the backup on either side of a difference.
class BrowsingOnMachine : public testing::Test {
protected:
    static constexpr int backupCount = 14; // a day apart
    static constexpr std::array folders = {"Documents", "Documents/Letters", "Desktop", ".scratch"};

    BrowsingOnMachine()
    {
        machine.addDisk("Backups");
        for (const char* folder : folders)
            create(folder);
        // Around noon, so that thinning finds one backup a day.
        const Time lastNoon = platform::Calendar::current().startOfDay(now) - 12 * platform::durations::hour;
        for (int count = 0; count < backupCount; ++count) {
            work();
            // Must come before the backup, so that the events of this round are recorded by the
            // time its changes are indexed.
            machine.checkpoint(); // the events are recorded live, with their times
            const PracticeBackup backup =
                machine.backUp({.at = lastNoon - (backupCount - 1 - count) * platform::durations::day});
            backups.push_back(backup);
            trees.push_back(readTree(backup.home));
            machine.index();
        }
        // This last round stays without a backup and supplies the changes that are not backed up
        // yet.
        work();
        machine.checkpoint();

        browser.backupList = StoreBrowser::urlBox(TMPreferences::filePath());
        browser.pendingFactsInline = true;
        // Answers from the files of the newest backup, the one that pending changes are measured
        // against. As questions are answered inline, no check has to wait for a background answer.
        browser.setBoundaryStates([this](const BrowseBackup&, const std::vector<std::string>& paths) {
            BackupStates states;
            for (const std::string& path : paths)
                states[path] = LiveFileSystem().stat(backups.back().path(name(path)));
            return states;
        });
    }

    // MARK: The user

    std::string create(const std::string& folder)
    {
        // The step makes each name and each content unique, so equal contents always mean the same
        // version. Every third file is a "Résumé", which the search looks for.
        ++step;
        const std::string file = concat(folder, "/", step % 3 ? "note " : "Résumé ", step, ".txt");
        machine.write(file, concat("written in step ", step));
        live.push_back(file);
        return file;
    }
    /// Two in three picks are among the newest files, so that many files have a short life.
    std::string takeAny()
    {
        // Needs at least one live file, as the remainder by an empty reach is undefined. Newest
        // files stand at the end of `live`, and picks are counted back from there.
        const std::size_t reach = random() % 3 ? std::min<std::size_t>(4, live.size()) : live.size();
        const auto picked = live.end() - 1 - static_cast<std::ptrdiff_t>(random() % reach);
        // Copied before erase() invalidates the iterator.
        std::string file = *picked;
        live.erase(picked);
        return file;
    }
    /// Each file is touched at most once between two backups.
    void work()
    {
        // All four are taken out of `live` before any is put back, which keeps them distinct. The
        // constructor's four files are just enough for the first round; each round then takes four
        // and adds seven, so the list grows by three.
        const std::string deleted = takeAny(), edited = takeAny(), saved = takeAny(), moved = takeAny();
        machine.remove(deleted);
        machine.write(edited, concat("edited in step ", ++step));
        // Saves as many applications do, by writing a new file and moving it over the old one. The
        // tree shows a plain modification, while the events tell of a rename.
        machine.write(saved + ".new", concat("saved safely in step ", ++step));
        machine.move(saved + ".new", saved);
        const std::string target = concat(platform::paths::parent(moved), "/renamed ", ++step, ".txt");
        machine.move(moved, target);
        movedAway.insert(moved);
        // Put at the front, these count as old, so the picks among the newest four favour the
        // files created below.
        live.insert(live.begin(), {edited, saved, target});
        for (const char* folder : folders)
            create(folder);
    }

    // MARK: The plain look

    std::string name(const std::string& path) const { return path.substr(machine.home().size() + 1); }
    Changes changesOf(const std::vector<BrowseChange>& listed) const
    {
        Changes changes;
        for (const BrowseChange& change : listed)
            changes[name(change.path)] = caseName(change.kind);
        return changes;
    }
    /// The files that differ between any two backups.
    std::set<std::string> changedFiles() const
    {
        std::set<std::string> files;
        // Starts at 1, as each backup is compared with the one before. Files that differ only
        // since the last backup are not included.
        for (std::size_t backup = 1; backup < trees.size(); ++backup) {
            for (const auto& change : difference(trees[backup - 1], trees[backup]))
                files.insert(change.first);
        }
        return files;
    }
    /// For each backup: which version of the file it holds, or -1.
    std::vector<int> versionsOf(const std::string& file) const
    {
        std::vector<int> versions;
        std::map<std::string, int> numbers;
        // emplace() keeps the number of contents already seen and otherwise assigns the next.
        // Contents A, A, none, B give 0, 0, -1, 1, so the highest number plus one is the count of
        // versions.
        for (const Tree& tree : trees)
            versions.push_back(tree.contains(file) ? numbers.emplace(tree.at(file), numbers.size()).first->second : -1);
        return versions;
    }

    void checkListing();
    void checkSearch();
    void checkHistories();
    void checkGlance();
    void checkLastCopies();

    IndexedMachine machine;
    const Time now = Time::now();
    // The fixed seed makes every run pick the same files.
    std::mt19937 random{1};
    int step = 0;
    std::vector<std::string> live;
    // Old paths of renamed files. The trees show them as deleted, so the checks for deletions must
    // leave them out.
    std::set<std::string> movedAway;
    std::vector<PracticeBackup> backups;
    std::vector<Tree> trees; // of `backups`
    // Declared after the machine, since it is built from the machine's home folder, and destroyed
    // before it.
    StoreBrowser browser{StoreLocation::defaultStore(), std::make_shared<LiveFileSystem>(), machine.home()};
};

void BrowsingOnMachine::checkListing()
{
    EXPECT_THAT(browser.locations(), testing::ElementsAre(BrowseLocation{machine.home(), "Home"}));
    // The first backup has no older one to be compared with, so it has no changes to list.
    EXPECT_EQ(browser.backups(std::nullopt).size(), backups.size() - 1);
    EXPECT_EQ(StoreBrowser::listedBackups(browser, "").value().points.size(), backups.size());
    EXPECT_EQ(StoreBrowser::defaultDestinationsWithBackups(), 1);

    // Not backed up yet, then every backup but the first.
    const ChangeListing listing = browser.changes({});
    ASSERT_EQ(listing.groups.size(), backups.size());
    for (std::size_t place = 0; place < listing.groups.size(); ++place) {
        SCOPED_TRACE(concat("group ", place));
        const ChangeGroup& group = listing.groups[place];
        // Place 0 compares the last tree, number 13, with the home folder as it is now. Place 1
        // compares trees 12 and 13, and place 13 compares trees 0 and 1.
        const std::size_t newer = backups.size() - place;
        const Changes expected = difference(trees[newer - 1], place == 0 ? readTree(machine.home()) : trees[newer]);
        EXPECT_EQ(changesOf(group.changes()), oneSide(expected, false));
        EXPECT_EQ(group.hidden.counts.total(), std::ssize(oneSide(expected, true)));
        EXPECT_FALSE(group.mayBeIncomplete);
        // The backups are dated days back, but the work was done just now. A time before `now`
        // would thus come from a backup's date instead of an event; the second allows for
        // rounding.
        for (const BrowseChange& change : group.changes())
            EXPECT_TRUE(change.changedAt && *change.changedAt >= now - 1) << change.path;

        const auto rows = [](const ChangeLevel& level) { return ChangeArrangement::flatten(level.rows); };
        // All hidden files lie in .scratch, so this one level must hold the entire hidden side of
        // the group.
        EXPECT_EQ(changesOf(rows(browser.hiddenLevel(group.header, {}, machine.path(".scratch"), 100))),
            oneSide(expected, true));
        Changes onDesktop = expected;
        std::erase_if(onDesktop, [](const auto& change) { return !change.first.starts_with("Desktop/"); });
        EXPECT_EQ(changesOf(rows(browser.level(group.header, {}, machine.path("Desktop"), 100))), onDesktop);
    }
    EXPECT_EQ(browser.olderChanges(backups[5].date, {}).value().backup.id, backups[4].key());
}

void BrowsingOnMachine::checkSearch()
{
    // Equality of both maps also demands that nothing else is found, neither files that stayed the
    // same in all backups nor those created since the last one.
    std::map<std::string, std::int64_t> expected, found; // the number of versions
    for (const std::string& file : changedFiles()) {
        if (file.find("Résumé") != file.npos)
            expected[file] = std::ranges::max(versionsOf(file)) + 1;
    }
    // The query differs from the names in case and in its decomposed accents, and must match all
    // the same.
    for (const SearchResult& result : browser.search(platform::decomposed("résumé"), 200).results) {
        found[name(result.path)] = result.versionCount;
        EXPECT_EQ(result.existsOnMac, platform::files::exists(result.path)) << result.path;
        EXPECT_EQ(result.hidden.has_value(), isHiddenName(name(result.path))) << result.path;
    }
    // Guards against a run in which too few such files changed to prove anything.
    EXPECT_GT(expected.size(), 10u);
    EXPECT_EQ(found, expected);
}

void BrowsingOnMachine::checkHistories()
{
    const Changes pending = difference(trees.back(), readTree(machine.home()));
    for (const std::string& file : changedFiles()) {
        const FileHistory history = browser.history(machine.path(file));
        std::vector<int> versions;
        for (const FileHistory::Presence& entry : history.presence) {
            using Kind = FileHistory::Presence::Kind;
            // Any other kind becomes -2, which versionsOf() never returns, so a backup whose state
            // the history does not know fails the comparison.
            versions.push_back(entry.kind == Kind::present  ? static_cast<int>(entry.version)
                               : entry.kind == Kind::absent ? -1
                                                            : -2);
        }
        EXPECT_EQ(versions, versionsOf(file)) << file;
        EXPECT_EQ(history.changedSinceLastBackup, pending.contains(file)) << file;
        EXPECT_EQ(history.pendingDeletionAt.has_value(), pending.contains(file) && pending.at(file) == "deleted")
            << file;
    }
}

void BrowsingOnMachine::checkGlance()
{
    const Glance glance = browser.glance({.now = now, .overrides = {}, .deletedLimit = 100, .changedLimit = 100});
    std::set<std::string> expected, deleted;
    for (std::size_t backup = 1; backup < backups.size(); ++backup) {
        for (const auto& [file, kind] : oneSide(difference(trees[backup - 1], trees[backup]), false)) {
            // `since` is taken from the glance itself, so this checks which files it names but not
            // how far back it looks. Renamed files are no deletions to the user.
            if (backups[backup].date >= glance.since && kind == "deleted" && !movedAway.contains(file))
                expected.insert(file);
        }
    }
    for (const GlanceItem* item : glance.allItems()) {
        if (!item->folder && item->id.starts_with("deleted|"))
            deleted.insert(name(item->change.path));
    }
    // Two empty sets would agree without testing anything.
    EXPECT_FALSE(expected.empty());
    EXPECT_EQ(deleted, expected);
    EXPECT_EQ(browser.pendingSummary({}), (PendingSummary{backups.back().date, glance.pending.value()}));
    EXPECT_GT(glance.pending->documents, 0);
}

/// A deleted document is at risk when thinning will remove every backup that has its last contents.
void BrowsingOnMachine::checkLastCopies()
{
    std::vector<Time> dates;
    for (const PracticeBackup& backup : backups)
        dates.push_back(backup.date);
    const ThinningRules rules(dates, now, platform::Calendar::current());
    std::map<std::string, std::int64_t> expected, listed; // the backup with the last copy
    for (const std::string& file : changedFiles()) {
        const std::vector<int> versions = versionsOf(file);
        // Skips what the newest backup still holds, along with hidden and renamed files, as none
        // of these is a deleted document.
        if (versions.back() >= 0 || isHiddenName(file) || movedAway.contains(file))
            continue;
        std::vector<std::int64_t> holders;
        for (std::size_t backup = 0; backup < backups.size(); ++backup) {
            // The highest number marks the last contents, since no content ever returns. With
            // versions 0, 0, 1, 1, -1 the holders are backups 2 and 3, and the last copy is in 3.
            if (versions[backup] == std::ranges::max(versions))
                holders.push_back(backups[backup].key());
        }
        // One holder that is kept is enough to save the contents. There is at least one holder,
        // because each changed file is in some backup.
        if (std::ranges::all_of(
                holders, [&](auto key) { return rules.fate(key)->kind == ThinningRules::Fate::Kind::thinned; }))
            expected[file] = holders.back();
    }
    for (const RiskItem& item : browser.lastCopyAtRisk({now, {}, 100}).items)
        listed[name(item.change.path)] = item.risk.lastCopy.id;
    EXPECT_FALSE(expected.empty());
    EXPECT_EQ(listed, expected);
}

// One test, since the machine takes long to make.
TEST_F(BrowsingOnMachine, EveryAnswerAgreesWithTheTrees)
{
    checkListing();
    checkSearch();
    checkHistories();
    checkGlance();
    checkLastCopies();
}

} // namespace
} // namespace corvane
