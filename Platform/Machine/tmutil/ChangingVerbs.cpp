/*
 * Carries out the tmutil subcommands that change destinations, backups, local snapshots,
 * exclusions or the schedule. The table at the end ties each verb to its handler and its usage
 * text. Handlers take the parsed arguments and report trouble by throwing: UsageError for
 * malformed input, BackupError for what can't be done. Those that delete or thin backups or
 * snapshots refuse first while a backup runs.
 */
#include "Platform/Disks/Volumes.h"
#include "Platform/Events/EventHistory.h"
#include "Platform/Foundation/Files.h"
#include "Platform/Foundation/Paths.h"
#include "Platform/Foundation/Text.h"
#include "Platform/Machine/BackgroundProcess.h"
#include "Platform/Machine/Backup.h"
#include "Platform/Machine/BackupName.h"
#include "Platform/Machine/BackupStatus.h"
#include "Platform/Machine/BackupVolume.h"
#include "Platform/Machine/Destinations.h"
#include "Platform/Machine/Exclusions.h"
#include "Platform/Machine/LocalSnapshots.h"
#include "Platform/Machine/Schedule.h"
#include "Platform/Machine/StallWatch.h"
#include "Platform/Machine/tmutil/Verbs.h"

#include <algorithm>
#include <filesystem>
#include <iostream>

namespace platform::timemachine {
namespace {

Time dateFrom(const std::string& text)
{
    const std::optional<Time> date = dateOfName(text);
    if (!date)
        throw UsageError(concat("not a date like 2024-03-05-141502: ", text));
    return *date;
}

void setDestination(const Arguments& arguments)
{
    // Read before the destination is added, so that it tells of the settings as they were found.
    const std::optional<std::string> loss = BackupPreferences::read().loss();
    const Destination added = addDestination(arguments.item(0));
    if (loss)
        std::cerr << *loss << '\n';
    // A refusal is only a warning: the destination stays in the list.
    if (const std::optional<std::string> refusal = refusalOf(added))
        std::cerr << *refusal << " Until then they can only be read.\n";
    if (arguments.has("-a"))
        return;
    // Without "-a" the new destination replaces the others. They are removed only after it was
    // added, so a failed addition leaves them in place. With A and B set up, adding C leaves C
    // alone.
    for (const Destination& other : BackupPreferences::read().destinations) {
        if (other.id != added.id)
            removeDestination(other.id);
    }
}

void removeDestinationByID(const Arguments& arguments)
{
    if (!removeDestination(arguments.item(0)))
        throw BackupError(concat("There is no destination ", arguments.item(0), "."));
}

void inherit(const Arguments& arguments)
{
    disks::refresh();
    BackupPreferences preferences = BackupPreferences::read();
    const Destination* destination = preferences.find(arguments.item(0));
    if (!destination)
        throw BackupError(concat("There is no destination ", arguments.item(0), "."));
    inheritBackups(*destination);
}

// Arguments are checked, and with "--auto" the due time too, before the process goes into the
// background, so a malformed date still reaches the caller as an error. Giving way to other
// processes comes after that and before the backup itself.
void startBackup(const Arguments& arguments)
{
    if (!arguments.items.empty())
        throw UsageError(concat("unexpected argument ", arguments.item(0)));
    leaveWorkingDirectory();
    BackupOptions options;
    if (arguments.has("--destination"))
        options.destinationID = arguments.options.at("--destination");
    if (arguments.has("--at"))
        options.at = dateFrom(arguments.options.at("--at"));
    // An automatic run that isn't due ends here quietly and counts as a success.
    if (arguments.has("--auto") && !isBackupDue())
        return;
    // Stays empty with "--block"; the backup then runs in the foreground and has no start to
    // announce.
    std::optional<BackgroundProcess> background;
    if (!arguments.has("--block"))
        background.emplace();
    if (arguments.has("--auto")) {
        events::currentPosition(); // starts the event service if need be: from the backup it would inherit the priority
        yieldToOthers();
    }
    StallWatch watch;
    // Each step feeds the stall watch. The start is announced from the first step beyond the
    // starting phase, and again with each later one, so announceStart must bear repeated calls.
    // The closure holds watch and background by reference; both live until backUp returns.
    options.onStep = [&](const std::string& phase, const CopyProgress&) {
        watch.noteStep();
        if (background && phase != phase::starting)
            background->announceStart();
    };
    // The report goes to standard error and the name alone to standard output, where a script can
    // read it.
    const FinishedBackup backup = backUp(options);
    for (const std::string& line : backup.report.lines())
        std::cerr << line << '\n';
    std::cout << backup.name << '\n';
}

void stopBackup(const Arguments&)
{
    // With no backup running there is nothing to ask for, and the verb still succeeds.
    if (BackupStatus::isRunning())
        BackupStatus::requestStop();
}

void refuseDuringBackup()
{
    if (BackupStatus::isRunning())
        throw BackupError("A backup is running.");
}

void makeSnapshot(const Arguments& arguments)
{
    const Time date = arguments.has("--at") ? dateFrom(arguments.options.at("--at")) : Time::now();
    std::cout << "Created local snapshot with date: " << nameOfDate(makeLocalSnapshot(date).date) << '\n';
}

void deleteSnapshots(const Arguments& arguments)
{
    refuseDuringBackup();
    // The value isn't used; the call is there to demand at least one date.
    arguments.item(0);
    // Dates are handled one after the other. If the second of three is unknown, the first snapshot
    // is already gone and the third is untouched.
    for (const std::string& date : arguments.items) {
        if (!deleteLocalSnapshot(dateFrom(date)))
            throw BackupError(concat("There is no local snapshot of ", date, "."));
    }
}

void thinSnapshots(const Arguments&)
{
    refuseDuringBackup();
    thinLocalSnapshots(Time::now());
}

/// Whether an argument means this backup: by the path of its folder or of the snapshot around it, where there is such
/// an item, and otherwise by its date.
bool isMeant(const StoredBackup& backup, const std::string& argument)
{
    // A backup named 2024-03-05-141502 is meant by just that text or by 2024-03-05-141502.backup.
    // Once the argument exists as an item, its path alone decides.
    if (!files::info(argument))
        return argument == backup.name || argument == backup.name + ".backup";
    const std::optional<std::string> path = paths::real(argument);
    // Two absent values compare equal, so without the first test an argument that can't be
    // resolved would match a backup whose folder can't be resolved either.
    return path && (path == paths::real(backup.snapshot) || path == paths::real(backup.folder));
}

/// "-d" names the only volume to look on.
void deleteBackups(const Arguments& arguments)
{
    refuseDuringBackup();
    disks::refresh();
    std::vector<std::string> items = arguments.items;
    if (arguments.has("-t"))
        items.push_back(arguments.options.at("-t"));
    if (items.empty())
        throw UsageError("no backup is named");
    for (const std::string& item : items) {
        // Called only for its exception: an item whose last component is no date is turned down
        // before any disk is searched for it.
        dateFrom(paths::lastComponent(item));
        bool isDeleted = false;
        for (const Destination& destination : BackupPreferences::read().destinations) {
            const std::optional<disks::Disk> disk = diskOf(destination);
            // Destinations whose disk isn't attached are passed over. The volume given with "-d"
            // must equal the mount point exactly, as text.
            if (!disk || !disk->isAttached() || (arguments.has("-d") && arguments.options.at("-d") != disk->point))
                continue;
            // The deletion stands before isDeleted so that it is tried for each match, even after
            // one succeeded. A backup with the same name on two disks is thus deleted from both.
            for (const StoredBackup& backup : backupsOn(disk->point))
                isDeleted = (isMeant(backup, item) && deleteBackupOf(destination, backup.name)) || isDeleted;
        }
        if (!isDeleted)
            throw BackupError(concat("There is no such backup on a disk that is set up: ", item));
    }
}

/// With the links above the item resolved. An item that is a link stands for itself, not for what it leads to.
std::string resolvedPlace(const std::string& item)
{
    const std::string path = std::filesystem::absolute(item).string();
    const std::string name = paths::lastComponent(path);
    const std::optional<std::string> folder = paths::real(paths::parent(path));
    // "." and ".." are no names of their own within a folder, so the whole path is resolved for
    // them, as it is when the parent can't be. For a plain name, if /a/link leads to /b, then
    // /a/link/x becomes /b/x, even where x is a link itself.
    if (!folder || name == "." || name == "..")
        return paths::real(path).value_or(paths::standardized(path));
    return paths::append(*folder, name);
}

void changeExclusions(const Arguments& arguments, bool isExcluded)
{
    arguments.item(0);
    for (const std::string& item : arguments.items) {
        const std::string path = resolvedPlace(item);
        // Without "-p" the exclusion is marked on the item; with it, the path is kept in the
        // preferences instead.
        if (!arguments.has("-p")) {
            Exclusions::mark(path, isExcluded);
            continue;
        }
        BackupPreferences::change([&](BackupPreferences& preferences) {
            // Erasing first keeps the list free of duplicates when a path is added twice; for a
            // removal it is the whole work.
            std::erase(preferences.skippedPaths, path);
            if (isExcluded)
                preferences.skippedPaths.push_back(path);
        });
    }
}

} // namespace

// The lambdas bind a fixed flag, so that opposite verbs share one function; the other handlers fit
// the signature as they are.
const std::map<std::string, Verb> changingVerbs = {
    {"addexclusion", {[](const Arguments& arguments) { changeExclusions(arguments, true); }, "[-p] ITEM..."}},
    {"delete", {deleteBackups, "[-d VOLUME] [-t DATE] [BACKUP...]"}},
    {"deletelocalsnapshots", {deleteSnapshots, "DATE..."}},
    {"disable", {[](const Arguments&) { setAutomaticBackups(false); }, ""}},
    {"enable", {[](const Arguments&) { setAutomaticBackups(true); }, ""}},
    {"inheritbackup", {inherit, "ID"}},
    {"localsnapshot", {makeSnapshot, "[--at DATE]"}},
    {"removedestination", {removeDestinationByID, "ID"}},
    {"removeexclusion", {[](const Arguments& arguments) { changeExclusions(arguments, false); }, "[-p] ITEM..."}},
    {"setdestination", {setDestination, "[-a] FOLDER"}},
    {"startbackup", {startBackup, "[--auto] [--block] [--destination ID] [--at DATE]"}},
    {"stopbackup", {stopBackup, ""}},
    {"thinlocalsnapshots", {thinSnapshots, ""}},
};

} // namespace platform::timemachine
