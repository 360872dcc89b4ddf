/*
 * Estimates what a copy will take on its disk by walking the source as the copy does, without
 * writing. Folders count with their entry tables, and files and links only where no earlier copy
 * can be linked. Names of one hard-linked file share a budget of links, so its data counts once as
 * long as that lasts. A quick run comes first; a second one that compares contents follows only if
 * space looks short and some matches were left open.
 */
#include "Platform/Machine/SourceWalk.h"
#include "Platform/Machine/TreeCopy.h"

#include <algorithm>
#include <fcntl.h>
#include <unistd.h>
#include <unordered_map>

namespace platform::timemachine {
namespace {

// The figures of ext4, which needs more for small things than most other file systems.
constexpr std::int64_t diskBlock = 4096;
constexpr std::int64_t longestInlineLink = 59;
constexpr std::int64_t folderEntryOverhead = 12;
constexpr std::uint64_t mostLinks = 65'000;

// Rounds up: 1 byte takes 4096, 4096 stay 4096, and 0 stay 0.
std::int64_t inWholeBlocks(std::int64_t bytes) { return (bytes + diskBlock - 1) / diskBlock * diskBlock; }

/// Holes take no space in the copy either.
std::int64_t bytesOfCopy(const struct stat& file)
{
    if (S_ISLNK(file.st_mode))
        return file.st_size > longestInlineLink ? diskBlock : 0;
    // A file of 1 GiB with a single 4096-byte block allocated counts as 4096.
    return inWholeBlocks(std::min<std::int64_t>(file.st_size, file.st_blocks * S_BLKSIZE));
}

class Measurer {
public:
    Measurer(const TreeCopy& copy, bool comparesContents, const std::function<void()>& onItem)
        : walk_(copy, onItem), comparesContents_(comparesContents), onItem_(onItem)
    {}

    CopyNeeds run()
    {
        try {
            addFolder(walk_.root());
        } catch (const Unreadable&) {
            // The copy fails with the reason.
        }
        return std::move(needs_);
    }

    bool hasOpenItems() const { return hasOpenItems_; }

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
        // 100 names of 20 bytes give 12 + 100 × 32 = 3212 bytes, by half more 4818, and so two
        // blocks, 8192.
        needs_.space +=
            {inWholeBlocks(entryBytes * 3 / 2), 1}; // the blocks of a large folder are about two thirds full
    }

    void addItem(int folder, const disks::FolderEntry& entry)
    {
        const std::optional<SourceWalk::Item> item = walk_.examine(folder, entry);
        if (!item)
            return;
        if (S_ISDIR(item->status.st_mode))
            return addFolder(disks::openSubfolder(folder, entry.name.c_str()).get());
        std::uint64_t single = 0;
        // A file with one name gets a fresh zero and is looked up each time; names of a
        // hard-linked file share the counter kept for its identity.
        std::uint64_t& linksLeft = item->status.st_nlink > 1 ? linksLeft_[item->identity] : single;
        if (linksLeft == 0) {
            const char* const name = entry.name.c_str();
            const SourceWalk::Match match = walk_.findEarlier(folder, name, *item, comparesContents_);
            hasOpenItems_ = hasOpenItems_ || match.isOpen;
            if (match.further)
                needs_.linked.insert(*match.further);
            const std::uint64_t links = match.file ? match.file->status.st_nlink : mostLinks;
            // An earlier file with 64,998 links can take two more names before the next lookup.
            // Without a match, or with a full one, the file is copied, and the new copy starts
            // with the whole budget.
            linksLeft = links < mostLinks ? mostLinks - links : mostLinks;
            const bool isCopied = links >= mostLinks;
            // A file that can't be read takes no space, as the copy leaves it out.
            if (isCopied && (S_ISLNK(item->status.st_mode) || ::faccessat(folder, name, R_OK, AT_EACCESS) == 0))
                needs_.space += {bytesOfCopy(item->status), 1};
        }
        --linksLeft;
    }

    SourceWalk walk_;
    bool hasOpenItems_ = false;
    const bool comparesContents_;
    const std::function<void()>& onItem_;
    std::unordered_map<std::uint64_t, std::uint64_t> linksLeft_; // that the copy of a file with several names may get
    CopyNeeds needs_;
};

} // namespace

CopyNeeds TreeCopy::measure(Space others, Space room, const std::function<void()>& onItem) const
{
    Measurer measurer(*this, false, onItem);
    CopyNeeds needs = measurer.run();
    // Comparing means reading files, so it is worth it only if the answer could change. A new
    // object starts its sums from zero.
    if (!(others + needs.space).fitsIn(room) && measurer.hasOpenItems())
        needs = Measurer(*this, true, onItem).run();
    needs.space += others;
    return needs;
}

} // namespace platform::timemachine
