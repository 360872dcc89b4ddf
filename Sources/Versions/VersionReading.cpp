#include "Sources/Versions/VersionReader.h"

#include "Platform/Foundation/Paths.h"
#include "Platform/Foundation/Placeholders.h"
#include "Platform/Foundation/Text.h"
#include "Sources/Backups/Disks/DatalessFlag.h"
#include "Sources/Base/FileExtension.h"
#include "Sources/Base/UILanguage.h"
#include "Sources/Versions/TreeSize.h"
#include "Sources/Versions/VersionCopy.h"

#include <cstdio>

namespace corvane {

namespace files = platform::files;
namespace paths = platform::paths;
using platform::FileInfo;
using ReadFailure = ReadError::Kind;

namespace {

ReadError copyFailed(const std::string& reason)
{
    // tr: Reason a version can’t be read: it couldn’t be copied out of the backup; %@ is the system’s reason. Shown
    // after “… can’t be read:” in the window, so it starts lowercase and has no final period.
    return ReadError::failed(UILanguage::engineString({"copy failed: %@", reason}));
}

void removeQuietly(const std::string& path)
{
    try {
        files::remove(path);
    } catch (const platform::SystemError&) {
        // It goes with the session.
    }
}

} // namespace

std::string VersionReader::read(
    const Request& request, const CancellationTest& isCancelled, const StageCallback& progress)
{
    if (!isCancelled() && !isClosed()) {
        if (std::optional<std::string> copy = cache_->cachedCopy(request.path, request.backupKey))
            return std::move(*copy);
    }
    if (request.source.kind != VersionSource::Kind::localSnapshot && !request.userClicked)
        throw ReadError::needsClick();

    Access access;
    access.path = request.path;
    access.source = request.source;
    access.mayAttach = request.mayAttach;
    access.isCancelled = isCancelled;
    access.progress = progress;
    return withItem(access, [&](const OpenItem& item) {
        if (std::optional<std::string> copy = cache_->cachedCopy(request.path, request.backupKey))
            return std::move(*copy); // somebody else's read, made while this one waited
        const files::RefusingPlaceholders refusing;
        return copyVersion(item, request, progress);
    });
}

/// The item's size. Throws if the item may not be read, by its kind, its size and what the user asked for.
std::int64_t VersionReader::checkedSize(const OpenItem& item, const Request& request) const
{
    if (DatalessFlag::isSet(files::flags(item.path)))
        throw ReadError(ReadFailure::onlyInCloud);
    std::int64_t size = item.info.size;
    switch (item.info.kind) {
    case FileInfo::Kind::file: break;
    case FileInfo::Kind::folder:
        if (!isPackageExtension(paths::lastComponent(item.path)))
            throw ReadError(ReadFailure::isFolder);
        size = treeSize(item.path, [&] {
            if (item.isStopped())
                throw ReadError(ReadFailure::cancelled);
        });
        break;
    case FileInfo::Kind::link:
        // tr: Reason a version can’t be shown. Shown after “… can’t be read:” in the window, so it starts lowercase and
        // has no final period.
        throw ReadError::failed(UILanguage::engineString("a symbolic link, not a file"));
    case FileInfo::Kind::other:
        // tr: Reason a version can’t be shown: it is a device or the like. Shown after “… can’t be read:” in the
        // window, so it starts lowercase and has no final period.
        throw ReadError::failed(UILanguage::engineString("not a regular file"));
    }
    if (size > limits_.maxBytes)
        throw ReadError::tooLarge(size);
    if ((size > limits_.automaticLimit && !request.userClicked) || (request.sizeLimit && size > *request.sizeLimit))
        throw ReadError::needsClick(size);
    return size;
}

std::string VersionReader::copyVersion(const OpenItem& item, const Request& request, const StageCallback& progress)
{
    const std::int64_t size = checkedSize(item, request);
    if (item.isStopped())
        throw ReadError(ReadFailure::cancelled);
    progress(Stage::copying);

    std::string copy = cache_->copyURL(request.path, request.backupKey);
    const std::string partial = paths::append(paths::parent(copy), ".partial-" + platform::newUUID());
    const platform::Deadline deadline = platform::Deadline::after(limits_.copyDeadline);
    try {
        cache_->makeCopyFolder(copy);
        copyForReading(item.path, partial, [&] { return deadline.hasPassed() || item.isStopped(); });
        item.checkSource();
        if (item.info.kind == FileInfo::Kind::folder && treeSize(partial) != size)
            throw ReadError(ReadFailure::snapshotGone);
        files::move(partial, copy);
    } catch (const ReadError& error) {
        removeQuietly(partial);
        if (error.kind() != ReadFailure::cancelled || item.isStopped())
            throw;
        // tr: Ends “copy failed: …”: copying a version out of the backup took too long.
        throw copyFailed(UILanguage::engineString("timed out"));
    } catch (const platform::SystemError& error) {
        removeQuietly(partial);
        throw copyFailed(platform::errorText(error.number()));
    }
    cache_->addCopy(copy);
    return copy;
}

} // namespace corvane
