/*
 * Stores small files so that readers get whole contents even when the disk is full. Normally a new
 * file replaces the old one; if space runs out, the old one is overwritten under an exclusive
 * lock, which readers respect with a shared one. The lists are property lists on top of this, and
 * a writer can replace a damaged list by an empty one.
 */
#include "Platform/Disks/StateFile.h"

#include "Platform/Foundation/Log.h"
#include "Platform/Foundation/Text.h"

#include <fcntl.h>
#include <sys/file.h>
#include <unistd.h>

namespace platform::disks {
namespace {

/// Keeps readers from a file that is being overwritten, where the file system has locks.
void lock(const Descriptor& file, int kind)
{
    while (::flock(file.get(), kind) != 0 && errno == EINTR)
        continue;
}

} // namespace

bool overwriteInPlace(const Descriptor& file, std::string_view bytes)
{
    lock(file, LOCK_EX);
    const auto size = static_cast<off_t>(bytes.size());
    // The blocks are reserved before a byte changes, so a full disk leaves the content whole.
    // Cutting comes after writing: when 60 bytes replace 100, the last 40 go. Empty bytes give
    // false, since fallocate refuses a length of 0, and so does a file that couldn't be opened.
    return ::fallocate(file.get(), FALLOC_FL_KEEP_SIZE, 0, size) == 0 &&
           ::pwrite(file.get(), bytes.data(), bytes.size(), 0) == size && ::ftruncate(file.get(), size) == 0 &&
           ::fsync(file.get()) == 0;
}

void writeStateFile(const std::string& path, std::string_view bytes, bool waitsForDisk)
{
    try {
        (waitsForDisk ? files::writeAtomically : files::writeQuickly)(path, bytes, 0600);
    } catch (const SystemError& error) {
        // Opened without O_CREAT, so this helps a file that exists already. If it fails too, the
        // first error is thrown on.
        if (!isOutOfSpace(error) || !overwriteInPlace(Descriptor(::open(path.c_str(), O_WRONLY | O_CLOEXEC)), bytes))
            throw;
    }
}

std::optional<std::string> readStateFile(const std::string& path)
{
    const Descriptor file(::open(path.c_str(), O_RDONLY | O_CLOEXEC));
    if (!file && errno == ENOENT)
        return std::nullopt;
    if (!file)
        throw SystemError(errno, concat("cannot read ", path));
    lock(file, LOCK_SH);
    // Read through the locked descriptor, so lock and content belong to the same file even if the
    // path is replaced meanwhile.
    return files::read(files::pathThrough(file));
}

PropertyList readStateList(const std::string& path)
{
    const std::optional<std::string> bytes = readStateFile(path);
    PropertyList list = bytes ? PropertyList::parse(*bytes) : PropertyList();
    if (!list.dictionary())
        throw PropertyListError("not a dictionary");
    return list;
}

PropertyList readStateListForChange(const std::string& path)
{
    // A SystemError passes through: a list that can't be read now must not be set aside as
    // damaged.
    try {
        return readStateList(path);
    } catch (const PropertyListError& error) {
        Log("disks").error("set aside, since it is damaged: ", Private{path}, ": ", error.what());
    }
    // A second name leaves the file to be overwritten in place on a full disk. Some file systems have none.
    files::remove(damagedCopy(path));
    if (::link(path.c_str(), damagedCopy(path).c_str()) != 0)
        files::move(path, damagedCopy(path));
    writeStateFile(path, PropertyList().binary(), true);
    return {};
}

} // namespace platform::disks
