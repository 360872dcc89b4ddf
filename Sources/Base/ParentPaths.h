#pragma once

#include <cstddef>
#include <optional>
#include <string>
#include <string_view>

/// The parent of a normalised, absolute path. The functions differ in what they answer for "/a", and each name says
/// its answer. (`platform::paths::parent` also takes relative paths and trailing slashes.)
namespace corvane {

/// "/" for "/a" and for the root.
inline std::string_view parentOrRoot(std::string_view path)
{
    const std::size_t slash = path.rfind('/');
    return slash == 0 || slash == path.npos ? "/" : path.substr(0, slash);
}

/// Empty for "/a" and for the root, which ends a loop over the ancestors.
inline std::string_view parentOrEmpty(std::string_view path)
{
    const std::size_t slash = path.rfind('/');
    return slash == path.npos ? std::string_view() : path.substr(0, slash);
}

/// Nothing for "/a" and for the root.
inline std::optional<std::string> parentUnlessRoot(std::string_view path)
{
    const std::string_view parent = parentOrEmpty(path);
    return parent.empty() ? std::nullopt : std::optional<std::string>(parent);
}

} // namespace corvane
