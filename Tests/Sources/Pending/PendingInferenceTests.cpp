/*
 * Tests what is concluded about a path from its events, from what is there now and from what the
 * backup holds, and then how such conclusions become a list. For the first part, evidence() builds
 * a plain case, with() changes one fact in it and told() turns the conclusion into a short text to
 * compare. The second part fills a map with finished conclusions and checks which moves are paired
 * and which paths are folded into a folder above them.
 */
#include "Sources/Pending/PendingInference.h"

#include "Platform/Foundation/Text.h"
#include "Sources/Pending/PendingChangeList.h"

#include <gmock/gmock.h>

#include <algorithm>

using namespace corvane;
using platform::concat;
using testing::ElementsAre;
using Kind = ChangeEvent::Kind;

namespace {

constexpr Kind created = Kind::created, modified = Kind::modified, removed = Kind::removed, renamed = Kind::renamed,
               folder = Kind::directory, metadata = Kind::metadata;

const FileLookup missing = FileLookup::missing();
// Inode 7 is the file ID that evidence() gives its events, so what is found counts as the file
// they tell of.
const FileLookup file = FileLookup::found({.state = ItemState::file, .inode = 7});
const FileLookup directory = FileLookup::found({.state = ItemState::directory, .inode = 7});
const FileLookup placeholder = FileLookup::found({.state = ItemState::file, .inode = 7, .isDataless = true});

/// Events 100, 101, … of the file 7.
PendingEvidence evidence(std::vector<Kind> kinds, FileLookup now, std::string path = "/h/a.txt")
{
    PendingEvidence evidence;
    PathSummary& events = evidence.events;
    events.path = std::move(path);
    events.firstID = 100;
    events.lastID = 99 + kinds.size();
    events.firstKind = kinds.front();
    events.lastKind = kinds.back();
    events.fileID = events.minFileID = events.maxFileID = 7;
    // Runs backwards so that the earliest rename is written last and stays: for renamed, modified,
    // renamed, firstRenameID is first 102 and then 100. The test comes before the decrement, so
    // the unsigned index doesn't wrap within the loop.
    for (std::size_t index = kinds.size(); index-- > 0;) {
        events.kinds |= kinds[index];
        if (containsAny(kinds[index], renamed)) {
            events.firstRenameID = 100 + index;
            events.firstRenameFileID = 7;
        }
    }
    evidence.now = std::move(now);
    return evidence;
}

// Takes its evidence by value, so calls can be nested to combine several changes.
PendingEvidence with(PendingEvidence evidence, const std::function<void(PendingEvidence&)>& change)
{
    change(evidence);
    return evidence;
}

/// "added certain unit, ask"
std::string told(const PendingEvidence& evidence, std::uint64_t low = 50, std::uint64_t high = 50)
{
    const auto [item, needsFact] = concludePending(evidence, PendingBoundary(1000, low, high), std::nullopt, {});
    std::string text = "nothing";
    if (item) {
        text = concat(caseName(item->change.kind), " ", caseName(item->change.certainty));
        text += item->change.isUnit ? " unit" : "";
        text += item->olderUnknown ? " ?" : "";
        text += item->arrived ? " arrived" : "";
        text += item->isPlaceholder ? " placeholder" : "";
    }
    // Added even if there is no item: a conclusion of nothing can still need a fact from the
    // backup.
    return text + (needsFact ? ", ask" : "");
}

} // namespace

TEST(PendingInference, ConcludesFromEventsAndWhatIsThere)
{
    const auto from = [](PendingEvidence& evidence) { evidence.rename = RenameHalf{false, "/h/old.txt"}; };
    const auto to = [](PendingEvidence& evidence) { evidence.rename = RenameHalf{true, "/h/new.txt"}; };
    // An empty answer says that the backup has nothing there. That differs from no answer: a file
    // moved here is "added certain" with it, and still a question without it.
    const auto answered = [](std::optional<FileStat> held) {
        return [held](PendingEvidence& evidence) { evidence.inBackup = held; };
    };
    // The events then tell of the files 7 and 8, as when a program saves by replacing the file.
    const auto twoFiles = [](PendingEvidence& evidence) { evidence.events.maxFileID = 8; };
    const auto insideNew = [](PendingEvidence& evidence) { evidence.isInsideCreated = true; };
    // Neighbouring rows mostly differ in one fact, which shows what that fact decides. A creation
    // makes "added" certain, and a removal after it cancels it out. A rename alone leaves open
    // whether the backup has the path, so the result is a guess with a question until the backup
    // answers.
    const struct {
        const char* name;
        PendingEvidence evidence;
        const char* told;
    } cases[] = {
        {"new", evidence({created, modified}, file), "added certain"},
        {"changed", evidence({modified}, file), "modified certain"},
        {"attributes", evidence({metadata}, file), "metadata certain"},
        {"gone", evidence({modified, removed}, missing), "deleted certain"},
        {"came and went", evidence({created, removed}, missing), "nothing"},
        {"nothing relevant", evidence({Kind::mustScan | Kind::symlink}, file), "nothing"},
        {"unreadable, last seen removed", evidence({modified, removed}, FileLookup::unknown()), "deleted inferred"},

        {"moved here", with(evidence({renamed}, file), from), "modified inferred ? arrived, ask"},
        {"moved away", with(evidence({renamed}, missing), to), "deleted inferred, ask"},
        {"moved here, the backup has nothing", with(with(evidence({renamed}, file), from), answered(std::nullopt)),
            "added certain arrived"},
        {"moved inside a new folder", with(evidence({renamed}, file), insideNew), "added certain arrived"},
        {"saved by replacing", with(evidence({renamed, modified}, file), twoFiles), "modified inferred ?, ask"},
        {"replaced, the backup has it", with(with(evidence({renamed}, file), twoFiles), answered(FileStat{})),
            "modified certain"},

        {"a folder's contents", evidence({modified | folder}, directory, "/h/a"), "nothing"},
        {"a new folder", evidence({created | folder}, directory, "/h/a"), "added certain unit"},
        {"a renamed folder", evidence({renamed | folder}, directory, "/h/a"), "added inferred unit ?, ask"},
        {"a renamed folder that the backup has",
            with(evidence({renamed | folder}, directory, "/h/a"), answered(FileStat{.state = ItemState::directory})),
            "modified certain unit"},
        {"a renamed package that the backup has",
            with(
                evidence({renamed | folder}, directory, "/h/a.app"), answered(FileStat{.state = ItemState::directory})),
            "modified certain"},

        {"sent to the cloud", evidence({modified}, placeholder), "nothing"},
        {"a placeholder moved here", with(evidence({renamed}, placeholder), from),
            "added inferred arrived placeholder"},
        {"another file's placeholder", with(evidence({modified}, placeholder), twoFiles), "deleted inferred"},
    };
    for (const auto& [name, known, expected] : cases)
        EXPECT_EQ(told(known), expected) << name;
}

TEST(PendingInference, DoubtsWhatLiesNearAnEstimatedBoundary)
{
    // Up to 200, the upper end of the estimate, the only event may be older than the backup. The
    // file may then be in it already, so "added" turns into a doubtful "modified".
    EXPECT_EQ(told(evidence({created}, file), 50, 200), "modified nearBoundary ?, ask");
    // Event 100 lies on the upper end and still counts as doubtful, while 101 is surely newer:
    // something did change, but the creation isn't certain. With 99 in the next line, both doubts
    // are gone.
    EXPECT_EQ(told(evidence({created, modified}, file), 50, 100), "modified inferred ?, ask");
    EXPECT_EQ(told(evidence({created}, file), 50, 99), "added certain");
}

TEST(PendingChangeList, PairsMovesAndFoldsUnits)
{
    PathMap<PendingItem> items;
    // file stands for the inode that moved and rename for the order of the moves. A path with an
    // inode has arrived unless it was deleted.
    const auto add = [&](const std::string& path, BrowseChange::Kind kind, std::optional<std::uint64_t> file = {},
                         std::uint64_t rename = 0) -> PendingItem& {
        PendingItem& item = items[path];
        item.change.path = path;
        item.change.kind = kind;
        item.renameInode = file;
        item.renameID = rename;
        item.arrived = file && kind != BrowseChange::Kind::deleted;
        return item;
    };
    using Change = BrowseChange::Kind;
    // The three share inode 1 and are one file's way from a to c. The list names the first place
    // as the origin and leaves out the stop in between.
    add("/h/a", Change::deleted, 1, 10);
    add("/h/b", Change::deleted, 1, 11); // it only passed through
    add("/h/c", Change::modified, 1, 12);
    add("/h/sent", Change::deleted, 2, 20);
    // The moved file is now a placeholder, and neither of its two paths is listed.
    add("/h/cloud", Change::added, 2, 21).isPlaceholder = true;
    add("/h/alone", Change::deleted, 3, 30);
    // A new folder stands for what is new below it, so /h/new/x/y isn't listed. /h/newer only
    // begins with the same letters and is.
    add("/h/new", Change::added).change.isUnit = true;
    add("/h/new/x/y", Change::added);
    add("/h/newer", Change::added);
    add("/h/bill", Change::deleted, 4, 40);
    // A file moved into the new folder is still listed on its own, as its origin is worth telling.
    add("/h/new/bill", Change::added, 4, 41);
    add("/h/part", Change::deleted, 5, 50);
    // Inside a package in the new folder the arrival isn't listed, so only the deletion of /h/part
    // remains.
    add("/h/new/Book.rtfd/part", Change::added, 5, 51);

    std::vector<std::string> listed;
    for (const BrowseChange& change : listPendingChanges(items))
        listed.push_back(concat(change.path, " ", caseName(change.kind), change.movedFrom ? " from " : "",
            change.movedFrom ? *change.movedFrom : ""));
    // The order of the list isn't tested here.
    std::sort(listed.begin(), listed.end());
    EXPECT_THAT(listed, ElementsAre("/h/a deleted", "/h/alone deleted", "/h/bill deleted", "/h/c added from /h/a",
                            "/h/new added", "/h/new/bill added from /h/bill", "/h/newer added", "/h/part deleted"));
}
