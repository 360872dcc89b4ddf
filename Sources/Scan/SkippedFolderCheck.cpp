/*
 * Compares one folder of two backups in full, entering subfolders even where their inodes agree,
 * and counts what differs. It begins with the folder itself and goes on with a stack of paths:
 * each round pops one, lists it in both backups and pushes the subfolders that both can enter.
 * Findings gather in a single result, which Run fills by reference and whose entry count limits
 * the loop. Lasting read errors are counted and passed over, other errors leave the function, and
 * a stop discards the result.
 */
#include "Sources/Scan/SkippedFolderCheck.h"

#include "Platform/Foundation/Text.h"
#include "Sources/Scan/PairedItems.h"
#include "Sources/Scan/TreeScan.h"

namespace corvane {

using platform::concat;

namespace {

constexpr const char* differs = "differs";
constexpr const char* onlyOlder = "onlyOlder";
constexpr const char* onlyNewer = "onlyNewer";
constexpr const char* theFolderItself = "the skipped folder itself";

} // namespace

class SkippedFolderCheck::Run {
public:
    Run(SkippedFolderCheck& result, const BackupTree& older, const BackupTree& newer, std::int64_t maxSamples)
        : result_(result), older_(older), newer_(newer), maxSamples_(maxSamples)
    {}

    /// Whether both backups have the folder, so that its contents can be compared.
    bool compareRoot()
    {
        const std::optional<ScanItem> older = older_.item(result_.path);
        const std::optional<ScanItem> newer = newer_.item(result_.path);
        if (!older && !newer) {
            ++result_.errors; // no difference: the path is wrong
            return false;
        }
        // Counts one lookup in each backup, even if only one of them found the folder.
        result_.entries = 2;
        if (older && newer) {
            if (!older->sameState(*newer))
                add(differs, result_.path, mismatchDetail(*older, *newer));
            return true;
        }
        // One mismatch stands for the whole folder, as there is nothing to compare its contents
        // with.
        add(older ? onlyOlder : onlyNewer, result_.path, theFolderItself);
        return false;
    }

    /// The folders in it that both backups have are left to do.
    void compareFolder(const std::string& folder, const StopTest& shouldStop, std::vector<std::string>& folders)
    {
        BackupTree::Comparison both = older_.compare(folder, newer_, shouldStop);
        result_.entries += both.listed;
        forEachName(both.here, both.there, [&](const ScanItem* older, const ScanItem* newer) {
            std::string path = TreeScan::childPath(folder, (older ? older : newer)->name);
            // A subfolder that only one backup has counts once and isn't entered.
            if (!older || !newer)
                return add(older ? onlyOlder : onlyNewer, path, "");
            if (!older->sameState(*newer) || older->isOtherDevice != newer->isOtherDevice)
                add(differs, path, mismatchDetail(*older, *newer));
            // Folders that differ are entered too, so a changed folder doesn't hide changes below
            // it.
            if (older->isWalkable() && newer->isWalkable())
                folders.push_back(std::move(path));
        });
    }

private:
    void add(const char* category, const std::string& path, const std::string& detail)
    {
        ++result_.mismatchCount;
        ++result_.categoryCounts[category];
        // Only the samples are limited. With 50 mismatches and a maxSamples of 20, the first 20
        // are kept and mismatchCount is still 50.
        if (static_cast<std::int64_t>(result_.mismatches.size()) < maxSamples_)
            result_.mismatches.push_back({category, path, detail});
    }

    SkippedFolderCheck& result_;
    const BackupTree& older_;
    const BackupTree& newer_;
    const std::int64_t maxSamples_;
};

std::optional<SkippedFolderCheck> SkippedFolderCheck::run(const std::string& path, const BackupTree& older,
    const BackupTree& newer, std::int64_t maxEntries, std::int64_t maxSamples, const StopTest& shouldStop,
    const StopTest& shouldStopListing)
{
    SkippedFolderCheck result;
    result.path = path;
    Run run(result, older, newer, maxSamples);
    /// What can't be read counts as an error, and the check goes on without it.
    const auto read = [&](const auto& work) {
        try {
            work();
        } catch (const BackupTreeError& error) {
            if (!error.isLasting())
                throw;
            ++result.errors;
        }
    };

    std::vector<std::string> folders; // the next one is the last
    read([&] {
        if (run.compareRoot())
            folders.push_back(path);
    });
    while (!folders.empty()) {
        if (shouldStop())
            return std::nullopt;
        // Tested between folders only, so the last listing may exceed the limit: at 19,999 of
        // 20,000 entries, a folder with 500 more still ends at 20,499. The result is partial only
        // if folders are left at that point.
        if (result.entries >= maxEntries) {
            result.isPartial = true;
            break;
        }
        // Taken out of the vector before the pop, because compareFolder pushes to the same vector
        // while it still needs this path.
        const std::string folder = std::move(folders.back());
        folders.pop_back();
        try {
            read([&] { run.compareFolder(folder, shouldStopListing ? shouldStopListing : shouldStop, folders); });
        } catch (const ListingInterrupted&) {
            return std::nullopt;
        }
    }
    return result;
}

// Names only the fields that changed, such as "size 10 → 12", and is empty if these four agree.
std::string SkippedFolderCheck::mismatchDetail(const ScanItem& older, const ScanItem& newer)
{
    std::vector<std::string> parts;
    const auto add = [&](const char* name, const auto& before, const auto& after) {
        if (before != after)
            parts.push_back(concat(name, " ", before, " → ", after));
    };
    add("kind", caseName(older.kind), caseName(newer.kind));
    add("inode", older.inode, newer.inode);
    add("size", older.size, newer.size);
    add("mtime", older.mtimeNS, newer.mtimeNS);
    return platform::join(parts, ", ");
}

} // namespace corvane
