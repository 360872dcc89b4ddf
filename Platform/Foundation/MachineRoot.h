#pragma once

#include <string>

/// The machine underneath. Every fixed system location is found below one folder, the machine root, so that two
/// machines run side by side: "CORVANE_SYSTEM_ROOT" names it, else it is "Machine" in the project's application support
/// folder. The machine root is neither recorded nor backed up. The user's own files keep their real paths.
namespace platform::machine {

/// Fixed locations as the system's texts name them. Never open them directly: `path` maps them to real paths.
inline constexpr const char* tmutil = "/usr/bin/tmutil";
inline constexpr const char* hdiutil = "/usr/bin/hdiutil";
inline constexpr const char* diskutil = "/usr/sbin/diskutil";
inline constexpr const char* mountAPFS = "/sbin/mount_apfs";
inline constexpr const char* umount = "/sbin/umount";
inline constexpr const char* fseventsd = "/usr/libexec/fseventsd";
inline constexpr const char* timeMachinePreferences = "/Library/Preferences/com.apple.TimeMachine.plist";
inline constexpr const char* volumes = "/Volumes";
inline constexpr const char* mountedBackups = "/Volumes/.timemachine";
inline constexpr const char* dataVolume = "/System/Volumes/Data";
inline constexpr const char* devices = "/dev";

/// The machine root itself: absolute, links resolved. Read from the environment once for each change of it.
std::string root();

/// Where a system location really is: below the machine root. The data volume is the user's home folder, or the folder
/// that "CORVANE_DATA_VOLUME" names; programs are the project's own, found in the folder that "CORVANE_PROGRAMS" names,
/// else beside the running program. A path that is below the machine root already comes back as it is.
std::string path(const std::string& systemLocation);

/// The folder that stands for the data volume: absolute, links resolved.
std::string dataVolumeFolder();

} // namespace platform::machine
