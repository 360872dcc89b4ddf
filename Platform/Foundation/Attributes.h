#pragma once

#include "Platform/Foundation/Files.h"

#include <cstdint>
#include <optional>
#include <string>

/// `attribute` and `flags` of Files.h for callers that have the item's `FileInfo` already: one `stat` less per item.
namespace platform::files {

std::optional<std::string> attribute(const std::string& path, const FileInfo& item, const std::string& name);
std::uint32_t flags(const std::string& path, const FileInfo& item);

} // namespace platform::files
