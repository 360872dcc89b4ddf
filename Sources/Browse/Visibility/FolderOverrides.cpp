#include "Sources/Browse/Visibility/FolderOverrides.h"

#include <algorithm>

namespace corvane {
namespace {

void set(FolderOverrides::Choices& choices, const std::string& path, std::optional<ChangeVisibility> visibility)
{
    if (visibility)
        choices[path] = *visibility;
    else
        choices.erase(path);
}

} // namespace

std::optional<ChangeVisibility> FolderOverrides::setting(const Choices& choices, std::string_view path)
{
    const auto found = choices.find(path);
    return found == choices.end() ? std::nullopt : std::optional(found->second);
}

void FolderOverrides::setFileSetting(const std::string& path, std::optional<ChangeVisibility> visibility)
{
    set(files, path, visibility);
}

void FolderOverrides::setFolderSetting(const std::string& path, std::optional<ChangeVisibility> visibility)
{
    set(folders, path, visibility);
}

std::optional<FolderOverrides::Choice> FolderOverrides::matchingFolder(std::string_view path) const
{
    if (folders.empty())
        return std::nullopt;
    while (true) {
        if (const auto found = folders.find(path); found != folders.end())
            return *found;
        const std::size_t slash = path.rfind('/');
        if (slash == path.npos || path == "/")
            return std::nullopt;
        path = slash == 0 ? "/" : path.substr(0, slash);
    }
}

std::optional<FolderOverrides::Choice> FolderOverrides::choice(std::string_view path) const
{
    const auto own = files.find(path);
    return own == files.end() ? matchingFolder(path) : std::optional<Choice>(*own);
}

std::vector<FolderOverrides::Entry> FolderOverrides::entries() const
{
    std::vector<Entry> entries;
    for (const auto& [path, visibility] : folders)
        entries.push_back({path, visibility, false});
    for (const auto& [path, visibility] : files)
        entries.push_back({path, visibility, true});
    std::stable_sort(entries.begin(), entries.end(), [](const Entry& a, const Entry& b) { return a.path < b.path; });
    return entries;
}

bool FolderOverrides::isOverridableFolder(const std::string& path, const std::string& home)
{
    return !path.empty() && path != "/" && path != home;
}

} // namespace corvane
