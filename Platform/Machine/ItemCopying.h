#pragma once

#include "Platform/Foundation/Files.h"

#include <cstdint>
#include <functional>
#include <string>
#include <sys/stat.h>
#include <vector>

/// The steps of copying and comparing single items, by descriptors. A failure at the source throws `Unreadable`, a
/// failure at the target `Unwritable`.
namespace platform::timemachine {

/// The item is left out and the copy goes on.
struct Unreadable {
    int error;
};

/// The copy ends.
struct Unwritable {
    int error;
};

std::int64_t inNanoseconds(const timespec& time);

/// The status of an open item of the source.
struct stat statusOf(int item);

/// The ctime, or 0 if it wouldn't show the file's next change.
std::int64_t trustedChangeTime(const struct stat& status);

/// Invalid if the item can't be opened, or is a link.
Descriptor openForReading(int folder, const char* name);

/// Whether `copy` has the type, size, modification time, mode and owner that a copy of `source` gets.
bool hasMetadataOf(const struct stat& copy, const struct stat& source);

/// Gives an open file or folder the extended attributes, access lists, owner, mode and dates of another. If the owner
/// or group can't be kept, the set-user-ID or set-group-ID bit is dropped, and the new owner gets the right to read.
void copyMetadata(int from, int to, const struct stat& status);

std::string readLink(int folder, const char* name);

/// Copies and compares the contents of open files, with buffers that it reuses.
class FileContents {
public:
    /// `onChunk` gets the number of bytes before they are written; an exception from it ends the copy.
    using ChunkHandler = std::function<void(std::int64_t bytes)>;

    /// Fills an empty file with the first `size` bytes of another. Holes stay holes.
    void copy(int from, int to, off_t size, const ChunkHandler& onChunk);
    /// Whether two files have the same bytes and extended attributes.
    bool areEqual(int first, int second, const std::function<void()>& onChunk);

private:
    void copyRange(int from, int to, off_t position, off_t end, const ChunkHandler& onChunk);

    static constexpr std::size_t chunkSize = 1 << 20;
    std::vector<char> chunk_ = std::vector<char>(chunkSize);
    std::vector<char> otherChunk_;
    bool canClone_ = true; // until the file system refuses FICLONE
};

} // namespace platform::timemachine
