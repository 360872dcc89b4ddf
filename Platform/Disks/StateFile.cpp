#include "Platform/Disks/StateFile.h"

#include "Platform/Foundation/Files.h"

#include <fcntl.h>
#include <unistd.h>

namespace platform::disks {
namespace {

/// The space is allocated first, so that a file that can't grow keeps its old content.
bool overwriteInPlace(const std::string& path, std::string_view bytes)
{
    const Descriptor file(::open(path.c_str(), O_WRONLY | O_CLOEXEC));
    const auto size = static_cast<off_t>(bytes.size());
    return file && ::fallocate(file.get(), FALLOC_FL_KEEP_SIZE, 0, size) == 0 &&
           ::pwrite(file.get(), bytes.data(), bytes.size(), 0) == size && ::ftruncate(file.get(), size) == 0 &&
           ::fsync(file.get()) == 0;
}

} // namespace

void writeStateFile(const std::string& path, std::string_view bytes, bool waitsForDisk)
{
    try {
        (waitsForDisk ? files::writeAtomically : files::writeQuickly)(path, bytes, 0600);
    } catch (const SystemError& error) {
        if (!isOutOfSpace(error) || !overwriteInPlace(path, bytes))
            throw;
    }
}

} // namespace platform::disks
