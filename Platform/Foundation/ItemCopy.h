#pragma once

#include "Platform/Foundation/Files.h"

#include <cstdint>
#include <functional>
#include <optional>
#include <string>

/// The primitives for copying an item with its metadata, durably. Failures are `SystemError`s.
namespace platform::files {

/// Fills an open, empty file with the contents of another one and returns their size; sparse files stay sparse.
/// `onProgress` gets the bytes that are done after each step, and what it throws ends the copy. Placeholders are
/// refused where the thread refuses them.
std::int64_t copyContent(const std::string& from, int to, const std::function<void(std::int64_t)>& onProgress);

/// Closes a file that was written. Network and user-space file systems report write errors only now.
void closeWritten(Descriptor file);

/// Gives an item the attributes, flags, access lists, owner, mode and dates of another one of its kind; links have only
/// owner and dates. If the owner can't be kept, the set-user-ID and set-group-ID bits are dropped. What the file system
/// of `to` refuses or doesn't store (exFAT, shares) is left out, and so is whatever protects a backup from deletion.
void copyMarks(const std::string& from, const std::string& to);

/// Returns once the item, with all that it holds, would survive a power loss. Its files were closed by `closeWritten`.
void flush(const std::string& path);
/// Syncs a folder's entries to disk, as needed after a rename.
void flushNames(const std::string& folder);

/// An atomic rename within one file system that never replaces: an existing name is EEXIST.
void moveToFreeName(const std::string& from, const std::string& to);

/// What the user may still write on the disk that holds the folder, in bytes; nothing where that isn't known.
std::optional<std::int64_t> freeSpace(const std::string& folder);

} // namespace platform::files
