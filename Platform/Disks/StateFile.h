#pragma once

#include "Platform/Foundation/SystemError.h"

#include <cerrno>
#include <string>
#include <string_view>

namespace platform::disks {

inline bool isOutOfSpace(const SystemError& error) { return error.number() == ENOSPC || error.number() == EDQUOT; }

/// Replaces one of the machine's small state files atomically (mode 0600). If the disk is too full for a second copy,
/// the file is overwritten in place instead, which needs no new block: backups must go on when the home folder's disk
/// is full. Without `waitsForDisk` a power loss may damage the file. Throws `SystemError`.
void writeStateFile(const std::string& path, std::string_view bytes, bool waitsForDisk);

} // namespace platform::disks
