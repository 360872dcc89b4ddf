#pragma once

#include "Platform/Foundation/SystemError.h"
#include "Platform/Foundation/Time.h"

#include <cstdint>
#include <functional>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

namespace platform {

/// What `lstat` says of an item; links are not followed.
struct FileInfo {
    enum class Kind { file, folder, link, other };

    Kind kind = Kind::other;
    std::uint64_t device = 0;
    std::uint64_t inode = 0;
    std::uint64_t links = 0;
    std::int64_t size = 0;
    std::int64_t modifiedNanoseconds = 0; // since 1970
    std::int64_t changedNanoseconds = 0;
    std::uint32_t mode = 0; // permission bits
    std::uint32_t owner = 0;

    friend bool operator==(const FileInfo&, const FileInfo&) = default;
};

/// An owned file descriptor, closed by the destructor.
class Descriptor {
public:
    Descriptor() = default;
    explicit Descriptor(int number) : number_(number) {}
    Descriptor(Descriptor&& other) noexcept : number_(other.release()) {}
    Descriptor& operator=(Descriptor&& other) noexcept;
    ~Descriptor() { close(); }

    int get() const { return number_; }
    explicit operator bool() const { return number_ >= 0; }
    int release() { return std::exchange(number_, -1); }
    void close();

private:
    int number_ = -1;
};

/// The user's files as the operating system shows them. What can fail throws `SystemError`, unless it says otherwise.
namespace files {

/// Nothing where the item cannot be read; `error` then holds the error number (ENOENT and ENOTDIR: there is none).
std::optional<FileInfo> info(const std::string& path, int* error = nullptr);
/// For the item `name` of an open folder.
std::optional<FileInfo> info(int folder, const char* name, int* error = nullptr);
/// Follows links.
bool exists(const std::string& path);
bool isFolder(const std::string& path);
/// Whether a component of the absolute path, the last one included, is a symbolic link.
bool leadsThroughLink(const std::string& path);

/// The whole file. More than `limit` bytes is an error (EFBIG), and so is a named pipe (EINVAL).
std::string read(const std::string& path, std::uint64_t limit = 1ull << 30);
/// Replaces the file atomically and durably. The file keeps its permissions; a new one gets `mode`.
void writeAtomically(const std::string& path, std::string_view bytes, std::uint32_t mode = 0644);
/// Like `writeAtomically` without the sync: after a system crash the file may be old, empty or damaged.
void writeQuickly(const std::string& path, std::string_view bytes, std::uint32_t mode = 0644);

/// Creates the folder and those above it; an existing folder is no error.
void createFolders(const std::string& path, std::uint32_t mode = 0755);
/// Names, without "." and "..", in no order.
std::vector<std::string> contents(const std::string& folder);
/// Like `contents`, but empty if the folder can't be read.
std::vector<std::string> contentsIfReadable(const std::string& folder);
/// Removes the item recursively. Links are removed, not followed; a missing item is no error.
void remove(const std::string& path);
/// Within one file system. A file at `to` is replaced.
void move(const std::string& from, const std::string& to);
std::string linkTarget(const std::string& path);
/// A path that leads to an open item for as long as it is open, wherever the item is moved meanwhile.
std::string pathThrough(const Descriptor& item);

/// A live item's identity on its device. Unlike an inode number, it is never reused where `hasLastingIdentities`. It is
/// made of the kernel's file handle, which joins the inode with its generation; only where a file system has no handles
/// it is the plain inode. The event stream reports the same number. Nothing where the item cannot be read. All 64 bits
/// count.
std::optional<std::uint64_t> identity(const std::string& path);
/// For the item `name` of an open folder.
std::optional<std::uint64_t> identity(int folder, const char* name);
/// Whether the file system of `folder` is known never to give a deleted file's identity to another one.
bool hasLastingIdentities(const std::string& folder);
/// The identity for a file handle that the kernel reports (`file_handle.handle_type` and `f_handle`).
std::uint64_t identityOfHandle(int type, std::string_view handle);

/// Extended attributes by their own names ("com.apple.…"); the namespace prefix that Linux demands, and the emulation
/// for links and devices, are hidden from the caller. Links are not followed. Nothing: the attribute cannot be read, or
/// there is none, with ENODATA in `error`.
std::optional<std::string> attribute(const std::string& path, const std::string& name, int* error = nullptr);
void setAttribute(const std::string& path, const std::string& name, std::string_view value);
void removeAttribute(const std::string& path, const std::string& name);
std::vector<std::string> attributeNames(const std::string& path);

/// File flags that Linux lacks, emulated by the layer. They don't appear in listings of extended attributes.
enum Flags : std::uint32_t { hiddenFlag = 0x8000, datalessFlag = 0x40000000 };
std::uint32_t flags(const std::string& path);
void setFlags(const std::string& path, std::uint32_t flags);

} // namespace files

/// The user's XDG base directories. Callers create them before writing.
namespace folders {

std::string home();
std::string applicationSupport(); // XDG_DATA_HOME
std::string caches();             // XDG_CACHE_HOME
std::string preferences();        // XDG_CONFIG_HOME
std::string runtime();            // XDG_RUNTIME_DIR, or a folder of the user's own; created with mode 0700
std::string temporary();          // TMPDIR, or "/var/tmp", since "/tmp" is often in memory
/// As the file "user-dirs.dirs" names it, else "Desktop" in the home folder; the home folder where that doesn't exist.
std::string desktop();
/// What the programs of one application group share.
std::string groupContainer(const std::string& group);

} // namespace folders
} // namespace platform
