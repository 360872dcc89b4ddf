#pragma once

#include <string>
#include <string_view>

/// The devices of disks: "/dev/disk5" is a whole disk, "/dev/disk5s1" a part of it. A text counts only as a whole.
namespace corvane::DiskNode {

inline constexpr std::string_view folder = "/dev/";

bool isDisk(std::string_view device);
bool isWholeDisk(std::string_view device);
/// The disk of which a device is a part, or the device itself; "" for what isn't a disk's.
std::string wholeDisk(std::string_view device);

} // namespace corvane::DiskNode
