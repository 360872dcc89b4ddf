#include "Sources/Versions/Restorer.h"

#include "Platform/Foundation/ItemCopy.h"
#include "Platform/Foundation/Paths.h"
#include "Platform/Foundation/Placeholders.h"
#include "Platform/Foundation/Text.h"
#include "Platform/Language/Calendar.h"
#include "Sources/Backups/Disks/DatalessFlag.h"
#include "Sources/Base/ExistingAncestor.h"
#include "Sources/Base/UILanguage.h"
#include "Sources/Versions/RestoreNaming.h"
#include "Sources/Versions/TreeCopier.h"

#include <algorithm>
#include <cerrno>
#include <fcntl.h>
#include <unistd.h>

namespace corvane {

namespace files = platform::files;
namespace paths = platform::paths;
using platform::FileInfo;
using RestoreFailure = RestoreError::Kind;

namespace {

void checkName(const std::string& name)
{
    if (!name.empty() && name != "." && name != ".." && name.size() <= RestoreNaming::longestName &&
        name.find('/') == std::string::npos)
        return;
    // tr: Reason a restore failed: %@ is the name that the user has typed. Shown after “The restore failed:” in the
    // window, so it starts lowercase and has no final period.
    throw RestoreError::failed(UILanguage::engineString({"not a file name: %@", name}));
}

/// The item under its hidden name. It is removed at the end unless it has been renamed by then.
class Temporary {
public:
    Temporary(const std::string& folder, std::shared_ptr<RestoreLedger> ledger)
        : name_(RestoreLedger::temporaryPrefix + platform::newUUID().substr(0, 12)),
          path_(paths::append(folder, name_)),
          folder_(::open(folder.c_str(), O_PATH | O_DIRECTORY | O_CLOEXEC)),
          ledger_(std::move(ledger))
    {
        if (!folder_)
            throw RestoreError(RestoreFailure::destinationMissing);
        if (!ledger_)
            return;
        running_ = ledger_->beginRestore();
        ledger_->add(path_);
    }
    ~Temporary()
    {
        // The folder may have been renamed during the copy, so it is reached through its descriptor.
        const std::string folder = files::pathThrough(folder_);
        TreeCopier::removeTree(paths::append(folder, name_));
        if (!ledger_)
            return;
        // On a disk that was pulled, a removal may succeed in the kernel's cache alone: the entry then stays.
        int error = 0;
        const bool isRemoved = !files::info(folder_.get(), name_.c_str(), &error) && error == ENOENT;
        if (isRemoved && isOnDisk(folder))
            ledger_->remove(path_);
    }
    Temporary(const Temporary&) = delete;
    Temporary& operator=(const Temporary&) = delete;

    const std::string& path() const { return path_; }

private:
    static bool isOnDisk(const std::string& folder)
    {
        try {
            files::flushNames(folder);
            return true;
        } catch (const platform::SystemError&) {
            return false;
        }
    }

    const std::string name_;
    const std::string path_;
    const platform::Descriptor folder_;
    const std::shared_ptr<RestoreLedger> ledger_;
    platform::Descriptor running_;
};

/// False where the name is taken.
bool moveTo(const std::string& from, const std::string& to)
{
    try {
        files::moveToFreeName(from, to);
        return true;
    } catch (const platform::SystemError& error) {
        if (error.number() == EEXIST)
            return false;
        const std::string reason = platform::errorText(error.number());
        // tr: Reason a restore failed: the item was copied, but couldn’t be given its name; %@ is the system’s reason.
        // Shown after “The restore failed:” in the window, so it starts lowercase and has no final period.
        throw RestoreError::failed(UILanguage::engineString({"can't name the restored item: %@", reason}));
    }
}

} // namespace

struct Restorer::Job {
    const Request& request;
    const std::string& folder;
    const VersionReader::OpenItem& item;
    const std::function<void(const Stage&)>& progress;
};

Restorer::Restorer(std::shared_ptr<VersionReader> reader, std::shared_ptr<RestoreLedger> ledger)
    : Restorer(std::move(reader), std::move(ledger), files::freeSpace)
{}

Restorer::Restorer(std::shared_ptr<VersionReader> reader, std::shared_ptr<RestoreLedger> ledger, FreeSpace freeSpace)
    : reader_(std::move(reader)), ledger_(std::move(ledger)), freeSpace_(std::move(freeSpace))
{}

bool Restorer::nameIsTaken(const std::string& name, const std::string& folder)
{
    return RestoreNaming::isTaken(name, folder);
}

void Restorer::checkDestination(const std::string& folder) const
{
    if (!files::isFolder(folder))
        throw RestoreError(RestoreFailure::destinationMissing);
    // The system itself may run from a snapshot, and every folder lies below its "/".
    const std::vector<MountedSnapshot> mounted = reader_->mounter().mountedSnapshots();
    if (std::any_of(mounted.begin(), mounted.end(), [&](const MountedSnapshot& mount) {
            return mount.mountPoint != "/" && paths::isInside(folder, resolvingExistingAncestor(mount.mountPoint));
        }))
        throw RestoreError(RestoreFailure::destinationInsideSnapshot);
    if (::access(folder.c_str(), W_OK | X_OK) != 0)
        throw RestoreError(RestoreFailure::destinationNotWritable);
}

Restorer::Result Restorer::restore(const Request& request, const VersionReader::CancellationTest& isCancelled,
    const std::function<void(const Stage&)>& progress) const
{
    if (request.source.kind == VersionSource::Kind::unavailable)
        throw RestoreError(RestoreFailure::thinned);
    checkName(request.name);
    const std::string folder = resolvingExistingAncestor(request.folder);
    checkDestination(folder);

    VersionReader::Access access;
    access.path = request.path;
    access.source = request.source;
    access.mayAttach = request.mayAttach;
    access.isCancelled = isCancelled;
    access.progress = [&](VersionReader::Stage stage) { progress({.kind = Stage::Kind::reading, .reading = stage}); };
    try {
        return reader_->withItem(access, [&](const VersionReader::OpenItem& item) {
            try {
                return copy({request, folder, item, progress});
            } catch (const RestoreError& error) {
                if (error.kind() != RestoreFailure::cancelled)
                    item.checkSource(); // a vanished backup explains the failure better
                throw;
            }
        });
    } catch (const ReadError& error) {
        throw RestoreError(error);
    }
}

Restorer::Result Restorer::copy(const Job& job) const
{
    const files::RefusingPlaceholders refusing;
    if (DatalessFlag::isSet(files::flags(job.item.path)))
        throw RestoreError(ReadError(ReadError::Kind::onlyInCloud));
    if (job.item.info.kind == FileInfo::Kind::other)
        throw TreeCopier::notFileOrFolder();
    if (job.item.isStopped())
        throw RestoreError(RestoreFailure::cancelled);

    job.progress({.kind = Stage::Kind::measuring});
    const bool isFolder = job.item.info.kind == FileInfo::Kind::folder;
    const TreeTotals contents = isFolder ? TreeCopier::measure(job.item.path, job.item.isStopped) : TreeTotals();
    const std::int64_t size = isFolder ? contents.bytes : job.item.info.size;
    const std::optional<std::int64_t> available = freeSpace_(job.folder);
    if (available && *available < size)
        throw RestoreError::notEnoughSpace(size, available);

    const auto report = [&](std::int64_t done) {
        job.progress({.kind = Stage::Kind::copying, .done = done, .total = size});
    };
    report(0);
    TreeCopier copier(size, job.item.isStopped, report);
    const Temporary temporary(job.folder, ledger_);
    copier.copyItem(job.item.path, temporary.path());
    job.item.checkSource();
    if (isFolder && TreeTotals{copier.copiedBytes(), copier.copiedItems() - 1} != contents)
        throw RestoreError(ReadError(ReadError::Kind::snapshotGone));
    copier.flush(job.item.path, temporary.path());
    if (job.item.isStopped())
        throw RestoreError(RestoreFailure::cancelled);

    const platform::Calendar calendar = platform::Calendar::current();
    for (int attempt = 0; attempt <= RestoreNaming::attempts; ++attempt) {
        const std::string& name = job.request.name;
        const std::string place = paths::append(job.folder,
            attempt == 0 ? name : RestoreNaming::restoredName(name, job.request.backupDate, attempt, calendar));
        if (!moveTo(temporary.path(), place))
            continue;
        job.progress({.kind = Stage::Kind::finishing});
        return {place, attempt != 0, copier.copiedBytes(), copier.skippedOnlyInCloud()};
    }
    // tr: Reason a restore failed: a thousand names for the item are taken. Shown after “The restore failed:” in the
    // window, so it starts lowercase and has no final period.
    throw RestoreError::failed(UILanguage::engineString("no free name"));
}

} // namespace corvane
