#pragma once

#include "Platform/Foundation/Files.h"

#include <cstdint>
#include <memory>
#include <optional>
#include <string>

namespace platform {

/// A folder that is open for reading. Its entries come one by one, in the order of the file system, so that a listing
/// of any length can be left at any point. Failures are `SystemError`s.
class OpenFolder {
public:
    /// The folder at `path` below `root`; an empty path is the root itself. Links below the root aren't followed: a
    /// link in the path gives ENOTDIR.
    OpenFolder(const std::string& root, const std::string& path);
    ~OpenFolder();
    OpenFolder(const OpenFolder&) = delete;
    OpenFolder& operator=(const OpenFolder&) = delete;

    struct Entry {
        const char* name; // valid until the next entry is read
        /// From the directory entry. Some file systems provide neither value; some invent inode numbers that `info`
        /// contradicts.
        std::uint64_t inode;
        std::optional<FileInfo::Kind> kind;
    };
    /// Without "." and ".."; nothing after the last one.
    std::optional<Entry> next();

    /// One of its items; links are not followed.
    std::optional<FileInfo> info(const char* name, int* error = nullptr) const;

private:
    struct Stream;
    std::unique_ptr<Stream> stream_;
};

} // namespace platform
