/*
 * Turns the kernel's file handles into 64-bit identities, with the inode number as a fallback.
 * `identity` and callers that already hold a handle share `identityOfHandle`, so both get the same
 * number for the same handle.
 */
#include "Platform/Foundation/Files.h"
#include "Platform/Foundation/Text.h"

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <fcntl.h>
#include <iterator>
#include <linux/magic.h>
#include <sys/stat.h>
#include <sys/vfs.h>

#ifndef AT_HANDLE_FID
#define AT_HANDLE_FID 0x200 // newer than this system's headers
#endif

namespace platform::files {
namespace {

// `file_handle` ends in an array without a size of its own; `space` is the memory behind it that
// the kernel fills.
struct HandleBuffer {
    file_handle head;
    char space[MAX_HANDLE_SZ];
};

} // namespace

std::uint64_t identityOfHandle(int type, std::string_view handle)
{
    constexpr int inode32WithGeneration = 1;
    // This kind fits into 64 bits without loss: inode 5 with generation 2 gives 2 * 2^32 + 5 =
    // 8589934597. Other handles are hashed together with their type.
    if (type == inode32WithGeneration && handle.size() == 8) {
        std::uint32_t parts[2];
        std::memcpy(parts, handle.data(), sizeof parts);
        return static_cast<std::uint64_t>(parts[1]) << 32 | parts[0];
    }
    return fnv1a64(concat(type, ":", handle));
}

std::optional<std::uint64_t> identity(const std::string& path) { return identity(AT_FDCWD, path.c_str()); }

std::optional<std::uint64_t> identity(int folder, const char* name)
{
    HandleBuffer buffer;
    // File systems that cannot find a file by its handle still tell the handle to those who only compare it.
    for (const int flags : {0, AT_HANDLE_FID}) {
        int mount = 0;
        // Set anew for each try, since the kernel overwrites it with the handle's real length.
        buffer.head.handle_bytes = MAX_HANDLE_SZ;
        if (::name_to_handle_at(folder, name, &buffer.head, &mount, flags) == 0) {
            const char* bytes = reinterpret_cast<const char*>(buffer.head.f_handle);
            return identityOfHandle(buffer.head.handle_type, {bytes, buffer.head.handle_bytes});
        }
        // Only a lack of support is worth the second try. After other errors `fstatat` decides
        // whether the item can be read at all.
        if (errno != EOPNOTSUPP)
            break;
    }
    struct stat status;
    if (::fstatat(folder, name, &status, AT_SYMLINK_NOFOLLOW) != 0)
        return std::nullopt;
    return status.st_ino;
}

bool hasLastingIdentities(const std::string& folder)
{
    HandleBuffer buffer;
    buffer.head.handle_bytes = MAX_HANDLE_SZ;
    int mount = 0;
    struct statfs status;
    // Without handles `identity` would return plain inode numbers, which can be reused.
    if (::name_to_handle_at(AT_FDCWD, folder.c_str(), &buffer.head, &mount, 0) != 0 ||
        ::statfs(folder.c_str(), &status) != 0)
        return false;
    // Others give handles without a generation, or number their files anew at each mount.
    constexpr std::uint32_t types[] = {
        EXT4_SUPER_MAGIC, XFS_SUPER_MAGIC, BTRFS_SUPER_MAGIC, F2FS_SUPER_MAGIC, TMPFS_MAGIC};
    // The cast makes a signed `f_type` comparable with constants above 0x7fffffff.
    return std::ranges::find(types, static_cast<std::uint32_t>(status.f_type)) != std::end(types);
}

} // namespace platform::files
