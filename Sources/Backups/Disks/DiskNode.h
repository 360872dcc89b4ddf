#pragma once

#include <string>
#include <string_view>

/// Device nodes: "/dev/disk5" is a whole disk, "/dev/disk5s1" a partition. The whole text must match.
namespace corvane::DiskNode {

inline constexpr std::string_view folder = "/dev/";

bool isDisk(std::string_view device);
bool isWholeDisk(std::string_view device);
/// The whole disk of a partition, or the device itself; "" if the text is not a disk's device node.
std::string wholeDisk(std::string_view device);

} // namespace corvane::DiskNode
