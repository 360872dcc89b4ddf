#pragma once

#include <cstdint>
#include <functional>
#include <optional>
#include <string>

/// What copying an item takes beyond reading and writing. Failures are `SystemError`s.
namespace platform::files {

/// Fills an open, empty file with what another one holds; holes stay holes. `onProgress` gets the bytes that are done
/// after each step, and what it throws ends the copy. Placeholders are refused where the thread refuses them.
void copyContent(const std::string& from, int to, const std::function<void(std::int64_t)>& onProgress);

/// Gives an item the attributes, flags, access lists, owner, rights and dates of another one of its kind; links have
/// only owner and dates. An owner is given where the user may do so, and without him no right to act in his name. What
/// the file system of `to` doesn't keep is left out, and so is whatever forbids deleting the copies in a backup.
void copyMarks(const std::string& from, const std::string& to);

/// Within one file system, and only to a free name: else EEXIST. Nobody ever sees half an item there.
void moveToFreeName(const std::string& from, const std::string& to);

/// What the user may still write on the disk that holds the folder, in bytes; nothing where that isn't known.
std::optional<std::int64_t> freeSpace(const std::string& folder);

} // namespace platform::files
