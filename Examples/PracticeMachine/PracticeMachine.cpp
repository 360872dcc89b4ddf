/*
 * Sets up a throwaway machine below one temporary folder and steers this process and its child
 * programs to it through environment variables. Disks, small disks and servers become backup
 * destinations, and their IDs are kept by name, so later calls can find them again. backUp() turns
 * such a name into a destination, runs the backup and then looks for the stored copy to learn its
 * folders. The destructor unmounts, deletes the folder and puts the old environment back. As the
 * environment belongs to the whole process, machines that live at the same time have to be
 * destroyed in the reverse order of their creation.
 */
#include "Examples/PracticeMachine/PracticeMachine.h"

#include "Platform/Disks/RemoveTree.h"
#include "Platform/Disks/Volumes.h"
#include "Platform/Events/EventService.h"
#include "Platform/Foundation/MachineRoot.h"
#include "Platform/Foundation/Paths.h"
#include "Platform/Foundation/Text.h"
#include "Platform/Machine/BackupVolume.h"
#include "Platform/Machine/Destinations.h"

#include <cerrno>
#include <cstdlib>
#include <ctime>
#include <fcntl.h>
#include <stdexcept>
#include <sys/mount.h>
#include <sys/stat.h>
#include <unistd.h>

using namespace platform;

namespace {

using platform::durations::hour;
using platform::durations::week;
constexpr double programTimeout = 60;

std::string newFolder()
{
    // mkdtemp() replaces the six X in place, so afterwards this string is the name of the new
    // folder.
    std::string folder = paths::append(folders::temporary(), "quillmere-practice-XXXXXX");
    if (!::mkdtemp(folder.data()))
        throw SystemError(errno, concat("cannot create ", folder));
    // The temporary folder may be reached through a symbolic link, while the mount table has
    // resolved paths. The destructor compares the two.
    return paths::real(folder).value_or(folder);
}

/// Test programs lie in a folder beside that of the machine's programs.
std::string programFolder()
{
    if (const char* named = std::getenv("CORVANE_PROGRAMS"))
        return named;
    // Two levels up from the running program: "/build/tests/unit" gives "/build/bin".
    return paths::append(paths::parent(paths::parent(files::linkTarget("/proc/self/exe"))), "bin");
}

// The home folder is a whole path and is hung below the backup's data folder as it stands, so
// "/tmp/x/home/me" ends up as "<folder>/<data folder>/tmp/x/home/me". The destination's ID and the
// progress are left for the caller to fill in.
PracticeBackup described(const timemachine::StoredBackup& backup, const std::string& home)
{
    return {.name = backup.name,
        .date = backup.date,
        .folder = backup.folder,
        .home = paths::append(backup.folder, timemachine::dataFolder) + home};
}

} // namespace

std::string PracticeBackup::path(const std::string& file) const { return paths::append(home, file); }

PracticeMachine::PracticeMachine(const Options& options)
    : options_(options), folder_(newFolder()), home_(paths::append(folder_, "home/me"))
{
    files::createFolders(home_);
    setEnvironment("CORVANE_SYSTEM_ROOT", paths::append(folder_, "machine"));
    setEnvironment("CORVANE_DATA_VOLUME", home_);
    setEnvironment("CORVANE_PROGRAMS", programFolder());
    setEnvironment("HOME", home_);
    // An empty XDG variable counts as unset, so programs fall back to their default places below
    // HOME. Otherwise each gets a folder of its own beside the home folder, such as
    // "xdg_data_home".
    for (const char* name : {"XDG_DATA_HOME", "XDG_CACHE_HOME", "XDG_CONFIG_HOME"})
        setEnvironment(name, options.keepsStoreOutsideHome ? paths::append(folder_, lowercased(name)) : "");
    setEnvironment("XDG_RUNTIME_DIR", paths::append(folder_, "runtime"));
    // The XDG rules want the runtime folder open to its owner alone.
    files::createFolders(paths::append(folder_, "runtime"), 0700);
    if (!options.timeZone.empty())
        setEnvironment("TZ", options.timeZone);
    ::tzset();
}

PracticeMachine::~PracticeMachine()
{
    // An exception that left a destructor would end the process, so it is only reported, and the
    // environment is restored in any case.
    try {
        events::service::stop();                                 // some program may have started it
        // Mounts have to go before the tree is removed, or the removal would walk into them.
        // MNT_DETACH takes off even those still in use.
        for (const disks::MountEntry& mount : disks::mounts()) { // a failed test may have left snapshots mounted
            if (paths::isInside(mount.point, folder_))
                ::umount2(mount.point.c_str(), MNT_DETACH | UMOUNT_NOFOLLOW);
        }
        for (const std::string& disk : smallDisks_)
            ::umount2(disk.c_str(), MNT_DETACH);
        disks::removeTree(folder_);
    } catch (const std::exception& error) {
        std::fprintf(stderr, "practice machine: %s\n", error.what());
    }
    // No value means that the variable was not set before, which is not the same as an empty one.
    for (const auto& [name, value] : oldEnvironment_) {
        if (value)
            ::setenv(name.c_str(), value->c_str(), 1);
        else
            ::unsetenv(name.c_str());
    }
    ::tzset();
}

void PracticeMachine::setEnvironment(const std::string& name, const std::string& value)
{
    const char* old = std::getenv(name.c_str());
    // emplace() keeps an entry that is already there. A variable that is set twice, as
    // replaceProgram() does with CORVANE_PROGRAMS, thus still returns to its value from before the
    // machine. The old text is copied here because setenv() may invalidate the pointer.
    oldEnvironment_.emplace(name, old ? std::optional<std::string>(old) : std::nullopt);
    ::setenv(name.c_str(), value.c_str(), 1);
}

std::string PracticeMachine::path(const std::string& file) const
{
    return file.starts_with('/') ? file : paths::append(home_, file);
}

void PracticeMachine::write(const std::string& file, std::string_view contents) const
{
    files::createFolders(paths::parent(path(file)));
    const Descriptor opened(::open(path(file).c_str(), O_WRONLY | O_CREAT | O_TRUNC | O_CLOEXEC, 0644));
    // A write that takes only part of the bytes counts as failed too.
    if (!opened || ::write(opened.get(), contents.data(), contents.size()) != static_cast<ssize_t>(contents.size()))
        throw SystemError(errno, concat("cannot write ", path(file)));
}

void PracticeMachine::makeFolder(const std::string& folder) const { files::createFolders(path(folder)); }

void PracticeMachine::move(const std::string& from, const std::string& to) const
{
    files::createFolders(paths::parent(path(to)));
    files::move(path(from), path(to));
}

void PracticeMachine::remove(const std::string& file) const { disks::removeTree(path(file)); }

void PracticeMachine::setModified(const std::string& file, Time time) const
{
    const auto seconds = static_cast<time_t>(time.floorSeconds());
    // The fraction of a second becomes nanoseconds: 12.25 gives 12 seconds and 250,000,000
    // nanoseconds.
    const timespec stamp{seconds, static_cast<long>((time.seconds - static_cast<double>(seconds)) * 1e9)};
    const timespec times[] = {stamp, stamp};
    // A symbolic link is dated itself, not the file that it points to. Access and modification
    // time both get the stamp.
    if (::utimensat(AT_FDCWD, path(file).c_str(), times, AT_SYMLINK_NOFOLLOW) != 0)
        throw SystemError(errno, concat("cannot date ", path(file)));
}

std::string PracticeMachine::addDisk(const std::string& name)
{
    // Attached at once, because the destination is added by the disk's mount point. Using a name
    // again makes it stand for the new disk.
    const disks::Disk disk = disks::attach(disks::makeDisk(name).volumeUUID);
    diskUUIDs_[name] = disk.volumeUUID;
    return destinationIDs_[name] = timemachine::addDestination(disk.point).id;
}

std::string PracticeMachine::addSmallDisk(const std::string& name, std::int64_t bytes)
{
    const std::string folder = paths::append(folder_, name);
    files::createFolders(folder);
    // If the mount fails, for whatever reason, the name stays unknown to the other methods and
    // only an empty folder is left.
    if (::mount("practice", folder.c_str(), "tmpfs", 0, concat("size=", bytes).c_str()) != 0)
        return "";
    // Noted before the destination is added, so the destructor knows of the mount even if that
    // throws.
    smallDisks_.push_back(folder);
    const timemachine::Destination added = timemachine::addDestination(folder);
    diskUUIDs_[name] = added.volumeUUID;
    return destinationIDs_[name] = added.id;
}

std::string PracticeMachine::addServer(const std::string& host, const std::string& share)
{
    files::createFolders(timemachine::shareFolder(host, share), 0700);
    const timemachine::Destination added = timemachine::addDestination(concat("smb://", host, "/", share));
    // The host alone is the name from here on. A second share on the same host takes the place of
    // the first in both maps.
    diskUUIDs_[host] = added.volumeUUID;
    return destinationIDs_[host] = added.id;
}

// The name stays in the maps, so attach() can bring the same disk back. An unknown name throws
// std::out_of_range.
void PracticeMachine::detach(const std::string& disk) { disks::detach(diskUUIDs_.at(disk)); }
void PracticeMachine::attach(const std::string& disk) { disks::attach(diskUUIDs_.at(disk)); }

std::string PracticeMachine::diskFolder(const std::string& disk) const
{
    return disks::DiskRegistry::read().find(diskUUIDs_.at(disk))->point;
}

// A text that is no known name passes through unchanged. That lets callers give an ID, or the
// empty text that backUp() uses by default.
std::string PracticeMachine::destinationID(const std::string& diskOrID) const
{
    const auto named = destinationIDs_.find(diskOrID);
    return named == destinationIDs_.end() ? diskOrID : named->second;
}

timemachine::Destination PracticeMachine::destination(const std::string& id) const
{
    timemachine::BackupPreferences preferences = timemachine::BackupPreferences::read();
    const timemachine::Destination* found = preferences.find(destinationID(id));
    if (!found)
        throw std::out_of_range(concat("no destination ", id));
    // A copy, as the preferences that it points into end with this call.
    return *found;
}

PracticeBackup PracticeMachine::backUp(const BackupOptions& options)
{
    timemachine::BackupOptions made;
    made.destinationID = destinationID(options.to);
    // Without a given time, three calls in a row ask for a week ago, a week ago plus one hour and
    // a week ago plus two. The first is cut to whole seconds, the precision of
    // PracticeBackup::key().
    made.at = options.at
                  ? *options.at
                  : (lastDate_ ? *lastDate_ + hour : Time{static_cast<double>(Time::now().floorSeconds()) - week});
    made.waitsForDisk = false;
    made.onStep = options.onStep;
    // Read through `this` when the backup asks for it, so a test sets eventID and eventStoreUUID
    // before it calls backUp().
    if (!options_.recordsEvents)
        made.eventPosition = [this] { return events::Position{eventID, eventStoreUUID}; };
    const timemachine::FinishedBackup finished = timemachine::backUp(made);
    lastDate_ = finished.date;

    PracticeBackup backup;
    for (const timemachine::Destination& destination : timemachine::BackupPreferences::read().destinations) {
        const std::optional<disks::Disk> disk = timemachine::diskOf(destination);
        // If the disk is no longer attached, or holds no backup of that name, the folder and home
        // of the result stay empty. The fields set after the loop are filled in even then.
        if (destination.id != finished.destinationID || !disk || !disk->isAttached())
            continue;
        for (const timemachine::StoredBackup& stored : timemachine::backupsOn(disk->point)) {
            if (stored.name == finished.name)
                backup = described(stored, home_);
        }
    }
    backup.name = finished.name;
    backup.date = finished.date;
    backup.destinationID = finished.destinationID;
    backup.progress = finished.progress;
    return backup;
}

std::vector<PracticeBackup> PracticeMachine::backUpHourly(int count, Time end, const std::function<void(int)>& between)
{
    std::vector<PracticeBackup> made;
    for (int index = 0; index < count; ++index) {
        if (between)
            between(index);
        // With a count of 3 and an end at 12:00 the backups are dated 10:00, 11:00 and 12:00. A
        // count of 0 makes none.
        made.push_back(backUp({.at = end - hour * (count - 1 - index)}));
    }
    return made;
}

std::vector<PracticeBackup> PracticeMachine::backups(const std::string& disk) const
{
    std::vector<PracticeBackup> found;
    // The disk has to be in the registry and is given by name, not by ID. The progress of these
    // backups stays at its default, as it is known only to the backUp() call that made them.
    for (const timemachine::StoredBackup& stored : timemachine::backupsOn(diskFolder(disk))) {
        found.push_back(described(stored, home_));
        found.back().destinationID = destinationIDs_.at(disk);
    }
    return found;
}

std::vector<disks::Snapshot> PracticeMachine::localSnapshots() const { return disks::snapshots(machine::dataVolume); }

void PracticeMachine::replaceProgram(const std::string& program, const std::string& script)
{
    const std::string folder = paths::append(folder_, "programs");
    // Looked up before CORVANE_PROGRAMS changes, so that the links below are made from the folder
    // in use until now.
    const std::string replaced = machine::path(program);
    // The variable names one folder for all programs, so the first replacement links every
    // neighbour into a new one. Later replacements find that folder and change a single file in
    // it.
    if (!files::exists(folder)) {
        files::createFolders(folder);
        for (const std::string& name : files::contents(paths::parent(replaced))) {
            const std::string original = paths::append(paths::parent(replaced), name);
            if (::symlink(original.c_str(), paths::append(folder, name).c_str()) != 0)
                throw SystemError(errno, concat("cannot link ", original));
        }
        setEnvironment("CORVANE_PROGRAMS", folder);
    }
    const std::string file = paths::append(folder, paths::lastComponent(program));
    // The link has to go first: writing through it would overwrite the machine's real program.
    files::remove(file);
    files::writeQuickly(file, "#!/bin/sh\n" + script, 0755);
}

ProcessResult PracticeMachine::tmutil(const std::vector<std::string>& arguments)
{
    return run(machine::tmutil, arguments);
}

ProcessResult PracticeMachine::run(const std::string& program, const std::vector<std::string>& arguments)
{
    const std::optional<ProcessResult> result = runProcess(machine::path(program), arguments, programTimeout);
    // Only a program that gives no result within the time limit throws; any other result goes back
    // to the caller to judge.
    if (!result)
        throw std::runtime_error(concat(program, " did not end"));
    return *result;
}
