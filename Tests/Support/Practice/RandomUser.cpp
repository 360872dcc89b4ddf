/*
 * Makes random but repeatable changes to the "Documents" folder of a practice machine. Each step
 * lists what is there now, draws a number and writes, saves, moves, removes or replaces one item,
 * or hands a folder to the rarer folder changes. The tree itself is the only record of earlier
 * steps, so nothing has to be kept in line with it. The random numbers and one counter are shared
 * by all steps, so an added or dropped draw changes everything after it.
 */
#include "Tests/Support/Practice/RandomUser.h"

#include "Platform/Foundation/Files.h"
#include "Platform/Foundation/Paths.h"
#include "Platform/Foundation/Text.h"

#include <algorithm>
#include <unistd.h>

namespace corvane {

using platform::concat;
namespace files = platform::files;
namespace paths = platform::paths;

void RandomUser::work(int steps)
{
    for (int step = 0; step < steps; ++step)
        doSomething();
}

void RandomUser::doSomething()
{
    // Listed before the draw, because a machine with few documents gets a new one whatever
    // `choice` is. That fills an empty machine first, and `pick` below never divides by the size
    // of an empty list.
    const std::vector<std::string> documents = items(false);
    const std::uint32_t choice = pick(100);
    if (documents.size() < 10 || choice < 30)
        return machine_.write(newPath(anyFolder()), contents());
    const std::string document = documents[pick(documents.size())];
    if (choice < 42)
        return machine_.write(document, contents());
    if (choice < 52)
        return save(document);
    if (choice < 62)
        return machine_.move(document, newPath(anyFolder()));
    if (choice < 70)
        return machine_.remove(document);
    if (choice < 73)
        return replaceKind(document);
    // From here `choice` is 73 to 99. With five folders or more, 73 to 82 make a folder and 83 to
    // 99 change one; with fewer, all of them make one.
    const std::vector<std::string> folders = items(true);
    if (folders.size() < 5 || choice < 83)
        return machine_.makeFolder(newPath(anyFolder()));
    changeFolder(folders[pick(folders.size())]);
}

void RandomUser::changeFolder(const std::string& folder)
{
    const std::string other = anyFolder();
    // If one folder held the other, moving the first would take the second along, and its old path
    // would lead nowhere.
    const bool areApart = !paths::isInside(other, folder) && !paths::isInside(folder, other);
    const std::string aside = concat(folder, ".aside-", ++count_);
    switch (pick(8)) {
    case 0: return machine_.remove(folder);
    case 1: return replaceKind(folder);
    case 2: return replaceByLink(folder);
    case 3: // renamed, worked in, and renamed back
        machine_.move(folder, aside);
        machine_.write(newPath(aside), contents());
        return machine_.move(aside, folder);
    case 4: // swapped with another one
        if (areApart) {
            machine_.move(folder, aside);
            machine_.move(other, folder);
            machine_.move(aside, other);
        }
        return;
    case 5: // replaced by a new one, as an unpacker or an updater does
        // Nothing has made `aside` yet, so this relies on `write` to create the folder around the
        // new document.
        machine_.write(newPath(aside), contents());
        machine_.remove(folder);
        return machine_.move(aside, folder);
    default:
        if (!paths::isInside(other, folder))
            machine_.move(folder, newPath(other));
    }
}

void RandomUser::replaceByLink(const std::string& folder)
{
    const std::string elsewhere = machine_.path(concat("Elsewhere ", ++count_));
    machine_.makeFolder(elsewhere);
    for (const std::string& name : files::contents(folder))
        machine_.write(paths::append(elsewhere, name), contents());
    // `symlink` fails if the name is taken, so the folder goes first, and only after its names
    // were read.
    machine_.remove(folder);
    if (::symlink(elsewhere.c_str(), folder.c_str()) != 0)
        platform::throwSystemError("link", folder);
}

void RandomUser::save(const std::string& document)
{
    const std::string temporary = concat(document, ".sb-", ++count_);
    machine_.write(temporary, contents());
    machine_.move(temporary, document);
}

void RandomUser::replaceKind(const std::string& path)
{
    // Asked before the removal, while the path still has a kind. A document becomes a folder
    // because the new document is written inside its old path.
    const bool wasFolder = files::isFolder(path);
    machine_.remove(path);
    machine_.write(wasFolder ? path : newPath(path), contents());
}

std::vector<std::string> RandomUser::items(bool folders) const
{
    std::vector<std::string> found;
    std::vector<std::string> waiting{machine_.path("Documents")};
    while (!waiting.empty()) {
        const std::string folder = waiting.back();
        waiting.pop_back();
        if (!files::isFolder(folder))
            continue;
        for (const std::string& name : files::contents(folder)) {
            const std::string path = paths::append(folder, name);
            const auto kind = files::info(path).value().kind;
            const bool isFolder = kind == platform::FileInfo::Kind::folder;
            if (isFolder)
                waiting.push_back(path);
            // Links are neither returned nor entered, so what lies behind them is left alone.
            // "Documents" itself is not returned either, so it can't be removed or replaced.
            if (isFolder == folders && kind != platform::FileInfo::Kind::link)
                found.push_back(path);
        }
    }
    std::ranges::sort(found); // the same for the same seed
    return found;
}

std::string RandomUser::anyFolder()
{
    std::vector<std::string> folders = items(true);
    folders.push_back(machine_.path("Documents"));
    return folders[pick(folders.size())];
}

/// Names come again now and then.
std::string RandomUser::newPath(const std::string& folder)
{
    // The first try picks from item0 to item39, and each taken name widens the range by one, so a
    // full folder still finds a free name.
    for (std::size_t names = 40;; ++names) {
        std::string path = paths::append(folder, concat("item", pick(names)));
        if (!files::info(path))
            return path;
    }
}

std::string RandomUser::contents() { return concat("version ", ++count_, std::string(pick(50), '.')); }

} // namespace corvane
