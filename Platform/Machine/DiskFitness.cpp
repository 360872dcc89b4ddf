#include "Platform/Machine/DiskFitness.h"

#include "Platform/Disks/FolderEntries.h"
#include "Platform/Disks/StateFile.h"
#include "Platform/Disks/Volumes.h"
#include "Platform/Foundation/Text.h"
#include "Platform/Machine/BackupVolume.h"
#include "Platform/Machine/NewTree.h"

#include <cerrno>
#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

namespace platform::timemachine {
namespace {

/// Passes on the outcome of a trial, unless the disk was too full for it.
bool decided(bool hasWorked)
{
    if (const SystemError error(errno, "cannot try out the disk"); !hasWorked && disks::isOutOfSpace(error))
        throw error;
    return hasWorked;
}

bool createsFile(int folder, const char* name)
{
    return decided(
        static_cast<bool>(Descriptor(::openat(folder, name, O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, 0600))));
}

constexpr std::int64_t exactDate = 1'000'000'001'123'456'789;

/// Dates an item exactly, and returns the date that it then has; nothing if it can't be dated.
std::optional<std::int64_t> dateKept(int folder, const char* name)
{
    constexpr timespec time{exactDate / 1'000'000'000, exactDate % 1'000'000'000};
    const timespec times[] = {time, time};
    if (::utimensat(folder, name, times, 0) != 0)
        return std::nullopt;
    return files::info(folder, name).value_or(FileInfo()).modifiedNanoseconds;
}

std::string refusal(const std::string& folder, const std::vector<std::string>& missing)
{
    return concat("The disk of ", folder, " can't hold backups: its file system doesn't keep ", join(missing, ", "),
        ". Use a disk with a Linux file system, such as ext4.");
}

/// What the file system of an empty folder can't keep. Throws `SystemError` if the folder can't be written at all.
std::vector<std::string> missingAbilities(const std::string& path)
{
    const Descriptor opened = disks::openSubfolder(AT_FDCWD, path.c_str());
    const int folder = opened.get();
    if (!opened || !createsFile(folder, "file"))
        throw SystemError(errno, concat("cannot write in ", path));
    const auto file = [&] { return files::info(folder, "file").value_or(FileInfo()); };
    constexpr mode_t mode = 0640;

    std::vector<std::string> missing;
    if (!decided(::linkat(folder, "file", folder, "hard link", 0) == 0))
        missing.push_back("hard links");
    if (!decided(::symlinkat("file", folder, "symbolic link") == 0))
        missing.push_back("symbolic links");
    if (!createsFile(folder, "FILE") || !createsFile(folder, "a:b?\xff"))
        missing.push_back("every file name");
    if (::fchmodat(folder, "file", mode, 0) != 0 || file().mode != mode)
        missing.push_back("permissions");
    if (dateKept(folder, "file") != exactDate)
        missing.push_back("exact dates");
    return missing;
}

} // namespace

std::optional<std::string> whyUnfitForBackups(const std::string& folder)
{
    try {
        const NewTree trial(unfinishedBackupFolder(folder, Time::now()));
        const std::vector<std::string> missing = missingAbilities(trial.path());
        if (missing.empty())
            return std::nullopt;
        return refusal(folder, missing);
    } catch (const SystemError& error) {
        if (!disks::isOutOfSpace(error) || backupsOn(folder).empty())
            return concat("Backups can't be written to ", folder, ": ", errorText(error.number()), ".");
        // Nothing new fits, but the backups may have been copied here from a better disk.
        if (dateKept(AT_FDCWD, disks::snapshotFolder(folder).c_str()).value_or(exactDate) == exactDate)
            return std::nullopt;
        return refusal(folder, {"exact dates"});
    }
}

} // namespace platform::timemachine
