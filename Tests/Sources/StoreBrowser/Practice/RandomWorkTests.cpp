/*
 * Compares what the browser says about changes, search results and file histories with trees read
 * straight from the disk. The fixture's constructor does all the work: it alternates random work
 * and backups, keeps one tree for each backup in `trees`, and adds a last one for the live
 * machine. The test then only asks and compares. The position in `trees` is the backup's number,
 * oldest first, and the checks rely on that order.
 */
#include "Examples/PracticeMachine/Indexed/IndexedMachine.h"
#include "Platform/Foundation/Text.h"
#include "Sources/Backups/Disks/LiveFileSystem.h"
#include "Sources/Backups/TimeMachine/TMPreferences.h"
#include "Sources/Base/JournalPath.h"
#include "Sources/Base/StoreLocation.h"
#include "Sources/StoreBrowser/StoreBrowser.h"
#include "Tests/Support/Practice/RandomUser.h"

#include <gmock/gmock.h>

#include <cstdlib>
#include <filesystem>

// A random user moves, swaps, replaces and links folders between real backups. The browser may say that it does not
// know what such a folder holds, but what it does say must be true.

namespace corvane {
namespace {

/// By the path on the live machine: a file's contents, a link's target, or `folderMark`.
using ItemTree = std::map<std::string, std::string>;
// Two folders at one path compare equal whatever they hold; a difference inside shows in the
// entries of the items themselves.
const std::string folderMark = "a folder";

// Null means that the tree has nothing there. Two nulls are equal, so a path missing from both
// trees counts as unchanged.
std::optional<std::string> itemAt(const ItemTree& tree, const std::string& path)
{
    const auto found = tree.find(path);
    return found == tree.end() ? std::nullopt : std::optional(found->second);
}

// The seed is 1 unless the variable gives another number, so that plain runs start from the same
// seed and other work can be tried without a rebuild.
std::uint32_t userSeed()
{
    std::int64_t value = 1;
    if (const char* text = std::getenv("CORVANE_TEST_SEED"))
        platform::parseNumber(text, value);
    return static_cast<std::uint32_t>(value);
}

class BrowsingRandomWork : public testing::Test {
protected:
    static constexpr int backupCount = 8; // within the last day, so that none is thinned

    BrowsingRandomWork()
    {
        machine.addDisk("Backups");
        machine.makeFolder("Documents");
        const platform::Time now = platform::Time::now();
        for (int count = 0; count < backupCount; ++count) {
            user.work(count == 0 ? 60 : 30);
            swapFolders(count);
            // The dates ascend and end before now: the first backup is eight hours old, the eighth
            // one hour.
            newest = machine.backUp({.at = now - (backupCount - count) * platform::durations::hour});
            trees.push_back(readItems(newest.home));
            machine.index();
        }
        user.work(30);
        swapFolders(backupCount);
        machine.checkpoint();
        // This work is in no backup. With eight backups the live tree is trees[8].
        trees.push_back(readItems(machine.home()));

        browser.backupList = StoreBrowser::urlBox(TMPreferences::filePath());
        browser.pendingFactsInline = true;
        // Answers from the newest backup's folder whichever backup is asked about. The live home
        // at the start of a path is exchanged for the backup's home, and the rest of the path
        // stays.
        browser.setBoundaryStates([this](const BrowseBackup&, const std::vector<std::string>& paths) {
            BackupStates states;
            for (const std::string& path : paths)
                states[path] = LiveFileSystem().lookup(newest.home + path.substr(machine.home().size())).stat();
            return states;
        });
    }

    /// Whatever the seed, two folders with a file of the same name are swapped, also after the last backup.
    void swapFolders(int round)
    {
        // Round 1 makes the folders and rounds 4 and 8 swap them. Round 8 is the call after the
        // last backup, so that swap is still pending when the browser is asked.
        if (round == 1) {
            // Each file contains its own path, so the two files named "item" differ and a swap
            // really changes what is at Left/item.
            for (const std::string file : {"Left/item", "Left/item on one side", "Right/item"})
                machine.write(file, file);
        } else if (round > 1 && round % 4 == 0) {
            machine.move("Left", "Aside");
            machine.move("Right", "Left");
            machine.move("Aside", "Right");
        }
    }

    // Keys are paths on the live machine even when a backup is read, since trees could not be
    // compared otherwise.
    ItemTree readItems(const std::string& root) const
    {
        ItemTree tree;
        for (const auto& item : std::filesystem::recursive_directory_iterator(root)) {
            const std::string name = item.path().string().substr(root.size());
            // Skips what lies under a dot name directly in the root. A hidden item further down,
            // such as /Documents/.x, stays in the tree.
            if (name.starts_with("/."))
                continue;
            // The link is tested first because is_directory() follows links: a link to a folder
            // would otherwise be taken for the folder.
            tree[machine.home() + name] = item.is_symlink()     ? std::filesystem::read_symlink(item).string()
                                          : item.is_directory() ? folderMark
                                                                : platform::files::read(item.path());
        }
        return tree;
    }

    void checkGroup(const ChangeGroup& group, const ItemTree& older, const ItemTree& newer);
    /// Answers for how many backups the history knows the item's state.
    int checkHistory(const std::string& path);

    IndexedMachine machine;
    RandomUser user{machine, userSeed()};
    PracticeBackup newest;
    std::vector<ItemTree> trees; // of each backup, then of the live machine
    StoreBrowser browser{StoreLocation::defaultStore(), std::make_shared<LiveFileSystem>(), machine.home()};
};

// Checks both directions: each change listed must fit the two trees, and each difference between
// the trees must be told by some change.
void BrowsingRandomWork::checkGroup(const ChangeGroup& group, const ItemTree& older, const ItemTree& newer)
{
    const std::vector<BrowseChange>& changes = group.changes();
    for (const BrowseChange& change : changes) {
        EXPECT_EQ(older.contains(change.path), change.kind != BrowseChange::Kind::added) << change.path;
        EXPECT_EQ(newer.contains(change.path), change.kind != BrowseChange::Kind::deleted) << change.path;
    }
    // Both trees are walked, since a deleted item is only in the older one and an added item only
    // in the newer one.
    for (const ItemTree* tree : {&older, &newer}) {
        for (const auto& item : *tree) {
            const std::string& path = item.first;
            const auto tells = [&](const BrowseChange& change) {
                // A unit speaks for what is below it, so a difference deep inside needs no change
                // of its own.
                return change.isUnit ? JournalPath::isDescendant(path, change.path) : change.path == path;
            };
            EXPECT_TRUE(itemAt(older, path) == itemAt(newer, path) || std::ranges::any_of(changes, tells)) << path;
        }
    }
}

int BrowsingRandomWork::checkHistory(const std::string& path)
{
    using Kind = FileHistory::Presence::Kind;
    const FileHistory history = browser.history(path);
    // What the first backup with a given version number held. Later backups with that number must
    // hold the same.
    std::map<std::size_t, std::optional<std::string>> versions;
    int known = 0;
    for (std::size_t backup = 0; backup < backupCount; ++backup) {
        SCOPED_TRACE(platform::concat(path, " in backup ", backup));
        const FileHistory::Presence& told = history.presence.at(backup);
        const std::optional<std::string> held = itemAt(trees[backup], path);
        if (told.kind == Kind::unknown)
            continue;
        ++known;
        EXPECT_EQ(told.kind == Kind::present, held.has_value());
        if (told.kind == Kind::present) {
            // emplace() keeps an existing entry. If backups 2 and 5 both claim version 1, the
            // second call returns what backup 2 held, and that is compared with backup 5.
            EXPECT_EQ(versions.emplace(told.version, held).first->second, held);
        }
    }
    // Checked in one direction only: where the contents are equal, whatever the history says is
    // accepted.
    if (itemAt(trees[backupCount - 1], path) != itemAt(trees.back(), path)) {
        EXPECT_EQ(history.changedSinceLastBackup, true) << path;
    }
    return known;
}

// One test, since the machine takes long to make.
TEST_F(BrowsingRandomWork, NoAnswerContradictsTheTrees)
{
    // Not backed up yet, then every backup but the first.
    const ChangeListing listing = browser.changes({});
    ASSERT_EQ(std::ssize(listing.groups), backupCount);
    std::set<std::string> listed; // in a backup
    for (std::size_t place = 0; place < backupCount; ++place) {
        SCOPED_TRACE(platform::concat("group ", place));
        // Groups run from new to old. Place 0 compares trees[7] with the live trees[8], and place
        // 7 compares trees[0] with trees[1].
        checkGroup(listing.groups[place], trees[backupCount - place - 1], trees[backupCount - place]);
        for (const BrowseChange& change : listing.groups[place].changes()) {
            // The search for "item" starts at the last slash, so a folder of that name in the
            // middle of a path doesn't count.
            if (change.backupID && change.path.find("item", change.path.rfind('/')) != std::string::npos)
                listed.insert(change.path);
        }
    }

    std::set<std::string> found;
    for (const SearchResult& result : browser.search("item", 2'000).results)
        found.insert(result.path);
    EXPECT_EQ(found, listed);

    ItemTree everything;
    // insert() keeps the contents seen first, which doesn't matter here, as only the paths are
    // used.
    for (const ItemTree& tree : trees)
        everything.insert(tree.begin(), tree.end());
    int known = 0;
    for (const auto& item : everything)
        known += checkHistory(item.first);
    // With 100 paths there are 800 answers, and more than 200 of them must be known.
    EXPECT_GT(known, std::ssize(everything) * backupCount / 4); // "unknown" everywhere would contradict nothing
}

} // namespace
} // namespace corvane
