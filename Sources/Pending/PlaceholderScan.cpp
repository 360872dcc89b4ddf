/*
 * Walks the cloud folders of a home folder and lists the files and packages whose content is not
 * on the disk. `roots` picks the folders, `scan` takes a single `Walk` through them in turn, and
 * `Cache` keeps the latest result together with the roots it belongs to. The walk holds its open
 * paths on a stack, and setting `isPartial` is also what stops it, for the current root and for
 * those after it.
 */
#include "Sources/Pending/PlaceholderScan.h"

#include "Platform/Foundation/Files.h"
#include "Platform/Foundation/OpenFolder.h"
#include "Platform/Foundation/Paths.h"
#include "Sources/Backups/Disks/DatalessFlag.h"
#include "Sources/Backups/StatTime.h"
#include "Sources/Base/FileExtension.h"

#include <algorithm>
#include <cerrno>
#include <chrono>

namespace corvane::PlaceholderScan {
namespace {

namespace files = platform::files;
namespace paths = platform::paths;
using platform::FileInfo;

/// Goes through folders depth first until something stops it.
class Walk {
public:
    explicit Walk(std::int64_t limit) : limit_(limit) {}

    void run(const std::string& root)
    {
        root_ = root;
        waiting_ = {root};
        while (!waiting_.empty() && !result_.isPartial) {
            const std::string path = std::move(waiting_.back());
            waiting_.pop_back();
            // The count runs on across roots, so the limit is for the whole scan. With a limit of
            // 3, the fourth path makes `visited` 4 and is not looked at.
            if (++result_.visited > limit_)
                result_.isPartial = true;
            else
                visit(path);
        }
    }

    Result& result() { return result_; }

private:
    void visit(const std::string& path)
    {
        const bool isRoot = path == root_;
        const std::string name = paths::lastComponent(path);
        if (!isRoot && name.starts_with('.'))
            return;
        const std::optional<FileInfo> info = files::info(path);
        if (!info) {
            // A path can vanish between the listing of its folder and this look, which is no loss;
            // a root without info makes the result partial.
            result_.isPartial = isRoot;
            return;
        }
        const bool isFolder = info->kind == FileInfo::Kind::folder;
        const bool isPackage = isFolder && isPackageExtension(name);
        if (DatalessFlag::isSet(files::flags(path))) {
            // A dataless folder that is no package is neither listed nor opened.
            if (!isFolder || isPackage)
                result_.placeholders.push_back({path, isFolder, info->size, StatTime::time(info->modifiedNanoseconds)});
        } else if (isFolder && (isRoot || !isPackage)) {
            open(path);
        }
    }

    void open(const std::string& path)
    {
        const auto first = static_cast<std::ptrdiff_t>(waiting_.size());
        try {
            platform::OpenFolder folder(root_, path == root_ ? "" : path.substr(root_.size() + 1));
            while (const auto entry = folder.next())
                waiting_.push_back(paths::append(path, entry->name));
        } catch (const platform::SystemError& error) {
            const bool isForbidden = error.number() == EACCES || error.number() == EPERM;
            const bool isGone = error.number() == ENOENT || error.number() == ENOTDIR;
            // A system error at a root ends the scan, while below it a forbidden or vanished
            // folder is passed over. Entries read before the error stay on the stack.
            result_.isPartial = path == root_ || !(isForbidden || isGone);
        }
        // The stack is popped from its end, so the new entries are turned round to be visited in
        // the order the folder gave them.
        std::reverse(waiting_.begin() + first, waiting_.end());
    }

    const std::int64_t limit_;
    std::string root_;
    std::vector<std::string> waiting_; // the next one last
    Result result_;
};

} // namespace

std::vector<std::string> roots(const std::string& home)
{
    const std::string drive = home + "/Library/Mobile Documents";
    std::vector<std::string> roots{drive, home + "/Library/CloudStorage"};
    for (const char* name : {"Desktop", "Documents"}) {
        const std::string folder = paths::append(home, name);
        const std::optional<FileInfo> info = files::info(folder);
        const bool isLink = info && info->kind == FileInfo::Kind::link; // into the drive, which is scanned already
        if (!isLink && files::isFolder(paths::append(drive + "/com~apple~CloudDocs", name)))
            roots.push_back(folder);
    }
    std::erase_if(roots, [](const std::string& root) { return !files::exists(root); });
    return roots;
}

Result scan(const std::vector<std::string>& roots, std::int64_t limit, platform::Time now)
{
    const auto start = std::chrono::steady_clock::now();
    Walk walk(limit);
    DatalessFlag::withoutMaterializing([&] {
        for (auto root = roots.begin(); root != roots.end() && !walk.result().isPartial; ++root)
            walk.run(*root);
    });
    Result result = std::move(walk.result());
    result.scannedAt = now;
    result.seconds = std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
    return result;
}

Cache& Cache::shared()
{
    // Never deleted, so it can still be used while static objects are destroyed at exit.
    static auto& cache = *new Cache;
    return cache;
}

Result Cache::result(const std::vector<std::string>& roots, platform::Time now, double maximumAge, const Scan& scan)
{
    const std::lock_guard guard(lock_);
    if (last_ && last_->first == roots) {
        const Result& kept = last_->second;
        // A result from the future, as after the clock was set back, is not used. With a maximum
        // age of 21,600 seconds, one of 21,599 is returned and one of 21,600 is replaced.
        if (kept.scannedAt <= now && now - kept.scannedAt < maximumAge)
            return kept;
    }
    Result result = scan(roots);
    result.scannedAt = now;
    last_.emplace(roots, result);
    return result;
}

} // namespace corvane::PlaceholderScan
