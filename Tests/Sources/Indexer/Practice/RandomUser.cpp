/*
 * Plays a user who writes, saves, moves and deletes at random below the Documents folder of a
 * practice machine. Each step lists what is there now, draws a number and does one thing with it.
 * Lists are sorted before anything is picked from them, so the order in which the file system
 * returns names has no influence.
 */
#include "Tests/Sources/Indexer/Practice/RandomUser.h"

#include "Platform/Foundation/Files.h"
#include "Platform/Foundation/Paths.h"
#include "Platform/Foundation/Text.h"

#include <algorithm>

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
    const std::vector<std::string> documents = items(false);
    const std::uint32_t choice = pick(100);
    // With fewer than ten documents a new one is written whatever was drawn, so the list is not
    // empty when one is picked below. The same holds for the folders further down.
    if (documents.size() < 10 || choice < 30)
        return machine_.write(newPath(anyFolder()), contents());
    const std::string document = documents[pick(documents.size())];
    if (choice < 45)
        return machine_.write(document, contents());
    if (choice < 60)
        return save(document);
    if (choice < 70)
        return machine_.move(document, newPath(anyFolder()));
    if (choice < 80)
        return machine_.remove(document);
    if (choice < 83)
        return replaceKind(document);

    const std::vector<std::string> folders = items(true);
    if (folders.size() < 5 || choice < 90)
        return machine_.makeFolder(newPath(anyFolder()));
    const std::string folder = folders[pick(folders.size())];
    if (choice < 93)
        return machine_.remove(folder);
    if (choice < 95)
        return replaceKind(folder);
    const std::string target = anyFolder();
    // A folder can't move into itself or below itself. The slashes keep "item1" from being taken
    // for a folder above "item12".
    if (!concat(target, "/").starts_with(concat(folder, "/")))
        machine_.move(folder, newPath(target));
}

void RandomUser::save(const std::string& document)
{
    // Saves as many editors do: writes a new file next to the old one and moves it over it, so the
    // path stays but the file is another.
    const std::string temporary = concat(document, ".sb-", ++count_);
    machine_.write(temporary, contents());
    machine_.move(temporary, document);
}

void RandomUser::replaceKind(const std::string& path)
{
    if (!reusesPaths)
        return;
    // Has to be asked before the removal. A folder becomes a file at the same path; a document
    // becomes a folder with a new file in it.
    const bool wasFolder = files::isFolder(path);
    machine_.remove(path);
    machine_.write(wasFolder ? path : newPath(path), contents());
}

std::vector<std::string> RandomUser::items(bool folders) const
{
    std::vector<std::string> found;
    // Walks the tree with a stack instead of recursion. Documents itself is not among the results,
    // and if it is missing the list is empty.
    std::vector<std::string> waiting{machine_.path("Documents")};
    while (!waiting.empty()) {
        const std::string folder = waiting.back();
        waiting.pop_back();
        if (!files::isFolder(folder))
            continue;
        for (const std::string& name : files::contents(folder)) {
            const std::string path = paths::append(folder, name);
            const bool isFolder = files::isFolder(path);
            if (isFolder)
                waiting.push_back(path);
            if (isFolder == folders)
                found.push_back(path);
        }
    }
    std::ranges::sort(found); // the same for the same seed
    return found;
}

std::string RandomUser::anyFolder()
{
    std::vector<std::string> folders = items(true);
    // Adds Documents itself, so there is a folder to pick even when it has none inside.
    folders.push_back(machine_.path("Documents"));
    return folders[pick(folders.size())];
}

/// Names come again now and then.
std::string RandomUser::newPath(const std::string& folder)
{
    if (!reusesPaths)
        return paths::append(folder, concat("new", ++count_));
    // Draws from 40 names at first and from one more after each that is taken, so even a full
    // folder gets a free name in the end.
    for (std::size_t names = 40;; ++names) {
        std::string path = paths::append(folder, concat("item", pick(names)));
        if (!files::info(path))
            return path;
    }
}

// The counter makes each content different, and the dots vary its length.
std::string RandomUser::contents() { return concat("version ", ++count_, std::string(pick(50), '.')); }

} // namespace corvane
