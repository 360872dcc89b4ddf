#pragma once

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

} // namespace platform::disks
