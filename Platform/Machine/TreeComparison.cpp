/*
 * Walks two trees side by side and tells a callback what was removed, added or changed, and
 * separately adds up the files that have no other link. Cheap checks come first: items with the
 * same inode are passed over, and contents are read only where size and date agree. Differences
 * are told as they are found, so some may have been told before an error is thrown.
 */
#include "Platform/Machine/TreeComparison.h"

#include "Platform/Foundation/Files.h"
#include "Platform/Foundation/Paths.h"
#include "Platform/Foundation/Text.h"

#include <algorithm>
#include <cerrno>
#include <fstream>
#include <set>

namespace platform::timemachine {
namespace {

FileInfo infoOf(const std::string& path)
{
    int error = 0;
    const std::optional<FileInfo> info = files::info(path, &error);
    if (!info)
        throw SystemError(error, concat("cannot read ", path));
    return *info;
}

// A folder gets no size, since its own says nothing of what lies in it.
std::optional<std::int64_t> sizeOf(const FileInfo& info)
{
    return info.kind == FileInfo::Kind::folder ? std::nullopt : std::optional(info.size);
}

std::vector<std::pair<std::string, std::string>> attributes(const std::string& path)
{
    std::vector<std::pair<std::string, std::string>> found;
    for (const std::string& name : files::attributeNames(path))
        found.emplace_back(name, files::attribute(path, name).value_or(""));
    // Names may be listed in a different order for each file; sorted, equal sets compare as equal.
    std::sort(found.begin(), found.end());
    return found;
}

std::ifstream opened(const std::string& path)
{
    std::ifstream file(path, std::ios::binary);
    if (!file)
        throw SystemError(errno, concat("cannot read ", path));
    return file;
}

bool haveSameData(const std::string& older, const std::string& newer, const FileInfo& info)
{
    if (info.kind == FileInfo::Kind::link)
        return files::linkTarget(older) == files::linkTarget(newer);
    if (info.kind == FileInfo::Kind::other)
        return true; // opening a pipe would wait for a writer
    std::ifstream first = opened(older);
    std::ifstream second = opened(newer);
    // One buffer of 131,072 bytes serves both files, half of it each.
    std::vector<char> blocks(2 << 16);
    const std::size_t half = blocks.size() / 2;
    // A read that reaches the end fails the stream, but its bytes are still compared before the
    // loop ends. Two files of 70,000 bytes take two rounds, of 65,536 and 4,464 bytes.
    while (first && second) {
        first.read(blocks.data(), static_cast<std::streamsize>(half));
        second.read(blocks.data() + half, static_cast<std::streamsize>(half));
        // Reaching the end sets other bits than `bad`, which stands for a real read error. Without
        // this check a failing disk would look like a shorter file.
        if (first.bad() || second.bad())
            throw SystemError(EIO, concat("cannot read ", first.bad() ? older : newer));
        // The counts are compared first, so that `std::equal` doesn't go on to bytes left from an
        // earlier round.
        if (first.gcount() != second.gcount() ||
            !std::equal(blocks.begin(), blocks.begin() + first.gcount(), blocks.begin() + static_cast<long>(half)))
            return false;
    }
    return true;
}

std::vector<std::string> differencesOf(
    const std::string& older, const FileInfo& olderInfo, const std::string& newer, const FileInfo& newerInfo)
{
    std::vector<std::string> found;
    if (olderInfo.size != newerInfo.size)
        found.push_back("size");
    if (olderInfo.modifiedNanoseconds != newerInfo.modifiedNanoseconds)
        found.push_back("mtime");
    // Data is read only if size and date agree. So "data" means contents that differ behind the
    // same size and date, and never appears together with "size" or "mtime".
    if (found.empty() && !haveSameData(older, newer, newerInfo))
        found.push_back("data");
    if (olderInfo.mode != newerInfo.mode)
        found.push_back("mode");
    if (olderInfo.owner != newerInfo.owner)
        found.push_back("uid");
    if (attributes(older) != attributes(newer))
        found.push_back("xattr");
    return found;
}

} // namespace

void compareTrees(
    const std::string& older, const std::string& newer, const std::function<void(const TreeDifference&)>& tell)
{
    using Kind = TreeDifference::Kind;
    const FileInfo olderInfo = infoOf(older);
    const FileInfo newerInfo = infoOf(newer);
    // Both paths lead to one item, as with hard links between backups, so nothing can differ.
    // Inode numbers are unique only within a device, hence the second test.
    if (olderInfo.inode == newerInfo.inode && olderInfo.device == newerInfo.device)
        return;
    // A file that became a folder, or the reverse, has no common ground to compare. It is told as
    // one item gone and another come.
    if (olderInfo.kind != newerInfo.kind) {
        tell({.kind = Kind::removed, .path = older, .size = sizeOf(olderInfo)});
        tell({.kind = Kind::added, .path = newer, .size = sizeOf(newerInfo)});
        return;
    }
    if (newerInfo.kind != FileInfo::Kind::folder) {
        std::vector<std::string> differences = differencesOf(older, olderInfo, newer, newerInfo);
        if (!differences.empty())
            tell({.kind = Kind::changed,
                .path = newer,
                .olderPath = older,
                .size = newerInfo.size,
                .olderSize = olderInfo.size,
                .differences = std::move(differences)});
        return;
    }

    const std::vector<std::string> olderNames = files::contents(older);
    const std::vector<std::string> newerNames = files::contents(newer);
    // The sets allow look-ups by name and put the names in order. Within a folder, removals are
    // told before additions and changes.
    const std::set<std::string> before(olderNames.begin(), olderNames.end());
    const std::set<std::string> after(newerNames.begin(), newerNames.end());
    for (const std::string& name : before) {
        const std::string path = paths::append(older, name);
        // A folder that is missing on one side is told as a single item, without a size, and isn't
        // walked.
        if (after.count(name) == 0)
            tell({.kind = Kind::removed, .path = path, .size = sizeOf(infoOf(path))});
    }
    for (const std::string& name : after) {
        const std::string path = paths::append(newer, name);
        if (before.count(name) == 0)
            tell({.kind = Kind::added, .path = path, .size = sizeOf(infoOf(path))});
        else
            compareTrees(paths::append(older, name), path, tell);
    }
}

std::int64_t uniqueSize(const std::string& path)
{
    const FileInfo info = infoOf(path);
    // A file with further links counts as 0, because its data would remain if this path were
    // deleted. A folder with files of 10, 20 and 30 bytes, of which the second has two links,
    // gives 40.
    if (info.kind != FileInfo::Kind::folder)
        return info.links == 1 ? info.size : 0;
    std::int64_t size = 0;
    for (const std::string& name : files::contents(path))
        size += uniqueSize(paths::append(path, name));
    return size;
}

} // namespace platform::timemachine
