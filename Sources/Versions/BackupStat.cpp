/*
 * Turns the file info of a backup item into a state and a signature by which versions can be
 * compared. Placeholders are settled before the kind is looked at. A package is walked and summed
 * up as if it were one item, whereas a plain folder is described by its own time alone.
 */
#include "Sources/Versions/BackupStat.h"

#include "Platform/Foundation/Paths.h"
#include "Sources/Backups/Disks/DatalessFlag.h"
#include "Sources/Backups/ReadError.h"
#include "Sources/Base/FileExtension.h"

#include <algorithm>
#include <vector>

namespace corvane {

namespace files = platform::files;
namespace paths = platform::paths;
using platform::FileInfo;
using SignatureKind = VersionSignature::Kind;

namespace {

/// Nothing where the package holds too many items.
std::optional<VersionSignature> packageTotals(
    const std::string& package, std::int64_t itsTime, const std::function<bool()>& isCancelled)
{
    // The total is the sum of the file sizes and the newest time of all. A package of time 100
    // with files of 5 and 7 bytes and times 90 and 120 gives size 12 and time 120.
    VersionSignature total{SignatureKind::package, 0, itsTime};
    std::int64_t items = 0;
    std::vector<std::string> folders = {package};
    while (!folders.empty()) {
        // Cancellation is tested once per folder, not per item.
        if (isCancelled())
            throw ReadError(ReadError::Kind::cancelled);
        const std::string folder = std::move(folders.back());
        folders.pop_back();
        for (const std::string& name : files::contentsIfReadable(folder)) {
            // Items count before they are looked at, so skipped ones use up the limit too. Exactly
            // the limit still passes.
            if (++items > VersionSignature::packageItemLimit)
                return std::nullopt;
            std::string path = paths::append(folder, name);
            const auto info = files::info(path);
            // Placeholders add neither size nor time, and a placeholder folder is not entered.
            if (!info || DatalessFlag::isSet(files::flags(path)))
                continue;
            total.mtimeNs = std::max(total.mtimeNs, info->modifiedNanoseconds);
            if (info->kind == FileInfo::Kind::folder)
                folders.push_back(std::move(path));
            else if (info->kind == FileInfo::Kind::file)
                total.size += info->size;
        }
    }
    return total;
}

} // namespace

BackupStat BackupStat::fromStat(const std::string& path, const FileInfo& info, const std::function<bool()>& isCancelled)
{
    BackupStat stat;
    stat.state = BackupObservation::State::present;
    stat.inode = info.inode;
    const std::int64_t time = info.modifiedNanoseconds;
    if (DatalessFlag::isSet(files::flags(path))) {
        // Returning here keeps a placeholder package from being walked; even a folder gets a
        // signature of kind `file`.
        stat.state = BackupObservation::State::dataless;
        stat.signature = {SignatureKind::file, info.size, time};
        return stat;
    }
    switch (info.kind) {
    case FileInfo::Kind::file: stat.signature = {SignatureKind::file, info.size, time}; break;
    case FileInfo::Kind::link: stat.signature = {SignatureKind::symlink, info.size, time}; break;
    case FileInfo::Kind::other: stat.signature = {SignatureKind::other, 0, time}; break;
    case FileInfo::Kind::folder:
        if (!isPackageExtension(paths::lastComponent(path))) {
            stat.signature = {SignatureKind::directory, 0, time};
            break;
        }
        stat.signature = packageTotals(path, time, isCancelled);
        // Without totals there is no signature, and the state has to say so, since it was set to
        // `present` above.
        if (!stat.signature)
            stat.state = BackupObservation::State::notComparable;
    }
    return stat;
}

} // namespace corvane
