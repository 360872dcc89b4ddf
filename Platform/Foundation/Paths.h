#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

/// Paths are bytes. Nothing here touches the file system unless it says so.
namespace platform::paths {

/// `folder` + "/" + `name`, with one slash between them.
std::string append(std::string_view folder, std::string_view name);
/// The text after the last slash; "/" for the root. A trailing slash does not count.
std::string lastComponent(std::string_view path);
/// Without the last component: "/a" for "/a/b", "/" for "/a", "" for "a".
std::string parent(std::string_view path);
/// What follows the last dot of the last component, without it; "" where there is none or the dot leads the name.
std::string extension(std::string_view path);
std::string withoutExtension(std::string_view path);
/// Lexically normalised: without empty components, "." and ".." (as far as possible) and a trailing slash.
std::string standardized(std::string_view path);
/// `path` is `folder` or lies below it.
bool isInside(std::string_view path, std::string_view folder);
/// A leading "~" or "~user" replaced by that user's home folder.
std::string expandingTilde(std::string_view path);
/// The C library's realpath; nothing where it fails.
std::optional<std::string> real(const std::string& path);

} // namespace platform::paths
