#include "Platform/Machine/BackupStatus.h"

#include "Platform/Foundation/Files.h"
#include "Platform/Foundation/Text.h"
#include "Platform/Machine/StateFolder.h"

namespace platform::timemachine {
namespace {

constexpr double secondsBetweenWrites = 0.25;
/// The part of the progress bar that copying takes.
constexpr double copyingPart = 0.9;

std::string statusFile() { return stateFile("status.plist"); }
std::string stopFile() { return stateFile("stop-requested"); }

} // namespace

BackupStatus::BackupStatus() : lock_(MachineLock::tryTake(lockName)), stopFile_(stopFile())
{
    if (!isHeld())
        return;
    files::remove(stopFile());
    values_["Running"] = 1;
    values_["ClientID"] = "com.apple.backupd";
}

BackupStatus::~BackupStatus()
{
    if (!isHeld())
        return;
    try {
        files::remove(statusFile());
    } catch (const SystemError&) {
        // Without the lock nobody believes the file.
    }
}

void BackupStatus::setDestination(const std::string& id, const std::string& mountPoint)
{
    values_["DestinationID"] = id;
    values_["DestinationMountPoint"] = repairedUTF8(mountPoint);
    write();
}

void BackupStatus::clearDestination()
{
    values_.erase("DestinationID");
    values_.erase("DestinationMountPoint");
    write();
}

void BackupStatus::enter(const std::string& phase)
{
    values_["BackupPhase"] = phase;
    values_["DateOfStateChange"] = Time::now();
    if (phase == phase::copying) {
        values_["FractionOfProgressBar"] = copyingPart;
    } else {
        values_.erase("FractionOfProgressBar");
        values_.erase("Progress");
    }
    write();
}

void BackupStatus::setProgress(double fraction, std::int64_t bytes, std::int64_t files)
{
    const Time now = Time::now();
    if (now >= lastWrite_ && now - lastWrite_ < secondsBetweenWrites)
        return;
    lastWrite_ = now;
    values_["Progress"] = PropertyDictionary{{"Percent", fraction}, {"bytes", bytes}, {"files", files}};
    write();
}

bool BackupStatus::isStopRequested() const { return files::exists(stopFile_); }

PropertyList BackupStatus::current()
{
    // The lock is asked last: a status that was read from a running backup is a true one.
    PropertyList values;
    try {
        values = PropertyList::read(statusFile());
    } catch (const SystemError&) {
        // No backup has got so far.
    } catch (const PropertyListError&) {
        // Cut short by a crash.
    }
    if (isRunning())
        return values["Running"] ? values : PropertyDictionary{{"Running", 1}, {"BackupPhase", phase::starting}};
    return PropertyDictionary{{"Running", 0}, {"ClientID", "com.apple.backupd"}};
}

void BackupStatus::requestStop() { files::writeQuickly(stopFile(), "", 0600); }

void BackupStatus::write() const
{
    try {
        files::writeQuickly(statusFile(), PropertyList(values_).binary(), 0600);
    } catch (const SystemError&) {
        // The user's disk is full. The lock still shows that a backup runs.
    }
}

} // namespace platform::timemachine
