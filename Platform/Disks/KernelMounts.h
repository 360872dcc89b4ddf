#pragma once

#include <cstdint>
#include <optional>
#include <set>
#include <string>
#include <utility>

namespace platform::disks {

/// Pairs of mount point and source.
using KernelMounts = std::set<std::pair<std::string, std::string>>;

/// The kernel's mount table in the mount namespace of a process, given as its folder in /proc. Nothing if it can't be
/// read.
std::optional<KernelMounts> kernelMounts(const std::string& process = "/proc/self");

/// Whether a file system that holds this real path depends on a server or on a program, which may stop answering. Only
/// the kernel's table is asked.
bool mayStopAnswering(const std::string& path);

/// Whether something is mounted at the folder `name` of an open folder that is not the data volume's: another file
/// system than that of `device`, or a part of the volume that is bound to this second place. Only the kernel's cache is
/// asked, so this doesn't block on a mount whose server is gone, as `stat` and `open` do, and triggers no automount.
bool isForeignMount(int folder, const char* name, std::uint64_t device);

} // namespace platform::disks
