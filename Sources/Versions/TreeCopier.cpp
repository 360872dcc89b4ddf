#include "Sources/Versions/TreeCopier.h"

#include "Platform/Foundation/Files.h"
#include "Platform/Foundation/ItemCopy.h"
#include "Platform/Foundation/Paths.h"
#include "Sources/Backups/Disks/DatalessFlag.h"
#include "Sources/Base/UILanguage.h"
#include "Sources/Versions/TreeSize.h"

#include <algorithm>
#include <cerrno>
#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

namespace corvane {

namespace files = platform::files;
namespace paths = platform::paths;
using platform::FileInfo;
using platform::SystemError;
using platform::TextKey;
using RestoreFailure = RestoreError::Kind;

namespace {

constexpr double reportInterval = 0.1; // seconds

/// `key` takes the item's name and the system's words.
RestoreError textError(const TextKey& key, const std::string& item, int number)
{
    return RestoreError::failed(
        UILanguage::engineString({key, paths::lastComponent(item), platform::errorText(number)}));
}

RestoreError readError(int number, const std::string& source)
{
    if (number == EPERM || number == EACCES)
        return ReadError(ReadError::Kind::notPermitted);
    // tr: Reason a restore failed: %1$@ is the name of an item that the backup doesn’t give out, %2$@ the system’s
    // reason. Shown after “The restore failed:” in the window, so it starts lowercase and has no final period.
    const auto key = TextKey("can't read %@: %@");
    return textError(key, source, number);
}

} // namespace

TreeCopier::TreeCopier(
    std::int64_t expectedBytes, std::function<bool()> isStopped, std::function<void(std::int64_t)> progress)
    : expectedBytes_(expectedBytes), isStopped_(std::move(isStopped)), progress_(std::move(progress))
{}

RestoreError TreeCopier::notFileOrFolder()
{
    // tr: Reason a restore failed: the item is a device or the like. Shown after “The restore failed:” in the window,
    // so it starts lowercase and has no final period.
    return RestoreError::failed(UILanguage::engineString("not a file or folder"));
}

void TreeCopier::checkStopped() const
{
    if (isStopped_())
        throw RestoreError(RestoreFailure::cancelled);
}

void TreeCopier::copyItem(const std::string& source, const std::string& destination)
{
    checkStopped();
    int error = 0;
    const auto info = files::info(source, &error);
    if (!info)
        throw readError(error, source);
    if (DatalessFlag::isSet(files::flags(source))) {
        ++skippedOnlyInCloud_;
        return;
    }
    items_ += info->kind != FileInfo::Kind::other;
    switch (info->kind) {
    case FileInfo::Kind::folder: return makeFolder(source, destination);
    case FileInfo::Kind::file: return makeFile(source, destination);
    case FileInfo::Kind::link: return makeLink(source, destination);
    case FileInfo::Kind::other: return; // a socket or a device means nothing in a copy
    }
}

void TreeCopier::makeFolder(const std::string& source, const std::string& destination)
{
    if (::mkdir(destination.c_str(), 0700) != 0)
        failToCreate(errno, destination);
    std::vector<std::string> names;
    try {
        names = files::contents(source);
    } catch (const SystemError& error) {
        throw readError(error.number(), source);
    }
    std::sort(names.begin(), names.end());
    for (const std::string& name : names)
        copyItem(paths::append(source, name), paths::append(destination, name));
    copyMarks(source, destination); // now that nothing more changes its date
}

void TreeCopier::makeFile(const std::string& source, const std::string& destination)
{
    platform::Descriptor file(::open(destination.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, 0600));
    if (!file)
        failToCreate(errno, destination);
    std::int64_t size = 0;
    try {
        size = files::copyContent(source, file.get(), [&](std::int64_t bytes) {
            checkStopped();
            report(bytes);
        });
        files::closeWritten(std::move(file));
    } catch (const SystemError& error) {
        throw copyError(error.number(), source);
    }
    copyMarks(source, destination);
    done_ += size;
    report(0);
}

void TreeCopier::makeLink(const std::string& source, const std::string& destination)
{
    std::string target;
    try {
        target = files::linkTarget(source);
    } catch (const SystemError& error) {
        throw readError(error.number(), source);
    }
    if (::symlink(target.c_str(), destination.c_str()) != 0)
        failToCreate(errno, destination);
    copyMarks(source, destination);
}

void TreeCopier::copyMarks(const std::string& source, const std::string& destination) const
{
    try {
        files::copyMarks(source, destination);
    } catch (const SystemError& error) {
        throw copyError(error.number(), source);
    }
}

void TreeCopier::flush(const std::string& source, const std::string& destination) const
{
    try {
        files::flush(destination);
    } catch (const SystemError& error) {
        throw copyError(error.number(), source);
    }
}

void TreeCopier::failToCreate(int number, const std::string& destination) const
{
    if (number == EPERM || number == EACCES || number == EROFS)
        throw RestoreError(RestoreFailure::destinationNotWritable);
    if (number == ENOSPC)
        throw RestoreError::notEnoughSpace(expectedBytes_, std::nullopt);
    // tr: Reason a restore failed: %1$@ is the name of an item that couldn’t be created, %2$@ the system’s reason.
    // Shown after “The restore failed:” in the window, so it starts lowercase and has no final period.
    const auto key = TextKey("can't write %@: %@");
    throw textError(key, destination, number);
}

RestoreError TreeCopier::copyError(int number, const std::string& source) const
{
    switch (number) {
    case EPERM:
    case EACCES:
        if (::access(source.c_str(), R_OK) != 0)
            return ReadError(ReadError::Kind::notPermitted);
        return RestoreFailure::destinationNotWritable;
    case EROFS: return RestoreFailure::destinationNotWritable;
    case ENOSPC:
    case EDQUOT: return RestoreError::notEnoughSpace(expectedBytes_, std::nullopt);
    case EDEADLK:
        if (DatalessFlag::isSet(files::flags(source)))
            return ReadError(ReadError::Kind::onlyInCloud);
        break;
    default: break;
    }
    // tr: Reason a restore failed: %1$@ is the name of an item that couldn’t be copied, %2$@ the system’s reason. Shown
    // after “The restore failed:” in the window, so it starts lowercase and has no final period.
    const auto key = TextKey("copying %@ failed: %@");
    return textError(key, source, number);
}

void TreeCopier::report(std::int64_t ofCurrentFile)
{
    const platform::Time now = platform::Time::now();
    if (now - lastReport_ <= reportInterval && now >= lastReport_)
        return;
    lastReport_ = now;
    progress_(done_ + ofCurrentFile);
}

TreeTotals TreeCopier::measure(const std::string& folder, const std::function<bool()>& isStopped)
{
    const auto check = [&] {
        if (isStopped())
            throw RestoreError(RestoreFailure::cancelled);
    };
    const TreeTotals totals = treeTotals(folder, check);
    check();
    return totals;
}

namespace {

void allowRemoval(const std::string& path)
{
    const auto info = files::info(path);
    if (!info || info->kind != FileInfo::Kind::folder)
        return;
    ::chmod(path.c_str(), 0700);
    for (const std::string& name : files::contents(path))
        allowRemoval(paths::append(path, name));
}

} // namespace

void TreeCopier::removeTree(const std::string& path)
{
    try {
        allowRemoval(path);
        files::remove(path);
    } catch (const SystemError&) {
        // Another user's, or on a disk that has gone.
    }
}

} // namespace corvane
