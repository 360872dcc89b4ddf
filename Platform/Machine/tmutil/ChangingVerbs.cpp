#include "Platform/Disks/Volumes.h"
#include "Platform/Events/EventStream.h"
#include "Platform/Foundation/Files.h"
#include "Platform/Foundation/MachineRoot.h"
#include "Platform/Foundation/Paths.h"
#include "Platform/Foundation/Text.h"
#include "Platform/Machine/Backup.h"
#include "Platform/Machine/BackupName.h"
#include "Platform/Machine/BackupStatus.h"
#include "Platform/Machine/BackupVolume.h"
#include "Platform/Machine/Destinations.h"
#include "Platform/Machine/Exclusions.h"
#include "Platform/Machine/LocalSnapshots.h"
#include "Platform/Machine/tmutil/Verbs.h"

#include <algorithm>
#include <cerrno>
#include <fcntl.h>
#include <iostream>
#include <unistd.h>

namespace platform::timemachine {
namespace {

Time dateFrom(const std::string& text)
{
    const std::optional<Time> date = dateOfName(text);
    if (!date)
        throw UsageError(concat("not a date like 2024-03-05-141502: ", text));
    return *date;
}

EventPosition currentPosition()
{
    const std::optional<FileInfo> volume = files::info(machine::dataVolumeFolder());
    if (!volume)
        return {};
    return {.eventID = events::currentEventID(), .storeUUID = events::storeUUID(volume->device).value_or("")};
}

void setDestination(const Arguments& arguments)
{
    const Destination added = addDestination(arguments.item(0));
    if (arguments.has("-a"))
        return;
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

/// Hourly backups come by this verb, asked for as often as one likes.
bool isDue(const BackupPreferences& preferences)
{
    const Time now = Time::now();
    return preferences.isAutomatic && !BackupStatus::isRunning() &&
           (!preferences.lastActivity || *preferences.lastActivity > now ||
               now - *preferences.lastActivity >= preferences.interval);
}

/// Returns in the process that goes on with the backup; the other one ends as soon as the backup has begun or failed.
/// `begun` is then written to, or closed.
Descriptor continueInBackground()
{
    int ends[2];
    if (::pipe2(ends, O_CLOEXEC) != 0)
        throw SystemError(errno, "cannot start the backup");
    Descriptor reading(ends[0]);
    Descriptor writing(ends[1]);
    const pid_t child = ::fork();
    if (child < 0)
        throw SystemError(errno, "cannot start the backup");
    if (child > 0) {
        writing.close();
        char answer = 0;
        ::_exit(::read(reading.get(), &answer, 1) == 1 ? EXIT_SUCCESS : EXIT_FAILURE);
    }
    ::setsid();
    return writing;
}

/// Nobody who waits for this program's output has to wait for the backup.
void leaveOutputs()
{
    const Descriptor nothing(::open("/dev/null", O_RDWR | O_CLOEXEC));
    for (const int output : {STDIN_FILENO, STDOUT_FILENO, STDERR_FILENO})
        ::dup2(nothing.get(), output);
}

void startBackup(const Arguments& arguments)
{
    BackupOptions options;
    options.eventPosition = currentPosition;
    if (arguments.has("--destination"))
        options.destinationID = arguments.options.at("--destination");
    if (arguments.has("--at"))
        options.at = dateFrom(arguments.options.at("--at"));
    if (arguments.has("--auto") && !isDue(BackupPreferences::read()))
        return;
    Descriptor begun;
    if (!arguments.has("--block"))
        begun = continueInBackground();
    options.onStep = [&](const std::string& phase, const CopyProgress&) {
        if (begun && phase != phase::starting) {
            leaveOutputs();
            if (::write(begun.get(), "!", 1) == 1)
                begun.close();
        }
    };
    const FinishedBackup backup = backUp(options);
    std::cout << backup.name << '\n';
}

void stopBackup(const Arguments&)
{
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
    arguments.item(0);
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

/// A backup is named by its path or, on the volume that "-d" names, by its date.
void deleteBackups(const Arguments& arguments)
{
    refuseDuringBackup();
    std::vector<std::string> names = arguments.items;
    if (arguments.has("-t"))
        names.push_back(arguments.options.at("-t"));
    if (names.empty())
        throw UsageError("a backup is missing");
    for (const std::string& path : names) {
        const std::string name = paths::lastComponent(path).substr(0, nameOfDate({}).size());
        dateFrom(name);
        bool isDeleted = false;
        for (const Destination& destination : BackupPreferences::read().destinations) {
            const std::optional<disks::Disk> disk = diskOf(destination);
            const bool isMeant = disk && disk->isAttached() &&
                                 (arguments.has("-d") ? arguments.options.at("-d") == disk->point
                                                      : path.find('/') == std::string::npos ||
                                                            path.find(disk->volumeUUID) != std::string::npos ||
                                                            paths::isInside(path, disk->point));
            if (isMeant && deleteBackupOf(destination, name))
                isDeleted = true;
        }
        if (!isDeleted)
            throw BackupError(concat("There is no backup of ", name, "."));
    }
}

void changeExclusions(const Arguments& arguments, bool isExcluded)
{
    arguments.item(0);
    for (const std::string& item : arguments.items) {
        const std::string path = paths::real(item).value_or(item);
        if (!arguments.has("-p")) {
            Exclusions::mark(path, isExcluded);
            continue;
        }
        BackupPreferences::change([&](BackupPreferences& preferences) {
            std::erase(preferences.skippedPaths, path);
            if (isExcluded)
                preferences.skippedPaths.push_back(path);
        });
    }
}

void setAutomatic(bool isAutomatic)
{
    BackupPreferences::change([&](BackupPreferences& preferences) { preferences.isAutomatic = isAutomatic; });
}

void enable(const Arguments&)
{
    setAutomatic(true);
    const std::string program = paths::append(paths::parent(machine::path(machine::tmutil)), "backupd");
    const pid_t child = ::fork();
    if (child < 0)
        throw SystemError(errno, "cannot start automatic backups");
    if (child > 0)
        return;
    ::setsid();
    leaveOutputs();
    ::execl(program.c_str(), program.c_str(), nullptr);
    ::_exit(EXIT_FAILURE);
}

} // namespace

const std::map<std::string, Verb> changingVerbs = {
    {"addexclusion", {[](const Arguments& arguments) { changeExclusions(arguments, true); }, "[-p] ITEM..."}},
    {"delete", {deleteBackups, "[-d VOLUME] [-t DATE] [BACKUP...]"}},
    {"deletelocalsnapshots", {deleteSnapshots, "DATE..."}},
    {"disable", {[](const Arguments&) { setAutomatic(false); }, ""}},
    {"enable", {enable, ""}},
    {"localsnapshot", {makeSnapshot, "[--at DATE]"}},
    {"removedestination", {removeDestinationByID, "ID"}},
    {"removeexclusion", {[](const Arguments& arguments) { changeExclusions(arguments, false); }, "[-p] ITEM..."}},
    {"setdestination", {setDestination, "[-a] FOLDER | smb://HOST/SHARE"}},
    {"startbackup", {startBackup, "[--auto] [--block] [--destination ID] [--at DATE]"}},
    {"stopbackup", {stopBackup, ""}},
    {"thinlocalsnapshots", {thinSnapshots, ""}},
};

} // namespace platform::timemachine
