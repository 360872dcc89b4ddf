#include "Sources/Versions/RestoreLedger.h"

#include "Platform/Foundation/Files.h"
#include "Platform/Foundation/Paths.h"
#include "Platform/Foundation/Text.h"
#include "Sources/Versions/TreeCopier.h"

#include <nlohmann/json.hpp>
#include <unistd.h>

namespace corvane {

namespace files = platform::files;
namespace paths = platform::paths;

namespace {

bool isOwnTemporary(const std::string& path)
{
    const auto info = files::info(path);
    return paths::lastComponent(path).starts_with(RestoreLedger::temporaryPrefix) && info && info->owner == ::getuid();
}

/// Compact JSON in which slashes are escaped, as other programs have written this file.
std::string encoded(const std::vector<std::string>& entries)
{
    std::string text;
    for (const char letter : nlohmann::json(entries).dump()) {
        if (letter == '/')
            text += '\\';
        text += letter;
    }
    return text;
}

} // namespace

std::string RestoreLedger::besideStore(const std::string& store)
{
    return paths::append(paths::parent(store), "restores-in-progress.json");
}

std::vector<std::string> RestoreLedger::read() const
{
    try {
        return nlohmann::json::parse(files::read(url_, 16 << 20)).get<std::vector<std::string>>();
    } catch (const std::exception&) {
        return {};
    }
}

void RestoreLedger::write(const std::vector<std::string>& entries) const
{
    try {
        if (entries.empty())
            return files::remove(url_);
        files::createFolders(paths::parent(url_));
        files::writeAtomically(url_, encoded(entries), 0600);
    } catch (const platform::SystemError&) {
        // A crash would leave something behind; nothing worse.
    }
}

std::vector<std::string> RestoreLedger::entries() const
{
    const std::lock_guard guard(lock_);
    return read();
}

void RestoreLedger::add(const std::string& path)
{
    if (!platform::isValidUTF8(path)) // JSON has no way to say it
        return;
    const std::lock_guard guard(lock_);
    std::vector<std::string> entries = read();
    entries.push_back(path);
    write(entries);
}

void RestoreLedger::remove(const std::string& path)
{
    const std::lock_guard guard(lock_);
    std::vector<std::string> entries = read();
    std::erase(entries, path);
    write(entries);
}

std::vector<std::string> RestoreLedger::cleanUp()
{
    const std::lock_guard guard(lock_);
    std::vector<std::string> removed;
    std::vector<std::string> left;
    for (const std::string& path : read()) {
        const bool isOwn = isOwnTemporary(path);
        if (isOwn)
            TreeCopier::removeTree(path);
        if (isOwn ? files::info(path).has_value() : !files::exists(paths::parent(path)))
            left.push_back(path);
        else if (isOwn)
            removed.push_back(path);
    }
    write(left);
    return removed;
}

} // namespace corvane
