/*
 * Keeps the user's choices by path in two maps, one for folders with their contents and one for
 * single files. Lookups go through findChoice, which also matches equivalent spellings; choice
 * asks the file map first and then lets matchingFolder climb towards the root. Changes go through
 * set, which replaces an earlier choice under either spelling.
 */
#include "Sources/Browse/Visibility/FolderOverrides.h"

#include "Platform/Foundation/Text.h"
#include "Sources/Base/ParentPaths.h"

#include <algorithm>

namespace corvane {
namespace {

bool isPlainASCII(std::string_view text)
{
    return std::ranges::all_of(text, [](unsigned char byte) { return byte < 0x80; });
}

/// The choice for this path, or for a canonically equivalent spelling of it (composed against decomposed accents).
FolderOverrides::Choices::const_iterator findChoice(const FolderOverrides::Choices& choices, std::string_view path)
{
    const auto exact = choices.find(path);
    // ASCII text has a single spelling and invalid UTF-8 can't be composed, so the exact miss
    // stands. Otherwise the stored keys are compared one after another, which costs a walk through
    // the map.
    if (exact != choices.end() || choices.empty() || isPlainASCII(path) || !platform::isValidUTF8(path))
        return exact;
    std::optional<std::string> wanted;
    return std::ranges::find_if(choices, [&](const auto& choice) {
        if (isPlainASCII(choice.first))
            return false;
        if (!wanted)
            wanted = platform::composed(path);
        return platform::isValidUTF8(choice.first) && platform::composed(choice.first) == *wanted;
    });
}

void set(FolderOverrides::Choices& choices, const std::string& path, std::optional<ChangeVisibility> visibility)
{
    // Assigning alone would leave two keys for one path, such as a composed and a decomposed é.
    if (const auto earlier = findChoice(choices, path); earlier != choices.end())
        choices.erase(earlier);
    if (visibility)
        choices[path] = *visibility;
}

} // namespace

std::optional<ChangeVisibility> FolderOverrides::setting(const Choices& choices, std::string_view path)
{
    const auto found = findChoice(choices, path);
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
    // With /a hidden and /a/b shown, /a/b/c tries itself, then /a/b, and yields shown together
    // with the path /a/b.
    while (true) {
        if (const auto found = findChoice(folders, path); found != folders.end())
            return Choice(path, found->second);
        if (path == "/" || path.find('/') == path.npos)
            return std::nullopt;
        path = parentOrRoot(path);
    }
}

std::optional<FolderOverrides::Choice> FolderOverrides::choice(std::string_view path) const
{
    const auto own = findChoice(files, path);
    return own == files.end() ? matchingFolder(path) : Choice(path, own->second);
}

std::vector<FolderOverrides::Entry> FolderOverrides::entries() const
{
    std::vector<Entry> entries;
    for (const auto& [path, visibility] : folders)
        entries.push_back({path, visibility, false});
    for (const auto& [path, visibility] : files)
        entries.push_back({path, visibility, true});
    // Both maps are in path order already; a stable sort keeps a folder before a file with the
    // same path.
    std::stable_sort(entries.begin(), entries.end(), [](const Entry& a, const Entry& b) { return a.path < b.path; });
    return entries;
}

bool FolderOverrides::isOverridableFolder(const std::string& path, const std::string& home)
{
    return !path.empty() && path != "/" && path != home;
}

} // namespace corvane
