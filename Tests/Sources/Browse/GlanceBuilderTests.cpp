/*
 * Checks how GlanceBuilder makes a page of changed and deleted documents from the changes of
 * several backups. The fixture collects inputs from the newest backup to the oldest, replaces the
 * disk by a set of paths, and renders each section as short texts for comparison. Most tests
 * follow one document through later moves, restores and deletions, since an older deletion counts
 * only if nothing newer shows that the document is back. The remaining ones cover packages,
 * backups before the window, and the quick estimate that pending() makes from a plain list of
 * changes.
 */
#include "Platform/Foundation/Files.h"
#include "Sources/Backups/Disks/LiveFileSystem.h"
#include "Sources/Browse/Glance/GlanceBuilder.h"
#include "Tests/Sources/Browse/Samples.h"
#include "Tests/Support/TestFolder.h"

#include <gmock/gmock.h>

#include <set>

using namespace corvane;
using platform::Time;
using testing::ElementsAre;
using testing::IsEmpty;
using Kind = BrowseChange::Kind;

namespace {

const std::string home = "/Users/a";

bool hasDotName(const std::string& path, bool) { return path.find("/.") != path.npos; }
// Also true for an app folder directly in the home folder, which the pending test uses to show
// that the outermost folder is not taken for a project.
bool isProject(const std::string& folder) { return folder.ends_with("/app"); }

class GlanceBuild : public testing::Test {
protected:
    /// The next older backup; the first one is the newest.
    GlanceBackupInput& backup(std::vector<BrowseChange> shown)
    {
        GlanceBackupInput& input = inputs_.emplace_back();
        input.backup = BrowseBackup::forKey(key_, BackupTrust::exact);
        key_ -= 3600;
        input.shown = std::move(shown);
        return input;
    }

    // Runs the builder on everything collected so far. It may be called repeatedly with different
    // queries, as it leaves the inputs alone.
    Glance build(GlanceQuery query = {})
    {
        query.now = {1000000};
        const auto lookup = [&](const std::string& path) {
            // Gives a third answer besides found and missing, so that a test can tell "not there"
            // from "cannot be told".
            if (path.find("unreadable") != path.npos)
                return FileLookup::unknown();
            return onMac_.contains(path) ? FileLookup::found({}) : FileLookup::missing();
        };
        return GlanceBuilder::build(query, std::nullopt, inputs_, std::nullopt, home, hasDotName, lookup, isProject);
    }

    static std::vector<std::string> told(const GlanceSection& section)
    {
        std::vector<std::string> texts;
        for (const GlanceItem& item : section.items) {
            // Cuts off everything up to the home folder, including the section's prefix and the
            // "folder:" of a grouped row. So "/A x3 in 0" is a folder row with three changes that
            // is in no backup.
            std::string text = item.id.substr(item.id.find(home) + home.size());
            text += " x" + std::to_string(item.changeCount) + " in " + std::to_string(item.backupCount);
            text += item.movedTo ? " to " + *item.movedTo : "";
            texts.push_back(text);
        }
        return texts;
    }

    std::vector<GlanceBackupInput> inputs_;
    std::set<std::string> onMac_;
    std::int64_t key_ = 900000;
};

BrowseChange at(const std::string& path, Kind kind = Kind::modified) { return change(home + path, kind); }

// The folder flag makes the move speak for the documents below the path as well, which the tests
// on restored documents depend on.
BrowseChange movedFolder(const std::string& from, const std::string& to)
{
    BrowseChange change = moved(home + from, home + to);
    change.isFolder = true;
    return change;
}

} // namespace

TEST_F(GlanceBuild, TheNewestChangeOfADocumentDecides)
{
    backup({at("/D/twice.txt"), at("/D/gone.txt", Kind::deleted), at("/D/touched.txt", Kind::metadata),
        at("/D/program.bin"), at("/D/back.txt", Kind::deleted), at("/D/unreadable.txt", Kind::deleted)});
    backup({at("/D/twice.txt", Kind::added), at("/D/gone.txt", Kind::added), at("/D/touched.txt")}).hidden = 4;
    onMac_.insert(home + "/D/back.txt");

    // Of the nine changes, five belong to listed rows: two each for twice.txt and gone.txt, one
    // for unreadable.txt. The other four make up otherVisible: both of touched.txt, program.bin,
    // and the deletion of back.txt, which is on the Mac again.
    const Glance glance = build();
    EXPECT_THAT(told(glance.changed()), ElementsAre("/D/twice.txt x2 in 2"));
    EXPECT_THAT(told(glance.deleted()), ElementsAre("/D/gone.txt x2 in 1", "/D/unreadable.txt x1 in 0"));
    EXPECT_EQ(glance.deleted().items[0].existsOnMac, false);
    // A failed lookup keeps the document among the deleted, but its presence stays open instead of
    // false.
    EXPECT_EQ(glance.deleted().items[1].existsOnMac, std::nullopt);
    EXPECT_EQ(glance.changed().items[0].backup.id, 900000);
    EXPECT_EQ(glance.backups.size(), 2u);
    EXPECT_EQ(glance.hidden, 4);
    EXPECT_EQ(glance.otherVisible, 4);
    ASSERT_EQ(glance.tallies.size(), 2u);
    EXPECT_EQ(glance.tallies[1].changed, 1);
    EXPECT_EQ(glance.tallies[1].deleted, 1); // a folder of three

    GlanceQuery none;
    // A limit of zero empties the list, yet the total still counts both documents.
    none.deletedLimit = 0;
    EXPECT_THAT(told(build(none).deleted()), IsEmpty());
    EXPECT_EQ(build(none).deleted().total, 2);
}

TEST_F(GlanceBuild, MovesAreNoDeletions)
{
    // The deletion of old.txt is explained by its move and shows as a change of new.txt. A move to
    // the Trash is no such excuse: trashed.txt stays deleted and its row tells where it went.
    backup({moved(home + "/D/old.txt", home + "/D/new.txt"), at("/D/old.txt", Kind::deleted),
        moved(home + "/D/trashed.txt", home + "/.Trash/trashed.txt"), at("/D/trashed.txt", Kind::deleted),
        moved(home + "/D/away.txt", home + "/.Trash/away.txt")});
    const Glance glance = build();
    EXPECT_THAT(told(glance.changed()), ElementsAre("/D/new.txt x1 in 1"));
    EXPECT_THAT(told(glance.deleted()), ElementsAre("/D/trashed.txt x2 in 0 to /Users/a/.Trash/trashed.txt"));
    EXPECT_EQ(glance.tallies.front().deleted, 2);
    EXPECT_EQ(glance.tallies.front().changed, 1);
}

TEST_F(GlanceBuild, WhatWasRestoredToAMovedFolderIsBack)
{
    // A deletion is followed through the moves in the same or newer backups: /D/A/back.txt becomes
    // /D/B/back.txt, then /C/back.txt, which exists. The move to /D/elsewhere is older than the
    // deletion, so the lost.txt found there proves nothing.
    backup({movedFolder("/D/B", "/C")});
    backup({movedFolder("/D/A", "/D/B"), at("/D/A/back.txt", Kind::deleted), at("/D/A/lost.txt", Kind::deleted)});
    backup({movedFolder("/D/A", "/D/elsewhere"), at("/D/A/elsewhere.txt", Kind::added)});
    onMac_.insert(home + "/C/back.txt");
    onMac_.insert(home + "/D/elsewhere/lost.txt");
    EXPECT_THAT(told(build().deleted()), ElementsAre("/D/A/lost.txt x1 in 0"));
}

TEST_F(GlanceBuild, WhatWasRestoredToAMovedFolderMayHaveMovedOn)
{
    // Both documents were deleted in /A and added again in /B. renamed.txt is then followed by its
    // own move to /C/new.txt, which exists. "renamed since.txt" is not on the Mac under its last
    // path, but the newest backup still has a change of it in /C, so it is no loss either.
    backup({movedFolder("/B", "/C"), moved(home + "/B/renamed.txt", home + "/C/new.txt"), at("/C/renamed since.txt")});
    backup({at("/B/renamed.txt", Kind::added), at("/B/renamed since.txt", Kind::added)});
    backup({movedFolder("/A", "/B"), at("/A/renamed.txt", Kind::deleted), at("/A/renamed since.txt", Kind::deleted)});
    onMac_.insert(home + "/C/new.txt");
    EXPECT_THAT(told(build().deleted()), IsEmpty());
}

TEST_F(GlanceBuild, AnotherFolderOfTheNameHidesNoLoss)
{
    // The name /B belongs to three folders in turn. What came from /A went on to /C, and the
    // present /B is the former /D. So the documents now in /B must not excuse the deletions in /A,
    // although their names match.
    backup({at("/B/1.txt"), moved(home + "/B/2.txt", home + "/B/new.txt")});
    backup({movedFolder("/B", "/C"), movedFolder("/D", "/B"), at("/B/3.txt")});
    backup({movedFolder("/B", "/Old"), movedFolder("/A", "/B"), at("/A/1.txt", Kind::deleted),
        at("/A/2.txt", Kind::deleted), at("/A/3.txt", Kind::deleted), at("/D/4.txt", Kind::deleted), at("/B/4.txt")});
    onMac_ = {home + "/B/1.txt", home + "/B/new.txt", home + "/B/3.txt"};
    EXPECT_THAT(told(build().deleted()), ElementsAre("/A x3 in 0", "/D/4.txt x1 in 0"));

    // The same swap within a single backup: both 1.txt are lost, and neither deletion may be taken
    // for the other.
    inputs_.clear();
    onMac_.clear();
    backup({movedFolder("/B", "/Old"), movedFolder("/A", "/B"), at("/A/1.txt", Kind::deleted),
        at("/B/1.txt", Kind::deleted)});
    EXPECT_THAT(told(build().deleted()), ElementsAre("/A/1.txt x1 in 0", "/B/1.txt x1 in 0"));
}

TEST_F(GlanceBuild, WhatCameOutOfTheTrashIsBack)
{
    const std::string desktopTrash = platform::folders::applicationSupport() + "/Trash/files";
    // Nothing is on the Mac here, so the move out of the Trash alone shows that a.txt is back.
    // b.txt returned under another name, which leaves its old path deleted. The two moves and the
    // deletion of a.txt are the three other changes.
    backup({moved(desktopTrash + "/a.txt", home + "/D/a.txt"), moved(home + "/.Trash/b.txt", home + "/D/other.txt")});
    backup({at("/D/a.txt", Kind::deleted), at("/D/b.txt", Kind::deleted)});
    const Glance glance = build();
    EXPECT_THAT(told(glance.deleted()), ElementsAre("/D/b.txt x1 in 0"));
    EXPECT_THAT(told(glance.changed()), IsEmpty());
    EXPECT_EQ(glance.otherVisible, 3);
}

TEST_F(GlanceBuild, APackageIsOneDocument)
{
    const std::string song = home + "/D/Song.band";
    const std::string letter = home + "/D/Letter.pages";
    // A change of the package folder itself that touches only metadata. It adds to the count of
    // Letter.pages but must not set the kind of the row, while Alone.pages has nothing else and is
    // therefore not listed.
    BrowseChange touched = inPackage(letter, letter);
    touched.isFolder = true;
    touched.kind = Kind::metadata;
    BrowseChange alone = inPackage(home + "/D/Alone.pages", home + "/D/Alone.pages");
    alone.isFolder = true;
    alone.kind = Kind::metadata;
    GlanceBackupInput& input = backup({inPackage(letter, letter + "/Index.zip"), inPackage(letter, letter + "/a.jpg"),
        touched, inPackage(song, song + "/tape"), alone});
    FolderRow row;
    row.path = song;
    // The row's counts add up to 7 and take precedence over the single change of the package that
    // is shown.
    row.counts = {2, 0, 5, 0};
    input.packages = {row};
    const Glance glance = build();
    EXPECT_THAT(told(glance.changed()), ElementsAre("/D/Letter.pages x3 in 1", "/D/Song.band x7 in 1"));
    EXPECT_EQ(glance.changed().items[0].change.kind, Kind::modified);
    EXPECT_EQ(glance.otherVisible, 1);
}

TEST_F(GlanceBuild, BackupsBeforeTheWindowOnlyCompleteTheOldestBar)
{
    backup({at("/D/a.txt")});
    // A thinned backup before the window adds b.txt and c.txt to the bar of the next kept backup,
    // but neither to the lists nor to the hidden count. The bar then has two changed, one deleted
    // and one folded backup, and begins at the time in previousKept.
    GlanceBackupInput& removed = backup({at("/D/b.txt"), at("/D/c.txt", Kind::deleted)});
    removed.backup.isThinned = true;
    removed.beforeWindow = true;
    removed.hidden = 7;
    removed.previousKept = Time{5};
    const Glance glance = build();
    EXPECT_THAT(told(glance.changed()), ElementsAre("/D/a.txt x1 in 1"));
    EXPECT_THAT(told(glance.deleted()), IsEmpty());
    EXPECT_EQ(glance.backups.size(), 1u);
    EXPECT_EQ(glance.hidden, 0);
    EXPECT_EQ(glance.otherVisible, 0);
    ASSERT_EQ(glance.tallies.size(), 1u);
    EXPECT_EQ(glance.tallies.front().changed, 2);
    EXPECT_EQ(glance.tallies.front().deleted, 1);
    EXPECT_EQ(glance.tallies.front().folded, 1);
    EXPECT_EQ(glance.tallies.front().since, Time{5});
}

TEST_F(GlanceBuild, NothingIsAPageToo)
{
    const Glance glance = build();
    EXPECT_TRUE(glance.isEmpty());
    EXPECT_FALSE(glance.hasKnownBackup());
    EXPECT_EQ(glance.days, 7);
    EXPECT_EQ(glance.otherVisible, 0);
}

TEST_F(GlanceBuild, AFolderThatCameOrWentMayHoldDocuments)
{
    BrowseChange hidden = at("/.cache/", Kind::added);
    hidden.hidden = HiddenReason();
    // Each case is checked twice, by the bar of a full build and by pending(), so that both agree
    // on which folder changes may conceal documents. A deleted folder counts even when it went to
    // the Trash, but not when a move to another place explains it.
    const struct {
        std::vector<BrowseChange> changes;
        bool mayHoldDocuments;
    } cases[] = {
        {{at("/Photos/", Kind::added)}, true},
        {{at("/Taxes/", Kind::deleted)}, true},
        {{at("/Taxes/", Kind::deleted), moved(home + "/Taxes", home + "/.Trash/Taxes/")}, true},
        {{at("/Replaced/")}, true},
        {{at("/Old/", Kind::deleted), moved(home + "/Old", home + "/New/")}, false},
        {{hidden, at("/Seen/", Kind::metadata), at("/Editor.app/", Kind::added), at("/data.bin")}, false},
    };
    for (const auto& [changes, mayHoldDocuments] : cases) {
        SCOPED_TRACE(changes.front().path);
        inputs_.clear();
        backup(changes);
        const Glance glance = build();
        EXPECT_TRUE(glance.isEmpty());
        EXPECT_EQ(glance.tallies.front().hasFolderChange, mayHoldDocuments);
        const GlancePending pending = GlanceBuilder::pending(changes, hasDotName, home, isProject, false);
        EXPECT_EQ(pending.mayBeIncomplete, mayHoldDocuments);
        EXPECT_FALSE(pending.hasGap);
    }
}

TEST(GlancePending, CountsDocumentsAndProjects)
{
    // The ten files in the project make the one project. The six documents are a.txt, b.txt,
    // direct.txt, x.txt, y.txt with its move as one, and the package as one. Metadata changes,
    // inferred deletions and hidden changes are left out.
    std::vector<BrowseChange> changes = files(home + "/Projects/app/src", 10);
    changes.push_back(at("/Documents/a.txt"));
    changes.push_back(at("/b.txt"));
    changes.push_back(at("/app/direct.txt")); // the outermost folder is no project
    changes.push_back(at("/touched.txt", Kind::metadata));
    changes.push_back(at("/guess.txt", Kind::deleted));
    changes.back().certainty = BrowseChange::Certainty::inferred;
    changes.push_back(at("/hidden.txt"));
    changes.back().hidden = HiddenReason{HiddenReason::Kind::yourChoice, home};
    changes.push_back(moved(home + "/x.txt", home + "/.Trash/x.txt"));
    changes.push_back(at("/x.txt", Kind::deleted));
    changes.push_back(moved(home + "/y.txt", home + "/z.txt"));
    changes.push_back(at("/y.txt", Kind::deleted));
    const std::string letter = home + "/Documents/Letter.pages";
    changes.push_back(inPackage(letter, letter + "/1"));
    changes.push_back(inPackage(letter, letter + "/2"));

    const GlancePending pending = GlanceBuilder::pending(changes, hasDotName, home, isProject, false);
    EXPECT_EQ(pending, (GlancePending{6, 1}));
}

TEST(GlanceProjects, AreToldByWhatTheyHold)
{
    const TestFolder folder;
    LiveFileSystem files;
    // A Makefile alone does not make a folder a project; package.json beside it does. This test
    // uses a real folder, because the markers are read through the file system.
    platform::files::writeQuickly(folder / "Makefile", "");
    EXPECT_FALSE(GlanceBuilder::markerEntriesMatch(folder.path(), files));
    platform::files::writeQuickly(folder / "package.json", "{}");
    EXPECT_TRUE(GlanceBuilder::markerEntriesMatch(folder.path(), files));
}
