#pragma once

#include <optional>
#include <string_view>

namespace corvane {

/// What follows the last dot of a file's name, as it is written. A dot at either end of the name separates nothing.
std::optional<std::string_view> fileExtension(std::string_view name);

/// Whether a folder of this name is a package, which is shown as one item. The name alone decides.
bool isPackageExtension(std::string_view name);
/// Whether a folder above the path is a package by its name.
bool isInsidePackage(std::string_view path);

} // namespace corvane
