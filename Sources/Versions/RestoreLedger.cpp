#include "Sources/Versions/RestoreLedger.h"

#include "Platform/Foundation/Files.h"
#include "Platform/Foundation/Paths.h"
#include "Platform/Foundation/Text.h"
#include "Sources/Base/StoredPath.h"
#include "Sources/Versions/TreeCopier.h"

#include <algorithm>
#include <cerrno>
#include <fcntl.h>
#include <nlohmann/json.hpp>
#include <sys/file.h>
#include <unistd.h>

namespace corvane {

namespace files = platform::files;
namespace paths = platform::paths;

namespace {

/// Anything else could make a removal reach the user's own files: a zero byte ends a path early, and a trailing slash
/// follows a link.
bool isTemporaryPath(const std::string& path)
{
    return path.starts_with('/') && path.find('\0') == path.npos && path == paths::standardized(path) &&
           paths::lastComponent(path).starts_with(RestoreLedger::temporaryPrefix);
}

/// Whether a missing item may be on a disk that isn't connected. An unmounted disk leaves no folder, or an empty one.
bool mayComeBack(const std::string& path) { return files::contentsIfReadable(paths::parent(path)).empty(); }

/// The descriptor with an `flock` on it; closed where the lock is refused.
platform::Descriptor locked(platform::Descriptor file, int operation)
{
    while (file && ::flock(file.get(), operation) != 0) {
        if (errno != EINTR)
            return {};
    }
    return file;
}

/// Compact JSON in which slashes are escaped, as other programs have written this file.
std::string encoded(std::vector<std::string> entries)
{
    std::ranges::transform(entries, entries.begin(), storedForm);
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

/// Restores share the lock on a file beside the ledger; the clean-up needs it alone.
platform::Descriptor RestoreLedger::lockRestores(int operation) const
{
    const std::string path = url_ + ".lock";
    return locked(platform::Descriptor(::open(path.c_str(), O_RDWR | O_CREAT | O_CLOEXEC, 0600)), operation);
}

/// Held from reading the list to writing it. The file is replaced by each write, so the lock is on its folder.
platform::Descriptor RestoreLedger::lockEntries() const
{
    return locked(
        platform::Descriptor(::open(paths::parent(url_).c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC)), LOCK_EX);
}

void RestoreLedger::makeFolder() const
{
    try {
        files::createFolders(paths::parent(url_), 0700);
    } catch (const platform::SystemError&) {
        // Then nothing can be noted, and no clean-up finds anything.
    }
}

platform::Descriptor RestoreLedger::beginRestore() const
{
    makeFolder();
    return lockRestores(LOCK_SH);
}

std::vector<std::string> RestoreLedger::read() const
{
    try {
        auto entries = nlohmann::json::parse(files::read(url_, 16 << 20)).get<std::vector<std::string>>();
        std::ranges::transform(entries, entries.begin(), pathOfStoredForm);
        return entries;
    } catch (const std::exception&) {
        return {};
    }
}

void RestoreLedger::write(const std::vector<std::string>& entries) const
{
    try {
        if (entries.empty())
            return files::remove(url_);
        files::writeAtomically(url_, encoded(entries), 0600);
    } catch (const platform::SystemError&) {
        // A crash would leave something behind; nothing worse.
    }
}

std::vector<std::string> RestoreLedger::entries() const { return read(); }

void RestoreLedger::add(const std::string& path)
{
    makeFolder();
    const platform::Descriptor guard = lockEntries();
    std::vector<std::string> entries = read();
    entries.push_back(path);
    write(entries);
}

void RestoreLedger::remove(const std::string& path)
{
    const platform::Descriptor guard = lockEntries();
    std::vector<std::string> entries = read();
    std::erase(entries, path);
    write(entries);
}

std::vector<std::string> RestoreLedger::cleanUp()
{
    if (!files::exists(url_))
        return {};
    const platform::Descriptor alone = lockRestores(LOCK_EX | LOCK_NB);
    if (!alone)
        return {};
    const platform::Descriptor guard = lockEntries();
    std::vector<std::string> removed;
    std::vector<std::string> left;
    for (const std::string& path : read()) {
        if (!isTemporaryPath(path))
            continue;
        int error = 0;
        if (const auto info = files::info(path, &error); !info) {
            if (error != ENOENT || mayComeBack(path))
                left.push_back(path);
        } else if (info->owner == ::getuid()) {
            TreeCopier::removeTree(path);
            (files::info(path) ? left : removed).push_back(path);
        }
    }
    write(left);
    return removed;
}

} // namespace corvane
