#include "Sources/Scan/LiveBackupTree.h"

#include "Platform/Foundation/Paths.h"
#include "Sources/Base/JournalPath.h"

#include <algorithm>
#include <cerrno>
#include <tuple>

namespace corvane {

using platform::FileInfo;
using platform::OpenFolder;
namespace files = platform::files;
namespace paths = platform::paths;

namespace {

/// From the backup's root on; empty for the root itself.
std::string relativePath(const std::string& path) { return JournalPath::normalize(path).substr(1); }

/// What a folder says of an entry, without a look at the item.
struct Name {
    std::uint64_t inode;
    std::string name;
    bool isFile;
    bool isShared = false; // the other folder has the same file under the same name

    friend bool operator<(const Name& a, const Name& b)
    {
        return std::tie(a.inode, a.name) < std::tie(b.inode, b.name);
    }
};

/// Finds the files that both folders have. `areRight` tells whether numbers can be trusted there; one answer will do.
template <class Check>
void markShared(std::vector<Name>& ours, std::vector<Name>& theirs, const Check& areRight)
{
    std::ranges::sort(ours, std::less<>());
    std::ranges::sort(theirs, std::less<>());
    bool isSure = false;
    auto their = theirs.begin();
    for (Name& our : ours) {
        while (their != theirs.end() && *their < our)
            ++their;
        if (their == theirs.end())
            return;
        if (our < *their || !our.isFile || !their->isFile)
            continue;
        isSure = isSure || areRight(our, *their);
        if (!isSure)
            return;
        our.isShared = their->isShared = true;
    }
}

} // namespace

// MARK: One backup

std::shared_ptr<const LiveBackupTree> LiveBackupTree::open(std::string root, std::function<bool()> stillMounted)
{
    if (root.size() > 1 && root.ends_with('/'))
        root.pop_back();
    const std::optional<FileInfo> info = files::info(root);
    if (!info || info->kind != FileInfo::Kind::folder)
        return nullptr;
    return std::shared_ptr<const LiveBackupTree>(
        new LiveBackupTree(std::move(root), info->device, std::move(stillMounted)));
}

LiveBackupTree::LiveBackupTree(std::string root, std::uint64_t device, std::function<bool()> stillMounted)
    : root_(std::move(root)), device_(device), stillMounted_(std::move(stillMounted))
{}

bool LiveBackupTree::isStillMounted() const
{
    if (!stillMounted_())
        return false;
    const std::optional<FileInfo> info = files::info(root_);
    return info && info->device == device_;
}

BackupTreeError LiveBackupTree::error(const std::string& path, int number) const
{
    return isStillMounted() ? BackupTreeError::unreadable(path, number) : BackupTreeError::gone();
}

OpenFolder LiveBackupTree::openFolder(const std::string& path) const
{
    try {
        return OpenFolder(root_, relativePath(path));
    } catch (const platform::SystemError& failure) {
        throw error(path, failure.number());
    }
}

/// One folder while it is read. Now and then it asks whether to go on.
class LiveBackupTree::Listing {
public:
    Listing(const LiveBackupTree& tree, const std::string& path, const StopTest& shouldStop)
        : tree_(tree), path_(path), folder_(tree.openFolder(path)), shouldStop_(shouldStop)
    {}

    std::vector<ScanItem> items()
    {
        std::vector<ScanItem> items;
        while (const auto entry = next())
            addItem(entry->name, items);
        return items;
    }

    std::vector<Name> names()
    {
        std::vector<Name> names;
        while (const auto entry = next())
            names.push_back({entry->inode, entry->name, entry->kind && *entry->kind != FileInfo::Kind::folder});
        return names;
    }

    std::vector<ScanItem> items(const std::vector<Name>& names)
    {
        std::vector<ScanItem> items;
        for (const Name& name : names) {
            if (name.isShared)
                continue;
            count();
            addItem(name.name.c_str(), items);
        }
        return items;
    }

    /// Whether the number in the folder is really the item's, on the backup's device: some file systems make it up.
    bool hasRightNumber(const Name& name) const
    {
        const std::optional<FileInfo> info = folder_.info(name.name.c_str());
        return info && info->inode == name.inode && info->device == tree_.device_;
    }

private:
    std::optional<OpenFolder::Entry> next()
    {
        try {
            const std::optional<OpenFolder::Entry> entry = folder_.next();
            if (entry)
                count();
            return entry;
        } catch (const platform::SystemError& failure) {
            throw tree_.error(path_, failure.number());
        }
    }

    void count()
    {
        if (++read_ % 256 == 0 && shouldStop_ && shouldStop_())
            throw ListingInterrupted();
    }

    void addItem(const char* name, std::vector<ScanItem>& items) const
    {
        int error = 0;
        if (const std::optional<FileInfo> info = folder_.info(name, &error))
            items.push_back(ScanItem::from(name, *info, tree_.device_));
        else if (error != ENOENT) // else it vanished since the folder named it
            throw tree_.error(path_, error);
    }

    const LiveBackupTree& tree_;
    const std::string& path_;
    OpenFolder folder_;
    const StopTest& shouldStop_;
    std::int64_t read_ = 2; // "." and ".." count
};

std::vector<ScanItem> LiveBackupTree::listInterruptible(const std::string& path, const StopTest& shouldStop) const
{
    return Listing(*this, path, shouldStop).items();
}

std::optional<ScanItem> LiveBackupTree::item(const std::string& path) const
{
    const std::string relative = relativePath(path);
    int number = 0;
    if (relative.empty()) {
        if (const std::optional<FileInfo> info = files::info(root_, &number))
            return ScanItem::from(paths::lastComponent(root_), *info, device_);
        throw error(path, number);
    }
    const std::string name = paths::lastComponent(relative);
    try {
        const OpenFolder folder(root_, paths::parent(relative));
        if (const std::optional<FileInfo> info = folder.info(name.c_str(), &number))
            return ScanItem::from(name, *info, device_);
    } catch (const platform::SystemError& failure) {
        number = failure.number();
    }
    if ((number == ENOENT || number == ENOTDIR) && isStillMounted())
        return std::nullopt;
    throw error(path, number);
}

// MARK: Two backups

/// A backup's unchanged files are links to those of the one before it, and their folders alone tell that: both have the
/// same number under the same name. To look at each file of both backups would take most of a comparison's time.
BackupTree::Comparison LiveBackupTree::compare(
    const std::string& path, const BackupTree& other, const StopTest& shouldStop) const
{
    const auto* const tree = dynamic_cast<const LiveBackupTree*>(&other);
    if (!tree || tree->device_ != device_)
        return BackupTree::compare(path, other, shouldStop);

    Listing here(*this, path, shouldStop);
    std::vector<Name> ours = here.names();
    Listing there(*tree, path, shouldStop);
    std::vector<Name> theirs = there.names();
    markShared(ours, theirs,
        [&](const Name& our, const Name& their) { return here.hasRightNumber(our) && there.hasRightNumber(their); });

    Comparison both;
    both.listed = static_cast<std::int64_t>(ours.size() + theirs.size());
    both.here = here.items(ours);
    both.there = there.items(theirs);
    return both;
}

} // namespace corvane
