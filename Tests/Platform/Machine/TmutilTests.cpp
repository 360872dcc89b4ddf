/*
 * Runs the practice machine's tmutil and checks its output, its exit codes and what it does to the
 * backups. The fixture gives each test a fresh machine, and its helpers turn printed output into a
 * property list or into lines. Tests that need a certain working folder start the program through
 * runProcess instead, and one calls compareTrees directly. Where a backup runs in the background,
 * the test polls until it is over before it looks at the disk.
 */
#include "Examples/PracticeMachine/PracticeMachine.h"
#include "Platform/Foundation/MachineRoot.h"
#include "Platform/Foundation/Paths.h"
#include "Platform/Foundation/PropertyList.h"
#include "Platform/Foundation/Text.h"
#include "Platform/Machine/BackupName.h"
#include "Platform/Machine/BackupStatus.h"
#include "Platform/Machine/TreeComparison.h"

#include <gmock/gmock.h>
#include <sys/resource.h>
#include <unistd.h>

using namespace platform;
using namespace platform::timemachine;
using testing::EndsWith;
using testing::HasSubstr;

namespace {

class Tmutil : public testing::Test {
protected:
    // A failed command is reported together with its error text, but does not end the test: the
    // output is parsed all the same.
    PropertyList list(const std::vector<std::string>& arguments) const
    {
        const ProcessResult result = machine.tmutil(arguments);
        EXPECT_EQ(result.exitCode, 0) << result.errors;
        return PropertyList::parse(result.output);
    }
    std::vector<std::string> lines(const std::vector<std::string>& arguments) const
    {
        std::vector<std::string> found = split(machine.tmutil(arguments).output, '\n');
        // The closing newline leaves an empty piece at the end: "a\nb\n" is split into a, b and an
        // empty string, which is dropped.
        found.pop_back();
        return found;
    }

    PracticeMachine machine;
};

TEST_F(Tmutil, TellsDestinationsAndWhetherTheyAreThere)
{
    EXPECT_TRUE(list({"destinationinfo", "-X"})["Destinations"]->array()->empty());
    const std::string disk = machine.addDisk("Backups");
    const std::string server = machine.addServer("nas");
    machine.backUp({.to = disk});

    // Copied and not referred to, because the property list that owns the array is a temporary
    // that ends with this statement.
    const PropertyArray entries = *list({"destinationinfo", "-X"})["Destinations"]->array();
    ASSERT_EQ(entries.size(), 2u);
    EXPECT_EQ(*entries[0]["ID"]->text(), disk);
    EXPECT_EQ(*entries[0]["Name"]->text(), "Backups");
    EXPECT_EQ(*entries[0]["Kind"]->text(), "Local");
    EXPECT_EQ(*entries[0]["MountPoint"]->text(), machine.diskFolder("Backups"));
    EXPECT_EQ(entries[0]["LastDestination"]->integer(), 1);
    EXPECT_EQ(*entries[1]["ID"]->text(), server);
    EXPECT_EQ(*entries[1]["Kind"]->text(), "Network");
    EXPECT_EQ(*entries[1]["URL"]->text(), "smb://nas/Backups");
    EXPECT_EQ(entries[1]["MountPoint"], nullptr);

    // A detached disk stays among the destinations and only loses its mount point; a key that is
    // missing reads as a null pointer.
    machine.detach("Backups");
    EXPECT_EQ((*list({"destinationinfo", "-X"})["Destinations"]->array())[0]["MountPoint"], nullptr);
}

TEST_F(Tmutil, TellsWhatARunningBackupDoes)
{
    const std::string disk = machine.addDisk("Backups");
    machine.write("a", "a");
    EXPECT_EQ(list({"status", "-X"})["Running"]->integer(), 0);
    std::map<std::string, PropertyList> seen;
    // The status is asked for from within the step handler, so it describes the phase being
    // reported. A phase with several steps keeps the last answer.
    machine.backUp({.onStep = [&](const std::string& phase, const CopyProgress&) {
        seen[phase] = list({"status", "-X"});
    }});
    // Has to come before the look-up below, since the map's operator would add an empty entry for
    // a phase that never came.
    ASSERT_EQ(seen.count(phase::copying), 1u);
    const PropertyList copying = seen[phase::copying];
    EXPECT_EQ(copying["Running"]->integer(), 1);
    EXPECT_EQ(*copying["BackupPhase"]->text(), "Copying");
    EXPECT_EQ(*copying["DestinationID"]->text(), disk);
    EXPECT_EQ(*copying["DestinationMountPoint"]->text(), machine.diskFolder("Backups"));
    EXPECT_TRUE((*copying["Progress"])["Percent"]->number());
    EXPECT_EQ((*copying["Progress"])["files"]->integer(), 1);
    EXPECT_EQ(*seen[phase::thinning]["BackupPhase"]->text(), "ThinningPostBackup");
    EXPECT_EQ(list({"status", "-X"})["Running"]->integer(), 0);
}

TEST_F(Tmutil, ListsBackupsAndSnapshots)
{
    EXPECT_TRUE(machine.tmutil({"listbackups"}).output.empty());
    EXPECT_TRUE(machine.tmutil({"latestbackup"}).output.empty());
    machine.addDisk("Backups");
    machine.write("a", "a");
    const Time last = *dateOfName("2024-03-05-141502");
    const std::vector<PracticeBackup> backups = machine.backUpHourly(3, last);

    const std::vector<std::string> listed = lines({"listbackups"});
    ASSERT_EQ(listed.size(), 3u);
    EXPECT_THAT(listed.back(), EndsWith("/2024-03-05-141502.backup/2024-03-05-141502.backup"));
    EXPECT_THAT(listed.back(), HasSubstr("/Volumes/.timemachine/"));
    EXPECT_EQ(files::read(listed.back() + "/Data" + machine.path("a")), "a");
    EXPECT_EQ(lines({"latestbackup"}), std::vector{listed.back()});

    const std::vector<std::string> dates = lines({"listlocalsnapshotdates"});
    // One heading line, which ends in a colon, and three dates.
    ASSERT_EQ(dates.size(), 4u);
    EXPECT_THAT(dates.front(), EndsWith(":"));
    // The snapshot has a date of its own, 14:14:17, which is 45 seconds before the 14:15:02 that
    // names the backup.
    EXPECT_EQ(dates.back(), "2024-03-05-141417");

    ASSERT_EQ(machine.tmutil({"delete", listed.front()}).exitCode, 0);
    EXPECT_EQ(lines({"listbackups"}).size(), 2u);
    EXPECT_EQ(machine.destination("Backups").backups.size(), 2u);
    machine.detach("Backups");
    EXPECT_TRUE(machine.tmutil({"listbackups"}).output.empty());
}

TEST_F(Tmutil, DeletesTheVeryBackupThatAPathNames)
{
    machine.addDisk("Backups");
    const PracticeBackup backup = machine.backUp();
    const std::string copy = paths::append(machine.folder(), "old disk");
    ProcessOptions inCopy;
    inCopy.folder = copy;
    ASSERT_EQ(runProcess("/bin/cp", {"-a", machine.diskFolder("Backups") + "/.timemachine", copy}, 60)->exitCode, 0);
    const std::string tmutil = platform::machine::path(platform::machine::tmutil);
    // Inside the copied folder the name is an existing relative path, so it must be taken as that
    // path and refused, instead of deleting the real backup with the same date. Run from
    // elsewhere, the same argument falls back to being a date.
    EXPECT_EQ(runProcess(tmutil, {"delete", backup.name + ".backup"}, 60, inCopy)->exitCode, 1);
    EXPECT_TRUE(files::exists(backup.folder));
    EXPECT_EQ(machine.tmutil({"delete", backup.name + ".backup"}).exitCode, 0) << "a date, as there is no such path";
    EXPECT_FALSE(files::exists(backup.folder));
}

TEST_F(Tmutil, ComparesBackups)
{
    machine.addDisk("Backups");
    machine.write("same", "same");
    machine.write("grown", "a");
    machine.write("old folder/a", "a");
    const PracticeBackup older = machine.backUp();
    machine.write("grown", "aa");
    machine.remove("old folder");
    machine.write("new folder/a", "a");
    const PracticeBackup newer = machine.backUp();

    const PropertyList result = list({"compare", "-X", older.folder, newer.folder});
    const PropertyArray& changes = *result["Changes"]->array();
    // The unchanged file is left out, and a folder that came or went counts as one change, without
    // an entry for the file inside it.
    ASSERT_EQ(changes.size(), 3u);
    EXPECT_EQ(*(*changes[0]["RemovedItem"])["Path"]->text(), older.path("old folder"));
    EXPECT_EQ((*changes[0]["RemovedItem"])["Size"], nullptr) << "a folder has none";
    EXPECT_EQ(*(*changes[1]["NewerItem"])["Path"]->text(), newer.path("grown"));
    EXPECT_EQ((*changes[1]["NewerItem"])["Size"]->integer(), 2);
    EXPECT_EQ((*changes[1]["OlderItem"])["Size"]->integer(), 1);
    EXPECT_EQ(*changes[1]["Differences"]->array()->front().text(), "size");
    EXPECT_EQ(*(*changes[2]["AddedItem"])["Path"]->text(), newer.path("new folder"));
}

TEST_F(Tmutil, DoesNotCallFilesEqualThatItCanNotRead)
{
    // Both files have three bytes and the same modification time, so nothing but reading their
    // contents can tell them apart.
    for (const char* file : {"one", "two"}) {
        machine.write(file, file);
        machine.setModified(file, Time{1e9});
    }
    rlimit limit;
    ASSERT_EQ(::getrlimit(RLIMIT_NOFILE, &limit), 0);
    // With a soft limit of 0 no further descriptor can be opened, so reading must fail. The hard
    // limit is kept, which allows the old soft limit to be restored afterwards.
    const rlimit none{0, limit.rlim_max};
    ASSERT_EQ(::setrlimit(RLIMIT_NOFILE, &none), 0);
    EXPECT_THROW(compareTrees(machine.path("one"), machine.path("two"), nullptr), SystemError);
    ::setrlimit(RLIMIT_NOFILE, &limit);
}

TEST_F(Tmutil, AnswersForEveryPathAsItWasGiven)
{
    machine.write("Marked/a", "a");
    machine.write("odd \xff <name>/a", "a");
    ASSERT_EQ(machine.tmutil({"addexclusion", machine.path("Marked")}).exitCode, 0);
    // The first two lie in the excluded folder, one of them without existing. The other two hold a
    // byte that is not valid UTF-8 and characters that XML has to escape, and the last also has a
    // doubled slash; each must come back unchanged.
    const std::vector<std::string> paths = {machine.path("Marked/a"), machine.path("Marked/gone"),
        machine.path("odd \xff <name>/a"), machine.path("odd \xff <name>/") + "/a"};
    std::vector<std::string> arguments = {"isexcluded", "-X"};
    arguments.insert(arguments.end(), paths.begin(), paths.end());
    const PropertyList answers = list(arguments);
    for (std::size_t i = 0; i < paths.size(); ++i) {
        const PropertyList& answer = answers.array()->at(i);
        EXPECT_EQ(*answer["Path"]->text(), paths[i]);
        EXPECT_EQ(answer["IsExcluded"]->integer(), i < 2 ? 1 : 0);
    }

    // A relative path is resolved against the working folder to find the answer, yet printed as it
    // was given.
    ProcessOptions inFolder;
    inFolder.folder = machine.path("Marked");
    const auto answer =
        runProcess(platform::machine::path(platform::machine::tmutil), {"isexcluded", "a"}, 60, inFolder);
    ASSERT_TRUE(answer);
    EXPECT_EQ(answer->output, "[Excluded]    a\n");
}

TEST_F(Tmutil, StartsBackupsInTheBackground)
{
    machine.write("a", "a");
    const ProcessResult refused = machine.tmutil({"startbackup"});
    EXPECT_EQ(refused.exitCode, 1);
    EXPECT_EQ(refused.errors, "No backup destination is set up.\n");

    machine.addDisk("Backups");
    ASSERT_EQ(machine.tmutil({"startbackup", "--at", "2024-03-05-141502"}).exitCode, 0);
    // Without --block the command returns while the backup may still be running.
    while (BackupStatus::isRunning())
        ::usleep(10'000);
    ASSERT_EQ(machine.backups("Backups").size(), 1u);
    EXPECT_EQ(machine.backups("Backups").front().read("a"), "a");
}

TEST_F(Tmutil, HasBackupsMadeByItselfWhileThatIsOn)
{
    machine.write("a", "a");
    machine.addDisk("Backups");
    ASSERT_EQ(machine.tmutil({"enable"}).exitCode, 0);
    // Nothing here asks for a backup, so the test waits for the automatic one, for about 30
    // seconds at most.
    for (int tries = 0; machine.destination("Backups").backups.empty() && tries < 3000; ++tries)
        ::usleep(10'000);
    ASSERT_EQ(machine.backups("Backups").size(), 1u);
    EXPECT_EQ(machine.backups("Backups").front().read("a"), "a");

    // With --block the command returns only when it is finished, so the count below is final.
    ASSERT_EQ(machine.tmutil({"startbackup", "--auto", "--block"}).exitCode, 0);
    EXPECT_EQ(machine.backups("Backups").size(), 1u) << "the next one is due in an hour";
}

TEST_F(Tmutil, SaysWhenAutomaticBackupsDoNotStart)
{
    machine.replaceProgram("/usr/libexec/fseventsd", "exit 1"); // makes a folder of programs that may be changed
    // With this program gone there is nothing to start, and enable must say so instead of
    // reporting success.
    files::remove(paths::append(std::getenv("CORVANE_PROGRAMS"), "backupd"));
    const ProcessResult result = machine.tmutil({"enable"});
    EXPECT_EQ(result.exitCode, 1);
    EXPECT_THAT(result.errors, HasSubstr("can't be started"));
}

TEST_F(Tmutil, RefusesWhatItDoesNotUnderstand)
{
    // 64 is EX_USAGE, the answer to command lines that make no sense, such as a comparison with
    // one path. A command that is well formed but can't be carried out ends with 1, like the
    // comparison of missing paths below.
    EXPECT_EQ(machine.tmutil({}).exitCode, 64);
    EXPECT_EQ(machine.tmutil({"restore", "/"}).exitCode, 64);
    EXPECT_EQ(machine.tmutil({"compare", "-X", "/a"}).exitCode, 64);
    EXPECT_EQ(machine.tmutil({"startbackup", "--at", "yesterday"}).exitCode, 64);
    EXPECT_EQ(machine.tmutil({"startbackup", "--help"}).exitCode, 64);
    EXPECT_EQ(machine.tmutil({"setdestination", "/"}).exitCode, 1);
    for (const char* address : {"smb://nas/Backups", "smb://nas"})
        EXPECT_THAT(machine.tmutil({"setdestination", address}).errors, HasSubstr("exact dates")) << address;
    EXPECT_THAT(machine.tmutil({"setdestination", "nfs://nas/Backups"}).errors, HasSubstr("Mount the share"));
    const ProcessResult missing = machine.tmutil({"compare", "-X", "/a", "/b"});
    EXPECT_EQ(missing.exitCode, 1);
    EXPECT_THAT(missing.errors, HasSubstr("No such file or directory"));
}

} // namespace
