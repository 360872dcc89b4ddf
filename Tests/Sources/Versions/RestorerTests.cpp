/*
 * Restores items from a practice backup and checks what arrives, which error is reported and what
 * is left behind. A restore measures its source, notes a temporary item in the ledger and copies;
 * tests step in between through the cancellation test and the stage callback. The ledger tests
 * then play the clean-up after a crash, with entries it must remove, keep or drop. The last tests
 * cover the choice of names and the copying of a single file.
 */
#include "Examples/PracticeMachine/PracticeMachine.h"
#include "Platform/Foundation/ItemCopy.h"
#include "Platform/Foundation/Paths.h"
#include "Sources/Versions/RestoreNaming.h"
#include "Sources/Versions/Restorer.h"
#include "Tests/Support/TestFolder.h"

#include <fcntl.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <sys/stat.h>
#include <unistd.h>

using namespace corvane;
using namespace platform;
using Kind = RestoreError::Kind;

namespace {

const auto never = [] { return false; };

class Restoring : public testing::Test {
protected:
    Restoring()
    {
        machine.addDisk("Blue");
        machine.write("Project/notes.txt", "first notes");
        machine.write("Project/Sub/deep.txt", "deep");
        machine.write("Project/cloud.txt", "");
        files::setFlags(machine.path("Project/cloud.txt"), files::datalessFlag);
        // Set before the mode below takes away the write permission that this needs.
        files::setAttribute(machine.path("Project/notes.txt"), "colour", "red");
        ::chmod(machine.path("Project/notes.txt").c_str(), 0440);
        machine.setModified("Project/notes.txt", {1'600'000'000});
        ::symlink("notes.txt", machine.path("Project/link").c_str());
        ::chmod(machine.path("Project/Sub").c_str(), 0500);
        // The backup records `Sub` without write permission. On the machine it is given back only
        // afterwards, because `deep.txt` could not be removed without it.
        backup = machine.backUp();
        ::chmod(machine.path("Project/Sub").c_str(), 0700);
        machine.remove("Project");
        machine.makeFolder("Desktop");
        reader =
            std::make_shared<VersionReader>(VersionCache::startSession(machine.path("cache")), machine.eventStoreUUID);
    }
    // Members outlive this body, so the reader is closed while the machine still exists.
    ~Restoring() override { reader->close(); }

    Restorer::Result restore(
        const std::string& file, const std::string& name, const VersionReader::CancellationTest& isCancelled = never)
    {
        const Restorer restorer(reader, ledger, [&](const std::string&) { return space; });
        return restorer.restore(
            {machine.path(file), VersionSource::backup(backup.name), machine.path(folder), name, backup.date},
            isCancelled, [&](const Restorer::Stage& stage) {
                stages.push_back(stage);
                // `std::exchange` empties the hook before calling it, so it runs only at the first
                // copying stage.
                if (stage.kind == Restorer::Stage::Kind::copying && onCopying)
                    std::exchange(onCopying, nullptr)();
            });
    }
    RestoreError errorOf(
        const std::string& file, const std::string& name, const VersionReader::CancellationTest& isCancelled = never)
    {
        try {
            restore(file, name, isCancelled);
        } catch (const RestoreError& error) {
            return error;
        }
        return RestoreError::failed("it was restored");
    }

    PracticeMachine machine;
    PracticeBackup backup;
    std::shared_ptr<VersionReader> reader;
    std::shared_ptr<RestoreLedger> ledger =
        std::make_shared<RestoreLedger>(RestoreLedger::besideStore(machine.path("store/index")));
    // Free bytes reported to the restorer. Empty means unknown, and a restore then goes ahead.
    std::optional<std::int64_t> space = 1 << 20;
    std::string folder = "Desktop";
    std::vector<Restorer::Stage> stages;
    std::function<void()> onCopying; // after measuring
};

TEST_F(Restoring, BringsItemsBackAsTheyWere)
{
    const Restorer::Result result = restore("Project", "Project");
    // 11 bytes of notes and 4 of `deep.txt` make 15; the 1 stands for the cloud file, which is
    // left out.
    EXPECT_EQ(result, (Restorer::Result{machine.path("Desktop/Project"), false, 15, 1}));
    EXPECT_EQ(machine.read("Desktop/Project/Sub/deep.txt"), "deep");
    EXPECT_EQ(files::linkTarget(result.url + "/link"), "notes.txt");
    EXPECT_FALSE(files::info(result.url + "/cloud.txt"));
    const FileInfo notes = files::info(result.url + "/notes.txt").value();
    EXPECT_EQ(notes.mode, 0440u);
    EXPECT_EQ(notes.modifiedNanoseconds, 1'600'000'000'000'000'000);
    EXPECT_EQ(files::attribute(result.url + "/notes.txt", "colour"), "red");
    // This mode can only be applied once `deep.txt` is inside, as it forbids adding files.
    EXPECT_EQ(files::info(result.url + "/Sub")->mode, 0500u);
    EXPECT_EQ(stages.back().kind, Restorer::Stage::Kind::finishing);
    EXPECT_FALSE(files::exists(ledger->url()));

    const Restorer::Result again = restore("Project/notes.txt", "Project");
    EXPECT_TRUE(again.renamed);
    EXPECT_TRUE(paths::lastComponent(again.url).starts_with("Project (restored ")) << again.url;
    EXPECT_EQ(files::read(again.url), "first notes");
    EXPECT_EQ(restore("Project/link", "link").url, machine.path("Desktop/link"));
    EXPECT_EQ(files::linkTarget(machine.path("Desktop/link")), "notes.txt");
}

TEST_F(Restoring, LeavesNothingBehindWhereItFails)
{
    EXPECT_EQ(errorOf("Project", "a/b"), RestoreError::failed("not a file name: a/b"));
    EXPECT_EQ(errorOf("Project", std::string(256, 'a')).kind(), Kind::failed);
    EXPECT_EQ(errorOf("Project", "..").kind(), Kind::failed);
    EXPECT_EQ(errorOf("Project/none", "a"), RestoreError(ReadError(ReadError::Kind::fileNotInBackup)));
    // Asked for by itself the cloud file is an error, while within its folder it is merely
    // counted.
    EXPECT_EQ(errorOf("Project/cloud.txt", "a"), RestoreError(ReadError(ReadError::Kind::onlyInCloud)));
    space = 14;
    EXPECT_EQ(errorOf("Project", "a"), RestoreError::notEnoughSpace(15, 14));
    space.reset();
    bool noted = false;
    // Cancels as soon as the ledger has an entry, when there is already something to clear away.
    // `|=` keeps the answer true after the entry is gone.
    const auto duringCopy = [&] {
        noted |= !ledger->entries().empty();
        return noted;
    };
    EXPECT_EQ(errorOf("Project", "a", duringCopy), RestoreError(Kind::cancelled));
    EXPECT_TRUE(noted);
    EXPECT_TRUE(files::contents(machine.path("Desktop")).empty());
    EXPECT_FALSE(files::exists(ledger->url()));

    folder = "Missing";
    EXPECT_EQ(errorOf("Project", "a"), RestoreError(Kind::destinationMissing));
    const std::vector<MountedSnapshot> mounted = reader->mounter().mountedSnapshots();
    ASSERT_FALSE(mounted.empty());
    folder = mounted.back().mountPoint;
    EXPECT_EQ(errorOf("Project", "a"), RestoreError(Kind::destinationInsideSnapshot)) << folder;
}

TEST_F(Restoring, FailsWhenItsSourceShrinksMeanwhile)
{
    // Runs after 15 bytes were measured and takes 4 of them away. `Sub` is 0500 in the backup as
    // well, so it has to become writable first.
    onCopying = [&] {
        ::chmod(backup.path("Project/Sub").c_str(), 0700);
        files::remove(backup.path("Project/Sub/deep.txt"));
    };
    EXPECT_EQ(errorOf("Project", "a").kind(), Kind::read);
    EXPECT_THAT(files::contents(machine.path("Desktop")), testing::IsEmpty());
}

TEST_F(Restoring, IsLeftAloneByACleanUpAndFollowsARenamedFolder)
{
    RestoreLedger other(ledger->url()); // as another process has it
    // Runs inside the restore, at each cancellation test: the second ledger must not take an item
    // still being written for a leftover.
    const auto cleanUp = [&] {
        EXPECT_THAT(other.cleanUp(), testing::IsEmpty());
        return false;
    };
    EXPECT_EQ(restore("Project", "a", cleanUp).bytes, 15);
    EXPECT_EQ(machine.read("Desktop/a/Sub/deep.txt"), "deep");

    const auto rename = [&] {
        // `a` from the restore above and the temporary item make two, so the folder is renamed in
        // the middle of the work. Only `a` remains in it afterwards: the temporary item is removed
        // although its path has changed.
        if (files::contentsIfReadable(machine.path("Desktop")).size() == 2)
            machine.move("Desktop", "Elsewhere");
        return false;
    };
    EXPECT_EQ(errorOf("Project", "b", rename).kind(), Kind::failed);
    EXPECT_THAT(files::contents(machine.path("Elsewhere")), testing::ElementsAre("a"));
    EXPECT_THAT(ledger->entries(), testing::IsEmpty());
}

TEST(RestoreLedger, NeverLeadsToTheUsersOwnFiles)
{
    const TestFolder folder;
    RestoreLedger ledger(folder / "restores-in-progress.json");
    files::createFolders(folder / "documents");
    files::writeQuickly(folder / "documents/a", "x");
    ASSERT_EQ(::symlink("documents", (folder / ".corvane-restore-link").c_str()), 0);
    // A C call would read this entry only up to the zero byte, which leaves `documents`. The slash
    // at the end of the second follows the link to the same folder, and the third depends on the
    // working directory. The clean-up removes nothing for them and drops all three.
    ledger.add(folder / "documents" + '\0' + "/.corvane-restore-1");
    ledger.add(folder / ".corvane-restore-link/");
    ledger.add(".corvane-restore-2");
    EXPECT_THAT(ledger.cleanUp(), testing::IsEmpty());
    EXPECT_TRUE(files::exists(folder / "documents/a"));
    EXPECT_THAT(ledger.entries(), testing::IsEmpty());
}

TEST(RestoreLedger, RemembersAnyPathUntilItsDiskIsBack)
{
    const TestFolder folder;
    RestoreLedger ledger(folder / "restores-in-progress.json");
    // `%41` would turn into `A` if it were percent-decoded, and the byte 0xff is not valid UTF-8,
    // so the ledger has to return the exact bytes.
    const std::string left = folder / "100%41 \xff/.corvane-restore-1";
    files::createFolders(paths::parent(left)); // a mount point without its disk
    ledger.add(left);
    // The parent is there but empty, so the disk may be away and the entry is kept. In the next
    // test an entry missing from a folder that holds other things is dropped.
    EXPECT_THAT(ledger.cleanUp(), testing::IsEmpty());
    files::createFolders(left);
    EXPECT_EQ(ledger.cleanUp(), std::vector{left});
}

TEST(RestoreLedger, RemovesWhatACrashLeft)
{
    const TestFolder folder;
    RestoreLedger ledger(folder / "restores-in-progress.json");
    const std::string left = folder / ".corvane-restore-1";
    const std::string alien = folder / "documents";
    const std::string unplugged = "/nowhere/disk/.corvane-restore-2";
    files::createFolders(left + "/sub", 0700);
    // The folder around this file becomes read-only next, so the clean-up has to make it writable
    // before it can delete the file.
    files::writeQuickly(left + "/sub/file", "x");
    ::chmod((left + "/sub").c_str(), 0500);
    files::createFolders(alien);
    for (const std::string& path : {left, alien, unplugged, folder / ".corvane-restore-gone"})
        ledger.add(path);
    EXPECT_TRUE(files::read(ledger.url()).starts_with("[\"\\/")) << "slashes are escaped";
    // `documents` lacks the prefix and stays, though its entry goes. The path whose parent does
    // not exist waits for its disk.
    EXPECT_EQ(ledger.cleanUp(), std::vector{left});
    EXPECT_FALSE(files::exists(left));
    EXPECT_TRUE(files::exists(alien));
    EXPECT_EQ(ledger.entries(), std::vector{unplugged});
    ledger.remove(unplugged);
    EXPECT_FALSE(files::exists(ledger.url()));
}

TEST(RestoreNaming, FindsNamesThatFit)
{
    const Calendar calendar("UTC");
    const Time date = calendar.date({2026, 10, 6, 14, 10, 0}).value();
    const auto name = [&](const std::string& given, int attempt) {
        return RestoreNaming::restoredName(given, date, attempt, calendar);
    };
    EXPECT_EQ(name("Report.pages", 1), "Report (restored 2026-10-06 14.10).pages");
    EXPECT_EQ(name("Report.pages", 2), "Report (restored 2026-10-06 14.10) 2.pages");
    // A leading dot starts no extension, so the date goes to the end.
    EXPECT_EQ(name(".profile", 1), ".profile (restored 2026-10-06 14.10)");
    std::string accents;
    for (int index = 0; index < 100; ++index)
        accents += "e\u0301"; // three bytes, one character
    // The date part takes 28 bytes and ".txt" 4, which leaves 223 of the 255. 74 letters of three
    // bytes fill 222, so the name has 254; with one letter less it would have 251 and miss the
    // lower bound.
    const std::string shortened = name(accents + ".txt", 1);
    EXPECT_LE(shortened.size(), 255u);
    EXPECT_GT(shortened.size(), 252u);
    EXPECT_EQ(shortened.find(" (") % 3, 0u) << "no letter lost only its accent";
    EXPECT_LE(name(std::string(300, '\xff'), 1).size(), 255u);

    const TestFolder folder;
    EXPECT_EQ(RestoreNaming::firstFreeName("a", folder.path(), date, calendar), "a");
    ::symlink("nowhere", (folder / "a").c_str());
    // The link leads nowhere, but its name is taken; a check that follows links would call it
    // free.
    EXPECT_EQ(RestoreNaming::firstFreeName("a", folder.path(), date, calendar), name("a", 1));
}

TEST(ItemCopy, KeepsHolesAndNeverReplaces)
{
    const TestFolder folder;
    {
        const Descriptor file(::open((folder / "a").c_str(), O_WRONLY | O_CREAT, 0600));
        for (int megabytes = 0; megabytes < 15; ++megabytes)
            ASSERT_EQ(::pwrite(file.get(), "data", 4, megabytes << 20), 4);
        // The last data ends just past 14 MiB and the file grows to 16, so it ends in a hole. A
        // copy that stopped after the data would be too short.
        ASSERT_EQ(::ftruncate(file.get(), 16 << 20), 0);
        const Descriptor copy(::open((folder / "b").c_str(), O_WRONLY | O_CREAT, 0600));
        files::copyContent(folder / "a", copy.get(), [](std::int64_t) {});
    }
    EXPECT_EQ(files::read(folder / "a"), files::read(folder / "b"));
    struct stat status;
    ASSERT_EQ(::stat((folder / "b").c_str(), &status), 0);
    // Counts allocated blocks of 512 bytes instead of the length; with its holes filled the copy
    // would need 16 MiB.
    EXPECT_LT(status.st_blocks * 512, 4 << 20);
    // A plain rename would replace `b`. This one fails and leaves `a` in place, as the move to `c`
    // shows.
    EXPECT_THROW(files::moveToFreeName(folder / "a", folder / "b"), SystemError);
    files::moveToFreeName(folder / "a", folder / "c");
    EXPECT_FALSE(files::exists(folder / "a"));
}

} // namespace
