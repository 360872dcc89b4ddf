/*
 * Pins down how the events between two backups become a list of changed paths. A test fills a fake
 * disk, fake backup contents and fake exclusions, then sends events through build(), which wraps
 * them in a timeline for the builder. The entries are compared as printed lines, in the order of
 * their paths. Where the backups can be read, what they hold at both ends decides; with
 * backupContents set to null, the events and the disk have to do, and the entries are marked as
 * uncertain. Desk acts out file operations and supplies both the events and the files they leave
 * behind.
 */
#include "Sources/Indexer/ChangeSetBuilder.h"
#include "Tests/Sources/Indexer/FakeMac.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <sstream>

namespace corvane {
namespace {

using Change = ChangeEntry::Change;
using Evidence = ChangeEntry::Evidence;
using Kind = ChangeEvent::Kind;
using Rescan = ChangeSetRecord::Rescan;
using testing::ElementsAre;
using testing::IsEmpty;

/// Builds the set between a backup at event 100 and one at event 200.
class ChangeSetBuilderTest : public testing::Test {
protected:
    // Events from 101 to 200 fall between the two backups. Later ones up to head still help, as
    // they tell how the disk has moved on since the newer backup. What comes after head has to be
    // supplied by catchUp.
    ChangeSetBuilder::Result build(std::vector<ChangeEvent> events, std::uint64_t head = 300,
        const ChangeSetBuilder::CatchUpSource& catchUp = nullptr)
    {
        // Unless a test says what the newer backup holds, it holds what is on the disk now,
        // without the files whose data isn't there. This happens in the first call of a test:
        // files added before a second call don't get into that backup.
        if (!contents->items.contains("2000")) {
            for (const auto& [path, item] : files->items)
                contents->items["2000"][path] = item.isDatalessFile() ? ItemState::absent : item.state;
        }
        const EventTimeline timeline(std::move(events), 100, head);
        return builder.build("/Users", older, newer, timeline, known, true, catchUp);
    }

    // Static, so that lambdas without a capture can call it. Without a fileID the event can't be
    // tied to another one as a move.
    static ChangeEvent event(std::uint64_t id, std::string path, Kind kind, std::optional<std::uint64_t> fileID = {})
    {
        ChangeEvent made = testEvent(id, std::move(path), kind);
        made.fileID = fileID;
        return made;
    }

    /// "added /Users/a", with "?" behind an uncertain change.
    static std::vector<std::string> told(const std::vector<ChangeEntry>& entries)
    {
        // The wording comes from the printer for ChangeEntry, which also puts a slash behind
        // folders.
        std::vector<std::string> lines;
        for (const ChangeEntry& entry : entries)
            lines.push_back(testing::PrintToString(entry));
        return lines;
    }

    // These three have to be declared before the builder, whose initializer copies the pointers. A
    // test can therefore change the fakes at any time, and the builder sees it.
    const std::shared_ptr<FakeFiles> files = std::make_shared<FakeFiles>();
    const std::shared_ptr<FakeContents> contents = std::make_shared<FakeContents>();
    const std::shared_ptr<FakeExclusions> exclusions = std::make_shared<FakeExclusions>();
    ChangeSetBuilder builder{.fs = files, .backupContents = contents, .exclusions = exclusions};
    // The first number is also the key of the backup in contents->items, "1000" here and "2000"
    // for the newer one. The second is the last event that the backup covers.
    BackupPoint older = testBackup(1000, 100);
    BackupPoint newer = testBackup(2000, 200);
    KnownStates known;
};

TEST_F(ChangeSetBuilderTest, TellsWhatTheBackupsHold)
{
    contents->items["1000"] = {
        {"/Users/changed", ItemState::file}, {"/Users/deleted", ItemState::file}, {"/Users/touched", ItemState::file}};
    for (const char* path : {"/Users/new", "/Users/changed", "/Users/touched", "/elsewhere"})
        files->add(path);
    // Event 100 still belongs to the older backup and 201 comes after the newer one. Neither path
    // is on the disk or in a backup, so if their events were taken in, they would raise the count
    // of transients below to 3.
    const auto result = build({
        event(100, "/Users/before", Kind::created),
        event(110, "/Users/new", Kind::created),
        event(111, "/Users/changed", Kind::modified),
        event(112, "/Users/deleted", Kind::removed),
        event(113, "/Users/touched", Kind::metadata),
        event(114, "/Users/gone", Kind::created),
        event(115, "/Users/gone", Kind::removed),
        event(116, "/elsewhere", Kind::created),
        event(201, "/Users/after", Kind::created),
    });
    // "gone" was created and removed between the backups, so neither holds it and it is counted
    // instead of listed. "/elsewhere" is on the disk but outside the root that build() passes.
    EXPECT_THAT(told(result.entries), ElementsAre("modified /Users/changed", "removed /Users/deleted",
                                          "added /Users/new", "metadata /Users/touched"));
    EXPECT_EQ(result.summary(), "1 transient dropped");
    EXPECT_EQ(result.rescan, Rescan::current);
}

TEST_F(ChangeSetBuilderTest, WithoutBackupsTheEventsTellButNotForSure)
{
    builder.backupContents = nullptr;
    files->add("/Users/later");
    // "/Users/new" isn't on the disk any more, but it was removed by event 210, after the newer
    // backup at 200. So it must have been in that backup and is told as added, not dropped as a
    // transient.
    EXPECT_THAT(told(build({
                               event(110, "/Users/new", Kind::created),
                               event(112, "/Users/deleted", Kind::removed),
                               event(113, "/Users/later", Kind::modified),
                               event(210, "/Users/new", Kind::removed),
                               event(213, "/Users/later", Kind::modified),
                           })
                         .entries),
        ElementsAre("removed? /Users/deleted", "modified? /Users/later", "added? /Users/new"));
}

TEST_F(ChangeSetBuilderTest, AFolderStandsForWhatItHolds)
{
    contents->items["1000"] = {{"/Users/was", ItemState::directory}, {"/Users/was/x", ItemState::file}};
    files->add("/Users/is", {}, ItemState::directory);
    files->add("/Users/is/a");
    // The events for "is/a" and "was/x" give no lines of their own: a folder that is new or gone
    // as a whole covers what is in it.
    EXPECT_THAT(told(build({
                               event(110, "/Users/is", Kind::created | Kind::directory),
                               event(111, "/Users/is/a", Kind::created),
                               event(112, "/Users/was/x", Kind::removed),
                               event(113, "/Users/was", Kind::removed | Kind::directory),
                           })
                         .entries),
        ElementsAre("added /Users/is/", "removed /Users/was/"));
}

TEST_F(ChangeSetBuilderTest, ADocumentAndAFolderThatTakesItsPlaceAreOneChange)
{
    // "a" goes from document to folder and "b" from folder to document, each under an unchanged
    // path.
    contents->items["1000"] = {
        {"/Users/a", ItemState::file}, {"/Users/b", ItemState::directory}, {"/Users/b/old", ItemState::file}};
    files->add("/Users/a", {}, ItemState::directory);
    files->add("/Users/a/new");
    files->add("/Users/b");
    const auto entries = build({
                                   event(110, "/Users/a", Kind::removed),
                                   event(111, "/Users/a", Kind::created | Kind::directory),
                                   event(112, "/Users/a/new", Kind::created),
                                   event(113, "/Users/b/old", Kind::removed),
                                   event(114, "/Users/b", Kind::removed | Kind::directory),
                                   event(115, "/Users/b", Kind::created),
                               })
                             .entries;
    // Unlike with a folder that is new or gone, the contents are listed too, because the entry of
    // the path itself says modified and not that everything under it was added or removed.
    EXPECT_THAT(told(entries),
        ElementsAre("modified /Users/a/", "added /Users/a/new", "modified /Users/b/", "removed /Users/b/old"));
    // The slash in a printed line doesn't prove a folder: entries[2] is printed as "/Users/b/" and
    // yet is a document now. isDirectory tells what the path holds in the newer backup.
    EXPECT_TRUE(entries[0].isDirectory);
    EXPECT_FALSE(entries[2].isDirectory);
    EXPECT_EQ(entries[0].evidence, Evidence::journal | Evidence::wholeItem);
}

TEST_F(ChangeSetBuilderTest, ADocumentThatWasAFolderForAWhileIsADocument)
{
    contents->items["1000"] = {{"/Users/a", ItemState::file}};
    files->add("/Users/a");
    // The path is a document at both ends, so the folder in between leaves no trace: no slash and
    // no change of kind, just a modified document.
    const auto entries = build({
                                   event(110, "/Users/a", Kind::removed),
                                   event(111, "/Users/a", Kind::created | Kind::directory),
                                   event(112, "/Users/a", Kind::removed | Kind::directory),
                                   event(113, "/Users/a", Kind::created),
                               })
                             .entries;
    EXPECT_THAT(told(entries), ElementsAre("modified /Users/a"));
}

TEST_F(ChangeSetBuilderTest, AFolderThatAnotherOneReplacedHasChangedAsAWhole)
{
    contents->items["1000"] = {{"/Users/A", ItemState::directory}};
    files->add("/Users/A", {}, ItemState::directory);
    // Builds a folder leaving the path with file ID 7 and one arriving with the given ID. With 8
    // it is a different folder; with 7 it is the same one coming back.
    const auto moved = [](std::uint64_t returning) {
        return std::vector{event(110, "/Users/A", Kind::renamed | Kind::directory, 7),
            event(115, "/Users/A", Kind::renamed | Kind::directory, returning)};
    };
    // Nothing was reported about the contents, and the folder exists in both backups. The entry
    // still has to say that the whole folder changed, since files inside may differ without an
    // event of their own.
    EXPECT_THAT(told(build(moved(8)).entries), ElementsAre("modified /Users/A/"));
    EXPECT_THAT(told(build(moved(7)).entries), ElementsAre("modified /Users/A/")) << "it came back, maybe changed";
}

TEST_F(ChangeSetBuilderTest, MovesAreFollowedByTheirFileIDs)
{
    contents->items["1000"] = {{"/Users/from", ItemState::file}, {"/Users/A", ItemState::directory}};
    files->add("/Users/to");
    files->add("/Users/B", {}, ItemState::directory);
    // A rename is reported as two events, the old path and then the new one. The shared file ID, 7
    // for the document and 8 for the folder, is what pairs them.
    const std::vector<ChangeEvent> events{
        event(110, "/Users/from", Kind::renamed, 7),
        event(111, "/Users/to", Kind::renamed, 7),
        event(120, "/Users/A", Kind::renamed | Kind::directory, 8),
        event(121, "/Users/B", Kind::renamed | Kind::directory, 8),
    };
    // A move gives two entries: the old path is removed, and the new one is added with a note of
    // where it came from. Capital letters sort before small ones, hence A and B first.
    EXPECT_THAT(told(build(events).entries), ElementsAre("removed /Users/A/", "added /Users/B/ from /Users/A",
                                                 "removed /Users/from", "added /Users/to from /Users/from"));

    // The pairing needs no backup, so the same moves are found, but none of them is certain.
    builder.backupContents = nullptr;
    EXPECT_THAT(told(build(events).entries), ElementsAre("removed? /Users/A/", "added? /Users/B/ from /Users/A",
                                                 "removed? /Users/from", "added? /Users/to from /Users/from"));
}

/// What programs and people do with the files of a folder, as the event service reports it.
class Desk {
public:
    // Lays out the files that exist before the script starts, with file IDs from 1 for "letter" to
    // 7 for "Work/". Anything a script creates starts at 8.
    Desk()
    {
        for (const char* path : {"letter", "plan", "Old/", "Old/bill", "Old/Paid/", "Old/Paid/tax", "Work/"})
            add(path);
        // The initial files belong to the older backup, so their creation must not show up as
        // events. Clearing also makes the numbering in tell() start at 101.
        events.clear();
    }

    /// "new a, edit a, mv a b, rm a, swap a b". A folder's name ends with a slash.
    void run(const std::string& script)
    {
        std::istringstream steps(script);
        // Skips the blank behind each comma before reading up to the next one. At the end of the
        // script there is nothing left to read, and the failed getline ends the loop.
        for (std::string step; std::getline(steps >> std::ws, step, ',');) {
            std::istringstream words(step);
            std::string what;
            std::string path;
            std::string to;
            words >> what >> path >> to;
            if (what == "new") {
                add(path);
            } else if (what == "edit") {
                tell(path, Kind::modified);
            } else if (what == "rm") {
                // Told before the erase, because tell() looks up the file ID in items and at()
                // would throw afterwards. This removes a single entry, so scripts delete what is
                // in a folder before the folder.
                tell(path, Kind::removed);
                items.erase(path);
            } else if (what == "mv") {
                move(path, to);
            } else if (what == "swap") {
                // Both moves are told before the IDs change places, so each reads the ID its file
                // had under the old name. For "letter" with 1 and "letter.new" with 8 that gives
                // four events, with the IDs 1, 1, 8, 8.
                tellMove(path, to);
                tellMove(to, path);
                std::swap(items.at(path), items.at(to));
            }
        }
    }

    // The event service reports folders without a slash at the end; the slash is Desk's own way to
    // mark them.
    static std::string fullPath(const std::string& path)
    {
        return "/Users/" + (path.ends_with('/') ? path.substr(0, path.size() - 1) : path);
    }

    // Shows the state after the steps run so far. A folder and the things in it have separate
    // entries, and the key of a folder keeps its slash.
    std::map<std::string, std::uint64_t> items; // their file IDs
    std::vector<ChangeEvent> events;

private:
    void add(const std::string& path)
    {
        items[path] = ++lastFile_;
        tell(path, Kind::created);
    }
    // A folder move is told with one pair of events for the folder itself. The things inside get
    // new paths without any event, and that is what makes the cases with renamed folders hard.
    void move(const std::string& from, const std::string& to)
    {
        tellMove(from, to);
        // A copy, as the loop erases from items and inserts into it.
        const std::map<std::string, std::uint64_t> before = items;
        for (const auto& [path, file] : before) {
            // The prefix counts only for folders. Without that condition, moving "letter" would
            // also take "letter.new" along.
            if (path != from && !(from.ends_with('/') && path.starts_with(from)))
                continue;
            items.erase(path);
            // For "mv Old/ New/", "Old/bill" becomes "New/" plus "bill"; for the moved item itself
            // the rest is empty. A file already at the target is overwritten, as a real rename
            // does. Both names of a folder move need their slash, or the paths would run together.
            items[to + path.substr(from.size())] = file;
        }
    }
    // Takes the ID from the old path and passes it on for both events. The new path may not be in
    // items yet, or may still carry the ID of the file about to be replaced.
    void tellMove(const std::string& from, const std::string& to)
    {
        const std::uint64_t file = items.at(from);
        tell(from, Kind::renamed, file);
        tell(to, Kind::renamed, file);
    }
    // A file of 0 means "look it up". That can't clash with a real ID, as those start at 1, but
    // then the path has to be in items.
    void tell(const std::string& path, Kind kind, std::uint64_t file = 0)
    {
        // The numbers run on without gaps from 101. A script may tell up to 100 events before they
        // pass 200 and fall behind the newer backup.
        ChangeEvent event =
            testEvent(101 + events.size(), fullPath(path), path.ends_with('/') ? kind | Kind::directory : kind);
        event.fileID = file ? file : items.at(path);
        events.push_back(event);
    }

    std::uint64_t lastFile_ = 0;
};

TEST_F(ChangeSetBuilderTest, EverydayWorkIsToldAlikeWhetherOrNotTheBackupsCanBeRead)
{
    // Each script starts from the same desk. "mv letter reply" gives events 101 and 102, both with
    // file ID 1, and so a move. "new .goutputstream-1, mv .goutputstream-1 letter" puts file 8 in
    // the place of file 1, but the path was there before and still is, so the letter is just
    // modified. After "mv Old/ New/, rm New/bill" the event names New/bill, yet the change has to
    // be told as "removed Old/bill", the path the older backup knows.
    const struct {
        const char* what;
        const char* steps;
        std::vector<std::string> changes;
        // Left empty, it means that the guess equals changes. For "mv letter plan" the older
        // backup shows that a plan existed, so it was modified; without a backup it looks like a
        // plain move and becomes "added plan from letter".
        std::vector<std::string> guess = {}; // where only a backup can tell
    } cases[] = {
        {"renamed", "mv letter reply", {"removed letter", "added reply from letter"}},
        {"renamed and edited", "mv letter reply, edit reply", {"removed letter", "added reply from letter"}},
        {"renamed twice", "mv letter a, mv a reply", {"removed letter", "added reply from letter"}},
        {"names swapped by hand", "mv letter a, mv plan letter, mv a plan", {"modified letter", "modified plan"}},
        {"filed", "mv letter Old/letter", {"added Old/letter from letter", "removed letter"}},
        {"filed in a new folder", "new New/, mv New/ Bills/, mv letter Bills/letter",
            {"added Bills", "added Bills/letter from letter", "removed letter"}},
        {"filed, and the folder renamed", "mv letter Old/letter, mv Old/ New/",
            {"added New from Old", "added New/letter from letter", "removed Old", "removed letter"}},
        {"filed, saved, and the folder renamed",
            "mv letter Old/letter, new Old/.tmp, mv Old/.tmp Old/letter, mv Old/ New/",
            {"added New from Old", "added New/letter from letter", "removed Old", "removed letter"}},
        {"filed, and saved before and after the folder was renamed",
            "mv letter Old/letter, new Old/.tmp, mv Old/.tmp Old/letter, mv Old/ New/, new New/.tmp, "
            "mv New/.tmp New/letter",
            {"added New from Old", "added New/letter from letter", "removed Old", "removed letter"}},
        {"taken out of a renamed folder", "mv Old/ New/, mv New/bill bill",
            {"added New from Old", "removed Old", "removed Old/bill", "added bill from Old/bill"}},
        {"taken out, and the folder renamed", "mv Old/bill bill, mv Old/ New/",
            {"added New from Old", "removed Old", "removed Old/bill", "added bill from Old/bill"}},
        {"renamed in a renamed folder", "mv Old/ New/, mv New/bill New/paid",
            {"added New from Old", "added New/paid from Old/bill", "removed Old", "removed Old/bill"}},
        {"renamed, and the folder too", "mv Old/bill Old/paid, mv Old/ New/",
            {"added New from Old", "added New/paid from Old/bill", "removed Old", "removed Old/bill"}},
        {"deleted in a renamed folder", "mv Old/ New/, rm New/bill",
            {"added New from Old", "removed Old", "removed Old/bill"}},
        {"deleted, and the folder renamed", "rm Old/bill, mv Old/ New/",
            {"added New from Old", "removed Old", "removed Old/bill"}},
        {"deleted in a folder that was renamed twice",
            "edit Old/bill, mv Old/ A/, mv A/ New/, edit New/bill, rm New/bill",
            {"added New from Old", "removed Old", "removed Old/bill"}},
        {"deleted between two renamings", "mv Old/ A/, rm A/bill, mv A/ New/",
            {"added New from Old", "removed Old", "removed Old/bill"}},
        {"thrown away from a renamed folder", "mv Old/ New/, mv New/bill .Trash",
            {"added .Trash from Old/bill", "added New from Old", "removed Old", "removed Old/bill"}},
        {"a subfolder deleted in a renamed folder", "mv Old/ New/, rm New/Paid/tax, rm New/Paid/",
            {"added New from Old", "removed Old", "removed Old/Paid"}},
        {"deleted in a subfolder of a renamed folder", "mv Old/ New/, rm New/Paid/tax",
            {"added New from Old", "removed Old", "removed Old/Paid/tax"}},
        {"deleted, then restored into the renamed folder", "rm Old/bill, mv Old/ New/, new New/bill",
            {"added New from Old", "removed Old"}},
        {"restored between two renamings", "rm Old/bill, mv Old/ A/, new A/bill, mv A/ New/",
            {"added New from Old", "removed Old"}},
        {"a subfolder restored into the renamed folder",
            "rm Old/Paid/tax, rm Old/Paid/, mv Old/ New/, new .tmp/, new .tmp/tax, mv .tmp/ New/Paid/",
            {"added New from Old", "removed Old"}},
        {"deleted with the renamed folder", "mv Old/ New/, rm New/bill, rm New/Paid/tax, rm New/Paid/, rm New/",
            {"removed Old"}},
        {"saved before its folder was renamed", "new Old/.tmp, mv Old/.tmp Old/bill, mv Old/ New/",
            {"added New from Old", "removed Old"}},
        {"saved after its folder was renamed",
            "mv Old/ New/, new New/~1.tmp, mv New/bill New/~2.tmp, mv New/~1.tmp New/bill, rm New/~2.tmp",
            {"added New from Old", "removed Old"}},
        {"saved with a copy put aside in a renamed folder",
            "mv Old/ New/, mv New/bill New/bill~, new New/bill, rm New/bill~", {"added New from Old", "removed Old"}},
        {"swapped with the new file in a renamed folder",
            "mv Old/ New/, new New/bill.new, swap New/bill.new New/bill, rm New/bill.new",
            {"added New from Old", "removed Old"}},
        {"saved in a renamed folder, then deleted", "mv Old/ New/, new New/.tmp, mv New/.tmp New/bill, rm New/bill",
            {"added New from Old", "removed Old", "removed Old/bill"}},
        {"came and went in a renamed folder", "mv Old/ New/, new New/note, rm New/note",
            {"added New from Old", "removed Old"}},
        {"renamed over another one", "mv letter plan", {"removed letter", "modified plan"},
            {"removed letter", "added plan from letter"}},
        {"deleted", "rm letter", {"removed letter"}},
        {"thrown away, and the Trash emptied", "mv letter .Trash, rm .Trash", {"removed letter"}},
        {"filed, then deleted", "mv letter Work/letter, rm Work/letter", {"removed letter"},
            {"removed Work/letter", "removed letter"}},
        {"renamed over another one, then deleted", "mv letter plan, rm plan", {"removed letter", "removed plan"}},

        {"saved by a text editor", "new .goutputstream-1, mv .goutputstream-1 letter", {"modified letter"}},
        {"saved under a name of its own", "new letter.AbCdEf, mv letter.AbCdEf letter", {"modified letter"}},
        {"saved with a copy put aside", "mv letter letter~, new letter, rm letter~", {"modified letter"}},
        {"saved as word processors do", "new ~WRD1.tmp, mv letter ~WRL1.tmp, mv ~WRD1.tmp letter, rm ~WRL1.tmp",
            {"modified letter"}},
        {"the old file kept", "mv letter letter.bak, new letter", {"modified letter", "added letter.bak"}},
        {"swapped with the new file", "new letter.new, swap letter.new letter, rm letter.new", {"modified letter"}},
        {"saved under any name, then deleted", "new letter.new, mv letter.new letter, rm letter", {"removed letter"}},
        {"saved under any name, then thrown away", "new letter.new, mv letter.new letter, mv letter Work/letter",
            {"added Work/letter from letter", "removed letter"}},
        {"saved, then renamed", "new .tmp, mv .tmp letter, mv letter reply",
            {"removed letter", "added reply from letter"}},
        {"saved, then deleted", "new .tmp, mv .tmp letter, rm letter", {"removed letter"}},
        {"renamed, then saved", "mv letter reply, new .tmp, mv .tmp reply",
            {"removed letter", "added reply from letter"}},
        {"renamed, then saved as word processors do",
            "mv letter reply, new ~1.tmp, mv reply ~2.tmp, mv ~1.tmp reply, rm ~2.tmp",
            {"removed letter", "added reply from letter"}},

        {"a new document", "new lu1.tmp, mv lu1.tmp report", {"added report"}, {"modified report"}},
        {"a new document that is named later", "new Untitled, mv Untitled report", {"added report"}},
        {"downloaded", "new x.pdf, new Ab.part, mv Ab.part x.pdf", {"added x.pdf"}},
        {"downloaded with its name in the other", "new x.pdf.part, mv x.pdf.part x.pdf", {"added x.pdf"}},
        {"downloaded with three names", "new .org.1, mv .org.1 x.pdf.crdownload, mv x.pdf.crdownload x.pdf",
            {"added x.pdf"}},
        {"downloaded, then deleted", "new .org.1, mv .org.1 x.crdownload, mv x.crdownload x, rm x", {}},
    };
    // Never runs a script, so its items are what the older backup holds in each case.
    const Desk before;
    for (const auto& [what, steps, changes, guess] : cases) {
        for (const bool canRead : {true, false}) {
            SCOPED_TRACE(testing::Message() << what << (canRead ? "" : ", with no backup to look into"));
            Desk desk;
            desk.run(steps);
            // The files are shared by the whole test, so what the last case left has to go first.
            // The contents of the fixture aren't used here, since the builder gets its own backups
            // in each round.
            files->items.clear();
            for (const auto& [path, file] : desk.items)
                files->add(Desk::fullPath(path), {}, path.ends_with('/') ? ItemState::directory : ItemState::file);
            const auto backups = std::make_shared<FakeContents>();
            for (const auto& [path, file] : before.items)
                backups->items["1000"][Desk::fullPath(path)] =
                    path.ends_with('/') ? ItemState::directory : ItemState::file;
            // Nothing happens after the newer backup in these cases, so it equals the disk.
            for (const auto& [path, item] : files->items)
                backups->items["2000"][path] = item.state;
            builder.backupContents = canRead ? backups : nullptr;
            std::vector<std::string> lines;
            for (const ChangeEntry& entry : build(desk.events).entries) {
                // Takes off the seven characters of "/Users/". Neither the question mark nor the
                // slash of a folder is written, so that one list of expectations fits the rounds
                // with and without backups. The reference stays valid for the line below because
                // nothing is added to the vector in between.
                std::string& line = lines.emplace_back(caseName(entry.change)) += " " + entry.path.substr(7);
                if (entry.movedFrom)
                    line += " from " + entry.movedFrom->substr(7);
            }
            EXPECT_EQ(lines, canRead || guess.empty() ? changes : guess);
        }
    }
}

TEST_F(ChangeSetBuilderTest, WhatWasMovedIntoANewFolderIsListedBesideIt)
{
    const auto renamed = Kind::renamed;
    const auto folder = Kind::directory;
    // The older backup holds the documents at their first places, and "draft" already in the
    // folder "Old".
    for (const char* path : {"/Users/bill", "/Users/letter", "/Users/note", "/Users/part", "/Users/Old/draft"})
        contents->items["1000"][path] = ItemState::file;
    for (const char* path : {"/Users/Old", "/Users/Work"})
        contents->items["1000"][path] = ItemState::directory;
    for (const char* path : {"/Users/Bills", "/Users/Bills/Work", "/Users/New", "/Users/Book.rtfd"})
        files->add(path, {}, ItemState::directory);
    // "fresh" was made inside a new folder and "draft" came along with a renamed one. Both are
    // covered by the entry of their folder and have no line below.
    for (const char* path : {"/Users/Bills/bill", "/Users/Bills/fresh", "/Users/Book.rtfd/part", "/Users/New/draft",
             "/Users/New/letter", "/Users/New/note"})
        files->add(path);
    // A thing that came from elsewhere is listed beside its new folder, since the folder's entry
    // can't tell its origin. "Book.rtfd" is the exception: the part that moved into this document
    // package isn't listed under it, though its old path is still told as removed. "letter" went
    // into "Old" before that became "New", so its two steps are joined to "New/letter from
    // letter". The later edit of "note" doesn't undo its move either.
    EXPECT_THAT(told(build({
                               event(110, "/Users/Bills", Kind::created | folder, 1),
                               event(111, "/Users/bill", renamed, 2),
                               event(112, "/Users/Bills/bill", renamed, 2),
                               event(113, "/Users/Bills/fresh", Kind::created, 3),
                               event(114, "/Users/Work", renamed | folder, 4),
                               event(115, "/Users/Bills/Work", renamed | folder, 4),
                               event(116, "/Users/Book.rtfd", Kind::created | folder, 5),
                               event(117, "/Users/part", renamed, 6),
                               event(118, "/Users/Book.rtfd/part", renamed, 6),
                               // A folder that is filled first and then renamed, with a document saved in it.
                               event(120, "/Users/letter", renamed, 7),
                               event(121, "/Users/Old/letter", renamed, 7),
                               event(122, "/Users/Old/draft.sb-1", Kind::created, 8),
                               event(123, "/Users/Old/draft.sb-1", renamed, 8),
                               event(124, "/Users/Old/draft", renamed, 8),
                               event(125, "/Users/note", renamed, 9),
                               event(126, "/Users/Old/note", renamed, 9),
                               event(127, "/Users/Old", renamed | folder, 10),
                               event(128, "/Users/New", renamed | folder, 10),
                               event(129, "/Users/New/note", Kind::modified, 9),
                           })
                         .entries),
        ElementsAre("added /Users/Bills/", "added /Users/Bills/Work/ from /Users/Work",
            "added /Users/Bills/bill from /Users/bill", "added /Users/Book.rtfd/", "added /Users/New/ from /Users/Old",
            "added /Users/New/letter from /Users/letter", "added /Users/New/note from /Users/note",
            "removed /Users/Old/", "removed /Users/Work/", "removed /Users/bill", "removed /Users/letter",
            "removed /Users/note", "removed /Users/part"));
}

TEST_F(ChangeSetBuilderTest, ADocumentThatIsMovedAndThenSavedWasMoved)
{
    const auto renamed = Kind::renamed;
    for (const char* path : {"/Users/lost", "/Users/plan"})
        contents->items["1000"][path] = ItemState::file;
    for (const char* path : {"/Users/Work/new", "/Users/Work/plan"})
        files->add(path);
    // Both paths in "Work" end up with a new file ID, but in different ways. "plan" is replaced by
    // a rename from a temporary name, 3 in the place of 2, which is how programs save, so it still
    // counts as moved. "new" is removed with ID 5 and created again with ID 6, so it is another
    // document, and "lost" is simply gone.
    EXPECT_THAT(told(build({
                               event(110, "/Users/plan", renamed, 2),
                               event(111, "/Users/Work/plan", renamed, 2),
                               event(112, "/Users/Work/plan.sb-1", Kind::created, 3),
                               event(113, "/Users/Work/plan.sb-1", renamed, 3),
                               event(114, "/Users/Work/plan", renamed, 3),
                               event(120, "/Users/lost", renamed, 5),
                               event(121, "/Users/Work/new", renamed, 5),
                               event(122, "/Users/Work/new", Kind::removed, 5),
                               event(123, "/Users/Work/new", Kind::created, 6),
                           })
                         .entries),
        ElementsAre("added /Users/Work/new", "added /Users/Work/plan from /Users/plan", "removed /Users/lost",
            "removed /Users/plan"));
}

TEST_F(ChangeSetBuilderTest, ASavedDocumentHasChanged)
{
    builder.backupContents = nullptr;
    files->add("/Users/letter");
    // The rename alone looks like a move from "letter.sb-1". As that is a temporary name, it is
    // taken as a save of an existing letter, neither as a move nor as a new document.
    const auto entries = build({
                                   event(110, "/Users/letter.sb-1", Kind::created, 7),
                                   event(111, "/Users/letter.sb-1", Kind::renamed, 7),
                                   event(112, "/Users/letter", Kind::renamed, 7),
                               })
                             .entries;
    EXPECT_THAT(told(entries), ElementsAre("modified? /Users/letter"));
}

TEST_F(ChangeSetBuilderTest, FilesWithoutEventsAreFoundInTouchedFolders)
{
    // With backups to ask, these files wouldn't have to be judged by their dates alone.
    builder.backupContents = nullptr;
    // Sets where the search starts. "old" has exactly this date, 990, and isn't taken; "silent"
    // with 1500 is; "later" with 2000.5 changed after the newer backup at 2000.
    older.snapshotDate = platform::Time{990};
    files->add("/Users/f/silent", {1500});
    files->add("/Users/f/old", {990});
    files->add("/Users/f/later", {2000.5});
    files->add("/Users/f/sub", {1500}, ItemState::directory);
    files->add("/Users/f/sub/deep", {1500});
    // One event for the folder and none for any file in it. The kind decides how deep the search
    // goes.
    const auto events = [](Kind kind) { return std::vector{event(110, "/Users/f", kind | Kind::directory)}; };

    const auto touched = build(events(Kind::modified));
    // ASSERT instead of EXPECT, as the next line reads entries[0] and must not run on an empty
    // list. "deep" is missing because a modified folder is searched only one level down.
    ASSERT_THAT(told(touched.entries), ElementsAre("modified? /Users/f/silent"));
    EXPECT_EQ(touched.entries[0].evidence, Evidence::rescan);
    // With mustScan the service says that it lost track below this folder, so the search includes
    // subfolders and finds "deep" as well.
    EXPECT_THAT(told(build(events(Kind::mustScan)).entries),
        ElementsAre("modified? /Users/f/silent", "modified? /Users/f/sub/deep"));

    // No file may be looked at. The result has to say that it is incomplete, otherwise the empty
    // list would read as "nothing changed".
    builder.rescanBudget = 0;
    const auto spent = build(events(Kind::modified));
    EXPECT_THAT(spent.entries, IsEmpty());
    EXPECT_EQ(spent.rescan, Rescan::truncated);
}

TEST_F(ChangeSetBuilderTest, NothingIsCertainWhereABoundaryIsOnlyEstimated)
{
    // The older backup ends somewhere from 80 to 120, and lastEventID takes the upper end.
    older.boundaryEstimate = ClosedEventRange{80, 120};
    older.lastEventID = 120;
    contents->items["2000"] = {{"/Users/near", ItemState::file}, {"/Users/far", ItemState::file}};
    files->add("/Users/near");
    files->add("/Users/far");
    // Made by hand and not by build(), whose timeline starts at 100 and so would not cover the
    // events from 80 on.
    const EventTimeline timeline(
        {event(90, "/Users/near", Kind::modified), event(130, "/Users/far", Kind::created)}, 80, 300);
    const auto entries = builder.build("/Users", older, newer, timeline, known, true).entries;
    // Event 90 lies inside the estimate and may have come before or after the backup, so its
    // change is uncertain. Event 130 is clear of it, and "far" is certain.
    EXPECT_THAT(told(entries), ElementsAre("added /Users/far", "modified? /Users/near"));
    EXPECT_EQ(entries[1].evidence, Evidence::journal | Evidence::nearBoundary);
}

TEST_F(ChangeSetBuilderTest, WhatChangesMeanwhileIsAskedOfTheBackup)
{
    // The newer backup is given here because "a" is already off the disk. Filled from the disk, it
    // would lack "a" too.
    contents->items["1000"] = {{"/Users/a", ItemState::file}};
    contents->items["2000"] = {{"/Users/a", ItemState::file}, {"/Users/b", ItemState::file}};
    files->add("/Users/b");
    const std::vector<ChangeEvent> events{
        event(110, "/Users/a", Kind::modified), event(111, "/Users/b", Kind::created)};
    // 290 isn't above the head of 300, so it isn't news. 311 lies outside the root. That leaves
    // 310, the one event that caughtUp returns.
    const std::vector<ChangeEvent> meanwhile{
        event(290, "/Users/b", Kind::modified), event(310, "/Users/a", Kind::removed), event(311, "/x", Kind::created)};

    const auto result = build(events, 300, [&] { return meanwhile; });
    // The disk no longer has "a", but the removal at 310 came after the newer backup. The backup
    // still holds it, so it is modified and not removed.
    EXPECT_THAT(told(result.entries), ElementsAre("modified /Users/a", "added /Users/b"));
    EXPECT_EQ(result.summary(), "1 changed while indexing");
    EXPECT_THAT(result.caughtUp, ElementsAre(meanwhile[1]));

    builder.backupContents = nullptr;
    // No value means that the later events can't be had. Then any path may have changed meanwhile:
    // both count as raced, and with no backup to ask, both are uncertain.
    const auto lost = build(events, 300, [] { return std::nullopt; });
    EXPECT_THAT(told(lost.entries), ElementsAre("modified? /Users/a", "added? /Users/b"));
    EXPECT_EQ(lost.raced, 2);
    // The return type has to be written out, since a body that only throws would give void. An
    // exception from the source passes through build() instead of being taken for lost events.
    EXPECT_THROW(build(events, 300, []() -> std::optional<std::vector<ChangeEvent>> { throw std::logic_error(""); }),
        std::logic_error);
}

TEST_F(ChangeSetBuilderTest, LeavesOutWhatIsNotBackedUp)
{
    // One path is excluded itself, the other through its parent folder.
    builder.selfExclusion = {{"/Users/store"}, {"/Users/own"}};
    // Covers "cache/x" but not "cached": a shared beginning isn't enough, the path has to lie in
    // the folder.
    exclusions->excluded = {"/Users/cache"};
    for (const char* path : {"/Users/cache/x", "/Users/cached", "/Users/store", "/Users/own/file"})
        files->add(path);
    // build() puts a file without local data into the newer backup as absent. The older one
    // doesn't have it either, so it is the one transient in the summary.
    files->addPlaceholder("/Users/cloud");
    const std::vector<ChangeEvent> events{event(110, "/Users/cache/x", Kind::created),
        event(111, "/Users/cached", Kind::created), event(112, "/Users/store", Kind::created),
        event(113, "/Users/own/file", Kind::created), event(114, "/Users/cloud", Kind::created)};
    const auto result = build(events);
    EXPECT_THAT(told(result.entries), ElementsAre("added /Users/cached"));
    // The excluded file is "cache/x". The two paths under selfExclusion are in neither count; they
    // go without a word.
    EXPECT_EQ(result.summary(), "1 transient dropped, 1 excluded dropped");
    // If the exclusions can't be asked, the build fails as a whole rather than list paths that may
    // not be backed up.
    exclusions->fails = true;
    EXPECT_THROW(build(events), std::runtime_error);
}

TEST_F(ChangeSetBuilderTest, WhatTheBackupCouldNotReadIsNotInIt)
{
    contents->items["1000"] = {
        {"/Users/closed", ItemState::file}, {"/Users/F", ItemState::directory}, {"/Users/G", ItemState::directory}};
    // Fewer things than on the disk: "closed", "new" and "F" are there but didn't get into the
    // newer backup.
    contents->items["2000"] = {{"/Users/G", ItemState::directory}};
    for (const char* path : {"/Users/closed", "/Users/new"})
        files->add(path);
    for (const char* path : {"/Users/F", "/Users/G"})
        files->add(path, {}, ItemState::directory);
    const std::vector<ChangeEvent> events{event(110, "/Users/closed", Kind::metadata),
        event(111, "/Users/new", Kind::created), event(112, "/Users/F", Kind::metadata | Kind::directory),
        event(113, "/Users/G", Kind::metadata | Kind::directory)};
    const auto result = build(events);
    // The backup outweighs the disk: what it held before and lacks now is removed, even if the
    // file still exists. "G" is in both, and a metadata event on a folder gives no entry.
    EXPECT_THAT(told(result.entries), ElementsAre("removed /Users/F/", "removed /Users/closed"));
    // This is "new": it exists on the disk, but neither backup has it, so it counts as excluded
    // and not as transient.
    EXPECT_EQ(result.summary(), "1 excluded dropped");

    builder.backupContents = nullptr;
    // Without backups, a path that can't be read stands for one that the newer backup lacks. "new"
    // gets no line, as it was created after the older backup.
    files->closed = {"/Users/closed", "/Users/F", "/Users/new"};
    EXPECT_THAT(told(build(events).entries), ElementsAre("removed? /Users/F/", "removed? /Users/closed"))
        << "what this user can't read, the backup can't either";
}

TEST_F(ChangeSetBuilderTest, AsksBackupsOnlyForSoMuchAndFirstForWhatNothingElseTells)
{
    // Room for two of the three paths in each request.
    builder.contentsBatchLimit = 2;
    for (const char* path : {"/Users/a", "/Users/b", "/Users/c"})
        files->add(path);
    build({event(110, "/Users/a", Kind::modified), event(111, "/Users/b", Kind::created),
        event(112, "/Users/c", Kind::renamed)});
    // The first request passes over "a" although it comes first by name: its modified event
    // already suggests that it existed before, while created and renamed leave that open for "b"
    // and "c". The second one takes the first two in the order of their paths.
    EXPECT_THAT(
        contents->fetched, ElementsAre(ElementsAre("/Users/b", "/Users/c"), ElementsAre("/Users/a", "/Users/b")));
}

TEST(TemporaryNames, AreThoseThatProgramsSaveUnder)
{
    // A dot or tilde in front, a tilde at the end, ".sb-" with something behind it, or "tmp" and
    // "temp" as an extension in either case, even with a number after it.
    for (const char* name :
        {".hidden", "~x", "x~", "Letter.sb-1a2b-xyz", "a.TMP", "a.temp", "a.tmp.1", "(being saved)"})
        EXPECT_TRUE(ChangeSetBuilder::isTemporaryName(name)) << name;
    // The near misses: the extension has to match as a whole, so ".tmpl" doesn't count, nor does a
    // name that merely starts with "temp", nor ".sb" without the hyphen.
    for (const char* name : {"letter.txt", "a.tmpl", "template", "x.sb"})
        EXPECT_FALSE(ChangeSetBuilder::isTemporaryName(name)) << name;
}

} // namespace
} // namespace corvane
