#pragma once

#include "Platform/Foundation/Files.h"
#include "Platform/Foundation/PropertyList.h"
#include "Platform/Foundation/SystemError.h"

#include <cerrno>
#include <optional>
#include <string>
#include <string_view>

namespace platform::disks {

inline bool isOutOfSpace(const SystemError& error) { return error.number() == ENOSPC || error.number() == EDQUOT; }

/// Replaces one of the machine's small state files atomically (mode 0600). If the disk is too full for a second copy,
/// the file is overwritten in place instead, which needs no new block: backups must go on when the home folder's disk
/// is full. Without `waitsForDisk` a power loss may damage the file. Throws `SystemError`.
void writeStateFile(const std::string& path, std::string_view bytes, bool waitsForDisk);

/// Overwrites an open file without needing a new block. False if that can't be; a file that can't grow keeps its old
/// content.
bool overwriteInPlace(const Descriptor& file, std::string_view bytes);

/// The whole file, never one that is half overwritten; nothing if there is none. Throws `SystemError` if it can't be
/// read now, which doesn't make it a damaged one.
std::optional<std::string> readStateFile(const std::string& path);

/// The dictionary in a state file, empty if there is no file. Also throws `PropertyListError`, if the file is damaged.
PropertyList readStateList(const std::string& path);

/// The same for a writer that holds the list's lock: a damaged list is set aside, and an empty one takes its place.
PropertyList readStateListForChange(const std::string& path);

/// Where a damaged list is kept.
inline std::string damagedCopy(const std::string& path) { return path + ".damaged"; }

} // namespace platform::disks
