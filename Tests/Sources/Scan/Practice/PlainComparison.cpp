/*
 * Compares two folders the slow way, to give the scan tests an answer that shares no code with the
 * scan. Both are read completely into maps by relative path; the older map is then gone through
 * for what was removed or changed, and the newer one for what was added.
 */
#include "Tests/Sources/Scan/Practice/PlainComparison.h"

#include <filesystem>
#include <fstream>
#include <set>
#include <sstream>
#include <sys/stat.h>
#include <tuple>

namespace fs = std::filesystem;

namespace {

struct Item {
    bool isFolder = false;
    std::uint64_t inode = 0;
    std::tuple<unsigned, long, long, std::string> state; // kind, time, contents
};

std::map<std::string, Item> readAll(const std::string& folder)
{
    std::map<std::string, Item> items;
    for (const fs::directory_entry& entry : fs::recursive_directory_iterator(folder)) {
        // Looks at a link itself and not at its target, which may not exist. The contents of a
        // link are the path it holds.
        struct stat status = {};
        ::lstat(entry.path().c_str(), &status);
        std::ostringstream contents;
        if (S_ISLNK(status.st_mode))
            contents << fs::read_symlink(entry.path()).native();
        else if (S_ISREG(status.st_mode))
            contents << std::ifstream(entry.path(), std::ios::binary).rdbuf();
        // Cutting off the folder leaves keys that begin with a slash, such as /a/b, provided that
        // the folder is given without one at its end.
        items[entry.path().native().substr(folder.size())] = {S_ISDIR(status.st_mode), status.st_ino,
            {status.st_mode & S_IFMT, status.st_mtim.tv_sec, status.st_mtim.tv_nsec, contents.str()}};
    }
    return items;
}

const char* change(const Item& older, const Item& newer)
{
    // Two folders count as equal even if their times or inodes differ; what changed inside shows
    // up under its own path. A folder that became a file goes on to the next test, where the kinds
    // differ.
    if (older.isFolder && newer.isFolder)
        return "";
    if (older.state != newer.state)
        return "modified";
    return older.inode == newer.inode ? "" : "metadata";
}

} // namespace

std::map<std::string, std::string> plainComparison(const std::string& older, const std::string& newer)
{
    const std::map<std::string, Item> before = readAll(older);
    const std::map<std::string, Item> after = readAll(newer);
    std::map<std::string, std::string> changes;
    for (const auto& [path, item] : before) {
        const auto same = after.find(path);
        changes[path] = same == after.end() ? "removed" : change(item, same->second);
    }
    for (const auto& [path, item] : after)
        changes.emplace(path, "added");
    // Has to come last. Unchanged paths must still be in the map when the added ones are put in,
    // because emplace leaves existing keys alone; erased earlier, they would all come out as
    // "added".
    std::erase_if(changes, [](const auto& entry) { return entry.second.empty(); });
    return changes;
}
