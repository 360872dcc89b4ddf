/*
 * Takes paths apart and puts them together, mostly as plain text without asking the file system.
 * Trailing slashes are stripped first by a shared helper that spares the root, so "/a/" and "/a"
 * give the same parts. Only `real` resolves links, and `expandingTilde` looks up home folders.
 */
#include "Platform/Foundation/Paths.h"

#include "Platform/Foundation/Files.h"
#include "Platform/Foundation/Text.h"

#include <cstdlib>
#include <memory>
#include <pwd.h>

namespace platform::paths {
namespace {

std::string_view withoutTrailingSlashes(std::string_view path)
{
    while (path.size() > 1 && path.back() == '/')
        path.remove_suffix(1);
    return path;
}

/// Where the extension's dot is; npos where there is no extension.
std::size_t extensionDot(std::string_view name)
{
    const std::size_t dot = name.rfind('.');
    // A leading dot marks a hidden name and a final dot has nothing after it: ".profile" and "a."
    // have no extension, "a.tar.gz" has "gz".
    return dot == 0 || dot + 1 == name.size() ? std::string_view::npos : dot;
}

std::optional<std::string> homeOf(const std::string& user)
{
    char buffer[16384];
    passwd entry{};
    passwd* found = nullptr;
    // An unknown user is no error code but a null `found`, so both are checked. The entry's
    // strings lie in `buffer`, hence the copy.
    if (getpwnam_r(user.c_str(), &entry, buffer, sizeof buffer, &found) != 0 || !found)
        return std::nullopt;
    return std::string(found->pw_dir);
}

} // namespace

std::string append(std::string_view folder, std::string_view name)
{
    // "/a/" and "/b" give "/a/b". With an empty folder the name keeps its slashes and stays
    // absolute.
    while (!folder.empty() && !name.empty() && name.front() == '/')
        name.remove_prefix(1);
    std::string path(withoutTrailingSlashes(folder));
    if (!path.empty() && path.back() != '/' && !name.empty())
        path += '/';
    path += name;
    return path;
}

std::string lastComponent(std::string_view path)
{
    path = withoutTrailingSlashes(path);
    const std::size_t slash = path.rfind('/');
    return std::string(slash == std::string_view::npos || path.size() == 1 ? path : path.substr(slash + 1));
}

std::string parent(std::string_view path)
{
    path = withoutTrailingSlashes(path);
    const std::size_t slash = path.rfind('/');
    if (slash == std::string_view::npos)
        return "";
    // The parent of "/a" is "/", and so is that of "/" itself; a bare "a" has an empty one.
    return std::string(withoutTrailingSlashes(path.substr(0, slash == 0 ? 1 : slash)));
}

std::string extension(std::string_view path)
{
    const std::string name = lastComponent(path);
    const std::size_t dot = extensionDot(name);
    return dot == std::string::npos ? "" : name.substr(dot + 1);
}

std::string withoutExtension(std::string_view path)
{
    path = withoutTrailingSlashes(path);
    const std::string extension = paths::extension(path);
    return std::string(extension.empty() ? path : path.substr(0, path.size() - extension.size() - 1));
}

// Works on the text alone, so "link/.." disappears even where the link leads elsewhere. Above the
// root ".." is dropped, "/../a" giving "/a", but a relative "../a" keeps it. "a/.." becomes ".",
// while an empty path stays empty.
std::string standardized(std::string_view path)
{
    const bool isAbsolute = path.starts_with('/');
    std::vector<std::string> kept;
    for (std::string& component : split(path, '/')) {
        if (component.empty() || component == ".")
            continue;
        if (component != "..")
            kept.push_back(std::move(component));
        else if (!kept.empty() && kept.back() != "..")
            kept.pop_back();
        else if (!isAbsolute)
            kept.push_back(std::move(component));
    }
    if (isAbsolute)
        return "/" + join(kept, "/");
    return kept.empty() && !path.empty() ? "." : join(kept, "/");
}

bool isInside(std::string_view path, std::string_view folder)
{
    folder = withoutTrailingSlashes(folder);
    if (!path.starts_with(folder) || folder.empty())
        return false;
    // The next character must be a slash, or "/ab" would count as inside "/a". A folder is inside
    // itself.
    return path.size() == folder.size() || folder == "/" || path[folder.size()] == '/';
}

std::string expandingTilde(std::string_view path)
{
    if (!path.starts_with('~'))
        return std::string(path);
    // For "~/a" the slash is at 1 and the user is empty, meaning the own home; a lone "~" ends at
    // its size. With an unknown user the path comes back unchanged.
    const std::size_t slash = std::min(path.find('/'), path.size());
    const std::string user(path.substr(1, slash - 1));
    const std::optional<std::string> home = user.empty() ? folders::home() : homeOf(user);
    return home ? append(*home, path.substr(slash)) : std::string(path);
}

std::optional<std::string> real(const std::string& path)
{
    // With a null buffer `realpath` allocates the result, which must go back through `free`. It
    // fails if a component doesn't exist.
    const std::unique_ptr<char, decltype(&std::free)> resolved(::realpath(path.c_str(), nullptr), &std::free);
    if (!resolved)
        return std::nullopt;
    return std::string(resolved.get());
}

} // namespace platform::paths
