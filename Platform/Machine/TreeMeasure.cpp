#include "Platform/Machine/ItemCopying.h"
#include "Platform/Machine/SourceWalk.h"
#include "Platform/Machine/TreeCopy.h"

#include <algorithm>
#include <fcntl.h>
#include <unistd.h>
#include <unordered_set>

namespace platform::timemachine {
namespace {

// The figures of ext4, which needs more for small things than most other file systems.
constexpr std::int64_t diskBlock = 4096;
constexpr std::int64_t longestInlineLink = 59;
constexpr std::int64_t folderEntryOverhead = 12;

std::int64_t inWholeBlocks(std::int64_t bytes) { return (bytes + diskBlock - 1) / diskBlock * diskBlock; }

/// Holes take no space in the copy either.
std::int64_t bytesOfCopy(const struct stat& file)
{
    if (S_ISLNK(file.st_mode))
        return file.st_size > longestInlineLink ? diskBlock : 0;
    return inWholeBlocks(std::min<std::int64_t>(file.st_size, file.st_blocks * S_BLKSIZE));
}

class Measurer {
public:
    Measurer(const TreeCopy& copy, const std::function<void()>& onItem) : walk_(copy), onItem_(onItem) {}

    Space run()
    {
        try {
            addFolder(walk_.root());
        } catch (const Unreadable&) {
            // The copy fails with the reason.
        }
        return total_;
    }

private:
    void addFolder(int folder)
    {
        std::int64_t entryBytes = folderEntryOverhead;
        for (const disks::FolderEntry& entry : SourceWalk::list(folder)) {
            onItem_();
            const SourceWalk::Step step(walk_, entry.name);
            entryBytes += static_cast<std::int64_t>(entry.name.size()) + folderEntryOverhead;
            try {
                addItem(folder, entry);
            } catch (const Unreadable&) {
                // The copy leaves it out.
            }
        }
        total_ += {inWholeBlocks(entryBytes * 3 / 2), 1}; // the blocks of a large folder are about two thirds full
    }

    void addItem(int folder, const disks::FolderEntry& entry)
    {
        const std::optional<SourceWalk::Item> item = walk_.examine(folder, entry);
        if (!item)
            return;
        if (S_ISDIR(item->status.st_mode))
            return addFolder(disks::openSubfolder(folder, entry.name.c_str()).get());
        const bool isFurtherLink = item->status.st_nlink > 1 && !linked_.insert(item->identity).second;
        if (isFurtherLink || walk_.earlier().find(item->earlierPath, item->status))
            return;
        if (S_ISLNK(item->status.st_mode) || ::faccessat(folder, entry.name.c_str(), R_OK, AT_EACCESS) == 0)
            total_ += {bytesOfCopy(item->status), 1};
    }

    SourceWalk walk_;
    const std::function<void()>& onItem_;
    std::unordered_set<std::uint64_t> linked_; // files with several hard links that have been counted
    Space total_;
};

} // namespace

Space TreeCopy::measure(const std::function<void()>& onItem) const { return Measurer(*this, onItem).run(); }

} // namespace platform::timemachine
